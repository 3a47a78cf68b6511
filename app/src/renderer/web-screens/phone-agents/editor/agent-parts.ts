// An open agent as its working copy holds it: each step by itself, so that what somebody else has changed in another one stays.
import type { VoiceAgentProfile, VoiceFlowDocument, VoiceFlowStep } from '../records.ts';
import { editFlow, isEdited, openAgent, type AgentDraft } from './agent-draft.ts';

export type AgentParts = Record<string, unknown>;

const STEP = 'step ';

const partsIn = ({ nodes, ...others }: VoiceFlowDocument, enabled: boolean): AgentParts => ({
  ...others,
  enabled,
  ...Object.fromEntries(nodes.map((step) => [STEP + step.id, step])),
});

export const storedParts = ({ draft, enabled }: VoiceAgentProfile) => partsIn(draft, enabled);

/** With the version that the edits began with. */
export const partsOf = (now: AgentDraft): AgentParts => ({
  ...partsIn(now.flow.present, now.enabled),
  ...(isEdited(now) && { version: now.profile.version }),
});

/** Where somebody else has changed the same, the platform is to refuse it as it does while the agent is open. */
export function openWithParts(
  profile: VoiceAgentProfile,
  parts: AgentParts,
  hasClashes: boolean,
): AgentDraft {
  const { version, enabled, ...others } = parts;
  const nodes = Object.keys(others)
    .filter((key) => key.startsWith(STEP))
    .map((key) => others[key] as VoiceFlowStep);
  const flow = Object.fromEntries(
    Object.keys({ ...profile.draft, ...others })
      .filter((key) => !key.startsWith(STEP) && (key === 'nodes' || key in others))
      .map((key) => [key, key === 'nodes' ? nodes : others[key]]),
  ) as unknown as VoiceFlowDocument;
  const based = hasClashes ? { ...profile, version: Number(version) } : profile;
  return { ...editFlow(openAgent(based), flow), enabled: enabled === true };
}
