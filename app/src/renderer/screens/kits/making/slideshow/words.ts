import { isUnanswered } from '../../../../shared/unanswered.ts';
import { detailText } from '../generation.ts';
import { errorText, wordTable } from '../../../host/index.ts';
import { makingWords } from '../words.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);
export const { t } = words;

/** A key of these texts. Keys that are built from an id, as in `vocabulary.ts`, are cast to this type. */
export type WordKeyOf = keyof typeof english;

/** The sentence for a failed call that costs credits. If no answer came, says that the call may have succeeded. */
export const failureWords = (failure: unknown): string =>
  isUnanswered(failure) ? t('cr_gr_ss_unknown_outcome') : detailText(failure) || errorText(failure);
