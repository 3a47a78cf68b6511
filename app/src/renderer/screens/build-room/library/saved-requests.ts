// Saved requests: their placeholders, and the packs (files) that carry them to other computers.
import { asRecord } from '../../host/index.ts';
import { LONGEST_TEXT, MOST_REQUESTS, type SavedRequest } from './record.ts';

export const LONGEST_TITLE = 100;
export const LARGEST_PACK = 1_000_000;

/** A placeholder, such as "{{ name }}". */
const PLACE = /\{\{\s*([^{}\s](?:[^{}\r\n]{0,78}[^{}\s])?)\s*\}\}/g;

export const variablesOf = (text: string) => [
  ...new Set([...text.matchAll(PLACE)].map(([, name = '']) => name)),
];

/** Placeholders without a value stay as written. Values are inserted literally. */
export const filledIn = (text: string, values: Map<string, string>) =>
  text.replace(PLACE, (place, name: string) => values.get(name) ?? place);

export type Packed = Omit<SavedRequest, 'id'>;

export const packText = (requests: SavedRequest[]) =>
  JSON.stringify(
    {
      format: 'zevovozo-requests',
      version: 1,
      templates: requests.map(({ title, text }) => ({ title, text })),
    },
    null,
    2,
  );

/** Reads a pack. Returns undefined if any request is invalid: a pack is taken whole or not at all. */
export function readPack(text: string): Packed[] | undefined {
  let pack: Record<string, unknown>;
  try {
    pack = asRecord(JSON.parse(text));
  } catch {
    return undefined;
  }
  const { format, version, templates } = pack;
  if (format !== 'zevovozo-requests' || version !== 1 || !Array.isArray(templates)) return undefined;
  if (!templates.length || templates.length > MOST_REQUESTS) return undefined;
  const isGood = (value: unknown, longest: number): value is string =>
    typeof value === 'string' && !!value.trim() && value.length <= longest;
  const requests = templates.flatMap((entry) => {
    const { title, text: request } = asRecord(entry);
    if (!isGood(title, LONGEST_TITLE) || !isGood(request, LONGEST_TEXT)) return [];
    return [{ title: title.trim(), text: request.trim() }];
  });
  return requests.length === templates.length ? requests : undefined;
}

/** Adds the requests that aren't saved yet. If that would be too many, adds none and returns false. */
export function addPack(held: SavedRequest[], pack: Packed[]): boolean {
  const all = [...held];
  for (const { title, text } of pack)
    if (!all.some((one) => one.title === title && one.text === text))
      all.push({ id: crypto.randomUUID(), title, text });
  if (all.length > MOST_REQUESTS) return false;
  held.push(...all.slice(held.length));
  return true;
}
