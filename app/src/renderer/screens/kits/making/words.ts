import { wordTable } from '../../host/index.ts';
import english from './words/en.json';

/**
 * Words that all making screens share. The platform's words keep the platform's keys: "w:studio.stop",
 * "a:avatarCopy.title".
 */
export const makingWords = wordTable(english, (language) => import(`./words/${language}.json`));
export const { t } = makingWords;
