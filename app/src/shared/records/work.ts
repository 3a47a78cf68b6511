// The folder and files in which a conversation works, its changes there, and its private copy of the folder.
import type { DiffHunk } from '../line-diff.ts';
import type { UndoAnswer } from './activity.ts';
import type { Uncovered } from './restore.ts';

export type WorkRefusal =
  | 'missing'
  | 'protected'
  | 'copy_open'
  | 'too_many_files'
  | 'unknown_folder'
  | 'no_folder'
  | 'too_large'
  | 'no_copy';

/** Calls about a work place never throw. `error` is a `WorkRefusal` or another error's message. */
export type WorkAnswer<Answer> = Answer | { error: string };

export interface WorkView {
  /** Empty if the conversation has no folder. */
  folder: string;
  name: string;
  /** Whether the folder no longer exists, or the copy if one is open. */
  missing: boolean;
  files: { path: string; name: string; missing: boolean }[];
  copy: { path: string } | null;
  /** Folders that were chosen before. A page may only select one of these. */
  recent: { folder: string; name: string }[];
}

export type ChangeStatus = 'added' | 'changed' | 'deleted';

export interface WorkChanges {
  /** The private copy if one is open; empty without a folder. */
  folder: string;
  files: WorkChange[];
  /** There are more changes than are listed. */
  more: boolean;
  added: number;
  removed: number;
}

export interface WorkChange extends Pick<
  WorkDifference,
  'status' | 'added' | 'removed' | 'binary' | 'unknown'
> {
  path: string;
  /** Relative to the folder; outside it, the whole path. */
  name: string;
  /**
   * "since": the file was changed, deleted or replaced after the conversation's last change. "beside": somebody else
   * may have changed it while an agent's program was running.
   */
  others: '' | 'since' | 'beside';
}

/** The difference between a file now and before the conversation's first change. */
export interface WorkDifference {
  status: ChangeStatus;
  /** The earlier version was not kept. */
  unknown: boolean;
  /** One of the two versions isn't text. */
  binary: boolean;
  same: boolean;
  /** The number of lines; 0 unless both versions are text. */
  added: number;
  removed: number;
  hunks: DiffHunk[];
  /** The difference is too long, and the last hunks are left out. */
  cut: boolean;
}

/** What happened to removed files: without a recycle bin they are deleted. */
export type Discarded = 'recycled' | 'deleted';

export type WorkUndone =
  | UndoAnswer
  | { ok: true; saved_path: string; discarded?: Discarded }
  /** The owner may have changed the file while an agent's program was running. */
  | { ok: false; reason: 'changed_beside'; detail?: undefined };

/** Differences between the private copy and the folder, as relative paths with "/". */
export interface CopyComparison {
  /** New or changed in the copy. */
  bring: string[];
  /** Deleted in the copy. */
  remove: string[];
  /** Changed in the folder too. */
  both: string[];
  /** New in the copy but can't be brought back: links and repositories. */
  other: string[];
}

export interface CopyState extends CopyComparison {
  path: string;
  folder: string;
  /** Files that weren't copied: too large, or not readable. */
  left_out?: Uncovered;
}

export interface BroughtBack {
  done: string[];
  /** Each entry is the path, ": " and the reason. */
  failed: string[];
  /** Files that were changed in both places and so weren't brought back. */
  both: string[];
  /** Only if files were removed. "deleted" if any of them isn't in the recycle bin. */
  discarded?: Discarded;
}

export type CopyClosed =
  { ok: true; discarded?: Discarded } | ({ ok: false; reason: 'not_brought' } & CopyComparison);
