// Restore points of folders, and the preview and result of a restore.
import type { ActionOrigin } from './action.ts';

/** Files that a restore point doesn't contain and so can't restore. */
export interface Uncovered {
  /** A few of them, the largest first, as relative paths. */
  names: string[];
  count: number;
  /** There may be further ones, since the folder has too many files to check. */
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
  /** The folder's number on its disk. Folders that were made together have the same creation time. */
  folder_inode?: number;
  owner_id: string;
  /** The kind of the run's first action, "undo restore of " and a point's id, or "bring back a copy". */
  reason: string;
  /** A further point of its run: the owner had worked since the first. */
  again?: true;
  /** Whether the files were saved. */
  covered: boolean;
  /** Why they were not. */
  skipped: '' | 'too_large' | `failed: ${string}`;
  files: number;
  bytes: number;
  /** How many of the bytes weren't already in an earlier point. */
  written?: number;
  /** When this point was last restored, in ISO 8601; empty if never. */
  restored_at: string;
  /** Missing if all files were saved. */
  uncovered?: Uncovered;
  /** False if the folder had too many files to check all of them. */
  excluded_complete?: boolean;
  has_manifest: boolean;
}

/** Why a restore doesn't remove files that are new since the point. */
export type RemovalBlock = 'folder_too_large_to_list' | 'excluded_list_truncated';

/** What a restore does with one file. */
export interface PlannedFile {
  /** Relative to the folder. */
  rel: string;
  does: 'replace' | 'recreate' | 'remove';
  /** Identifies the file's version in this plan. If it has changed since, the restore leaves the file alone. */
  seen: string;
  /** Set if the owner changed the file after the point. "maybe": an agent's program was running at the time. */
  yours?: 'yes' | 'maybe';
}

/** Files that can't be restored while a program has them open. */
export interface InUse {
  programs: string[];
  /** The relative paths of a few of the files. */
  names: string[];
  count: number;
}

/** The owner's decision about a planned file. */
export interface ConfirmedFile extends Pick<PlannedFile, 'rel' | 'seen'> {
  /** Leave the file as it is. */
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
  /** Files that were changed or deleted since and can't be restored. */
  lost?: Uncovered;
  /** The files that programs have open, only among those that need no decision by the owner. */
  in_use?: InUse;
  /** All saved files. */
  total: number;
  /** All files that differ, sorted by path. */
  files: PlannedFile[];
  remove_skipped?: RemovalBlock;
}

export interface RestoreResult {
  /** No file failed. */
  ok: boolean;
  id: string;
  folder: string;
  /** The number of saved files that now equal the point, including unchanged ones. */
  restored: number;
  /** The number of those that differed or were missing before. */
  came_back: number;
  removed: number;
  /** How many of the removed went to the recycle bin. */
  recycled: number;
  left_alone: number;
  /** Files that were changed or deleted since and weren't restored. */
  lost?: Uncovered;
  /** The first ten failures, each a relative path, ": " and the reason. */
  failed: string[];
  failed_count: number;
  /** The first ten files that changed after the owner had confirmed, and so were left alone. */
  changed: string[];
  changed_count: number;
  /** The restore point that undoes this restore. */
  undo_point?: string;
  remove_skipped?: RemovalBlock;
}

export type RestoreCounts = Pick<RestoreResult, 'came_back' | 'removed' | 'failed_count'>;

export type RestoreRefusal =
  | { ok: false; reason: 'no_such_point' | 'folder_gone' }
  | { ok: false; reason: 'not_covered'; skipped: CheckpointSummary['skipped'] }
  | { ok: false; reason: 'different_folder'; folder: string }
  | { ok: false; reason: 'in_use'; in_use: InUse };
