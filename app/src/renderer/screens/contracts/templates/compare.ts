// Finds what differs between two revisions of a template: settings, fields and recipients.
import { asList, asRecord, asText } from '../../host/index.ts';

type Item = Record<string, unknown>;

export interface Change {
  area: string;
  /** How a field or a recipient has changed; undefined for a setting. */
  kind?: 'added' | 'removed' | 'changed';
  label: string;
  /** For a changed item: the properties that differ, and both versions of the item. */
  keys: string[];
  before: Item;
  after: Item;
}

const SETTINGS = [
  'title',
  'message',
  'language',
  'documents',
  'signing_options',
  'delivery_settings',
  'recipient_experience',
  'annotations',
];
/** Properties that only tell how the platform detected a field on the page. They don't count as a difference. */
const IGNORED = ['review_status', 'detected', 'confidence'];

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

export function compareSpecs(older: Item, current: Item): Change[] {
  const plain = { label: '', keys: [], before: {}, after: {} };
  const settings = SETTINGS.filter((area) => !isSame(older[area], current[area])).map((area) => ({
    ...plain,
    area,
  }));
  const items = ['fields', 'recipients'].flatMap((area) => {
    const byId = (spec: Item) =>
      new Map(
        asList(spec[area])
          .map(asRecord)
          .map((item) => [asText(item.id), item]),
      );
    const [before, after] = [byId(older), byId(current)];
    return [...new Set([...before.keys(), ...after.keys()])].flatMap((id): Change[] => {
      const [old, now] = [before.get(id), after.get(id)];
      const { label, slot_label } = now ?? old ?? {};
      const change = { ...plain, area, label: asText(label) || asText(slot_label) || id };
      if (!old) return [{ ...change, kind: 'added' }];
      if (!now) return [{ ...change, kind: 'removed' }];
      const names = [...new Set([...Object.keys(old), ...Object.keys(now)])];
      const keys = names.filter((key) => !IGNORED.includes(key) && !isSame(old[key], now[key]));
      return keys.length ? [{ ...change, kind: 'changed', keys, before: old, after: now }] : [];
    });
  });
  return [...settings, ...items];
}

const SHOWN = [
  'label',
  'type',
  'required',
  'validation',
  'options',
  'page',
  'x',
  'y',
  'width',
  'height',
  'order',
  'role',
  'slot_label',
];

/** The value as a short text; undefined if there is none. */
export function valueText(
  key: string,
  value: unknown,
  typeName: (type: string) => string,
): string | undefined {
  if (!SHOWN.includes(key)) return undefined;
  if (value === true) return '✓';
  if (value === false) return '✕';
  if (value === undefined || value === null) return '';
  if (key === 'type') return typeName(asText(value));
  if (['x', 'y', 'width', 'height'].includes(key)) return `${Math.round(Number(value) * 1000) / 10}%`;
  if (key === 'page') return String(Number(value) + 1);
  return Array.isArray(value) ? value.join(', ') : asText(value);
}
