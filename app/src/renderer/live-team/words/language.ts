// The language that the page speaks: settled at its start, and constant for its life.
import { LANGUAGES, RTL_LANGS } from '../../../shared/languages.ts';
import { storedChoice } from '../../shared/stored-choices.ts';
import { QS } from '../page/environment.ts';
import { str } from '../page/text.ts';

const LANGS: readonly string[] = LANGUAGES.map(([code]) => code);

export let LANG = 'en';
export let RTL = false;
/** The sign of the direction of writing in drawings: -1 on a page that runs from the right. */
export let F = 1;

/** A language tag as one of `LANGS`, else empty. */
function normLang(raw: unknown): string {
  const tag = str(raw).toLowerCase().replaceAll('_', '-');
  const main = tag.split('-')[0] ?? '';
  if (main === 'iw') return 'he';
  if (main === 'pt') return 'pt-br';
  if (LANGS.includes(tag)) return tag;
  return LANGS.includes(main) ? main : '';
}

/** The address wins, then the choice made on the platform's site, then the browser. */
export const wantedLanguage = () =>
  normLang(QS.get('lang')) ||
  normLang(storedChoice('qve2_lang')) ||
  normLang(navigator.languages?.[0] ?? navigator.language) ||
  'en';

export function settleLanguage(code: string) {
  LANG = code;
  RTL = RTL_LANGS.has(code);
  F = RTL ? -1 : 1;
  collator = new Intl.Collator(LANG, { sensitivity: 'base', numeric: true });
  plurals = new Intl.PluralRules(LANG);
}

/** Names in the order of the page's language, numbers in them by their value. */
export let collator = new Intl.Collator('en', { sensitivity: 'base', numeric: true });
let plurals = new Intl.PluralRules('en');

/** The form of a word that goes with this number. */
export const pluralOf = (n: number) => plurals.select(n);
