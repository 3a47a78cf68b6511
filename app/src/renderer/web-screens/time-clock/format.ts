// Formats dates, times and figures of a business in the screen's language. Empty for values that can't be read.
//
// A date is "2025-03-28", a month "2025-03", a clock time "9:00". They have no time zone, so they are formatted in UTC,
// a date as noon of that day. Day 0 of the week is Monday.
import {
  dayKey,
  hhmm,
  partsInZone,
  toLocalInput,
  zonedToDate,
  zoneOrUtc,
} from '../../../shared/zoned-time.ts';
import { keepSign } from '../../words/figures.ts';
import { instantOf, type PlatformTime } from '../../shared/platform-time.ts';
import { dateFormatter, numberFormatter } from '../runtime/formatters.ts';

/** The local date and time of an instant in a time zone. */
export function zonedParts(value: PlatformTime, zone: string) {
  const instant = instantOf(value);
  if (!instant) return undefined;
  const clock = partsInZone(instant, zoneOrUtc(zone));
  return { date: dayKey(clock), time: hhmm(clock) };
}

/** Converts a local date and time to an instant, in the platform's format. */
export function zonedToInstant(date: string, time: string, zone: string): string {
  const [y, m, d] = date.split('-').map(Number);
  const [hour = NaN, minute = NaN] = time.split(':').map(Number);
  if (!y || !m || !d || Number.isNaN(hour) || Number.isNaN(minute)) return '';
  return zonedToDate(y, m, d, hour, minute, zoneOrUtc(zone))
    .toISOString()
    .replace(/\.\d+Z$/, '+00:00');
}

export const todayKey = (zone: string) => dayKey(partsInZone(Date.now(), zoneOrUtc(zone)));

/** The current time as the value of a date-and-time field. */
export const nowLocalInput = (zone: string) => toLocalInput(Date.now(), zoneOrUtc(zone));

export const isMonthKey = (value: string) => /^\d{4}-(0[1-9]|1[0-2])$/.test(value);
export const isClockTime = (value: string) => /^\d{1,2}:\d\d$/.test(value);

export function addDays(date: string, days: number): string {
  const moved = new Date(`${date}T12:00Z`);
  moved.setUTCDate(moved.getUTCDate() + days);
  return moved.toISOString().slice(0, 10);
}

export function addMonths(month: string, count: number): string {
  const moved = new Date(`${month}-01T12:00Z`);
  moved.setUTCMonth(moved.getUTCMonth() + count);
  return moved.toISOString().slice(0, 7);
}

const CLOCK = { hour: 'numeric', minute: '2-digit' } as const;

export function formatClock(value: PlatformTime, language: string, zone: string): string {
  const instant = instantOf(value);
  return instant ? dateFormatter(language, { ...CLOCK, timeZone: zoneOrUtc(zone) }).format(instant) : '';
}

/** A time as text: only the time of day if it is today, else with the date. */
export function formatSince(value: PlatformTime, language: string, zone: string, today: string): string {
  const instant = instantOf(value);
  if (!instant) return '';
  if (zonedParts(instant, zone)?.date === today) return formatClock(instant, language, zone);
  const options = { weekday: 'short', day: 'numeric', month: 'short', ...CLOCK } as const;
  return dateFormatter(language, { ...options, timeZone: zoneOrUtc(zone) }).format(instant);
}

const inUtc = (text: string, language: string, options: Intl.DateTimeFormatOptions) => {
  const date = new Date(text);
  if (Number.isNaN(date.getTime())) return '';
  return dateFormatter(language, { ...options, timeZone: 'UTC' }).format(date);
};

/** Formats "9:00" or "09:00:00" for the language. */
export function formatWallTime(time: string, language: string): string {
  const [found, hour = '', minute] = /^(\d{1,2}):(\d\d)/.exec(time) ?? [];
  return found ? inUtc(`2024-01-01T${hour.padStart(2, '0')}:${minute}Z`, language, CLOCK) : '';
}

const SHORT_DATE: Intl.DateTimeFormatOptions = { weekday: 'short', day: 'numeric', month: 'short' };

export const formatDateKey = (date: string, language: string, options = SHORT_DATE) =>
  inUtc(`${date}T12:00Z`, language, options);

export function formatDateRange(from: string, to: string, language: string): string {
  const options = { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' } as const;
  const [first, last] = [new Date(`${from}T12:00Z`), new Date(`${to || from}T12:00Z`)];
  if (Number.isNaN(first.getTime()) || Number.isNaN(last.getTime())) return '';
  return dateFormatter(language, options).formatRange(first, last);
}

export const formatMonth = (month: string, language: string) =>
  inUtc(`${month}-15T00:00Z`, language, { month: 'long', year: 'numeric' });

export const formatNumber = (value: number, language: string, options?: Intl.NumberFormatOptions) =>
  Number.isFinite(value) ? numberFormatter(language, options).format(value) : '';

/** Writes minutes as hours and minutes: 125 is "2:05". */
export function formatMinutes(minutes: number, language: string): string {
  const whole = Math.round(minutes);
  if (!Number.isFinite(whole)) return '';
  const [hours, rest] = [Math.floor(Math.abs(whole) / 60), Math.abs(whole) % 60];
  const twoDigits = numberFormatter(language, { minimumIntegerDigits: 2 }).format(rest);
  return `${whole < 0 ? '-' : ''}${numberFormatter(language).format(hours)}:${twoDigits}`;
}

/** Writes a share in percent: 0.125 is "12.5%". */
export const formatPercent = (fraction: number, language: string) =>
  formatNumber(fraction, language, { style: 'percent', maximumFractionDigits: 1 });

export function formatCents(cents: number, currency: string, language: string): string {
  const code = (currency || 'USD').toUpperCase();
  try {
    return keepSign(numberFormatter(language, { style: 'currency', currency: code }).format(cents / 100));
  } catch {
    // `code` is no known currency
    return `${formatNumber(cents / 100, language, { minimumFractionDigits: 2, maximumFractionDigits: 2 })} ${code}`;
  }
}

/** Writes Israeli and American numbers as is usual there. Only for display: requests send what was typed. */
export function formatPhone(phone: string): string {
  const digits = phone.replace(/[\s().-]/g, '');
  const israeli = /^\+972(\d{8,9})$/.exec(digits)?.[1];
  if (israeli) return `0${israeli}`.replace(/^(\d{2,3})(\d{3})(\d{4})$/, '$1-$2-$3');
  const american = /^\+1(\d{3})(\d{3})(\d{4})$/.exec(digits);
  return american ? `(${american[1]}) ${american[2]}-${american[3]}` : phone.trim();
}

/** Cents as the text of a field: 4550 is "45.5", and 0 is empty. */
export const centsToAmount = (cents: number) => (cents ? String(cents / 100) : '');

const names = new Intl.Collator(undefined, { sensitivity: 'base' });
export const byName = (one: { name: string }, other: { name: string }) => names.compare(one.name, other.name);
