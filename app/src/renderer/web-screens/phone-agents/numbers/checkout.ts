// Payments happen in the browser and end on the platform's website. Their result shows in the balance.
import { isWebAddress } from '../../../../shared/web-address.ts';
import { qv2 } from '../../../shared/qv2.ts';
import type { Speech } from '../../runtime/index.ts';
import type { CheckoutReturn } from '../panel-props.ts';
import { callWallet } from './routes.ts';

const walletPage = (origin: string) => `${origin.replace(/\/+$/, '')}/voice-agents?panel=wallet`;

/** The payment provider replaces the placeholder with the checkout's id. */
const SESSION = '&session_id={CHECKOUT_SESSION_ID}';

/** Where the browser goes when the owner has added call balance, or has left the payment page without paying. */
export function packCheckoutUrls(origin: string, { saveCard = false } = {}) {
  const page = walletPage(origin);
  const card = saveCard ? '&voice_auto_recharge=success' : '';
  return {
    success_url: `${page}&voice_credits=success${card}${SESSION}`,
    cancel_url: `${page}&voice_credits=cancelled`,
  };
}

/** Where the browser goes when the owner has saved a payment card, or has left that page without saving one. */
export function cardCheckoutUrls(origin: string) {
  const page = walletPage(origin);
  return {
    success_url: `${page}&voice_auto_recharge=success${SESSION}`,
    cancel_url: `${page}&voice_auto_recharge=cancelled`,
  };
}

export const NOT_OPENED = 'checkout_not_opened';

export async function openCheckoutPage(address: string) {
  const isOpen = isWebAddress(address) && (await qv2.openExternal(address)).ok;
  if (!isOpen) throw new Error(NOT_OPENED);
}

/**
 * Tells the outcome of a payment page, if this screen was opened with the address to which that page returns the owner.
 * A payment may not be confirmed yet by then.
 */
export async function confirmCheckoutReturn(
  { setup, pack, session }: CheckoutReturn,
  say: Speech['say'],
): Promise<string> {
  const sentences: string[] = [];
  if (setup === 'success' && session) {
    await callWallet.confirmCard(session);
    sentences.push(say('Your card is saved, and auto top-up is on.'));
  } else if (setup === 'success') sentences.push(say('Your card appears here once it’s confirmed.'));
  else if (setup) sentences.push(say('You left the page before a card was saved.'));
  if (pack === 'success') sentences.push(say('Your balance updates once the payment is confirmed.'));
  else if (pack)
    sentences.push(say('You left the payment page. Your balance changes only when a payment is confirmed.'));
  return sentences.join(' ');
}
