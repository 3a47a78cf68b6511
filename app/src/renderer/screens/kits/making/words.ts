import { wordTable } from '../../host/index.ts';
import english from './words/en.json';

/** Words that several studios share. Keys such as "w:studio.stop" and "a:avatarCopy.title" are the platform's. */
export const makingWords = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = makingWords;
