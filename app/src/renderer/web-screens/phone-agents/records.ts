// A voice agent and its flow, as the platform stores them. Never rebuild a flow from the fields known here: flows are
// compared as text, including the order of keys, and must be sent back with fields that a later version adds.
import { asList, asRecord, texts } from '../../screens/host/index.ts';
import { unpacked } from '../runtime/index.ts';

export type StepKind = 'conversation' | 'confirm' | 'action' | 'end';

export interface VoiceFlowExit {
  /** The id of the step to which the exit leads. */
  target: string;
  /** The condition, in plain words. */
  when: string;
  /** Unless this is false, the exit waits until all required details are known. */
  requires_details?: boolean;
}

export interface VoiceFlowStep {
  id: string;
  title: string;
  kind: StepKind;
  instructions: string;
  /** The keys of fields that must be known before the conversation leaves this step by an exit that waits for them. */
  required: string[];
  /** `save_lead` or `request_callback` for an action step, else empty. */
  action: string;
  /** What the agent says once the action has succeeded. */
  success_speech: string;
  exits: VoiceFlowExit[];
  x: number;
  y: number;
}

export interface VoiceFlowField {
  key: string;
  label: string;
  kind: 'text' | 'phone' | 'email' | 'number' | 'choice';
  choices: string[];
}

/** A question that the agent answers at any step, before it continues with that step. */
export interface VoiceFlowTopic {
  id: string;
  title: string;
  answer: string;
}

interface VoiceSettings {
  /** "default" is the platform's choice; `voice_id` is then empty. */
  provider: string;
  voice_id: string;
  speed: number;
  style: string;
  pronunciation: string;
}

interface AgentRules {
  allowed: string;
  forbidden: string;
  escalation: string;
  actions: string[];
  /** The longest duration of a call. 0 means the platform's own limit. */
  max_call_seconds: number;
}

interface LeadQualification {
  guidance: string;
  criteria: { id: string; title: string; instructions: string; weight: number }[];
}

/**
 * What callers hear and are asked. Optional groups of settings, such as `voice`, may be missing; their default values
 * then apply.
 */
export interface VoiceFlowDocument {
  name: string;
  purpose: string;
  /** The code of a language, such as "he". */
  language: string;
  greeting: string;
  goodbye: string;
  fallback: string;
  confirmation_question: string;
  knowledge: string;
  session_phrases?: Record<string, string>;
  /** The id of the first step. */
  start: string;
  nodes: VoiceFlowStep[];
  fields: VoiceFlowField[];
  topics: VoiceFlowTopic[];
  voice?: Partial<VoiceSettings>;
  rules?: Partial<AgentRules>;
  qualification?: Partial<LeadQualification>;
  /** What happens after a call once the caller has confirmed their details. */
  integrations?: object;
}

export interface VoiceAgentProfile {
  id: string;
  business_id: string;
  name: string;
  /** Grows with every change. A save names the version on which it is based. */
  version: number;
  /** Whether the agent takes calls. A paused agent doesn't. */
  enabled: boolean;
  draft: VoiceFlowDocument;
  /** The revision that new calls use. Empty if nothing was published. */
  published_id: string;
}

/** An agent in the list. Its flow may be compressed (see `wholeProfile`), since hundreds of flows are megabytes. */
export interface ListedProfile extends Omit<VoiceAgentProfile, 'draft'> {
  draft: unknown;
}

const isText = (value: unknown) => typeof value === 'string';
const isListOf = (value: unknown, ids: string, ...lists: string[]) =>
  Array.isArray(value) &&
  value.every((one) => {
    const record = asRecord(one);
    return isText(record[ids]) && lists.every((list) => Array.isArray(record[list]));
  });

/** Returns `value` itself. Throws if parts are missing without which the flow can't be edited. */
export function readFlow(value: unknown): VoiceFlowDocument {
  const flow = asRecord(value);
  const isWhole =
    isListOf(flow.nodes, 'id', 'required', 'exits') &&
    isListOf(flow.fields, 'key') &&
    isListOf(flow.topics, 'id');
  if (!isWhole) throw new Error('unreadable_flow');
  return value as VoiceFlowDocument;
}

function readListed(value: unknown): ListedProfile {
  const profile = asRecord(value);
  return {
    ...texts(profile, 'id', 'business_id', 'name', 'published_id'),
    version: Number(profile.version),
    enabled: profile.enabled === true,
    draft: profile.draft,
  };
}

export function readProfile(value: unknown): VoiceAgentProfile {
  const profile = readListed(value);
  return { ...profile, draft: readFlow(profile.draft) };
}

/** Reads the list of agents. Their flows may be compressed (see `wholeProfile`). */
export const readList = (answer: unknown): ListedProfile[] =>
  asList(asRecord(answer).profiles).map(readListed);

export async function wholeProfile(listed: ListedProfile): Promise<VoiceAgentProfile> {
  const { draft } = listed;
  return { ...listed, draft: readFlow(typeof draft === 'string' ? await unpacked(draft) : draft) };
}

/** The first agent that can be read. Faulty ones are skipped, so that another one is still shown. */
export async function firstWhole(list: ListedProfile[]): Promise<VoiceAgentProfile | undefined> {
  for (const listed of list)
    try {
      return await wholeProfile(listed);
    } catch (failure) {
      console.error('A voice agent was not read', failure);
    }
  return undefined;
}

/** All agents that can be read. Faulty ones are skipped, so that the others are still shown. */
export const readProfiles = (answer: unknown): VoiceAgentProfile[] =>
  asList(asRecord(answer).profiles).flatMap((profile) => {
    try {
      return [readProfile(profile)];
    } catch (failure) {
      console.error('A voice agent was not read', failure);
      return [];
    }
  });

const written = new WeakMap<object, string>();

/** A flow as text. The text of each flow is made only once, since flows are never changed in place. */
export function flowText(flow: VoiceFlowDocument): string {
  let text = written.get(flow);
  if (text === undefined) written.set(flow, (text = JSON.stringify(flow)));
  return text;
}

export const isSameFlow = (one: VoiceFlowDocument, other: VoiceFlowDocument) =>
  one === other || flowText(one) === flowText(other);

/** The language for texts that the platform writes, which are only in Hebrew or English. */
export const sentLanguage = (lang: string) => (lang === 'he' ? 'he' : 'en');
