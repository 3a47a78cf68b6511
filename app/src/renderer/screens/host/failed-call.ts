import { isUnsure } from '../../shared/unanswered.ts';
import { friendlyError, readFailure } from '../../words/failure-sentences.ts';
import { t } from '../../words/lookup.ts';

/** With these the platform says what it didn't like, which helps more than any sentence of ours. */
const REFUSALS = [400, 409, 422];

/** What stands for a failure that names no reason, such as "Couldn't save the secret."; or a screen's own way to tell all. */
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

/** For a refusal that may quote what was typed: `told` stands for it, and for all but a change that may have been done. */
export const discreetText = (failure: unknown, told: string) =>
  isUnsure(failure) ? errorText(failure) : told;
