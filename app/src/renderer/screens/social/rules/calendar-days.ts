// The days that a calendar shows, in the time zone of the owner's posts.
import { DAY_MS } from '../../../../shared/durations.ts';
import { dayKey, partsInZone, zonedToDate, type WallClock } from '../../../../shared/zoned-time.ts';

export interface Day extends WallClock {
  key: string;
  /** When the day begins in the calendar's time zone. */
  start: Date;
}

export type WeekStart = 0 | 1;

/** A list of `count` days. With `weekStart`, the list begins with the first day of the anchor's week. */
export function dayList(anchor: Date | number, zone: string, count: number, weekStart?: WeekStart): Day[] {
  const { y, m, d, weekday } = partsInZone(anchor, zone);
  const back = weekStart === undefined ? 0 : (weekday - weekStart + 7) % 7;
  // counted from noon to noon, so that a clock change never leads to another date
  const noon = zonedToDate(y, m, d, 12, 0, zone).getTime();
  return Array.from({ length: count }, (_, at) => {
    const clock = partsInZone(noon + (at - back) * DAY_MS, zone);
    return { ...clock, key: dayKey(clock), start: zonedToDate(clock.y, clock.m, clock.d, 0, 0, zone) };
  });
}

/** Noon in the zone, `days` days after the given date. */
export const noonOf = ({ y, m, d }: Pick<WallClock, 'y' | 'm' | 'd'>, zone: string, days = 0) =>
  zonedToDate(y, m, d + days, 12, 0, zone).getTime();

/** Four to six whole weeks that cover the anchor's month. */
export function monthGrid(anchor: Date | number, zone: string, weekStart: WeekStart = 0) {
  const { y, m } = partsInZone(anchor, zone);
  const cells = dayList(zonedToDate(y, m, 1, 12, 0, zone), zone, 42, weekStart).map((day) => ({
    ...day,
    inMonth: day.m === m,
  }));
  while (cells.length > 28 && cells.slice(-7).every(({ inMonth }) => !inMonth)) cells.length -= 7;
  return cells;
}

/** The same day of another month at noon, or that month's last day. */
export function shiftMonth(anchor: Date | number, zone: string, months: number): Date {
  const { y, m, d } = partsInZone(anchor, zone);
  const lastDay = new Date(Date.UTC(y, m + months, 0)).getUTCDate();
  const first = new Date(Date.UTC(y, m - 1 + months, 1));
  return zonedToDate(first.getUTCFullYear(), first.getUTCMonth() + 1, Math.min(d, lastDay), 12, 0, zone);
}
