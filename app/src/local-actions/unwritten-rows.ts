/** Keeps the rows of agents' actions on disk until the activity log has them. */
import type { Note } from '../foundation/leftovers.ts';
import { newStamp, unwrittenRows } from '../owner-files/activity-log.ts';
import type { ActionRow, LocalFacts } from '../shared/records/action.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import type { OutboxAction } from './outbox-action.ts';

const owed = new WeakMap<OutboxAction, { row: ActivityRow; note: Note<ActivityRow> }>();

/** Call when the action's effect begins. */
export function noteBegin(action: OutboxAction, begun: ActionRow) {
  const row = { ...newStamp(), ...begun, outcome_unknown: true } as const;
  owed.set(action, { row, note: unwrittenRows.note(row) });
}

/** Call just before a file is replaced; `facts` say how to undo that. */
export function noteWrite(action: OutboxAction, facts: LocalFacts) {
  const debt = owed.get(action);
  debt?.note.write({ ...debt.row, ...facts });
}

/** Call when the outcome is known. The returned function writes the row into the log. */
export function noteOutcome(action: OutboxAction, ended: ActionRow) {
  const debt = owed.get(action);
  const row = debt ? { ...ended, id: debt.row.id } : ended;
  debt?.note.write({ ...newStamp(), ...row });
  return async (record?: (row: ActionRow) => unknown) => {
    await record?.(row);
    debt?.note.drop();
  };
}
