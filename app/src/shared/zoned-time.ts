// Converts between moments and local times. Throws a RangeError for an unknown zone (see `zoneOrUtc`) or invalid date.

export interface WallClock {
  y: number;
  /** The month, from 1 to 12. */
  m: number;
  d: number;
  h: number;
  mi: number;
  s: number;
  /** The day of the week; 0 is Sunday. */
  weekday: number;
}

/** The formatters by time zone, which are kept, since making one is slow. */
const readers = new Map<string, Intl.DateTimeFormat>();

function readerOf(timeZone: string) {
  const reader =
    readers.get(timeZone) ??
    new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
  readers.set(timeZone, reader);
  return reader;
}

export function partsInZone(instant: Date | number, zone: string): WallClock {
  const parts = readerOf(zone).formatToParts(instant);
  const part = (wanted: string) => Number(parts.find(({ type }) => type === wanted)?.value);
  const [y, m, d] = [part('year'), part('month'), part('day')];
  const weekday = new Date(Date.UTC(y, m - 1, d)).getUTCDay();
  return { y, m, d, h: part('hour'), mi: part('minute'), s: part('second'), weekday };
}

/** The difference between the zone's time and UTC in milliseconds, positive east of Greenwich. */
export function zoneOffsetAt(ms: number, zone: string): number {
  const { y, m, d, h, mi, s } = partsInZone(ms, zone);
  return Date.UTC(y, m - 1, d, h, mi, s) - Math.floor(ms / 1000) * 1000;
}

/**
 * The moment of a local time. A time that occurs twice, because the clocks are set back, stands for the later moment in
 * zones east of Greenwich, and for the earlier one west of it. A time that is skipped, because the clocks are set
 * forward, is moved by an hour: forward east of Greenwich, and back west of it.
 */
export function zonedToDate(y: number, m: number, d: number, h: number, mi: number, zone: string): Date {
  const asUtc = Date.UTC(y, m - 1, d, h, mi);
  const near = asUtc - zoneOffsetAt(asUtc, zone);
  return new Date(asUtc - zoneOffsetAt(near, zone));
}

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** The date as text, such as "2026-03-05". */
export const dayKey = ({ y, m, d }: Pick<WallClock, 'y' | 'm' | 'd'>) =>
  `${y}-${twoDigits(m)}-${twoDigits(d)}`;

/** The time as text, such as "09:05". */
export const hhmm = ({ h, mi }: Pick<WallClock, 'h' | 'mi'>) => `${twoDigits(h)}:${twoDigits(mi)}`;

/** The value of a date-and-time field, such as "2026-03-05T09:05". */
export function toLocalInput(instant: Date | number, zone: string): string {
  const clock = partsInZone(instant, zone);
  return `${dayKey(clock)}T${hhmm(clock)}`;
}

/** The moment that a date-and-time field contains. Undefined if the field is empty or incomplete. */
export function fromLocalInput(value: string, zone: string): Date | undefined {
  const [found, y, m, d, h, mi] = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d)/.exec(value) ?? [];
  return found ? zonedToDate(Number(y), Number(m), Number(d), Number(h), Number(mi), zone) : undefined;
}

export const localTimeZone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';

/** The date in the owner's time zone, such as "2026-03-05": today's, or that of `daysLater` days after today. */
export function localDay(daysLater = 0, now = new Date()): string {
  const noon = new Date(now.getFullYear(), now.getMonth(), now.getDate() + daysLater, 12);
  return dayKey(partsInZone(noon, localTimeZone()));
}

export function isTimeZone(value: unknown): value is string {
  try {
    return typeof value === 'string' && !!readerOf(value);
  } catch {
    return false;
  }
}

export const zoneOrUtc = (zone: unknown) => (isTimeZone(zone) ? zone : 'UTC');
