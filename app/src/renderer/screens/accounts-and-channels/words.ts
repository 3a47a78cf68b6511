import { wordTable } from '../host/index.ts';
import { accountWords } from '../kits/account/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), accountWords);
export const { t, tNodes, has } = words;
