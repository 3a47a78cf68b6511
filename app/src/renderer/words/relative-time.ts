import { serverDate, type PlatformTime } from '../shared/platform-time.ts';
import { lookupLanguage, t } from './lookup.ts';

/** For what is planned: a day and a month that were taken for each other are seen. */
export const IN_WORDS = { dateStyle: 'full', timeStyle: 'short' } as const;

const styles = {
  clock: { hour: '2-digit', minute: '2-digit' },
  day: { day: 'numeric', month: 'short' },
  dayAndYear: { day: 'numeric', month: 'short', year: 'numeric' },
  full: IN_WORDS,
} as const;

/** Making a format costs far more than using it, and lists ask for one time a row. */
const formats = new Map<string, Intl.DateTimeFormat>();

/** The time of day for today, "yesterday", else day and month. Empty for what is no time. */
export function relTime(value: PlatformTime, now = new Date()): string {
  const date = serverDate(value);
  if (!value || Number.isNaN(date.getTime())) return '';
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  if (date.toDateString() === yesterday.toDateString()) return t('yesterday');
  return format(date.toDateString() === now.toDateString() ? 'clock' : 'day').format(date);
}

/** The time of day; before it the day unless that is today, with its year unless that is this one. */
export function messageTime(ms: number, now = new Date()): string {
  const date = new Date(ms);
  const clock = format('clock').format(date);
  if (date.toDateString() === now.toDateString()) return clock;
  return `${format(date.getFullYear() === now.getFullYear() ? 'day' : 'dayAndYear').format(date)} ${clock}`;
}

/** Day, short month and year; a day without a time is that day wherever the owner is. Empty for what is no time. */
export function shortDate(value: string): string {
  const date = isDay(value) ? new Date(`${value}T12:00`) : serverDate(value);
  return Number.isNaN(date.getTime()) ? '' : format('dayAndYear').format(date);
}

/** A platform time in the window's language. A day without a time shows none; what is no time stays as it came. */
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
    return date.toLocaleString(); // such as a zone that this system doesn't know
  }
}

const isDay = (value: PlatformTime) => typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value);

export const fullTime = (ms: number) => format('full').format(ms);

const format = (style: keyof typeof styles) => formatOf(style, styles[style]);

function formatOf(name: string, options: Intl.DateTimeFormatOptions) {
  const key = `${lookupLanguage()} ${name}`;
  const known = formats.get(key) ?? new Intl.DateTimeFormat(lookupLanguage(), options);
  formats.set(key, known);
  return known;
}
