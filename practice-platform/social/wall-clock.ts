// Local times for series of posts and for suggested times. They are found by trial instead of with the app's own code,
// so that a mistake in that code shows.
import { DAY_MS } from '../../app/src/shared/durations.ts';
const QUARTER = 15 * 60_000;

const clocks = new Map<string, Intl.DateTimeFormat>();

/** Returns a time such as "2026-03-05 09:05". */
function shownAt(ms: number, zone: string) {
  const clock =
    clocks.get(zone) ??
    new Intl.DateTimeFormat('sv-SE', { timeZone: zone, dateStyle: 'short', timeStyle: 'short' });
  clocks.set(zone, clock);
  return clock.format(ms);
}

/** When clocks in the zone show this day and time. A time that a clock change skips moves by an hour. */
export function whenShown(day: string, time: string, zone: string): number {
  const asUtc = Date.parse(`${day}T${time}Z`);
  const isWest = shownAt(asUtc, zone) < `${day} ${time}`;
  const found: number[] = [];
  for (let away = -56; away <= 56; away++) {
    const ms = asUtc + away * QUARTER;
    if (shownAt(ms, zone) === `${day} ${time}`) found.push(ms);
  }
  if (found.length) return isWest ? found[0]! : found.at(-1)!;
  const [hour = 0, minute = '00'] = time.split(':');
  const other = String(Number(hour) + (isWest ? -1 : 1)).padStart(2, '0');
  return whenShown(day, `${other}:${minute}`, zone);
}

export const dayAfter = (day: string, days: number) =>
  new Date(Date.parse(`${day}T12:00Z`) + days * DAY_MS).toISOString().slice(0, 10);

export const dayShownAt = (ms: number, zone: string) => shownAt(ms, zone).slice(0, 10);
