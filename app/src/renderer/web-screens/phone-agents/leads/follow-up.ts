// How the owner follows up a lead. A due time is an instant on the platform, and local time in the form.
import { serverDate } from '../../../shared/platform-time.ts';
import {
  dayKey,
  fromLocalInput,
  localTimeZone,
  partsInZone,
  toLocalInput,
} from '../../../../shared/zoned-time.ts';
import type { AssessmentResult, FollowUp, VoiceLead } from './records.ts';

export const editorTimeZone = localTimeZone;

/** A time as the value of a date-and-time field; empty if there is none. */
export function localDateTimeValue(time: string, zone = localTimeZone()): string {
  const date = serverDate(time);
  return Number.isNaN(date.getTime()) ? '' : toLocalInput(date, zone);
}

/** The instant of a typed local time. Throws for a time that doesn't exist, in the hour skipped in spring. */
export function localValueToInstant(value: string, zone = localTimeZone()): string {
  if (!value) return '';
  const instant = fromLocalInput(value, zone);
  if (!instant || toLocalInput(instant, zone) !== value) throw new Error('invalid_local_time');
  return instant.toISOString();
}

export function daysAheadAtNine(days: number, zone = localTimeZone(), from = new Date()): string {
  const { y, m, d } = partsInZone(from, zone);
  const day = new Date(Date.UTC(y, m - 1, d + days));
  return `${dayKey({ y: day.getUTCFullYear(), m: day.getUTCMonth() + 1, d: day.getUTCDate() })}T09:00`;
}

/**
 * Sends an unchanged time as it was stored. The form shows no seconds and, when an hour repeats in autumn, not which of
 * the two hours is meant.
 */
export const dueAtForSave = (value: string, stored: string, zone = localTimeZone()): string =>
  value === localDateTimeValue(stored, zone) ? stored : localValueToInstant(value, zone);

export const followUpForm = ({ status, notes, next_step, due_at }: VoiceLead): FollowUp => ({
  status,
  notes,
  next_step,
  due_at: localDateTimeValue(due_at),
});

/** The difference between two assessments. */
export function assessmentDelta(newer?: AssessmentResult, older?: AssessmentResult) {
  if (!newer || !older) return undefined;
  return {
    score: newer.score === undefined || older.score === undefined ? undefined : newer.score - older.score,
    coverage: newer.coverage - older.coverage,
    sameRubric: JSON.stringify(newer.rubric) === JSON.stringify(older.rubric),
  };
}
