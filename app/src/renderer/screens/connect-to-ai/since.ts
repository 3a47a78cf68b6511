import { lookupLanguage } from '../../words/lookup.ts';
import { fmtDay } from '../../words/relative-time.ts';

const UNITS = [
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const;

/** How long ago, in the largest fitting unit; after 30 days the date. `at` and `now` are in seconds. */
export function sinceText(at: number, now: number): string {
  const past = Math.max(0, now - at);
  if (past >= 30 * 86_400) return fmtDay(new Date(at * 1000));
  const [unit, seconds] = UNITS.find(([, length]) => past >= length) ?? ['minute', 60];
  const format = new Intl.RelativeTimeFormat(lookupLanguage(), { numeric: 'auto' });
  return format.format(-Math.floor(past / seconds) || 0, unit);
}
