import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;

export type RoomWord = Parameters<typeof t>[0];
