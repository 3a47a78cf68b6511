import { screenWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const { words, T, W } = screenWords(english, (language) => import(`./words/${language}.json`));
