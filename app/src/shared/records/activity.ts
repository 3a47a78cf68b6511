// This computer's own record of what was done to it.
import type { ActionOrigin, ActionStatus, ActionTrail, LocalFacts } from './action.ts';
import type { RestoreCounts } from './restore.ts';

/** Something an agent did here, or the owner did to an agent's work. Fields that don't apply are left out. */
export interface ActivityEntry extends Partial<ActionOrigin>, Partial<ActionTrail>, LocalFacts {
  type: 'action' | 'session' | 'restore';
  owner_id: string;
  kind: string;
  /** A control session has a row for its start and one for its end. */
  status: ActionStatus | 'started' | 'ended';
  error?: string;
  /** The app ended under the effect, which may or may not have happened. */
  outcome_unknown?: true;
  /** What a restore came to. */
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
