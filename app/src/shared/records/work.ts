// Where a conversation works, what it changed there, and its private copy.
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

/** A call about a work place never fails. `error` is a `WorkRefusal`, or the message of what went wrong. */
export type WorkAnswer<Answer> = Answer | { error: string };

export interface WorkView {
  /** Empty when the conversation has none. */
  folder: string;
  name: string;
  /** The folder is gone; while a copy is open, the copy. */
  missing: boolean;
  files: { path: string; name: string; missing: boolean }[];
  copy: { path: string } | null;
  /** The only folders that a page may name. */
  recent: { folder: string; name: string }[];
}

export type ChangeStatus = 'added' | 'changed' | 'deleted';

export interface WorkChanges {
  /** The copy while one is open; empty without a place. */
  folder: string;
  files: WorkChange[];
  /** There are more than are listed. */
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
   * Since: it isn't as the conversation left it, so somebody else has changed, deleted or made it anew. Beside: somebody
   * else may have changed it while a program ran.
   */
  others: '' | 'since' | 'beside';
}

/** A file as it is now, against what it was before the conversation first changed it. */
export interface WorkDifference {
  status: ChangeStatus;
  /** The earlier version was not kept. */
  unknown: boolean;
  /** One of the two versions is no text. */
  binary: boolean;
  same: boolean;
  /** Lines; 0 unless both versions are texts. */
  added: number;
  removed: number;
  hunks: DiffHunk[];
  /** The hunks stop at the most lines that are shown. */
  cut: boolean;
}

/** Where there is no recycle bin, what is sent away is deleted. */
export type Discarded = 'recycled' | 'deleted';

export type WorkUndone =
  | UndoAnswer
  | { ok: true; saved_path: string; discarded?: Discarded }
  /** The owner may have changed the file while a program of the agent ran. */
  | { ok: false; reason: 'changed_beside'; detail?: undefined };

/** The work that is only in the copy, as relative paths with "/". */
export interface CopyComparison {
  /** New or changed in the copy. */
  bring: string[];
  /** Deleted in the copy. */
  remove: string[];
  /** Changed in the folder too. */
  both: string[];
  /** New in the copy, and nothing that could be brought: links and repositories. */
  other: string[];
}

export interface CopyState extends CopyComparison {
  path: string;
  folder: string;
  /** Only in the folder: there was no room for it. */
  left_out?: Uncovered;
}

export interface BroughtBack {
  done: string[];
  /** Each is the path, ": " and the reason. */
  failed: string[];
  /** Those that were not taken. */
  both: string[];
  /** Only when files were removed; "deleted" when any of them is not in the recycle bin. */
  discarded?: Discarded;
}

export type CopyClosed =
  { ok: true; discarded?: Discarded } | ({ ok: false; reason: 'not_brought' } & CopyComparison);
