// Money of calls and numbers: whole US cents, unless a name says dollars.

const dollars = (cents: number) => `$${(Math.abs(cents) / 100).toFixed(2)}`;

export const formatUsdCents = (cents = 0) => `${cents < 0 ? '-' : ''}${dollars(cents)}`;

/** A movement: "+$1.50". */
export const formatSignedUsdCents = (cents = 0) =>
  `${cents > 0 ? '+' : cents < 0 ? '-' : ''}${dollars(cents)}`;

/** A price for a minute: "12¢", and from a dollar on "$1.00". */
export function formatRateCents(cents: number): string {
  const whole = Math.max(0, Math.round(cents));
  return whole < 100 ? `${whole}¢` : formatUsdCents(whole);
}

/** Dollars as people type them. Nothing for 0, for parts of a cent, and for what is no amount. */
export function parseUsdAmount(text: string): number | undefined {
  const typed = text.trim();
  return /^\d{1,6}(\.\d{1,2})?$/.test(typed) && Number(typed) > 0 ? Number(typed) : undefined;
}

/** The end of a range, in dollars: "$5", "$2.50". */
export const formatUsdBound = (amount: number) => `$${Number.isInteger(amount) ? amount : amount.toFixed(2)}`;
