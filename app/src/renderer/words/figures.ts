import { isRightToLeft } from '../../shared/languages.ts';
import { isolate, inOwnDirection } from './isolate.ts';
import { lookupLanguage } from './lookup.ts';

export const formatNumber = (value: number) => value.toLocaleString(lookupLanguage());

const formats = new Map<string, Intl.NumberFormat>();

/** A number with a fixed number of decimals: "9.50", in German "9,50". */
export function fixed(value: number, digits: number, useGrouping = false): string {
  const key = [lookupLanguage(), digits, useGrouping].join();
  const format =
    formats.get(key) ??
    new Intl.NumberFormat(lookupLanguage(), {
      minimumFractionDigits: digits,
      maximumFractionDigits: digits,
      useGrouping,
    });
  formats.set(key, format);
  return format.format(Number(value.toFixed(digits)));
}

/** An amount with its unit, such as "2.5 MB", which right-to-left text would else show as "MB 2.5". */
export function inUnit(amount: number | string, unit: string): string {
  const text = `${amount} ${unit}`;
  return isRightToLeft(lookupLanguage()) ? isolate(text) : text;
}

const centsOf = (amount: number) => (Number.isInteger(amount) ? 0 : 2);

/** An amount in dollars: "$9.50", in German "$9,50". Without `digits`, cents are shown only if there are any. */
export const dollars = (amount: number, digits = centsOf(amount), useGrouping = false) =>
  `$${fixed(amount, digits, useGrouping)}`;

/**
 * Reads an amount as people type it. "2.50" and "2,50" are the same in any language, with or without "$". A separator
 * before three digits groups thousands only if the owner's language uses it so: "1,000" in English, "1.000" in German.
 * Otherwise the result is undefined.
 */
export function readAmount(text: string): number | undefined {
  const typed = text
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace(/^\s*\$|\$\s*$/, '')
    .trim()
    .replace(/(?<=\d)\s(?=\d{3}(?!\d))/g, '');
  const [, sign = ''] = /^[1-9]\d{0,2}([.,٬])\d{3}(?:\1\d{3})*(?!\1|\d)/.exec(typed) ?? [];
  const isParted = sign && formatNumber(1_000_000).includes(sign);
  const amount = isParted ? typed.replaceAll(sign, '') : typed;
  return /^\d+(?:[.,٫]\d{1,2})?$/.test(amount) ? Number(amount.replace(/[,٫]/, '.')) : undefined;
}

/** Arabic writes "79 US$". The added mark keeps the "$" after its letters in right-to-left text. */
export const keepSign = (money: string) => money.replace(/[A-Z]\$/, '$&\u200e');

export const formatMoney = (value: number, language: string, format: Intl.NumberFormatOptions) =>
  keepSign(value.toLocaleString(language, { style: 'currency', ...format }));

/** A price in any currency. Cents are shown only if there are any. */
export function formatPrice(amount: number, currency: string, language = lookupLanguage()): string {
  const digits = centsOf(amount);
  try {
    return formatMoney(amount, language, {
      ...{ currency, minimumFractionDigits: digits, maximumFractionDigits: digits },
    });
  } catch {
    return `$${amount.toFixed(digits)}`; // for a currency that the system doesn't know
  }
}

/** Joins facts into one line. Each is isolated in right-to-left text, or names and dates would swap places. */
export function joined(...facts: (string | false | undefined)[]): string {
  const told = facts.filter((fact): fact is string => Boolean(fact));
  const wouldTurn = told.some(
    (fact, at) => at && endsInLatin.test(told[at - 1]!) && beginsInLatin.test(fact),
  );
  return (wouldTurn && isRightToLeft(lookupLanguage()) ? told.map(inOwnDirection) : told).join(' · ');
}

const endsInLatin = /\p{Script=Latin}[^\p{L}]*$/u;
const beginsInLatin = /^[^\p{L}]*(\p{Script=Latin}|\p{Nd})/u;

/** The arrow between an old and a new value, or between two people, which points in the reading direction. */
export const arrow = () => (document.dir === 'rtl' ? ' ← ' : ' → ');
