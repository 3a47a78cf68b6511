// The data that visitors gave in a conversation with an avatar, as a list of labels and values, or as plain text for
// searching and exporting.
import { asRecord, asText, h } from '../../host/index.ts';
import { type Child } from '../../kits/making/index.ts';
import { t, word } from '../words.ts';

/** Ids from the platform's own work, which tell the owner nothing. */
const internal = ['run_id', 'agent_id', 'tool_call_id', 'correlation_id', 'provider_id'];

type Labels = Record<string, unknown>;

const isGroup = (value: unknown): value is object => typeof value === 'object' && value !== null;

/** The entries that the owner sees, with the owner's own labels where there are any. */
export const entriesOf = (value: object, labels: Labels = {}): [label: string, value: unknown][] =>
  Object.entries(value)
    .filter(([key]) => !internal.includes(key))
    .map(([key, one]) => [
      asText(labels[key]) ||
        word(`a:interactionCopy.activityFields.${key}`) ||
        t('a:interactionCopy.activityValue'),
      one,
    ]);

export function valueText(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'boolean')
    return t(value ? 'a:interactionCopy.activityYes' : 'a:interactionCopy.activityNo');
  if (Array.isArray(value)) return value.map(valueText).filter(Boolean).join(', ');
  if (!isGroup(value)) return String(value);
  return entriesOf(value)
    .map(([label, one]) => `${label}: ${valueText(one)}`)
    .join('; ');
}

function shownValue(value: unknown): Child {
  if (Array.isArray(value))
    return h(
      'ul.av-bullets',
      value.map((one) => h('li', shownValue(one))),
    );
  if (isGroup(value)) return shownEntries(value);
  return h('span', { dir: 'auto' }, valueText(value));
}

const shownEntries = (value: object, labels?: Labels) =>
  h(
    'dl.av-values',
    entriesOf(value, labels).map(([label, one]) => [
      h('dt', { dir: 'auto' }, label),
      h('dd', shownValue(one)),
    ]),
  );

/** Shows data of any kind. A list is shown like a record, with its positions as keys. */
export const shownData = (data: unknown, labels?: unknown): Child =>
  isGroup(data)
    ? shownEntries(data, asRecord(labels))
    : data !== undefined && data !== null && shownValue(data);
