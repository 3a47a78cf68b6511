import { wordTable } from '../host/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`));

export type HubWord = keyof typeof english;
type Values = Record<string, string | number | null | undefined>;

/** A placeholder without a value is left out. */
export const t = (key: HubWord, values: Values = {}): string =>
  words.t(key).replace(/\{(\w+)\}/g, (_, name: string) => String(values[name] ?? ''));

/** The word for a code of the platform: `named('brain.topics', 'music')`. Without one the code itself, or `unknown`. */
export const named = (group: string, code: string, unknown = code, values: Values = {}): string => {
  const key = `${group}.${code}`;
  return Object.hasOwn(english, key) ? t(key as HubWord, values) : unknown;
};
