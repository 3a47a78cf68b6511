import { wordTable } from '../../words/word-table.ts';
import english from './words/en.json';

export type TimeClockWord = keyof typeof english;

export const words = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t, has } = words;

/** The word of a code that the platform sent, such as a kind of absence; a code without a word, as it is. */
export const wordOf = (code: string) => (has(code) ? t(code) : code);
