/** From the start of an effect until its row is in the activity log, the row is noted. After a kill the next start writes it. */
import { leftovers, type Note } from '../foundation/leftovers.ts';
import { newStamp, recordUnlessThere } from '../owner-files/activity-log.ts';
import type { ActionRow, LocalFacts } from '../shared/records/action.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import type { OutboxAction } from './outbox-action.ts';

export const owedRows = leftovers<ActivityRow>('activity-row', recordUnlessThere);

const owed = new WeakMap<OutboxAction, { row: ActivityRow; note: Note<ActivityRow> }>();

/** The effect begins. */
export function oweRow(action: OutboxAction, begun: ActionRow) {
  const row = { ...newStamp(), ...begun, outcome_unknown: true } as const;
  owed.set(action, { row, note: owedRows.note(row) });
}

/** A file is about to be replaced, and this is the way back. */
export function noteWrite(action: OutboxAction, facts: LocalFacts) {
  const debt = owed.get(action);
  debt?.note.write({ ...debt.row, ...facts });
}

/** The outcome is known. Answers the function that hands the row to the log. */
export function settleRow(action: OutboxAction, ended: ActionRow) {
  const debt = owed.get(action);
  const row = debt ? { ...ended, id: debt.row.id } : ended;
  debt?.note.write({ ...newStamp(), ...row });
  return async (record?: (row: ActionRow) => unknown) => {
    await record?.(row);
    debt?.note.drop();
  };
}
