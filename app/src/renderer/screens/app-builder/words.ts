import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

/** Removes the pictograph that some of the platform's labels begin with. */
export const plainLabel = (label: string) =>
  label.replace(/^[\p{Extended_Pictographic}\uFE0F\u200D\s]+/u, '');

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;
