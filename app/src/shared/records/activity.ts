// Entries of the activity log, which lists what agents did on this computer.
import type { ActionOrigin, ActionStatus, ActionTrail, LocalFacts } from './action.ts';
import type { RestoreCounts } from './restore.ts';

/** An agent's action, or something that the owner did with its result, such as a restore. */
export interface ActivityEntry extends Partial<ActionOrigin>, Partial<ActionTrail>, LocalFacts {
  type: 'action' | 'session' | 'restore';
  owner_id: string;
  kind: string;
  /** A control session has a row for its start and one for its end. */
  status: ActionStatus | 'started' | 'ended';
  error?: string;
  /** The app ended during the action, which may or may not have taken effect. */
  outcome_unknown?: true;
  /** The result of a restore. */
  detail?: string;
  counts?: RestoreCounts;
  session_id?: string;
  steps?: number;
}

export interface ActivityRow extends ActivityEntry {
  id: string;
  /** ISO 8601. */
  at: string;
}

export interface ListedActivity extends ActivityRow {
  /** Empty unless it was undone. */
  undone_at: string;
  can_undo: boolean;
}

export interface ActivityQuery {
  limit?: number;
  agentId?: string;
}

export type UndoRefusal =
  'not_found' | 'already_undone' | 'nothing_to_undo' | 'changed_since' | 'io_error' | 'backup_gone';

export type UndoAnswer =
  | { ok: true; restored: 'previous' | 'removed'; saved_path: string }
  | { ok: false; reason: UndoRefusal; detail?: string };
