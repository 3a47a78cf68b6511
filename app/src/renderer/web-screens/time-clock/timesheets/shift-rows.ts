// The shifts of one day as they are edited, and the calls that an edit needs. What the owner types is the wall clock of
// that day in the business's zone.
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
  /** Nothing for a new shift. */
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

/** One call of a save, and the row that it is for. */
export interface EntryChange {
  kind: 'remove' | 'change' | 'add';
  row: ShiftRow;
  body: Record<string, unknown>;
}

const ORDER = { remove: 0, change: 1, add: 2 };

/** In the order in which they are sent. Nothing when a row can't be read: then none may be sent. */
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
    const start_at = zonedToInstant(date, start, zone);
    // an exit that isn't later than the entry belongs to the next day
    const end_at = end && zonedToInstant(end > start ? date : addDays(date, 1), end, zone);
    if (!start_at || (end && !end_at)) return undefined;
    if (!source) changes.push({ kind: 'add', row, body: { start_at, end_at, break_minutes } });
    else {
      const body = changed(rowOf(source, zone), { row, start_at, end_at, break_minutes });
      if (Object.keys(body).length) changes.push({ kind: 'change', row, body });
    }
  }
  return changes.sort((one, other) => ORDER[one.kind] - ORDER[other.kind]);
}

interface Now {
  row: ShiftRow;
  start_at: string;
  end_at: string;
  break_minutes: number;
}

/** A new entry time can move the exit to another day, though its clock time is the same. */
function changed(before: ShiftRow, { row, start_at, end_at, break_minutes }: Now) {
  const source = before.source!;
  const body: Record<string, unknown> = {};
  const hasNewStart = row.start !== before.start;
  const hasMovedEnd = hasNewStart && Math.abs(Date.parse(end_at) - Date.parse(source.end_at)) >= 60_000;
  if (hasNewStart) body.start_at = start_at;
  if (end_at && (row.end !== before.end || hasMovedEnd)) body.end_at = end_at;
  if (break_minutes !== source.break_minutes) body.break_minutes = break_minutes;
  return body;
}

export function sendChange({ kind, row, body }: EntryChange, employee_id: string, reason: string) {
  const id = row.source?.id ?? '';
  if (kind === 'remove') return timeClock.removeEntry(id, { reason });
  if (kind === 'change') return timeClock.changeEntry(id, { ...body, reason });
  return timeClock.addEntry({ employee_id, ...body, reason });
}

/**
 * What is left to do after a save that stopped half-way: the day as it is now, with the edits that weren't sent. Without
 * a fresh day only what was sent is taken off.
 */
export function rowsAfter(rows: ShiftRow[], sent: EntryChange[], zone: string, fresh?: DayRow): ShiftRow[] {
  const isSent = (row: ShiftRow) => sent.some((change) => change.row === row);
  if (!fresh) return rows.filter((row) => !isSent(row));
  const open = rows.filter((row) => !isSent(row));
  return [
    ...fresh.entries.map((entry) => {
      const edited = open.find(({ source }) => source?.id === entry.id);
      return edited ? { ...edited, source: entry } : rowOf(entry, zone);
    }),
    ...open.filter(({ source }) => !source),
  ];
}
