// A voice agent and its flow, as the platform keeps them. A flow is never built anew from what we know of it: whether it
// is saved is told by its text, key order included, and what a later version adds must come back with the next save.
import { asList, asRecord, asText } from '../../screens/host/index.ts';

export type StepKind = 'conversation' | 'confirm' | 'action' | 'end';

export interface VoiceFlowExit {
  /** The step it leads to. */
  target: string;
  /** The condition, in plain words. */
  when: string;
  /** Anything but false waits until all required details are there. */
  requires_details?: boolean;
}

export interface VoiceFlowStep {
  id: string;
  title: string;
  kind: StepKind;
  /** What the agent does in it. */
  instructions: string;
  /** Keys of the fields without which it isn't left. */
  required: string[];
  /** Of an action: `save_lead` or `request_callback`. Else empty. */
  action: string;
  /** What is said once the action has worked. */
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

/** A question that is answered at any step, which then goes on. */
export interface VoiceFlowTopic {
  id: string;
  title: string;
  answer: string;
}

export interface VoiceSettings {
  /** "default" is the platform's choice, with an empty `voice_id`. */
  provider: string;
  voice_id: string;
  speed: number;
  style: string;
  pronunciation: string;
}

export interface AgentRules {
  allowed: string;
  forbidden: string;
  escalation: string;
  actions: string[];
  /** 0 is the platform's own limit. */
  max_call_seconds: number;
}

export interface LeadQualification {
  guidance: string;
  criteria: { id: string; title: string; instructions: string; weight: number }[];
}

/** What a caller hears and is asked. Any of the records may be missing, and then reads as its defaults. */
export interface VoiceFlowDocument {
  name: string;
  purpose: string;
  /** A code, such as "he". */
  language: string;
  greeting: string;
  goodbye: string;
  fallback: string;
  confirmation_question: string;
  knowledge: string;
  session_phrases?: Record<string, string>;
  /** The step a call begins with. */
  start: string;
  nodes: VoiceFlowStep[];
  fields: VoiceFlowField[];
  topics: VoiceFlowTopic[];
  voice?: Partial<VoiceSettings>;
  rules?: Partial<AgentRules>;
  qualification?: Partial<LeadQualification>;
  /** What happens after a confirmed call. */
  integrations?: object;
}

export interface VoiceAgentProfile {
  id: string;
  business_id: string;
  name: string;
  /** Moves with every change. A write names the one it is based on. */
  version: number;
  /** A paused agent takes no calls. */
  enabled: boolean;
  draft: VoiceFlowDocument;
  /** The revision that new calls use. Empty before the first one. */
  published_id: string;
}

const isText = (value: unknown) => typeof value === 'string';
const isListOf = (value: unknown, ids: string, ...lists: string[]) =>
  Array.isArray(value) &&
  value.every((one) => {
    const record = asRecord(one);
    return isText(record[ids]) && lists.every((list) => Array.isArray(record[list]));
  });

/** The very object that came, once it is sure that it can be edited. */
export function readFlow(value: unknown): VoiceFlowDocument {
  const flow = asRecord(value);
  const isWhole =
    isListOf(flow.nodes, 'id', 'required', 'exits') &&
    isListOf(flow.fields, 'key') &&
    isListOf(flow.topics, 'id');
  if (!isWhole) throw new Error('unreadable_flow');
  return value as VoiceFlowDocument;
}

export function readProfile(value: unknown): VoiceAgentProfile {
  const profile = asRecord(value);
  return {
    id: asText(profile.id),
    business_id: asText(profile.business_id),
    name: asText(profile.name),
    version: Number(profile.version),
    enabled: profile.enabled === true,
    draft: readFlow(profile.draft),
    published_id: asText(profile.published_id),
  };
}

/** One that can't be read doesn't take the others with it. */
export const readProfiles = (answer: unknown): VoiceAgentProfile[] =>
  asList(asRecord(answer).profiles).flatMap((profile) => {
    try {
      return [readProfile(profile)];
    } catch (failure) {
      console.error('A voice agent was not read', failure);
      return [];
    }
  });

const texts = new WeakMap<object, string>();

/** Flows are never changed in place, so that the text of each is made once. */
export function flowText(flow: VoiceFlowDocument): string {
  let text = texts.get(flow);
  if (text === undefined) texts.set(flow, (text = JSON.stringify(flow)));
  return text;
}

export const isSameFlow = (one: VoiceFlowDocument, other: VoiceFlowDocument) =>
  one === other || flowText(one) === flowText(other);

/** The platform knows two languages for what it writes itself. */
export const sentLanguage = (lang: string) => (lang === 'he' ? 'he' : 'en');
