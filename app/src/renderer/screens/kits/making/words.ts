import { wordTable } from '../../host/index.ts';
import english from './words/en.json';

/** Texts that several studios share. A text taken over from the platform keeps its key there: "w:common.copied". */
export const makingWords = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = makingWords;
