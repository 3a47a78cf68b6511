// Restore points, and what going back to one does.
import type { ActionOrigin } from './action.ts';

/** Files that a restore point doesn't hold, so that no restore brings them back. */
export interface Uncovered {
  /** A few of them, the largest first, as relative paths. */
  names: string[];
  count: number;
  /** There are more files than anybody looked at. */
  more?: true;
}

/** A restore point without its lists of files. */
export interface CheckpointSummary extends ActionOrigin {
  id: string;
  /** ISO 8601. */
  at: string;
  at_ms: number;
  /** The real path. */
  folder: string;
  /** The folder's creation time; 0 where the file system doesn't tell. */
  folder_born: number;
  owner_id: string;
  /** The kind of the action that came first, "undo restore of " and a point's id, or "bring back a copy". */
  reason: string;
  /** The files were copied. */
  covered: boolean;
  /** Why they were not. */
  skipped: '' | 'too_large' | `failed: ${string}`;
  files: number;
  bytes: number;
  /** How many of the bytes no earlier point held. */
  written?: number;
  /** Empty, or the latest restore in ISO 8601. */
  restored_at: string;
  /** Missing when everything is. */
  uncovered?: Uncovered;
  /** False when there were more files than the point could look at. */
  excluded_complete?: boolean;
  has_manifest: boolean;
}

/** Why a restore leaves the files that appeared since where they are. */
export type RemovalBlock = 'folder_too_large_to_list' | 'excluded_list_truncated';

/** What a restore does with one file. */
export interface PlannedFile {
  /** Relative to the folder. */
  rel: string;
  does: 'replace' | 'recreate' | 'remove';
  /** Tells the version that the plan is about. A restore leaves any other as it is. */
  seen: string;
  /** The owner's own work, as far as anybody can tell: it may have been done while a program of an agent ran. */
  yours?: 'yes' | 'maybe';
}

/** Files that can't come back while a program has them open. */
export interface InUse {
  programs: string[];
  /** A few of them, as relative paths. */
  names: string[];
  count: number;
}

/** What the owner decided about a planned file. */
export interface ConfirmedFile extends Pick<PlannedFile, 'rel' | 'seen'> {
  /** It stays as it is. */
  keep?: true;
}

export interface RestorePreview {
  ok: true;
  id: string;
  folder: string;
  at: string;
  /** Saved files that differ now. */
  restore: number;
  /** Saved files that are missing now. */
  bring_back: number;
  remove: number;
  /** Files neither saved nor removed. */
  left_alone: number;
  /** What was changed or deleted since, and can't be brought back. */
  lost?: Uncovered;
  /** Of the files that no owner has to decide about. */
  in_use?: InUse;
  /** All saved files. */
  total: number;
  /** All that differ, in the order of their paths. */
  files: PlannedFile[];
  remove_skipped?: RemovalBlock;
}

export interface RestoreResult {
  /** No file failed. */
  ok: boolean;
  id: string;
  folder: string;
  /** Saved files that are as they were saved again, changed or not. */
  restored: number;
  /** Those of them that differed or were missing: what a preview announces. */
  came_back: number;
  removed: number;
  /** How many of the removed went to the recycle bin. */
  recycled: number;
  left_alone: number;
  /** What was changed or deleted since, and didn't come back. */
  lost?: Uncovered;
  /** The first ten, each a relative path, ": " and why. */
  failed: string[];
  failed_count: number;
  /** The first ten that changed after the owner had confirmed, and were left alone. */
  changed: string[];
  changed_count: number;
  /** The point that takes this restore back. */
  undo_point?: string;
  remove_skipped?: RemovalBlock;
}

export type RestoreCounts = Pick<RestoreResult, 'came_back' | 'removed' | 'failed_count'>;

export type RestoreRefusal =
  | { ok: false; reason: 'no_such_point' | 'folder_gone' }
  | { ok: false; reason: 'not_covered'; skipped: CheckpointSummary['skipped'] }
  | { ok: false; reason: 'different_folder'; folder: string }
  | { ok: false; reason: 'in_use'; in_use: InUse };
