// How the platform's records are read. It spells its keys with underscores or in camel case, and puts them at the top of
// a record or into its `metadata`.
import { asRecord, asText } from '../../host/index.ts';

export type Fields = Record<string, unknown>;

export const text = (value: unknown) => asText(value).trim();

/** "Run.Completed" and "run completed" are the same word to the platform. */
export const token = (value: unknown) =>
  text(value)
    .toLowerCase()
    .replace(/[\s.-]+/g, '_');

export const firstText = (...values: unknown[]) => values.map(text).find(Boolean) ?? '';

/** The first that is there at all, also when it is empty, 0 or false. */
export const firstGiven = (...values: unknown[]) =>
  values.find((value) => value !== undefined && value !== null);

/** Hundreds of events a second are read, each under the same few names. */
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
