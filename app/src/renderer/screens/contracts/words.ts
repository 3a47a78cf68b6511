// The words of the contracts screen. Their key is the English sentence itself.
import { screenWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const { words, C, T } = screenWords(english, (language) => import(`./words/${language}.json`));
