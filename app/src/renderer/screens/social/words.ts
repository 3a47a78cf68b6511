import { asFilled } from '../../words/isolate.ts';
import { lookupLanguage, type WordKey } from '../../words/lookup.ts';
import { wordTable } from '../host/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`));

export type HubWord = keyof typeof english | WordKey;
type Values = Record<string, string | number | null | undefined>;

/** Leaves out placeholders without a value. If `n` is 1, uses the text whose key ends in "_one", if there is one. */
export const t = (key: HubWord, values: Values = {}): string =>
  words.t(keyFor(key, values)).replace(/(\ba )?\{(\w+)\}/g, (found, article = '', name, at, text) => {
    const language = lookupLanguage();
    const value = asFilled(values[name] ?? '', language, text.slice(at + found.length));
    // "an image", but "a video"
    const isAn = article && language === 'en' && /^[aeiou]/i.test(value);
    return (isAn ? 'an ' : article) + value;
  });

function keyFor(key: HubWord, { n }: Values): HubWord {
  const ofOne = `${key}_one`;
  return Number(n) === 1 && Object.hasOwn(english, ofOne) ? (ofOne as HubWord) : key;
}

/** The word for a code of the platform: `named('brain.topics', 'music')`. Returns `unknown` if there is no word. */
export const named = (group: string, code: string, unknown = code, values: Values = {}): string => {
  const key = `${group}.${code}`;
  return Object.hasOwn(english, key) ? t(key as HubWord, values) : unknown;
};
