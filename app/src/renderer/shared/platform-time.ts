import { DAY_MS } from '../../shared/durations.ts';

export type PlatformTime = Date | number | string | null | undefined;

const withClock = /^\d{4}-\d\d-\d\dT\d/;
const withZone = /(z|[+-]\d\d:?\d\d)$/i;

/** Reads a time of the platform, which is in UTC if it names no zone. An invalid date if the value isn't a time. */
export function serverDate(value: PlatformTime): Date {
  if (value instanceof Date) return value;
  if (typeof value === 'number') return new Date(value);
  const text = String(value ?? '')
    .trim()
    .replace(' ', 'T');
  // browsers accept almost any text with a number as a date
  if (!/^\d{4}-\d\d/.test(text)) return new Date(NaN);
  return new Date(withClock.test(text) && !withZone.test(text) ? `${text}Z` : text);
}

/** Reads a time of the platform. Undefined if the value isn't a time. */
export function instantOf(value: PlatformTime): Date | undefined {
  const date = serverDate(value);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** Milliseconds for sorting and subtracting; 0 if the value isn't a time. */
export const serverMs = (value: PlatformTime) => serverDate(value).getTime() || 0;

/**
 * How many days of the calendar lie between a time and now: 0 today, 1 yesterday, below 0 in the future. Not counted in
 * hours: a day may have 23 or 25.
 */
export function daysAgo(date: Date, now = new Date()): number {
  const dayOf = (at: Date) => Date.UTC(at.getFullYear(), at.getMonth(), at.getDate()) / DAY_MS;
  return dayOf(now) - dayOf(date);
}

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** A duration in minutes and seconds, such as "0:07" or "75:03". */
export function minutesAndSeconds(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  return `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`;
}

/** Like `minutesAndSeconds`, but with hours from an hour on: "1:15:03". */
export function hoursMinutesSeconds(ms: number): string {
  const minutes = Math.floor(Math.max(0, Math.round(ms / 1000)) / 60);
  if (minutes < 60) return minutesAndSeconds(ms);
  return `${Math.floor(minutes / 60)}:${twoDigits(minutes % 60)}:${minutesAndSeconds(ms).slice(-2)}`;
}
