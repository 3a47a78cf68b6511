import { daysAgo, serverDate, type PlatformTime } from '../shared/platform-time.ts';
import { lookupLanguage, t } from './lookup.ts';

/** The format for planned times: the month is written out, so that day and month can't be confused. */
export const IN_WORDS = { dateStyle: 'full', timeStyle: 'short' } as const;

const styles = {
  clock: { hour: '2-digit', minute: '2-digit' },
  day: { day: 'numeric', month: 'short' },
  dayAndYear: { day: 'numeric', month: 'short', year: 'numeric' },
  full: IN_WORDS,
} as const;

/** Formats are cached: creating one is slow, and lists format a time for each row. */
const formats = new Map<string, Intl.DateTimeFormat>();

/** The time of day for today, "yesterday", else day and month. Empty if the value isn't a time. */
export function relTime(value: PlatformTime, now = new Date()): string {
  const date = serverDate(value);
  if (!value || Number.isNaN(date.getTime())) return '';
  const days = daysAgo(date, now);
  if (days === 1) return t('yesterday');
  return format(days === 0 ? 'clock' : 'day').format(date);
}

/** The time of day, with the day if it isn't today, and the year if it isn't the present year. */
export function messageTime(ms: number, now = new Date()): string {
  const date = new Date(ms);
  const clock = format('clock').format(date);
  if (date.toDateString() === now.toDateString()) return clock;
  return `${format(date.getFullYear() === now.getFullYear() ? 'day' : 'dayAndYear').format(date)} ${clock}`;
}

/** Day, short month and year. A date without a time is the same in every time zone. Empty if the value isn't a time. */
export function shortDate(value: string): string {
  const date = isDay(value) ? new Date(`${value}T12:00`) : serverDate(value);
  return Number.isNaN(date.getTime()) ? '' : format('dayAndYear').format(date);
}

/** Date and time in the app's language; only the date if `value` has no time. Other texts are returned unchanged. */
export function fmtDate(value: PlatformTime, options?: Intl.DateTimeFormatOptions): string {
  if (!value) return '';
  const date = serverDate(value);
  if (Number.isNaN(date.getTime())) return String(value);
  const style: Intl.DateTimeFormatOptions = isDay(value)
    ? { ...(options ?? { dateStyle: 'medium' }), timeStyle: undefined, timeZone: 'UTC' }
    : (options ?? { dateStyle: 'medium', timeStyle: 'short' });
  try {
    return formatOf(JSON.stringify(style), style).format(date);
  } catch {
    return date.toLocaleString(); // `options` may name a time zone that this system doesn't know
  }
}

/** Like `fmtDate`, but always without the time. */
export const fmtDay = (value: PlatformTime) => fmtDate(value, { dateStyle: 'medium' });

const isDay = (value: PlatformTime) => typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value);

export const fullTime = (ms: number) => format('full').format(ms);

const format = (style: keyof typeof styles) => formatOf(style, styles[style]);

function formatOf(name: string, options: Intl.DateTimeFormatOptions) {
  const key = `${lookupLanguage()} ${name}`;
  const known = formats.get(key) ?? new Intl.DateTimeFormat(lookupLanguage(), options);
  formats.set(key, known);
  return known;
}
