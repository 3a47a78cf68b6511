import { wordTable } from '../../host/index.ts';
import english from './words/en.json';

export const planWords = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = planWords;

export type PlanWord = keyof typeof english;
