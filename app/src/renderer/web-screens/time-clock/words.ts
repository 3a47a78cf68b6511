import { wordTable } from '../../words/word-table.ts';
import english from './words/en.json';

export type TimeClockWord = keyof typeof english;

export const words = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t, has } = words;

/** The word for a code from the platform, such as a kind of absence. A code without a word is returned as it is. */
export const wordOf = (code: string) => (has(code) ? t(code) : code);
