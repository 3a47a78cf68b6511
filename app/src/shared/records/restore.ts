// The types of restore points of folders, and of the preview and the result of a restore.
import type { ActionOrigin, BackgroundCommand } from './action.ts';

/** At most this many files are named in a sentence for the owner; the others are only counted. */
export const MOST_NAMED = 5;
/** At most this many are named where the owner has to work through them, such as photos to fetch from a backup. */
export const MOST_LISTED = 50;

/** Files and folders that a restore point doesn't contain, so that a restore can't bring them back. */
export interface Uncovered {
  /** The relative paths of a few of these, the largest files first. */
  names: string[];
  count: number;
  /** Set if there may be further files. The folder has too many files to check all of them. */
  more?: true;
}

/** The facts about a restore point, without the lists of the files that were saved or left out. */
export interface CheckpointSummary extends ActionOrigin {
  id: string;
  /** When the point was made, in ISO 8601. */
  at: string;
  at_ms: number;
  /** The folder's real path. */
  folder: string;
  /** When the folder was created; 0 if the file system doesn't tell. */
  folder_born: number;
  /** The folder's number on its disk, which tells folders apart that were created at the same moment. */
  folder_inode?: number;
  /** Where the folder's disk was mounted. Missing in older points. */
  folder_disk?: string;
  owner_id: string;
  /**
   * Why the point was made: the kind of the agent's action before which it was made, "undo restore of " and the id of
   * another point, or "bring back a copy" if changes from a conversation's private copy were to be put into the folder.
   */
  reason: string;
  /** Set if the run already had a restore point, but the owner has worked in the folder since that point was made. */
  again?: true;
  /** Set if the folder isn't a work folder: a command named it, and might have worked there. */
  is_other?: true;
  /** Set if only one repository, which is directly in the folder, was saved and nothing else: the repository's name. */
  only?: string;
  /**
   * Set when restore points are listed for the owner, if no agent has changed anything since this point was made, and
   * the folder isn't a work folder or has a newer point. Such a point is shown only on request.
   */
  is_minor?: true;
  /** Whether the folder's files were saved. */
  covered: boolean;
  /** Why the files weren't saved. Empty if they were. */
  skipped: '' | 'too_large' | `failed: ${string}`;
  files: number;
  bytes: number;
  /** How many of the `bytes` weren't already saved in an earlier point. */
  written?: number;
  /** When the folder was last restored to this point, in ISO 8601. Empty if it never was. */
  restored_at: string;
  /** The files that weren't saved. Missing if all were. */
  uncovered?: Uncovered;
  /** False if the folder had too many files to check which ones weren't saved. */
  excluded_complete?: boolean;
  has_manifest: boolean;
}

/** Why a restore doesn't remove files that were made after the restore point. */
export type RemovalBlock = 'folder_too_large_to_list' | 'excluded_list_truncated';

/** What a restore will do with one file. */
export interface PlannedFile {
  /** The file's path, relative to the restored folder. */
  rel: string;
  does: 'replace' | 'recreate' | 'remove';
  /** Identifies the version shown in the preview. If the file has changed since, the restore doesn't touch it. */
  seen: string;
  /**
   * Set if the file stays as it is unless the owner selects it. "yes": the owner or another program has changed it
   * after the point. "maybe": that isn't certain, or `isNeeded` is set.
   */
  yours?: 'yes' | 'maybe';
  /**
   * Set if `yours` is "yes", but an agent has changed the file again since. If the owner selects it, the version from
   * before that comes back.
   */
  isOverwritten?: true;
  /**
   * Set if an agent has made or changed the file, but the owner may still need this version: it may be the only copy of
   * something, such as a letter, or a file that the restore doesn't change may use it.
   */
  isNeeded?: true;
  /** Set if the restore point undoes a restore or a bringing, and an agent has changed the file since then. */
  isNewer?: true;
  /**
   * Set if the file is useless without some others, as a part of a database is. All files with the same value are
   * restored together or not at all.
   */
  fileSet?: string;
}

