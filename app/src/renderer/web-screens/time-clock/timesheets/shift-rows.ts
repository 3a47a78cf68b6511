// The shifts of one day while they are edited, in the business's time zone, and the requests to save them.
import { DAY_MS } from '../../../../shared/durations.ts';
import { addDays, zonedParts, zonedToInstant } from '../format.ts';
import type { DayRow, TimeEntry } from '../records.ts';
import { timeClock } from '../routes.ts';

export interface ShiftRow {
  key: string;
  start: string;
  /** Empty for a shift that is still open. */
  end: string;
  /** The break in minutes, as typed. */
  brk: string;
  removed?: boolean;
  /** The stored shift. Missing for a new one. */
  source?: TimeEntry;
}

export const blankRow = (key: string): ShiftRow => ({ key, start: '', end: '', brk: '0' });

export function rowsOf({ entries }: Pick<DayRow, 'entries'>, zone: string): ShiftRow[] {
  const rows = entries.map((source) => rowOf(source, zone));
  return rows.length ? rows : [blankRow('new-0')];
}

const rowOf = (source: TimeEntry, zone: string): ShiftRow => ({
  key: source.id,
  start: zonedParts(source.start_at, zone)?.time ?? '',
  end: zonedParts(source.end_at, zone)?.time ?? '',
  brk: String(source.break_minutes),
  source,
});

/** One request of a save, and the row that it is about. */
export interface EntryChange {
  kind: 'remove' | 'change' | 'add';
  row: ShiftRow;
  body: Record<string, unknown>;
}

const ORDER = { remove: 0, change: 1, add: 2 };

/** The requests in the order in which they are sent. Undefined if a row can't be read: then nothing is sent. */
export function changesOf(rows: ShiftRow[], date: string, zone: string): EntryChange[] | undefined {
  const changes: EntryChange[] = [];
  for (const row of rows) {
    const { source, start, end } = row;
    if (row.removed) {
      if (source) changes.push({ kind: 'remove', row, body: {} });
      continue;
    }
    if (!source && !start && !end) continue;
    const break_minutes = Number(row.brk.trim());
    const isOpen = source && !source.end_at;
    if (!Number.isInteger(break_minutes) || break_minutes < 0 || !start || (!end && !isOpen))
      return undefined;
    const times = timesOn(date, row, zone);
    if (!times.start_at || (end && !times.end_at)) return undefined;
    if (!source) {
      changes.push({ kind: 'add', row, body: { ...times, break_minutes } });
      continue;
    }
    const edits = editsOf(row, zone);
    const later = timesOn(addDays(date, 1), row, zone);
    const isAfterMidnight = edits.end
      ? !!edits.start && !overlap(source, times) && overlap(source, later)
      : !!edits.start && startsNextDay(source, times.start_at);
    const { start_at, end_at } = isAfterMidnight ? later : times;
    const body = {
      ...(edits.start && { start_at }),
      ...(edits.end && { end_at }),
      ...(break_minutes !== source.break_minutes && { break_minutes }),
    };
    // unchanged times keep their stored instant, since converting them again could move them by an hour or a day
    const { start_at: begins, end_at: ends } = { ...source, ...body };
    if ((edits.start || edits.end) && ends && Date.parse(ends) <= Date.parse(begins)) return undefined;
    if (Object.keys(body).length) changes.push({ kind: 'change', row, body });
  }
  return changes.sort((one, other) => ORDER[one.kind] - ORDER[other.kind]);
}

type Times = Pick<TimeEntry, 'start_at' | 'end_at'>;

/** If a shift's end isn't later than its start, it ends on the next day. */
const timesOn = (day: string, { start, end }: ShiftRow, zone: string): Times => ({
  start_at: zonedToInstant(day, start, zone),
  end_at: end && zonedToInstant(end > start ? day : addDays(day, 1), end, zone),
});

/**
 * Whether two shifts overlap. A corrected shift is put on the day on which it overlaps the stored one: 00:30–07:00
 * overlaps a shift that began before midnight only on the next day.
 */
const overlap = (one: Times, other: Times) =>
  Date.parse(one.start_at) < Date.parse(other.end_at) && Date.parse(other.start_at) < Date.parse(one.end_at);

/** Whether the new start makes the shift longer than a day. Then the employee came after midnight, on the next day. */
function startsNextDay({ start_at, end_at }: TimeEntry, newStart: string): boolean {
  const isLonger = (start: string) => Date.parse(end_at) - Date.parse(start) > DAY_MS;
  return isLonger(newStart) && !isLonger(start_at);
}

/** The owner's changes to a stored shift. */
function editsOf(row: ShiftRow, zone: string): Partial<ShiftRow> {
  const before = rowOf(row.source!, zone);
  const { start, end, brk, removed } = row;
  return {
    ...(start !== before.start && { start }),
    ...(end !== before.end && { end }),
    ...(brk !== before.brk && { brk }),
    ...(removed && { removed }),
  };
}

export function sendChange({ kind, row, body }: EntryChange, employee_id: string, reason: string) {
  const id = row.source?.id ?? '';
  if (kind === 'remove') return timeClock.removeEntry(id, { reason });
  if (kind === 'change') return timeClock.changeEntry(id, { ...body, reason });
  return timeClock.addEntry({ employee_id, ...body, reason });
}

/** The rows after a half-failed save: the day as it is now (if `fresh`), with the edits that weren't sent. */
export function rowsAfter(rows: ShiftRow[], sent: EntryChange[], zone: string, fresh?: DayRow): ShiftRow[] {
  const isSent = (row: ShiftRow) => sent.some((change) => change.row === row);
  if (!fresh) return rows.filter((row) => !isSent(row));
  const open = rows.filter((row) => !isSent(row));
  return [
    ...fresh.entries.map((entry) => {
      const edited = open.find(({ source }) => source?.id === entry.id);
      return { ...rowOf(entry, zone), ...(edited && editsOf(edited, zone)) };
    }),
    ...open.filter(({ source }) => !source),
  ];
}
