// Defaults that follow from a business's rule set.
import { languageOf } from '../../../shared/languages.ts';
import type { RuleSetInfo, Schedule, TimeClockSettings } from './records.ts';
import { has, t } from './words.ts';

type Settings = TimeClockSettings | undefined;

const isIsraeli = (ruleset = '') => ruleset.startsWith('il');
const isAmerican = (ruleset = '') => ruleset.startsWith('us');

export const CURRENCY_CHOICES =
  'ILS USD EUR GBP CAD AUD CHF BRL MXN PLN RUB TRY JPY KRW CNY INR PKR AED SAR EGP ZAR'.split(' ');

export function defaultCurrency(settings: Settings, language: string): string {
  if (isIsraeli(settings?.ruleset)) return 'ILS';
  if (isAmerican(settings?.ruleset)) return 'USD';
  return languageOf(language)?.currency ?? 'USD';
}

/** The week's first day, with 0 for Monday: as set, else Sunday (6) in Israel and the United States, else Monday. */
export const weekStartOf = (settings: Settings) =>
  settings?.week_start ?? (isIsraeli(settings?.ruleset) || isAmerican(settings?.ruleset) ? 6 : 0);

/** The numbers of the seven days, beginning with `start`. */
export const weekOrder = (start: number) =>
  Array.from({ length: 7 }, (_, at) => ((((Number.isInteger(start) ? start : 0) + at) % 7) + 7) % 7);

export const WORKING_DAY = { start: '09:00', end: '17:00' };

export function defaultSchedule(settings: Settings): Schedule {
  const sixDays = [6, 0, 1, 2, 3, 4];
  const days =
    settings?.ruleset === 'il6'
      ? sixDays
      : isIsraeli(settings?.ruleset)
        ? sixDays.slice(0, 5)
        : sixDays.slice(1);
  return Object.fromEntries(days.map((day) => [day, WORKING_DAY]));
}

export const BUILTIN_RULESETS = ['il', 'il6', 'us_flsa', 'us_ca', 'generic'];

export function ruleSetLabel(id: string, known: RuleSetInfo[] = []): string {
  const word = `rs_${id}`;
  if (has(word)) return t(word);
  return known.find((one) => one.id === id)?.label_en || id;
}

export const ABSENCE_KINDS = ['vacation', 'sick', 'reserve', 'holiday', 'unpaid', 'other'];
