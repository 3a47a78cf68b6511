// Small readers for JSON from outside, where any field may be missing or of another kind. No reader ever fails.

export type Fields = Record<string, unknown>;

/** The value as text: "" if missing, JSON for a record or a list. */
export function textOrJson(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

export const asNumber = (value: unknown): number => Number(value) || 0;

export const asFields = (value: unknown): Fields =>
  value && typeof value === 'object' && !Array.isArray(value) ? (value as Fields) : {};

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The records of a list, without any other values in it. */
export const asRecords = (value: unknown): Fields[] =>
  asList(value).filter((entry): entry is Fields => asFields(entry) === entry);

/** A whole number from `least` to `most`; `usual` if the value is missing, 0 or no number. */
export function asCount(value: unknown, limits: { usual: number; least?: number; most?: number }): number {
  const { usual, least = 1, most = Infinity } = limits;
  return Math.min(Math.max(Math.floor(Number(textOrJson(value))) || usual, least), most);
}
