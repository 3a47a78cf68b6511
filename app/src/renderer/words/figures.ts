import { isRightToLeft } from '../../shared/languages.ts';
import { isolate, isolated } from './isolated.ts';
import { lookupLanguage } from './lookup.ts';

export const formatNumber = (value: number) => value.toLocaleString(lookupLanguage());

const formats = new Map<string, Intl.NumberFormat>();

/** With so many decimals: "9.50", in German "9,50". */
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

/** "2.5 MB", which a line that runs to the left would turn into "MB 2.5". */
export function inUnit(amount: number | string, unit: string): string {
  const text = `${amount} ${unit}`;
  return isRightToLeft(lookupLanguage()) ? isolate(text) : text;
}

const centsOf = (amount: number) => (Number.isInteger(amount) ? 0 : 2);

/** "$9.50", in German "$9,50". Cents show only where there are some, unless `digits` says otherwise. */
export const dollars = (amount: number, digits = centsOf(amount), useGrouping = false) =>
  `$${fixed(amount, digits, useGrouping)}`;

/**
 * An amount as people type it: "2.50" and "2,50" are the same anywhere, with or without "$". A sign before three digits
 * parts thousands where the owner's language writes them so: "1,000" in English, "1.000" in German. Elsewhere it could
 * mean either, and nothing is read.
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

/** Arabic writes "79 US$". The mark keeps the sign behind its letters, where the text runs the other way. */
export const keepSign = (money: string) => money.replace(/[A-Z]\$/, '$&\u200e');

export const formatMoney = (value: number, language: string, format: Intl.NumberFormatOptions) =>
  keepSign(value.toLocaleString(language, { style: 'currency', ...format }));

/**
 * Facts in one line; those that are missing are left out. In a line that runs to the left, a Latin name would change places
 * with the date behind it, so there each fact stands by itself.
 */
export function joined(...facts: (string | false | undefined)[]): string {
  const told = facts.filter((fact): fact is string => Boolean(fact));
  const wouldTurn = told.some(
    (fact, at) => at && endsInLatin.test(told[at - 1]!) && beginsInLatin.test(fact),
  );
  return (wouldTurn && isRightToLeft(lookupLanguage()) ? told.map(isolated) : told).join(' · ');
}

const endsInLatin = /\p{Script=Latin}[^\p{L}]*$/u;
const beginsInLatin = /^[^\p{L}]*(\p{Script=Latin}|\p{Nd})/u;

/** Between what was and what is, or who asks and who is asked. It points along the text. */
export const arrow = () => (document.dir === 'rtl' ? ' ← ' : ' → ');
