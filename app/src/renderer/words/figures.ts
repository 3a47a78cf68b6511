import { RTL_LANGS } from '../../shared/languages.ts';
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

const centsOf = (amount: number) => (Number.isInteger(amount) ? 0 : 2);

/** "$9.50", in German "$9,50". Cents show only where there are some, unless `digits` says otherwise. */
export const dollars = (amount: number, digits = centsOf(amount), useGrouping = false) =>
  `$${fixed(amount, digits, useGrouping)}`;

/** Arabic writes "79 US$". The mark keeps the sign behind its letters, where the text runs the other way. */
export const formatMoney = (value: number, language: string, format: Intl.NumberFormatOptions) =>
  value.toLocaleString(language, { style: 'currency', ...format }).replace(/[A-Z]\$/, '$&\u200e');

/** Facts in one line; those that are missing are left out. */
export function joined(...facts: (string | false | undefined)[]): string {
  const told = facts.filter((fact): fact is string => Boolean(fact));
  return told.map((fact, at) => (at ? separatorOf(told[at - 1]!, fact) + fact : fact)).join('');
}

const endsInLatin = /\p{Script=Latin}[^\p{L}]*$/u;
const beginsInLatin = /^[^\p{L}]*(\p{Script=Latin}|\p{Nd})/u;

/** In a line that runs to the left, a Latin name would change places with the date behind it. */
const separatorOf = (before: string, after: string) =>
  RTL_LANGS.has(lookupLanguage()) && endsInLatin.test(before) && beginsInLatin.test(after)
    ? ' \u200f· '
    : ' · ';

/** Between what was and what is, or who asks and who is asked. It points along the text. */
export const arrow = () => (document.dir === 'rtl' ? ' ← ' : ' → ');
