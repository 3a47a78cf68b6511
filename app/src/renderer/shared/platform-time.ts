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
