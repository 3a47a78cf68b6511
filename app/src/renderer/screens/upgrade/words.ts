import { wordTable } from '../host/index.ts';
import { planWords } from '../kits/plan-rules/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), planWords);
export const { t, tNodes, has } = words;
