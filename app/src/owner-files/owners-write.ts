/** Replaces a file for the owner. The activity log can undo this like any write of an agent. */
import type { Stats } from 'node:fs';
import { dirname } from 'node:path';
import { atomicCopy } from '../foundation/atomic-write.ts';
import { chmod, isTextName, mkdir, readFile, stat, utimes } from '../foundation/exact-names.ts';
import { sha256, sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { ChangedSince, replaceVersion } from '../foundation/known-replace.ts';
import type { Note } from '../foundation/leftovers.ts';
import { mountedAt } from '../foundation/mounts.ts';
import { refuseIfOpen } from '../foundation/programs-using-files.ts';
import { exactPlace } from '../foundation/real-path.ts';
import type { ActivityEntry, ActivityRow } from '../shared/records/activity.ts';
import { shell } from '../shell/index.ts';
import { newStamp, ownersWrite, record, unwrittenRows } from './activity-log.ts';
import { backupBeforeOverwrite, backupBeforeRemoval, LARGEST_BACKUP } from './backups.ts';
import { discard } from './discard.ts';
import { isSameTime } from './folder-survey.ts';
import { sharedAsBefore } from './other-owners.ts';
import { sawWrite } from './step-watch.ts';
import { writeUndoably, type WrittenFile } from './undoable-write.ts';

export const CHANGED_MEANWHILE = 'it was changed just now';

interface OwnersWrite {
  source: string;
  /** The source's digest when the owner decided. If it has changed, nothing is written. */
  digest?: string;
  target: string;
  /** The digest of the version to be replaced. If the file has another digest, `ChangedSince` is thrown. */
  replaces?: string;
  /** The file gets the time of `source`. */
  keepsTime?: boolean;
  /**
   * The path of a file with the content of `source` that would be removed afterwards. If possible, it gets the name
   * `target` instead: a photo program, for example, follows a renaming, but forgets its ratings of a deleted file.
   */
  former?: string | undefined;
  /** See `writeUndoably`. */
  isOpen?: boolean;
  row: { answer: string } & Pick<
    ActivityEntry,
    'owner_id' | 'agent_id' | 'conversation_id' | 'run_id' | 'undo_id' | 'undoes'
  >;
}

/** Returns the id of the row in the activity log by which this can be undone. */
export async function writeAsOwner({
  source,
  digest,
  target,
  replaces,
  keepsTime,
  former,
  isOpen,
  row,
}: OwnersWrite) {
  const stamp = newStamp();
  let note: Note<ActivityRow> | undefined;
  // notes the row before the file is written: after a crash, a file without a row would count as the owner's own work
  function beforeWrite(planned: WrittenFile) {
    note ??= unwrittenRows.note({ ...stamp, ...ownersWrite({ ...row, ...planned }), outcome_unknown: true });
  }
  try {
    const found = await stat(source);
    const { mode, size, mtime } = found;
    let written = former ? await renameFile(former, source, target, beforeWrite) : undefined;
    if (written) await giveTimeAndMode(written.resolved_path, found);
    else if (size > LARGEST_BACKUP || !isTextName(target))
      written = await copyAsFile(source, target, beforeWrite);
    else {
      const bytes = await readFile(source);
      if (digest !== undefined && sha256(bytes) !== digest) throw new Error(CHANGED_MEANWHILE);
      written = await writeUndoably(target, bytes, {
        overwrite: true,
        isByOwner: true,
        isOpen,
        madeFrom: (await recycleWhatNoBackupHolds(target)) ? undefined : replaces,
        time: keepsTime ? mtime : undefined,
        beforeWrite,
      });
      // keeps a new script executable; fails on memory sticks, which have no modes
      if (written.created_new) await chmod(written.resolved_path, mode & 0o777).catch(() => {});
    }
    await record({ ...stamp, ...ownersWrite({ ...row, ...written }) });
    return stamp.id;
  } finally {
    note?.drop();
  }
}

/**
 * Removes a file that an agent has made. Also returns the id of the row in the activity log, like `writeAsOwner`. If the
 * file has got another name already, `content` is its path.
 */
export async function removeAsOwner(place: string, row: OwnersWrite['row'], content = place) {
  await refuseIfOpen(place);
  const disk = mountedAt(place);
  const facts = { saved_path: place, resolved_path: place, ...(disk && { disk }), removed: true as const };
  const kept = await backupBeforeRemoval(content);
  const discarded = content === place ? await discard(place) : undefined;
  const { id } = await record(ownersWrite({ ...row, ...facts, ...kept }));
  return { discarded, id };
}

/**
 * Gives the file `former` the name `target`. Undefined if this isn't possible, as on another disk, or if its content isn't
 * that of `source`: the sizes and times of large files may be the same.
 */
async function renameFile(
  former: string,
  source: string,
  target: string,
  beforeWrite: (planned: WrittenFile) => void,
): Promise<WrittenFile | undefined> {
  const sha256_after = await sha256File(former);
  if (sha256_after !== (await sha256File(source))) return undefined;
  const place = exactPlace(target);
  const disk = mountedAt(place);
  const facts = { saved_path: target, resolved_path: place, ...(disk && { disk }), created_new: true };
  const written = { ...facts, sha256_after };
  await mkdir(dirname(place), { recursive: true });
  beforeWrite(written);
  try {
    replaceVersion(former, place, undefined);
  } catch (failure) {
    if (failure instanceof ChangedSince) throw failure;
    return undefined;
  }
  for (const path of [former, place]) await sawWrite(path);
  return written;
}

/** Gives a renamed file the time and mode that it was given elsewhere. Another account's file keeps its own. */
async function giveTimeAndMode(place: string, wanted: Stats) {
  const present = await stat(place);
  if (!isSameTime(wanted, present)) await utimes(place, wanted.atime, wanted.mtime).catch(() => {});
  if ((wanted.mode ^ present.mode) & 0o777) await chmod(place, wanted.mode & 0o777).catch(() => {});
}

/** Copies a file that is too large for memory, or whose name isn't valid text, with its time. */
async function copyAsFile(
  source: string,
  target: string,
  beforeWrite: (planned: WrittenFile) => void,
): Promise<WrittenFile> {
  const place = exactPlace(target);
  const sha256_after = await sha256File(source);
  const created_new = !(await isThere(place));
  let written: WrittenFile = { saved_path: target, resolved_path: place, created_new, sha256_after };
  await mkdir(dirname(place), { recursive: true });
  async function keepPresent() {
    await recycleWhatNoBackupHolds(place);
    const kept = await backupBeforeOverwrite(place);
    written = { ...written, ...kept };
    beforeWrite(written);
    return kept.backup_path;
  }
  await sharedAsBefore(place, () => atomicCopy(source, place, keepPresent, { keepsMode: true }));
  return written;
}

/**
 * Moves a file to the recycle bin if it is too large for a backup. Returns whether it was moved. Throws if there is no
 * bin.
 */
async function recycleWhatNoBackupHolds(target: string): Promise<boolean> {
  const present = await unlessMissing(stat(target));
  if (!present?.isFile() || present.size <= LARGEST_BACKUP) return false;
  await refuseIfOpen(target);
  await shell.desktop.trash(target);
  return true;
}
