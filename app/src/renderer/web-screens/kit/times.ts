// Times and figures in the screen's language, which may differ from the window's. The platform's times without a zone
// are UTC. A time that can't be read is shown as it came, or as a dash.
import { DAY_MS } from '../../../shared/durations.ts';
import { instantOf } from '../../shared/platform-time.ts';
import { ageFormatter, dateFormatter, numberFormatter } from '../runtime/formatters.ts';

const MONDAY = Date.UTC(2024, 0, 1);

/** The name of a day of the week. Day 0 is Monday. */
export const weekdayName = (day: number, lang: string, weekday: 'long' | 'short' | 'narrow' = 'long') =>
  dateFormatter(lang, { weekday, timeZone: 'UTC' }).format(MONDAY + day * DAY_MS);

/** A time of the platform as day and time of day. */
export function formatPlatformTime(value: string, lang: string, { seconds = false } = {}): string {
  const date = instantOf(value);
  const style = { dateStyle: 'medium', timeStyle: seconds ? 'medium' : 'short' } as const;
  return date ? dateFormatter(lang, style).format(date) : value.trim();
}

export const formatTimeOrDash = (value: string, lang: string) => formatPlatformTime(value, lang) || '—';

/** The time of a message: the time of day if it is from today, else the date. */
export function formatMessageTime(value: string, lang: string, now = new Date()): string {
  const date = instantOf(value);
  if (!date) return value.slice(11, 16) || value.slice(0, 10);
  const isToday = date.toDateString() === now.toDateString();
  const style = isToday
    ? ({ hour: '2-digit', minute: '2-digit' } as const)
    : ({ month: 'short', day: 'numeric' } as const);
  return dateFormatter(lang, style).format(date);
}

export function formatDateOrDash(value: string, lang: string, { time = false } = {}): string {
  const date = instantOf(value);
  return date
    ? dateFormatter(lang, { dateStyle: 'medium', ...(time && { timeStyle: 'short' }) }).format(date)
    : '—';
}

/** A day without a time, such as "2026-12-04", in words. It is the same day in every time zone. */
export function formatDay(day: string, lang: string): string {
  const date = new Date(`${day}T00:00Z`);
  return Number.isNaN(date.getTime())
    ? day
    : dateFormatter(lang, { dateStyle: 'medium', timeZone: 'UTC' }).format(date);
}

/** How long ago a time was, such as "yesterday" or "2 months ago". */
export function relativeAge(value: string, lang: string, now = Date.now()): string {
  const date = instantOf(value);
  if (!date) return '—';
  const days = Math.max(0, Math.floor((now - date.getTime()) / DAY_MS));
  const [amount, unit] =
    days >= 365
      ? ([Math.floor(days / 365), 'year'] as const)
      : days >= 30
        ? ([Math.floor(days / 30), 'month'] as const)
        : ([days, 'day'] as const);
  return ageFormatter(lang, { numeric: 'auto' }).format(-amount, unit);
}

export const formatCount = (value: number | undefined, lang: string) =>
  numberFormatter(lang).format(value || 0);
