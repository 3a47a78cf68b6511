import { h, wordTable } from '../host/index.ts';
import { accountWords } from '../kits/account/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), accountWords);
export const { t, tNodes } = words;

/** A name inside a sentence, set as code. */
export const code = (name: string) => h('code', { dir: 'ltr' }, name);
