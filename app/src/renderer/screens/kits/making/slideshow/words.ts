import { isUnanswered } from '../../../../shared/unanswered.ts';
import { detailText } from '../generation.ts';
import { errorText } from '../../../host/index.ts';
import { screenWords } from '../words.ts';
import english from './words/en.json';

export const { words, T, W } = screenWords(english, (language) => import(`./words/${language}.json`));

/** For keys that are put together from an id of the vocabulary. */
export type WordKeyOf = keyof typeof english;

/** A paid call without an answer may have been carried out. */
export const failureWords = (failure: unknown): string =>
  isUnanswered(failure) ? T('cr_gr_ss_unknown_outcome') : detailText(failure) || errorText(failure);
