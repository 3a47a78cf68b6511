import { screenWords } from '../kits/making/index.ts';
import english from './words/en.json';

/** Some of the platform's labels begin with a pictograph, which has no place on a tab. */
export const plainLabel = (label: string) =>
  label.replace(/^[\p{Extended_Pictographic}\uFE0F\u200D\s]+/u, '');

export const { words, T, W } = screenWords(english, (language) => import(`./words/${language}.json`));