/**
 * Files that programs are using. As `in_use`, they can't be restored until the owner has closed the programs. As
 * `open_anew`, they were restored, but the programs may still have the earlier content.
 */
export interface InUse {
  programs: string[];
  /** The relative paths of a few of the files. */
  names: string[];
  count: number;
}

/** The owner's decision about one file of the preview, with what that said about the file. */
export interface ConfirmedFile extends Pick<PlannedFile, 'rel' | 'seen' | 'yours'> {
  /** Set if the restore should leave the file as it is. */
  keep?: true;
}

export type RunningCommand = Pick<BackgroundCommand, 'id' | 'command'>;

export interface RestorePreview {
  ok: true;
  id: string;
  folder: string;
  at: string;
  /** How many saved files now differ from their saved versions. */
  restore: number;
  /** How many saved files no longer exist. */
  bring_back: number;
  remove: number;
  /** How many files will neither be restored nor removed. */
  left_alone: number;
  /**
   * What was changed or deleted since the point was made, and can't be restored: files, and folders that a tool can
   * make again. Names up to `MOST_LISTED`.
   */
  lost?: Uncovered;
  /**
   * The owner's files that agents have changed or deleted in other folders, in the same runs as they made the changes
   * that the restore takes back. Restore points of those folders have them.
   */
  changed_elsewhere?: Uncovered;
  /** Disks and encrypted folders inside the folder that are away or closed now. Nothing in them is restored. */
  away?: string[];
  /** An agent's command is running in the folder, and may change it again. */
  at_work?: true;
  /** Agents' commands that go on in the background and may change the folder again, until the owner stops them. */
  commands?: RunningCommand[];
  /** The files that programs have open. Leaves out files about which the owner has to decide. */
  in_use?: InUse;
  /** How many files were saved. */
  total: number;
  /** All files that the restore will replace, recreate or remove, sorted by path. */
  files: PlannedFile[];
  remove_skipped?: RemovalBlock;
}

export interface RestoreResult {
  /** False if a file couldn't be restored or removed. */
  ok: boolean;
  id: string;
  folder: string;
  /** How many saved files are now as they were at the restore point, including those that hadn't changed. */
  restored: number;
  /** How many of the `restored` files differed or were missing before. */
  came_back: number;
  removed: number;
  /** Names some of the removed files. */
  removed_files?: Uncovered;
  /** How many of the `removed` files are in the recycle bin. */
  recycled: number;
  left_alone: number;
  /** As in the preview. */
  lost?: Uncovered;
  /** As in the preview, but after the restore. */
  changed_elsewhere?: Uncovered;
  /** As in the preview. */
  away?: string[];
  /** As in the preview, but after the restore. */
  at_work?: true;
  /** As in the preview. */
  commands?: RunningCommand[];
  /** Files that the owner has left as they are. Names up to `MOST_LISTED`. */
  staying?: Uncovered;
  /** The first ten failures. Each is a relative path, ": " and the reason. */
  failed: string[];
  failed_count: number;
  /** The first ten files that weren't touched, because they had changed after the owner saw the preview. */
  changed: string[];
  changed_count: number;
  /** The programs in which restored files have to be closed without saving and opened anew; see `files-in-use.ts`. */
  open_anew?: InUse;
  /**
   * Restored programs that lack the rights that an administrator had given them. Only an administrator can give these
   * rights again.
   */
  lack_rights?: Uncovered;
  /** The id of the restore point by which this restore can be undone. */
  undo_point?: string;
  remove_skipped?: RemovalBlock;
}

export type RestoreCounts = Pick<RestoreResult, 'came_back' | 'removed' | 'failed_count'>;

export type RestoreRefusal =
  | { ok: false; reason: 'no_such_point' | 'folder_gone' | 'disk_away' }
  | { ok: false; reason: 'not_covered'; skipped: CheckpointSummary['skipped'] }
  | { ok: false; reason: 'different_folder'; folder: string }
  | { ok: false; reason: 'in_use'; in_use: InUse };
