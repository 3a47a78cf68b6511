// The days that a report covers, in UTC.
import { DAY_MS } from '../../../../shared/durations.ts';
import { dayKey } from '../../../../shared/zoned-time.ts';

export interface Period {
  start: string;
  end: string;
}

const utcDay = (ms: number) => {
  const date = new Date(ms);
  return dayKey({ y: date.getUTCFullYear(), m: date.getUTCMonth() + 1, d: date.getUTCDate() });
};

/** The last thirty days, including today. */
export const latestDays = (now = Date.now()): Period => ({
  start: utcDay(now - 29 * DAY_MS),
  end: utcDay(now),
});

/** Whether the end isn't before the start, and the period is at most a year. */
export function isValidPeriod({ start, end }: Period): boolean {
  const days = (Date.parse(end) - Date.parse(start)) / DAY_MS;
  return days >= 0 && days <= 365;
}
