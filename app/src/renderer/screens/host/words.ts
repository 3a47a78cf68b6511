import { wordTable } from '../../words/word-table.ts';
import english from './words/en.json';

export const hostWords = wordTable(english, (language) => import(`./words/${language}.json`));
