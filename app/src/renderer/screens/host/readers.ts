// What the readers of a screen make their records with. Nothing that the platform sends is trusted to have its shape.

export const asRecord = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Some lists come bare, or under a key of the answer. */
export const listIn = (answer: unknown, key: string) =>
  asList(Array.isArray(answer) ? answer : asRecord(answer)[key]);

/** A number becomes its text, since ids come as both. */
export const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

/** The fields named, as texts. */
export const texts = <Key extends string>(value: unknown, ...keys: readonly Key[]) => {
  const record = asRecord(value);
  return Object.fromEntries(keys.map((key) => [key, asText(record[key])])) as Record<Key, string>;
};

export const asNumber = (value: unknown): number => Number(asText(value)) || 0;
