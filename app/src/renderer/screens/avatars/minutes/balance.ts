// Call minutes and what they cost.
import { formatPrice } from '../../../words/figures.ts';
import { asList, asNumber, asRecord, asText } from '../../host/index.ts';
import { t } from '../words.ts';

export interface Balance {
  publicSeconds: number;
  trialSeconds: number;
  /** The current package's id. */
  package: string;
  renews: string;
}

export interface Minutes {
  isManaged: boolean;
  balance: Balance;
  currency: string;
  /** Monthly packages. */
  packages: { id: string; minutes: number; cents: number }[];
  topup: { minutes: number; cents: number };
  canBuy: boolean;
  hasPaidPlan: boolean;
  callsADay: number;
  usage: { endedAt: string; seconds: number }[];
}

const readPrice = (value: unknown) => {
  const { minutes, cents } = asRecord(value);
  return { minutes: asNumber(minutes), cents: asNumber(cents) };
};

export function readMinutes(answer: unknown): Minutes {
  const told = asRecord(answer);
  const { public_seconds, trial_seconds, period_end, ...balance } = asRecord(told.balance);
  return {
    isManaged: told.managed !== false,
    balance: {
      publicSeconds: asNumber(public_seconds),
      trialSeconds: asNumber(trial_seconds),
      package: asText(balance.package),
      renews: asText(period_end),
    },
    currency: asText(told.currency) || 'usd',
    packages: asList(told.packages).map((one) => ({ id: asText(asRecord(one).id), ...readPrice(one) })),
    topup: readPrice(told.topup),
    canBuy: told.can_buy === true,
    hasPaidPlan: told.paid_plan === true,
    callsADay: asNumber(told.visitor_calls_a_day),
    usage: asList(told.usage).map((one) => {
      const { ended_at, seconds } = asRecord(one);
      return { endedAt: asText(ended_at), seconds: Math.max(0, asNumber(seconds)) };
    }),
  };
}

export const wholeMinutes = (seconds: number) => Math.max(0, Math.floor(seconds / 60));

export const formatCents = (cents: number, currency: string) =>
  formatPrice(cents / 100, currency.toUpperCase());

export function chipLabel(balance?: Balance): string {
  if (!balance) return t('a:minutesCopy.title');
  const { publicSeconds, trialSeconds } = balance;
  return publicSeconds > 0
    ? t('a:minutesCopy.chip', { minutes: wholeMinutes(publicSeconds) })
    : t('a:minutesCopy.chipTrial', { minutes: wholeMinutes(trialSeconds) });
}
