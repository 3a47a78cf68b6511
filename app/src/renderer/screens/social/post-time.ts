// Writes the times of posts in the time zone from the social hub's settings, and all other times in the computer's.
import { hhmm, localTimeZone, partsInZone } from '../../../shared/zoned-time.ts';
import { serverDate } from '../../shared/platform-time.ts';
import { fmtDate } from '../host/index.ts';

const DAY = { day: 'numeric', month: 'short' } as const;
const STYLE = { ...DAY, hour: '2-digit', minute: '2-digit' } as const;

const isTime = (at: string | number) => !!at && !Number.isNaN(serverDate(at).getTime());

/** The day and time of a post, as in the calendar: 17:05. Names the zone if the computer has another one. */
export const postTime = (at: string | number, zone: string): string =>
  isTime(at)
    ? fmtDate(at, {
        ...STYLE,
        hourCycle: 'h23',
        timeZone: zone,
        ...(zone !== localTimeZone() && { timeZoneName: 'short' }),
      })
    : '';

/** The time of a post with weekday, day, month and year. Names the zone if the computer has another one. */
export const plannedTime = (at: number, zone: string): string =>
  fmtDate(at, {
    ...{ weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' },
    ...{ hour: '2-digit', minute: '2-digit', hourCycle: 'h23', timeZone: zone },
    ...(zone !== localTimeZone() && { timeZoneName: 'short' }),
  });

export const clockTime = (at: number, zone: string): string => (at ? hhmm(partsInZone(at, zone)) : '');

export const ownTime = (at: string): string => (isTime(at) ? fmtDate(at, STYLE) : '');

/** A day as text, the same in every time zone. */
export const dayText = (
  { y, m, d }: { y: number; m: number; d: number },
  style: Intl.DateTimeFormatOptions = DAY,
): string => fmtDate(Date.UTC(y, m - 1, d), { ...style, timeZone: 'UTC' });

export const fullDay = (day: Parameters<typeof dayText>[0]): string =>
  dayText(day, { weekday: 'long', day: 'numeric', month: 'long' });
