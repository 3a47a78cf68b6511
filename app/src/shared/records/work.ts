// The types of the folder and files in which a conversation works, of its changes there, and of a private copy of the
// folder, in which the conversation can work instead.
import type { DiffHunk } from '../line-diff.ts';
import type { UndoAnswer } from './activity.ts';
import type { InUse, Uncovered } from './restore.ts';

export type WorkRefusal =
  | 'missing'
  | 'protected'
  | 'copy_open'
  | 'too_many_files'
  | 'unknown_folder'
  | 'no_folder'
  | 'too_large'
  | 'no_copy';

/** What a call about a conversation's folder returns. It never throws: `error` is a `WorkRefusal` or a message. */
export type WorkAnswer<Answer> = Answer | { error: string };

export interface WorkView {
  /** The folder's path. Empty if the conversation has no folder. */
  folder: string;
  name: string;
  /** Whether the folder no longer exists. If a private copy is open, whether the copy no longer exists. */
  missing: boolean;
  files: { path: string; name: string; missing: boolean }[];
  copy: { path: string } | null;
  /** Folders that the owner has chosen before. A page can't set any other folder: the owner chooses it in a dialog. */
  recent: { folder: string; name: string }[];
}

type ChangeStatus = 'added' | 'changed' | 'deleted';

export interface WorkChanges {
  /** The folder with the changes: the private copy if one is open. Empty if the conversation has no folder. */
  folder: string;
  files: WorkChange[];
  /** Whether there are more changes than `files` contains. */
  more: boolean;
  added: number;
  removed: number;
}

export interface WorkChange extends Pick<
  WorkDifference,
  'status' | 'added' | 'removed' | 'binary' | 'unknown'
> {
  /** Identifies the change in calls. Its path doesn't: a new file may have got the name of a deleted one. */
  id: string;
  path: string;
  /** The file's path relative to the folder. The whole path if the file is outside it. */
  name: string;
  /**
   * Whether the owner or another program may have changed the file too. "since": after the conversation's last change.
   * "beside": perhaps while an agent's program was running.
   */
  others: '' | 'since' | 'beside';
}

/** The difference between a file as it is now and as it was before the conversation's first change. */
export interface WorkDifference {
  status: ChangeStatus;
  /** Whether the earlier version is unknown, since it wasn't kept. */
  unknown: boolean;
  /** Whether one of the two versions isn't text. */
  binary: boolean;
  same: boolean;
  /** The numbers of added and removed lines; 0 if one of the versions isn't text. */
  added: number;
  removed: number;
  hunks: DiffHunk[];
  /** Whether the last `hunks` are missing, because the difference is too long. */
  cut: boolean;
}

/** What happened to removed files, which are deleted if there is no recycle bin. */
export type Discarded = 'recycled' | 'deleted';

interface AfterUndo {
  /** The id with which `workUndoBack` reverses this undo. */
  undo_id?: string;
  /** The agent had moved the file here, and it is back at its old place, `saved_path`. */
  moved_back?: true;
  /** The file has only got its old name back, so programs can go on with it. */
  only_renamed?: true;
  /** Other files that the agent has changed, and that stay so. They may only fit its version of this one. */
  changed_together?: Uncovered;
  /** The change was undone in the private copy, but had been brought to the folder, which still has it. */
  left_in_folder?: true;
}

export type WorkUndone =
  | (UndoAnswer & AfterUndo)
  | ({ ok: true; saved_path: string; discarded?: Discarded; open_anew?: InUse } & AfterUndo)
  /**
   * "changed_beside": the owner may have changed the file while an agent's program was running. "needed": something may
   * be lost with the agent's version, or another file may use it.
   */
  | { ok: false; reason: 'changed_beside' | 'needed'; detail?: undefined };

/** The differences between a private copy and its folder. All paths are relative, with "/". */
export interface CopyComparison {
  /** Files that are new or changed only in the copy. */
  bring: string[];
  /** Files that were deleted in the copy, and didn't change in the folder. */
  remove: string[];
  /** Files that were changed or deleted in the copy, and also changed in the folder. */
  both: string[];
  /** Files whose place in the folder is on a disk that isn't connected, or in an encrypted folder that is closed. */
  away: string[];
  /** Links and repositories that are new in the copy, and that can't be brought back to the folder. */
  other: string[];
}

export interface CopyState extends CopyComparison {
  path: string;
  folder: string;
  /** Those of `both` that were deleted in the copy, and those that were deleted in the folder. Missing if none was. */
  deleted?: { inCopy: string[]; inFolder: string[] };
  /** What the copy lacks: files that are too large or can't be read, and links to places outside the folder. */
  left_out?: Uncovered;
}

export interface BroughtBack {
  done: string[];
  /** Names some of the files that were deleted from the folder. */
  removed_files?: Uncovered;
  /** The files that couldn't be brought back. Each entry is a path, ": " and the reason. */
  failed: string[];
  /** Further files that couldn't be brought back, because programs have them open. */
  in_use?: InUse;
  /** Files that weren't brought back, because they were changed both in the copy and in the folder. */
  both: string[];
  /** Files that weren't brought back, because their disk is away, as in `CopyComparison`. */
  away?: string[];
  /** Folders with packages, or with what was built, that only the copy has. Tools have to make them again in the folder. */
  to_make_again?: Uncovered;
  /** Set only if files were removed from the folder. "deleted" if any of them isn't in the recycle bin. */
  discarded?: Discarded;
  /** Files that programs still have open in the copy: what they save there isn't in the folder. */
  open_in_copy?: InUse;
  /** The programs in which brought files have to be closed without saving and opened anew. */
  open_anew?: InUse;
}

/**
 * The owner's files that the conversation has changed or deleted outside the copy. Named if the copy has changes that are
 * thrown away, or would be. Restore points of those files' folders have them.
 */
interface ChangedOutside {
  changed_elsewhere?: Uncovered;
}

export type CopyClosed =
  | ({ ok: true; discarded?: Discarded } & ChangedOutside)
  | { ok: false; reason: 'in_use'; in_use: InUse }
  | ({ ok: false; reason: 'not_brought' } & CopyComparison & ChangedOutside);
