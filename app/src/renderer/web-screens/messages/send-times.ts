// Sending uses three kinds of time: the platform's instants, the same instants in a campaign's time zone, and the text
// of a date field, which is shown as typed, without converting it to another time zone.
import { localTimeZone, toLocalInput, zoneOrUtc } from '../../../shared/zoned-time.ts';
import { instantOf } from '../../shared/platform-time.ts';
import type { IN_WORDS } from '../../words/relative-time.ts';
import { dateFormatter } from '../runtime/formatters.ts';
import type { Speech } from '../runtime/index.ts';

export { localTimeZone };

const style = { dateStyle: 'medium', timeStyle: 'short' } as const;

export function formatInZone(
  value: string,
  timeZone = localTimeZone(),
  lang = 'en',
  how: typeof style | typeof IN_WORDS = style,
): string {
  const instant = instantOf(value);
  return instant ? dateFormatter(lang, { ...how, timeZone: zoneOrUtc(timeZone) }).format(instant) : '—';
}

/** The text for a date field; empty if `value` is no time. */
export function toZonedInputValue(value: string, timeZone = localTimeZone()): string {
  const instant = instantOf(value);
  return instant ? toLocalInput(instant, zoneOrUtc(timeZone)) : '';
}

/** The text of a date field in words. Formatted in UTC, so that the time stays as typed on every computer. */
export function formatUtcStamp(value: string, lang = 'en'): string {
  const [found, day, time] = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d)/.exec(value) ?? [];
  const stamp = found && new Date(`${day}T${time}Z`);
  if (!stamp || Number.isNaN(stamp.getTime())) return value;
  return dateFormatter(lang, { ...style, timeZone: 'UTC' }).format(stamp);
}

const [HOUR, DAY] = [60, 1440];

/** Tells when a reminder is sent, from the minutes before the event. */
export function describeReminderOffset(minutes: number, { say }: Pick<Speech, 'say'>): string {
  if (minutes === 0) return say('At the event');
  if (minutes === DAY) return say('A day before');
  if (minutes === HOUR) return say('An hour before');
  if (minutes === 1) return say('A minute before');
  if (minutes % DAY === 0) return say('{0} days before', [minutes / DAY]);
  if (minutes % HOUR === 0) return say('{0} hours before', [minutes / HOUR]);
  return say('{0} minutes before', [minutes]);
}

/** Tells when one send of a sequence goes out, before or after its reference date. */
export function describeStepOffset(minutes: number, { say }: Pick<Speech, 'say'>): string {
  if (!minutes || !Number.isFinite(minutes)) return say('At the reference date');
  const size = Math.abs(minutes);
  if (size % DAY === 0)
    return minutes < 0
      ? say('{0} days before the reference date', [size / DAY])
      : say('{0} days after the reference date', [size / DAY]);
  if (size % HOUR === 0)
    return minutes < 0
      ? say('{0} hours before the reference date', [size / HOUR])
      : say('{0} hours after the reference date', [size / HOUR]);
  return minutes < 0
    ? say('{0} minutes before the reference date', [size])
    : say('{0} minutes after the reference date', [size]);
}
