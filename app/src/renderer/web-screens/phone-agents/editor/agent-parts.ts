// How unsaved changes to an agent are stored: each step is a separate part, so that what somebody else has changed in
// another step stays.
import { plain } from '../../../controls/save-over.ts';
import type { VoiceAgentProfile, VoiceFlowDocument, VoiceFlowStep } from '../records.ts';
import { editFlow, openAgent, type AgentDraft } from './agent-draft.ts';

export type AgentParts = Record<string, unknown>;

const STEP = 'step ';

const partsIn = ({ nodes, ...others }: VoiceFlowDocument, enabled: boolean): AgentParts => ({
  ...others,
  enabled,
  ...Object.fromEntries(nodes.map((step) => [STEP + step.id, step])),
});

export const storedParts = ({ draft, enabled }: VoiceAgentProfile) => partsIn(draft, enabled);

export const partsOf = ({ flow, enabled }: AgentDraft) => partsIn(flow.present, enabled);

export function openWithParts(profile: VoiceAgentProfile, parts: AgentParts): AgentDraft {
  const { enabled, version: _, ...others } = parts; // earlier versions of the app also stored `version`
  const nodes = Object.keys(others)
    .filter((key) => key.startsWith(STEP))
    .map((key) => others[key] as VoiceFlowStep);
  const flow = Object.fromEntries(
    Object.keys({ ...profile.draft, ...others })
      .filter((key) => !key.startsWith(STEP) && (key === 'nodes' || key in others))
      .map((key) => [key, key === 'nodes' ? nodes : others[key]]),
  ) as unknown as VoiceFlowDocument;
  return { ...editFlow(openAgent(profile), flow), enabled: enabled === true };
}

/** A part as text. If two people have changed a part, the owner reads both texts and decides which one stays. */
export function sayPart(name: string, part: unknown): string {
  if (!name.startsWith(STEP)) return plain(part);
  const { title = '', instructions = '', exits = [] } = Object(part) as Partial<VoiceFlowStep>;
  return [title, instructions, ...exits.map(({ when }) => when)].filter(Boolean).join('\n') || '—';
}
