// Automatic top-up of the call balance: allowed amounts, and why a top-up failed.
import { asText } from '../../../screens/host/index.ts';
import { isolate } from '../../../words/isolate.ts';
import type { Speech } from '../../runtime/index.ts';
import { formatUsdBound, formatUsdCents, parseUsdAmount } from './money.ts';
import type { AutoTopUp, SavedCard, TopUpAttempt } from './records.ts';

type Say = Speech['say'];

/** Limits in dollars, which apply where the platform names none. */
const usualBounds = { threshold_min_usd: 2, threshold_max_usd: 100, amount_min_usd: 10, amount_max_usd: 500 };
type Bounds = typeof usualBounds;

export function autoTopUpBounds(given: Record<string, unknown> = {}): Bounds {
  const bounds = { ...usualBounds };
  for (const key of Object.keys(usualBounds) as (keyof Bounds)[]) {
    const text = asText(given[key]).trim();
    if (text && Number.isFinite(Number(text))) bounds[key] = Number(text);
  }
  return bounds;
}

export type TopUpProblem =
  | { code: 'invalid_threshold' | 'invalid_amount'; min: number; max: number }
  | { code: 'amount_below_threshold' };

/** The first problem with the typed amounts. */
export function checkAutoTopUp(
  thresholdText: string,
  amountText: string,
  given?: Record<string, unknown>,
): TopUpProblem | undefined {
  const bounds = autoTopUpBounds(given);
  const [threshold, amount] = [parseUsdAmount(thresholdText), parseUsdAmount(amountText)];
  const isWithin = (value: number | undefined, min: number, max: number): value is number =>
    value !== undefined && value >= min && value <= max;
  const { threshold_min_usd, threshold_max_usd, amount_min_usd, amount_max_usd } = bounds;
  if (!isWithin(threshold, threshold_min_usd, threshold_max_usd))
    return { code: 'invalid_threshold', min: threshold_min_usd, max: threshold_max_usd };
  if (!isWithin(amount, amount_min_usd, amount_max_usd))
    return { code: 'invalid_amount', min: amount_min_usd, max: amount_max_usd };
  return amount < threshold ? { code: 'amount_below_threshold' } : undefined;
}

/** A range in dollars, such as "$2-$100". */
export const rangeText = (min: number, max: number) =>
  isolate(`${formatUsdBound(min)}-${formatUsdBound(max)}`);

export function autoTopUpCheckText(problem: TopUpProblem, say: Say): string {
  if (problem.code === 'amount_below_threshold')
    return say(
      'The top-up amount must be at least the threshold, so one charge brings the balance back above it.',
    );
  const bounds = [problem.min, problem.max].map((bound) => isolate(formatUsdBound(bound)));
  return problem.code === 'invalid_threshold'
    ? say('The threshold must be between {0} and {1}.', bounds)
    : say('The top-up amount must be between {0} and {1}.', bounds);
}

/** The first values of the fields: the saved amounts, or small ones within the limits. */
export function topUpFields({ threshold_cents, threshold_usd, amount_cents, amount_usd, limits }: AutoTopUp) {
  const bounds = autoTopUpBounds(limits);
  return {
    threshold: String(threshold_cents ? threshold_usd : Math.max(bounds.threshold_min_usd, 5)),
    amount: String(amount_cents ? amount_usd : Math.max(bounds.amount_min_usd, 20)),
  };
}

/** A card in words, such as "Visa •••• 0005 03/31". */
export function cardLabel(card: Partial<SavedCard> | undefined, say: Say): string {
  if (!card) return '';
  const brand = card.brand?.trim() ?? '';
  const name = brand ? brand[0]!.toUpperCase() + brand.slice(1) : say('Card');
  const twoDigits = (value: number) => String(value).slice(-2).padStart(2, '0');
  const expiry =
    card.exp_month && card.exp_year ? ` ${twoDigits(card.exp_month)}/${twoDigits(card.exp_year)}` : '';
  return `${name} •••• ${card.last4 || '----'}${expiry}`;
}

/** Why a top-up was skipped, without charging the card. */
const autoTopUpSkipReasons = (say: Say): Record<string, string> => ({
  daily_cap: say('Auto top-up skipped: the most charges allowed in a day were reached.'),
  amount_below_need: say('Auto top-up skipped: one top-up would not have covered what was needed.'),
});

/** Describes a top-up that failed or was skipped. Empty for a successful one, which the balance's history shows. */
export function autoTopUpAttemptLine({ status, reason, amount_cents }: TopUpAttempt, say: Say): string {
  if (status === 'skipped') return autoTopUpSkipReasons(say)[reason] ?? say('Auto top-up skipped.');
  if (status !== 'failed') return '';
  return say('Auto top-up of {0} failed: {1}', [
    formatUsdCents(amount_cents),
    topUpFailureText({ reason }, say),
  ]);
}

export function topUpFailureText({ reason }: { reason: string }, say: Say): string {
  const texts: Record<string, string> = {
    card_declined: say('The card was declined.'),
    expired_card: say('The card has expired.'),
    insufficient_funds: say('There wasn’t enough money on the card.'),
    authentication_required: say('The bank asked for a confirmation that only you can give.'),
  };
  return texts[reason] ?? say('The payment didn’t go through.');
}
