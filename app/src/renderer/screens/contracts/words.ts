import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);

type Key = Parameters<typeof words.t>[0];

type TextOf<Of> = Of extends `c:${infer Text}` ? Text : never;
/** Any text in `words/en.json`. */
export type ContractText = TextOf<Key>;

/** The key of a text is its English sentence, which is also shown if there is no translation. */
export const t = (sentence: string, values?: Parameters<typeof words.t>[1]) =>
  words.t(`c:${sentence}` as Key, values).replace(/^c:/, '');
