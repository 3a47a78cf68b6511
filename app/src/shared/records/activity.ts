// The types of the activity log's entries. The log lists what agents did on this computer.
import type { ActionOrigin, ActionStatus, ActionTrail, LocalFacts } from './action.ts';
import type { InUse, RestoreCounts, RestoreResult, Uncovered } from './restore.ts';

/** One entry: an agent's action, or something that the owner did with its result, such as a restore. */
export interface ActivityEntry extends Partial<ActionOrigin>, Partial<ActionTrail>, LocalFacts {
  type: 'action' | 'session' | 'restore';
  owner_id: string;
  kind: string;
  /** The status of the action. A control session has one entry with "started" and one with "ended". */
  status: ActionStatus | 'started' | 'ended';
  error?: string;
  /** Set if the app ended during the action, so that nobody knows whether it was done. */
  outcome_unknown?: true;
  /**
   * Files that an agent's program has deleted or replaced while other programs had them open. What those write goes to
   * the earlier files.
   */
  still_open?: InUse;
  /** Files that changed or disappeared while an agent's program ran, and of which no earlier version is kept. */
  not_undoable?: Uncovered;
  /** What a restore has done, such as "3 put back, 1 removed". */
  detail?: string;
  counts?: RestoreCounts;
  /** What a restore has done, with all that the owner may have to do or to check. Missing in older entries. */
  result?: RestoreResult;
  /** All entries of one undo have the same id. An agent's move, for example, is undone at two places. */
  undo_id?: string;
  /** Whose changes were undone. Missing in older entries. */
  undoes?: Pick<ActionOrigin, 'agent_id' | 'conversation_id' | 'run_id'>;
  /** The owner has taken an undo back, so that the agent's change is there again. */
  is_redo?: true;
  session_id?: string;
  steps?: number;
}

export interface ActivityRow extends ActivityEntry {
  id: string;
  /** The time of the entry, in ISO 8601. */
  at: string;
}

export interface ListedActivity extends ActivityRow {
  /** When the owner undid the action. Empty if they didn't. */
  undone_at: string;
  /** The path of a copy of the version that the undo has replaced. */
  replaced?: string | undefined;
  can_undo: boolean;
}

export interface ActivityQuery {
  limit?: number;
  agentId?: string;
}

export type UndoRefusal =
  | 'not_found'
  | 'already_undone'
  | 'nothing_to_undo'
  | 'changed_since'
  | 'io_error'
  | 'backup_gone'
  | 'disk_away'
  | 'folder_gone';

export type UndoAnswer =
  | {
      ok: true;
      restored: 'previous' | 'removed';
      saved_path: string;
      open_anew?: InUse;
      /** The id of this undo's own row in the log, which can be undone in turn. Missing if the undo changed nothing. */
      undo_row?: string;
    }
  | { ok: false; reason: UndoRefusal; detail?: string };
