import { wordTable } from '../host/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = words;
