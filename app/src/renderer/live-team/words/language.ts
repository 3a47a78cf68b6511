// The language that the page speaks: settled at its start, and constant for its life.
import { isRightToLeft, spokenLanguage } from '../../../shared/languages.ts';
import { storedChoice } from '../../shared/stored-choices.ts';
import { QS } from '../page/environment.ts';

export let LANG = 'en';
export let RTL = false;
/** The sign of the direction of writing in drawings: -1 on a page that runs from the right. */
export let F = 1;

/** The address wins, then the choice made on the platform's site, then the browser. */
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

/** Names in the order of the page's language, numbers in them by their value. */
export let collator = new Intl.Collator('en', { sensitivity: 'base', numeric: true });
let plurals = new Intl.PluralRules('en');

/** The form of a word that goes with this number. */
export const pluralOf = (n: number) => plurals.select(n);
