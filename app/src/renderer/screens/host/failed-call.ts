import { isUnsure } from '../../shared/unanswered.ts';
import { friendlyError, readFailure } from '../../words/failure-sentences.ts';
import { t } from '../../words/lookup.ts';

/** With these statuses the platform says what was wrong with the input, which helps more than our own sentence. */
const REFUSALS = [400, 409, 422];

/** The sentence for a failure that names no reason, or a function that words every failure. */
export type Fallback = string | ((failure: unknown) => string);

/** A failed call as one sentence. */
export function errorText(failure: unknown, fallback?: Fallback): string {
  if (typeof fallback === 'function') return fallback(failure);
  const { status, sentence } = readFailure(failure);
  if (sentence && REFUSALS.includes(status)) return sentence;
  const general = friendlyError(failure);
  const namesNoReason = [t('err_generic'), t('err_invalid'), t('err_server')].includes(general);
  return fallback && namesNoReason ? fallback : general;
}

/** The sentence for a failure whose own text may quote a secret: `told`, or a general one if the outcome is unknown. */
export const textWithoutSecret = (failure: unknown, told: string) =>
  isUnsure(failure) ? errorText(failure) : told;
