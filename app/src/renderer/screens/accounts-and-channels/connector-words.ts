import { textWithoutSecret } from '../host/index.ts';
import { refusalOf } from './frame.ts';
import { t } from './words.ts';

const REFUSALS = {
  'connection instance not found': 'connectorsCard.errInstanceGone',
  "Make isn't connected yet — connect it on this page first.": 'connectorsCard.errMakeNotConnected',
} as const;

/** Why a change failed, or `fallback`. Never the platform's own words, which may quote a token. */
export function connectorWhy(failure: unknown, fallback: string): string {
  const refusal = refusalOf(failure);
  if (Object.hasOwn(REFUSALS, refusal)) return t(REFUSALS[refusal as keyof typeof REFUSALS]);
  return textWithoutSecret(failure, fallback);
}
