// Labels for movements of the call balance, and sentences for errors with payments.
import { asRecord, asText } from '../../../screens/host/index.ts';
import { joined } from '../../../words/figures.ts';
import { isolate } from '../../../words/isolate.ts';
import type { Speech } from '../../runtime/index.ts';
import { errorCode, phoneCodeText } from '../errors.ts';
import { NOT_OPENED } from './checkout.ts';
import { formatUsdCents } from './money.ts';
import type { WalletEntry } from './records.ts';
import { autoTopUpCheckText, cardLabel } from './top-up.ts';

type Spoken = Pick<Speech, 'say' | 'lang'>;

export function walletEntryLabel(entry: WalletEntry, say: Speech['say']): string {
  const { entry_type, card_brand: brand, card_last4: last4, reference, call_id, used_cents } = entry;
  switch (entry_type) {
    case 'purchase':
      return say('Minutes pack');
    case 'auto_recharge':
      return last4
        ? say('Auto top-up ({0})', [isolate(cardLabel({ brand, last4 }, say))])
        : say('Auto top-up');
    case 'manual_deposit':
      return joined(say('Bank transfer deposit'), reference);
    case 'admin_grant':
      return say('Credit from Zevovozo');
    case 'reserve':
      return call_id ? say('Held for a call') : say('Held for a payment');
    case 'settle':
      return used_cents > 0
        ? say('Settled: {0} charged, the rest returned', [formatUsdCents(used_cents)])
        : say('Settled with no charge, all returned');
    default:
      return entry_type;
  }
}

export function walletErrorText(failure: unknown, { say, lang }: Spoken): string {
  const code = errorCode(failure);
  const notConfirmed = say('The card could not be confirmed from that checkout. Try saving the card again.');
  const texts: Record<string, string> = {
    disabled: say('Phone calls are not open for this account yet, so balance cannot be added right now.'),
    card_required: say('Save a card first.'),
    unavailable: say('Auto top-up is switched off on the platform right now.'),
    invalid_session: notConfirmed,
    not_found: notConfirmed,
    not_auto_recharge: say('That checkout did not save a card for auto top-up.'),
    [NOT_OPENED]: say('Couldn’t open the payment page. Try again.'),
    'Unknown call-minutes pack': say('That pack is no longer offered. Refresh the screen.'),
  };
  const known = texts[code] ?? rangeText(code, failure, { say, lang });
  if (known) return known;
  const { status } = Object(failure) as { status?: number };
  return (
    (status === 429 && phoneCodeText('http_429', say)) ||
    say('The action did not complete. Refresh and try again.')
  );
}

/** The sentence for an amount outside the limits: in English the platform's own, else a general one. */
function rangeText(code: string, failure: unknown, { say, lang }: Spoken) {
  if (!['invalid_threshold', 'invalid_amount', 'amount_below_threshold'].includes(code)) return undefined;
  const told = asText(asRecord(Object(failure).detail).message);
  if (lang === 'en' && told) return told;
  return code === 'amount_below_threshold'
    ? autoTopUpCheckText({ code }, say)
    : say('The threshold or the amount is out of the allowed range.');
}
