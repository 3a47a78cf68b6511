// Describes the account's own phone numbers: their status, and what paying for or releasing one means.
import { asNumber, asRecord } from '../../../screens/host/index.ts';
import { isolate } from '../../../words/isolate.ts';
import type { Speech } from '../../runtime/index.ts';
import { errorCode, phoneCodeText } from '../errors.ts';
import { formatUsdCents } from './money.ts';
import { knownUnavailableReason } from './offers.ts';
import type { PhoneNumberRecord } from './records.ts';
import { formatPlatformDate } from './times.ts';

type Say = Speech['say'];
type Spoken = Pick<Speech, 'say' | 'lang'>;

export function purchaseFailureText(reason: string, say: Say): string {
  const texts: Record<string, string> = {
    purchase_refused: say('The phone provider refused to sell this number. Nothing was charged.'),
    no_balance: say('The balance did not cover the first month. Nothing was charged.'),
    purchase_failed: say(
      'The phone provider did not complete the purchase. The first month went back to your balance.',
    ),
  };
  return texts[reason] ?? say('The purchase did not go through. Nothing was charged.');
}

interface NumberStatus {
  label: string;
  /** More about the status; empty if the label says enough. */
  detail: string;
  /** Whether the current month of this phone number is unpaid. */
  canPay?: boolean;
  canRelease?: boolean;
}

export function numberStatusView(number: PhoneNumberRecord, { say, lang }: Spoken): NumberStatus {
  const date = (time: string) => formatPlatformDate(time, lang);
  const [renews, release, released] = [number.renews_at, number.release_at, number.released_at].map(date);
  const views: Record<string, NumberStatus> = {
    active: {
      label: say('Active'),
      detail: renews ? say('Renews on {0}', [renews]) : '',
      canRelease: true,
    },
    paused: {
      label: say('Paused, unpaid'),
      detail: release
        ? say('Calls to it are not answered. Unless it is paid, it is released on {0}.', [release])
        : say('Calls to it are not answered until it is paid.'),
      canPay: true,
      canRelease: true,
    },
    releasing: {
      label: say('Being released'),
      detail: say('It no longer answers. The phone provider finishes the release within minutes.'),
    },
    released: { label: say('Released'), detail: released ? say('On {0}', [released]) : '' },
    buying: {
      label: say('Buying'),
      detail: say(
        'Waiting for the phone provider. The first month is on hold: it is charged if the number is bought, or returned if not, within minutes.',
      ),
    },
    failed: { label: say('Not bought'), detail: purchaseFailureText(number.reason, say) },
  };
  return views[number.status] ?? { label: number.status, detail: '' };
}

export const releaseConfirmText = (phoneNumber: string, say: Say) => ({
  title: say('Release {0}?', [isolate(phoneNumber)]),
  message: say(
    'It stops answering now and goes back to the phone provider. The current month is already paid and is not refunded. This cannot be undone.',
  ),
});

/** Why a phone number couldn't be bought, paid for or released. */
export function numberActionErrorText(failure: unknown, say: Say): string {
  const { status, detail } = Object(failure) as { status?: number; detail?: unknown };
  const code = errorCode(failure);
  if (code === 'no_balance') {
    const { required_cents, balance_cents } = asRecord(detail);
    const required = asNumber(required_cents);
    return required
      ? say('Your balance, {0}, does not cover the first month, {1}. Add balance and try again.', [
          formatUsdCents(asNumber(balance_cents)),
          formatUsdCents(required),
        ])
      : say('Not enough balance. Add balance and try again.');
  }
  // without an answer nobody knows the outcome, so the owner is asked to refresh the list
  const known = code === 'network' ? '' : phoneCodeText(code, say);
  return (
    known ||
    knownUnavailableReason(code, say) ||
    (status === 429 && phoneCodeText('http_429', say)) ||
    say('The action did not complete. Refresh the list to see where it stands before trying again.')
  );
}
