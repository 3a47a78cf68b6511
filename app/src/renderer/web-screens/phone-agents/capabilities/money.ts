import { readAmount } from '../../../words/figures.ts';

const MOST = 100_000_000;

/** Reads an amount in hundredths: "10.05" is 1005. Undefined for anything but an amount from 0.01 to a million. */
export function parseMoneyMinor(text: string): number | undefined {
  const minor = Math.round((readAmount(text.replace(/[.,]$/, '')) ?? NaN) * 100);
  return minor >= 1 && minor <= MOST ? minor : undefined;
}

/** Writes an amount that is given in hundredths: 1050 is "10.5". */
export const moneyText = (minor: number) => String(minor / 100);
