// How two flows differ, in the owner's words.
import type { Speech } from '../../runtime/index.ts';
import { asRecord, asText } from '../../../screens/host/index.ts';
import type { VoiceFlowDocument } from '../records.ts';

interface FlowChange {
  /** The keys that lead to the change. Steps, fields and topics go by their id, not by their position. */
  path: string[];
  before?: unknown;
  after?: unknown;
}

/** For each list, the key by which its items are matched. Their position may change. */
const IDENTITIES: Record<string, string> = { nodes: 'id', fields: 'key', topics: 'id' };

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const keyed = (list: unknown[], identity: string) =>
  Object.fromEntries(list.map((one) => [`=${asText(asRecord(one)[identity])}`, one]));

/** Lists how two flows differ. Without `before`, the whole flow is new. */
export function flowChanges(before: VoiceFlowDocument | undefined, after: VoiceFlowDocument): FlowChange[] {
  if (!before) return [{ path: ['new'], before: '', after: after.name }];
  const changes: FlowChange[] = [];

  function compare(old: unknown, now: unknown, path: string[]) {
    if (old === now || JSON.stringify(old) === JSON.stringify(now)) return;
    const identity = IDENTITIES[path.at(-1) ?? ''];
    if (isRecord(old) && isRecord(now)) each(old, now, path);
    else if (identity && Array.isArray(old) && Array.isArray(now))
      each(keyed(old, identity), keyed(now, identity), path, 1);
    else changes.push({ path, before: old, after: now });
  }
  function each(old: Record<string, unknown>, now: Record<string, unknown>, path: string[], cut = 0) {
    for (const key of new Set([...Object.keys(old), ...Object.keys(now)]))
      compare(old[key], now[key], [...path, key.slice(cut)]);
  }
  compare(before, after, []);
  return changes;
}

const CHANGE_LABELS = (say: Speech['say']): Record<string, string> => ({
  voice: say('Voice and style'),
  provider: say('Provider'),
  voice_id: say('Voice'),
  speed: say('Pace'),
  style: say('Style'),
  pronunciation: say('Pronunciation'),
  rules: say('Rules and capabilities'),
  allowed: say('Allowed'),
  forbidden: say('Forbidden'),
  escalation: say('Team referral'),
  actions: say('Granted actions'),
  max_call_seconds: say('Maximum seconds'),
  qualification: say('Lead qualification'),
  criteria: say('Criteria'),
  guidance: say('Guidance'),
  weight: say('Weight'),
  name: say('Name'),
  kind: say('Type'),
  action: say('Action'),
  new: say('New flow'),
  purpose: say('Goal'),
  language: say('Language'),
  greeting: say('Opening'),
  goodbye: say('Closing'),
  fallback: say('Fallback'),
  confirmation_question: say('Confirmation'),
  knowledge: say('Knowledge'),
  start: say('Starting step'),
  nodes: say('Steps'),
  fields: say('Fields'),
  topics: say('Topics'),
  instructions: say('Instructions'),
  title: say('Title'),
  required: say('Required details'),
  exits: say('Transitions'),
  success_speech: say('Success message'),
  session_phrases: say('Call phrases'),
  x: say('Horizontal position'),
  y: say('Vertical position'),
});

const HOLD_IDS = ['required', 'start'];

/** Turns the paths and values of changes into words. */
export function changeWords(
  before: VoiceFlowDocument | undefined,
  after: VoiceFlowDocument,
  say: Speech['say'],
) {
  const labels = CHANGE_LABELS(say);
  const names = new Map<string, string>();
  // the first name that is known for an id counts, so current names come before earlier ones
  const know = (id: string, name: string) => void (name && !names.has(id) && names.set(id, name));
  for (const { id, title } of after.nodes) know(id, title);
  for (const { key, label } of after.fields) know(key, label);
  for (const { id, title } of after.topics) know(id, title);
  for (const { id, title } of before?.nodes ?? []) know(id, title);

  const nameOf = (part: string) => names.get(part) ?? (Object.hasOwn(labels, part) ? labels[part]! : part);

  /** `key` is the key of the value: under some keys, values are ids of steps or fields. */
  function valueOf(value: unknown, key = ''): string {
    if (value === undefined || value === null) return '—';
    if (Array.isArray(value)) return value.map((one) => valueOf(one, key)).join('\n');
    if (!isRecord(value)) return HOLD_IDS.includes(key) ? nameOf(String(value)) : String(value);
    if ('target' in value) {
      const waits = value.requires_details === false ? say('Details not required') : say('Details required');
      return `${nameOf(asText(value.target))} — ${asText(value.when)} (${waits})`;
    }
    return Object.entries(value)
      .map(([own, held]) => `${nameOf(own)}: ${valueOf(held, own)}`)
      .join('\n');
  }

  return { pathOf: (path: string[]) => path.map(nameOf).join(' / '), valueOf };
}
