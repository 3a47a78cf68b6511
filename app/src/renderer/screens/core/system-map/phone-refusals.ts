import { errorText } from '../../host/index.ts';
import { messageOf } from '../../../../shared/error-mark.ts';
import { t } from '../words.ts';

/** Reasons why the platform didn't call or didn't verify a number. The first one that a failure names counts. */
const WHY = {
  phone_not_readable: 'eNumber',
  number_in_use: 'eUsed',
  wait_a_moment: 'eWait',
  too_many_tries: 'eMany',
  could_not_call: 'eCall',
  do_not_call: 'eDnc',
  no_balance: 'eBalance',
  needs_number: 'numNeeds',
  no_verified_phone: 'numNeeds',
  confirm_calls: 'numAllowSub',
} as const;

type Refusal = keyof typeof WHY;

export const refusalOf = (failure: unknown): Refusal | undefined =>
  (Object.keys(WHY) as Refusal[]).find((code) => messageOf(failure).includes(code));

export function refusalWords(failure: unknown): string {
  const code = refusalOf(failure);
  return code ? t(WHY[code]) : errorText(failure);
}

/** The country of a number that is typed without a country code. */
export function country(zone: string, language: string): string {
  if (/^Asia\/(Jerusalem|Tel_Aviv)$/.test(zone)) return 'IL';
  try {
    return new Intl.Locale(language || 'en').maximize().region ?? 'US';
  } catch {
    return 'IL';
  }
}
