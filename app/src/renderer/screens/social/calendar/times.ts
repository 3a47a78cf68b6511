// Finds the time for a post that the owner plans or moves on the calendar: never one that has passed.
import { MINUTE_MS } from '../../../../shared/durations.ts';
import { partsInZone, zonedToDate } from '../../../../shared/zoned-time.ts';
import type { Day } from '../rules/calendar-days.ts';

const QUARTER = 15 * MINUTE_MS;

/** The time, rounded up to a quarter of an hour. */
export const quarterAfter = (ms: number) => Math.ceil(ms / QUARTER) * QUARTER;

/** Moves a time that has passed, or is about to pass, to at least a quarter of an hour from now. */
export const ahead = (wanted: number, now = Date.now()) =>
  wanted - now < 5 * MINUTE_MS ? quarterAfter(now + QUARTER) : wanted;

export const timeOn = ({ y, m, d }: Day, h: number, mi: number, zone: string, now?: number) =>
  ahead(zonedToDate(y, m, d, h, mi, zone).getTime(), now);

/** Whether the day has this hour. False for an hour that a clock change skips. */
export function hasHour({ y, m, d }: Day, hour: number, zone: string) {
  const clock = partsInZone(zonedToDate(y, m, d, hour, 0, zone), zone);
  return clock.h === hour && clock.d === d;
}

export const isOver = (at: number) => at - Date.now() < MINUTE_MS;
