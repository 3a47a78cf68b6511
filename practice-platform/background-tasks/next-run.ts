// Computes when a schedule runs next, in its own time zone.
import { HOUR_MS, MINUTE_MS } from '../../app/src/shared/durations.ts';
import { partsInZone, zonedToDate } from '../../app/src/shared/zoned-time.ts';
import { timeAt } from '../server/routes.ts';

export interface Schedule {
  type?: string;
  time?: string;
  timezone?: string;
  /** Monday is 0. */
  days_of_week?: number[];
  interval_minutes?: number;
  run_at?: string;
}

/** When a schedule runs next; undefined if it never does again. */
export function nextRun(schedule: Schedule): string | undefined {
  const now = Date.now();
  const { type, time = '09:00', timezone = 'UTC', days_of_week = [0, 1, 2, 3, 4, 5, 6], run_at } = schedule;
  const [hour = 9, minute = 0] = time.split(':').map(Number);
  if (type === 'hourly') return timeAt(now + HOUR_MS);
  if (type === 'interval') return timeAt(now + (schedule.interval_minutes || 60) * MINUTE_MS);
  if (type === 'once') {
    const [y = 0, m = 0, d = 0, h = 0, mi = 0] = (run_at ?? '').split(/[-T:]/).map(Number);
    const at = zonedToDate(y, m, d, h, mi, timezone).getTime();
    return at > now ? timeAt(at) : undefined;
  }
  if (type !== 'daily' && type !== 'weekly') return undefined;
  const today = partsInZone(now, timezone);
  for (let ahead = 0; ahead <= 7; ahead++) {
    const at = zonedToDate(today.y, today.m, today.d + ahead, hour, minute, timezone).getTime();
    const weekday = (today.weekday + ahead + 6) % 7;
    if (at > now && (type === 'daily' || days_of_week.includes(weekday))) return timeAt(at);
  }
  return undefined;
}
