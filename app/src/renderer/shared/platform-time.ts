export type PlatformTime = Date | number | string | null | undefined;

const withClock = /^\d{4}-\d\d-\d\dT\d/;
const withZone = /(z|[+-]\d\d:?\d\d)$/i;

/** The platform writes times in UTC and often without a zone. What is no time gives an invalid date. */
export function serverDate(value: PlatformTime): Date {
  if (value instanceof Date) return value;
  if (typeof value === 'number') return new Date(value);
  const text = String(value ?? '')
    .trim()
    .replace(' ', 'T');
  // the browser would make a date of almost anything with a number in it
  if (!/^\d{4}-\d\d/.test(text)) return new Date(NaN);
  return new Date(withClock.test(text) && !withZone.test(text) ? `${text}Z` : text);
}

/** Nothing for what is no time. */
export function instantOf(value: PlatformTime): Date | undefined {
  const date = serverDate(value);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** For ordering and subtracting: 0 for what is no time. */
export const serverMs = (value: PlatformTime) => serverDate(value).getTime() || 0;

/** 0:07, 2:05, 75:03 */
export function minutesAndSeconds(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
