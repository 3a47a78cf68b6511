// What the owner plans for a lead. Its due time is typed in the computer's time zone and stored as an instant.
import { localTimeZone } from '../../../shared/zoned-time.ts';

export { localTimeZone as browserTimeZone };

const two = (number: number) => String(number).padStart(2, '0');

/** "2026-03-27T09:00", as a date-and-time field reads and writes it. Empty for no time and one that can't be read. */
export function toLocalInputTime(time: string | number | Date | null | undefined): string {
  const date = new Date(time || NaN);
  if (Number.isNaN(date.getTime())) return '';
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())];
  return `${day.join('-')}T${two(date.getHours())}:${two(date.getMinutes())}`;
}

/** Fails with "invalid_local_time" for a day that the month doesn't have, and for the hour that the clock skips. */
export function fromLocalInputTime(text: string): string {
  if (!text) return '';
  const date = new Date(text);
  if (toLocalInputTime(date) !== text) throw new Error('invalid_local_time');
  return date.toISOString();
}

export function daysAheadAtNine(days: number, from = new Date()): string {
  const day = new Date(from);
  day.setDate(day.getDate() + days);
  day.setHours(9, 0, 0, 0);
  return toLocalInputTime(day);
}

/** A due time that wasn't touched keeps its seconds. */
export const dueTimeForSave = (text: string, stored: string | null | undefined): string =>
  text === toLocalInputTime(stored) ? (stored ?? '') : fromLocalInputTime(text);

interface FollowedUp {
  status: string;
  notes: string;
  next_step: string;
  due_at?: string | null;
}

/** What can be edited of a lead, and is compared with it. */
export const leadEditForm = ({ status, notes, next_step, due_at }: FollowedUp) => ({
  status,
  notes,
  next_step,
  due_at: toLocalInputTime(due_at),
});

interface Assessed {
  score?: number | null;
  coverage: number;
  rubric?: unknown;
}

/** How an assessment differs from the one before it. */
export function compareAssessments(newer: Assessed | undefined, older: Assessed | undefined) {
  if (!newer || !older) return undefined;
  const hasScores = typeof newer.score === 'number' && typeof older.score === 'number';
  return {
    score: hasScores ? newer.score! - older.score! : undefined,
    coverage: newer.coverage - older.coverage,
    sameRubric: JSON.stringify(newer.rubric) === JSON.stringify(older.rubric),
  };
}
