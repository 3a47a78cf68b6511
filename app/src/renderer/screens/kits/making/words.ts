import { wordTable } from '../../host/index.ts';
import english from './words/en.json';

/** What the words of a making screen lie over. The platform's own keep its keys: "w:studio.stop", "a:avatarCopy.title". */
export const makingWords = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = makingWords;
