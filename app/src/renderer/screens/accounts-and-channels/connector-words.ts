import { isKeyOf, textWithoutSecret } from '../host/index.ts';
import { refusalOf } from './frame.ts';
import { t } from './words.ts';

const REFUSALS = {
  'connection instance not found': 'connectorsCard.errInstanceGone',
  "Make isn't connected yet — connect it on this page first.": 'connectorsCard.errMakeNotConnected',
} as const;

/** Says in the app's words why a change failed, else `fallback`. The platform's own words may quote a token. */
export function connectorWhy(failure: unknown, fallback: string): string {
  const refusal = refusalOf(failure);
  if (isKeyOf(REFUSALS, refusal)) return t(REFUSALS[refusal]);
  return textWithoutSecret(failure, fallback);
}
