import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

/** Some of the platform's labels begin with a pictograph, which has no place on a tab. */
export const plainLabel = (label: string) =>
  label.replace(/^[\p{Extended_Pictographic}\uFE0F\u200D\s]+/u, '');

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;
