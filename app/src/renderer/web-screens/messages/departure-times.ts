// Calculates when a campaign's messages go out, from the same record that is sent to the platform.
import { HOUR_MS, MINUTE_MS } from '../../../shared/durations.ts';
import { fromLocalInput, toLocalInput, zoneOrUtc } from '../../../shared/zoned-time.ts';
import type { SendTimes, SequenceStep } from './send-schedule.ts';

interface SentSchedule extends Partial<SendTimes> {
  reference_at?: string;
  sequence_steps?: SequenceStep[];
}

interface Departure {
  /** When the first message goes out. `last` is the same for the last message. Neither time is in the past. */
  first: number;
  last: number;
  /** Planned times that have passed: the platform sends these messages at once. */
  missed: number[];
}

const readerOf = ({ send_window_timezone = '' }: SentSchedule) => {
  const zone = zoneOrUtc(send_window_timezone);
  return (typed = '') => fromLocalInput(typed, zone)?.getTime();
};

const stepTime = (record: SentSchedule, { timing, send_at, offset_minutes = 0 }: SequenceStep) => {
  const read = readerOf(record);
  if (timing !== 'relative') return read(send_at);
  const reference = read(record.reference_at);
  return reference === undefined ? undefined : reference + offset_minutes * MINUTE_MS;
};

/** Times are planned in whole minutes, so the current minute hasn't passed yet. */
const isMissed = (time: number | undefined, now: number) => time !== undefined && time + MINUTE_MS <= now;

/** When a campaign's messages go out; undefined while a time is missing, or if the end lies before the start. */
export function departureOf(record: SentSchedule, now = Date.now()): Departure | undefined {
  const { send_strategy = 'immediate', sequence_steps = [] } = record;
  const read = readerOf(record);
  const start = read(record.send_window_start_at);
  const end = read(record.send_window_end_at);
  const planned =
    send_strategy === 'immediate'
      ? [now]
      : send_strategy === 'sequence'
        ? sequence_steps.map((step) => stepTime(record, step))
        : send_strategy === 'spread' && start === undefined
          ? [now]
          : [start];
  const times = planned.filter((time) => time !== undefined);
  if (!times.length || times.length < planned.length) return undefined;
  const ends =
    send_strategy === 'window' || (send_strategy === 'spread' && end !== undefined)
      ? end
      : send_strategy === 'spread'
        ? times[0]! + Number(record.spread_hours) * HOUR_MS
        : Math.max(...times);
  if (!ends || ends < Math.min(...times)) return undefined;
  return {
    first: Math.max(now, Math.min(...times)),
    last: Math.max(now, ends),
    missed: times.filter((time) => isMissed(time, now)),
  };
}

/** The same form, with the current minute in place of each time that has passed, for an owner who wants to send now. */
export function withPastTimesNow<Form extends SentSchedule>(form: Form): Form {
  const now = Date.now();
  const present = toLocalInput(now, zoneOrUtc(form.send_window_timezone ?? ''));
  if (form.send_strategy === 'sequence')
    return {
      ...form,
      sequence_steps: form.sequence_steps?.map((step) =>
        isMissed(stepTime(form, step), now) ? { ...step, timing: 'absolute', send_at: present } : step,
      ),
    };
  const start = readerOf(form)(form.send_window_start_at);
  return isMissed(start, now) ? { ...form, send_window_start_at: present } : form;
}
