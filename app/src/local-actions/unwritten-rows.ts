/** Keeps the rows of agents' actions on disk until the activity log has them. */
import type { Note } from '../foundation/leftovers.ts';
import { newStamp, unwrittenRows } from '../owner-files/activity-log.ts';
import type { ActionRow, LocalFacts } from '../shared/records/action.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import type { OutboxAction } from './outbox-action.ts';

const owed = new WeakMap<OutboxAction, { row: ActivityRow; note: Note<ActivityRow> }>();

/**
 * Stores the action's row of the activity log on disk when its effect begins, with an unknown outcome, in case the app
 * is killed.
 */
export function noteBegin(action: OutboxAction, begun: ActionRow) {
  const row = { ...newStamp(), ...begun, outcome_unknown: true } as const;
  owed.set(action, { row, note: unwrittenRows.note(row) });
}

/** Adds to the stored row how to undo a write (`facts`). Call just before the file is replaced. */
export function noteWrite(action: OutboxAction, facts: LocalFacts) {
  const debt = owed.get(action);
  debt?.note.write({ ...debt.row, ...facts });
}

/** Completes the stored row when the outcome is known. The returned function writes the row into the log. */
export function noteOutcome(action: OutboxAction, ended: ActionRow) {
  const debt = owed.get(action);
  const row = debt ? { ...ended, id: debt.row.id } : ended;
  debt?.note.write({ ...newStamp(), ...row });
  return async (record?: (row: ActionRow) => unknown) => {
    await record?.(row);
    debt?.note.drop();
  };
}
