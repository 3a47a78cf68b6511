// Money for calls and phone numbers, in whole US cents unless a name says dollars.

import { dollars, readAmount } from '../../../words/figures.ts';

const whole = (cents: number) => dollars(Math.abs(cents) / 100, 2);

export const formatUsdCents = (cents = 0) => `${cents < 0 ? '-' : ''}${whole(cents)}`;

/** A movement of the balance, such as "+$1.50". */
export const formatSignedUsdCents = (cents = 0) => `${cents > 0 ? '+' : cents < 0 ? '-' : ''}${whole(cents)}`;

/** A price per minute, such as "12¢", or "$1.00" from a dollar on. */
export function formatRateCents(cents: number): string {
  const whole = Math.max(0, Math.round(cents));
  return whole < 100 ? `${whole}¢` : formatUsdCents(whole);
}

/** Reads typed dollars; undefined for 0, for a million and more, and for text that is no amount. */
export function parseUsdAmount(text: string): number | undefined {
  const amount = readAmount(text) ?? 0;
  return amount > 0 && amount < 1_000_000 ? amount : undefined;
}

/** The smallest or largest amount that is allowed in a field, such as "$5" or "$2.50". */
export const formatUsdBound = (amount: number) => dollars(amount);
