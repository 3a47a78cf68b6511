// Functions that read records from the platform, which may have any shape.

export const asRecord = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The list in an answer, which is either the answer itself or stands under `key`. */
export const listIn = (answer: unknown, key: string) =>
  asList(Array.isArray(answer) ? answer : asRecord(answer)[key]);

/** Reads a text. Numbers become text, since the platform sends ids as numbers and as texts. */
export const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

/** The texts of a list, without empty ones. */
export const textList = (value: unknown) => asList(value).map(asText).filter(Boolean);

/** The named fields as texts. */
export const texts = <Key extends string>(value: unknown, ...keys: readonly Key[]) => {
  const record = asRecord(value);
  return Object.fromEntries(keys.map((key) => [key, asText(record[key])])) as Record<Key, string>;
};

export const asNumber = (value: unknown): number => Number(asText(value)) || 0;

/** Whether a table has an entry for a name that the platform has sent, such as a status. */
export const isKeyOf = <Table extends object>(
  table: Table,
  name: string,
): name is Extract<keyof Table, string> => Object.hasOwn(table, name);
