// Money of calls and numbers: whole US cents, unless a name says dollars.

import { dollars, fixed } from '../../../words/figures.ts';

const whole = (cents: number) => dollars(Math.abs(cents) / 100, 2);

export const formatUsdCents = (cents = 0) => `${cents < 0 ? '-' : ''}${whole(cents)}`;

/** A movement: "+$1.50". */
export const formatSignedUsdCents = (cents = 0) => `${cents > 0 ? '+' : cents < 0 ? '-' : ''}${whole(cents)}`;

/** A price for a minute: "12¢", and from a dollar on "$1.00". */
export function formatRateCents(cents: number): string {
  const whole = Math.max(0, Math.round(cents));
  return whole < 100 ? `${whole}¢` : formatUsdCents(whole);
}

/** Dollars as people type them: "2.50", in German also "2,50". Nothing for 0, for parts of a cent, and for no amount. */
export function parseUsdAmount(text: string): number | undefined {
  const [sign = '.'] = fixed(0, 1).match(/\D/) ?? [];
  const typed = text.trim().replace(sign, '.');
  return /^\d{1,6}(\.\d{1,2})?$/.test(typed) && Number(typed) > 0 ? Number(typed) : undefined;
}

/** The end of a range, in dollars: "$5", "$2.50". */
export const formatUsdBound = (amount: number) => dollars(amount);
