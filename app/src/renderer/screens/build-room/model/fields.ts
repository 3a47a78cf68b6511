// Reads the platform's records. A key may be in snake_case or camelCase, in the record or in its `metadata`.
import { asRecord, asText } from '../../host/index.ts';

export type Fields = Record<string, unknown>;

export const text = (value: unknown) => asText(value).trim();

/** Unifies spellings: the platform writes "Run.Completed" as well as "run completed". */
export const token = (value: unknown) =>
  text(value)
    .toLowerCase()
    .replace(/[\s.-]+/g, '_');

export const firstText = (...values: unknown[]) => values.map(text).find(Boolean) ?? '';

export const firstGiven = (...values: unknown[]) =>
  values.find((value) => value !== undefined && value !== null);

/** Converted names are remembered: hundreds of events a second are read with the same few. */
const camelNames = new Map<string, string>();

function camel(name: string): string {
  const known = camelNames.get(name) ?? name.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase());
  camelNames.set(name, known);
  return known;
}

export function reader(record: Fields) {
  const metadata = asRecord(record.metadata);
  const all = (names: string[]) => [
    ...names.flatMap((name) => [record[name], record[camel(name)]]),
    ...names.flatMap((name) => [metadata[name], metadata[camel(name)]]),
  ];
  return {
    metadata,
    text: (...names: string[]) => firstText(...all(names)),
    given: (...names: string[]) => firstGiven(...all(names)),
  };
}
