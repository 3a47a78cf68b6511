import { wordTable } from '../../host/index.ts';
import english from './words/en.json';

/** Words that several studios share. The platform's words keep its keys: "w:studio.stop", "a:avatarCopy.title". */
export const makingWords = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = makingWords;
