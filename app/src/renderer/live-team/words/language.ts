// The language of the page, set once at the start.
import { isRightToLeft, spokenLanguage } from '../../../shared/languages.ts';
import { storedChoice } from '../../shared/stored-choices.ts';
import { QS } from '../page/environment.ts';

export let LANG = 'en';
export let RTL = false;
/** The writing direction in drawings: 1 for left to right, -1 for right to left. */
export let F = 1;

/** The language to show: from the page's address, else as chosen on the platform's site, else the browser's. */
export const wantedLanguage = () =>
  [QS.get('lang'), storedChoice('qve2_lang'), navigator.languages?.[0] ?? navigator.language]
    .map((tag) => spokenLanguage(tag ?? ''))
    .find(Boolean) ?? 'en';

export function settleLanguage(code: string) {
  LANG = code;
  RTL = isRightToLeft(code);
  F = RTL ? -1 : 1;
  collator = new Intl.Collator(LANG, { sensitivity: 'base', numeric: true });
  plurals = new Intl.PluralRules(LANG);
}

/** Sorts names by the rules of the page's language, and numbers in them by value. */
export let collator = new Intl.Collator('en', { sensitivity: 'base', numeric: true });
let plurals = new Intl.PluralRules('en');

/** The plural form for a number, such as "one" or "other". */
export const pluralOf = (n: number) => plurals.select(n);
