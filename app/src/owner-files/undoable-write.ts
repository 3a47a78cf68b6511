/** Writes files in a way that can be undone, and undoes such writes. */
import { dirname } from 'node:path';
import { atomicCopy, atomicWrite, removeKnown } from '../foundation/atomic-write.ts';
import { lstat, mkdir, rm, stat } from '../foundation/exact-names.ts';
import { sha256, sha256File } from '../foundation/file-digest.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import { keepingDisks } from '../foundation/kept-disks.ts';
import { ChangedSince, versionOf } from '../foundation/known-replace.ts';
import { hasLock, isOpenAnywhere, refuseIfOpen } from '../foundation/programs-using-files.ts';
import { mountedAt } from '../foundation/mounts.ts';
import { exactPlace, realPath, writtenForm } from '../foundation/real-path.ts';
import { makeTurns } from '../foundation/turns.ts';
import type { KeptVersion, LocalFacts } from '../shared/records/action.ts';
import type { UndoAnswer, UndoRefusal } from '../shared/records/activity.ts';
import { backupBeforeOverwrite, backupBeforeRemoval } from './backups.ts';
import { isDiskAway } from './deleted-folder.ts';
import { recycle } from './discard.ts';
import { sharedAsBefore, shareAsBefore } from './other-owners.ts';
import { sawWrite } from './step-watch.ts';

export type WrittenFile = KeptVersion &
  Pick<LocalFacts, 'disk'> &
  Required<Omit<LocalFacts, keyof KeptVersion | 'disk' | 'removed'>>;

/** What an undo returns, with the facts by which the undo can itself be undone. */
type TakenBack = UndoAnswer & { done?: SavedFacts };
type SavedFacts = LocalFacts & { saved_path: string };

/** Lets a file's writes and undos run one at a time: an undo could replace what was written just after its check. */
const fileTurns = makeTurns();

interface WriteOptions {
  overwrite?: boolean;
  /** The digest of the text that was edited. If the file has changed since, it isn't replaced. */
  madeFrom?: string | undefined;
  /** The time that the file gets; by default the present time. */
  time?: Date | undefined;
  /**
   * The owner wants this write, and so hardly saves the file at the same moment. Then it's replaced by a plain renaming:
   * see `version` in `atomicWrite`.
   */
  isByOwner?: boolean;
  /** Whether a program has the file open. Set if the caller has found that out for many files at once. */
  isOpen?: boolean | undefined;
  /** Called just before writing with what `writeUndoably` will return, in case the app is killed before it returns. */
  beforeWrite?(planned: WrittenFile): void;
}

/**
 * Makes the parent folders, backs up the previous version and replaces the file as a whole. The caller adds the
 * returned facts to the activity log. Throws EEXIST if the file exists and `overwrite` isn't set, and `ChangedSince` if
 * somebody saves it meanwhile.
 */
export async function writeUndoably(
  target: string,
  data: string | Uint8Array,
  { overwrite = false, madeFrom, time, isByOwner, isOpen, beforeWrite }: WriteOptions = {},
): Promise<WrittenFile> {
  const place = realPath(target);
  return fileTurns.take([writtenForm(place)], async () => {
    const present = overwrite ? await unlessMissing(stat(place)) : undefined;
    const replaces = Boolean(present);
    await mkdir(dirname(place), { recursive: true });
    // an agent's server may have a database open: `atomicWrite` finds this out only without `version`
    const isPlain = isByOwner && replaces && !(isOpen ?? (await isOpenAnywhere(place)));
    const version = isPlain ? versionOf(place) : undefined;
    const kept = replaces ? await backupBeforeOverwrite(place) : {};
    // if there is a backup, `atomicWrite` mostly finds out by itself whether a program has the file open
    if (kept.backup_skipped || hasLock(place)) await refuseIfOpen(place);
    try {
      if (madeFrom && kept.sha256_before !== madeFrom) throw new ChangedSince(target);
      if (realPath(place) !== place)
        throw new Error(`${target} leads somewhere else now; nothing was written`);
      const disk = mountedAt(place);
      const facts = {
        saved_path: target,
        resolved_path: place,
        ...(disk && { disk }),
        created_new: !replaces,
        ...kept,
      };
      // the digest of the new text, since the file may already contain a later save by somebody else
      const written = { ...facts, sha256_after: sha256(data) };
      beforeWrite?.(written);
      await atomicWrite(place, data, { overwrite: replaces, kept: kept.backup_path, version, time });
      if (present) await shareAsBefore(place, present);
      await sawWrite(place);
      return written;
    } catch (failure) {
      if (failure instanceof ChangedSince) await dropBackup(kept);
      throw failure;
    }
  });
}

/**
 * Undoes a write. With `force`, later changes are replaced too, and go to the recycle bin. Changes nothing if the path
 * now leads to another file, or if a link or an unreadable file is there.
 */
export function takeBack(written: SavedFacts, force: boolean): Promise<TakenBack> {
  const { saved_path, resolved_path } = written;
  const place = resolved_path || saved_path;
  async function takeBackInTurn(): Promise<TakenBack> {
    if (resolved_path && exactPlace(saved_path) !== resolved_path) return refusal('changed_since');
    if (isDiskAway({ folder: place, folder_disk: written.disk })) return refusal('disk_away');
    const seen = await digestNow(place);
    const answer = objection(seen, written, force) ?? (await putBack(place, written, seen));
    await sawWrite(place);
    return answer;
  }
  return fileTurns
    .take([writtenForm(place)], () => keepingDisks(place, takeBackInTurn))
    .catch((failure: unknown) => {
      if (failure instanceof ChangedSince) return refusal('changed_since');
      throw failure;
    });
}

export function refusal(reason: UndoRefusal, detail?: string): UndoAnswer {
  return { ok: false, reason, ...(detail && { detail }) };
}

/** The present file's digest. Undefined if nothing is there, "other" for a folder or link, empty if unreadable. */
async function digestNow(place: string): Promise<string | undefined> {
  const found = await unlessMissing(lstat(place));
  return found && (found.isFile() ? sha256File(place) : 'other');
}

/**
 * Why an undo has to ask the owner or fails; undefined if nobody else has changed, moved or deleted the file. A missing
 * file has no digest, and neither has one in the record of a write that made or removed the file.
 */
function objection(seen: string | undefined, { sha256_before, sha256_after }: LocalFacts, force: boolean) {
  if (seen === 'other') return refusal('changed_since');
  if (seen === '') return refusal('io_error', 'could not verify the current file');
  // an interrupted write may have left the file as it was
  if (force || seen === sha256_after || seen === sha256_before) return undefined;
  return refusal(
    'changed_since',
    sha256_after
      ? 'the file was changed after the agent wrote it'
      : 'the original post-write digest is unavailable; cannot verify this file',
  );
}

/**
 * Restores the previous version, or removes a file that the agent had made, if it still has the digest `seen`. Changes
 * by somebody else go to the recycle bin first.
 */
async function putBack(place: string, written: SavedFacts, seen: string | undefined): Promise<TakenBack> {
  const { saved_path, backup_path, sha256_before, sha256_after, created_new, disk } = written;
  const facts = { saved_path, resolved_path: place, ...(disk && { disk }) };
  if (seen) await refuseIfOpen(place);
  const isOthers = Boolean(seen) && seen !== sha256_after && seen !== sha256_before;
  const isRecycled = async ({ backup_skipped }: KeptVersion = {}) =>
    (isOthers || backup_skipped !== undefined) && (await recycle(place));
  if (backup_path) {
    const digest = await sha256File(backup_path);
    // a damaged backup must not replace a sound file
    if (!digest || (sha256_before && digest !== sha256_before)) return refusal('backup_gone');
    await mkdir(dirname(place), { recursive: true });
    const present = seen ? await backupBeforeOverwrite(place) : {};
    try {
      if (seen && present.sha256_before !== seen && !present.backup_skipped) throw new ChangedSince(place);
      const whenReady = async () => (!seen || (await isRecycled()) ? '' : present.backup_path);
      await sharedAsBefore(place, () => atomicCopy(backup_path, place, whenReady, { keepsMode: true }));
    } catch (failure) {
      await dropBackup(present);
      throw failure;
    }
    const done = { ...facts, created_new: !seen, ...present, sha256_after: digest };
    return { ok: true, restored: 'previous', saved_path, done };
  }
  if (!created_new) return refusal('nothing_to_undo');
  if (!seen) return { ok: true, restored: 'removed', saved_path };
  const present = await backupBeforeRemoval(place);
  if (!(await isRecycled(present))) await removeKnown(place, seen);
  return { ok: true, restored: 'removed', saved_path, done: { ...facts, removed: true, ...present } };
}

const dropBackup = async ({ backup_path }: KeptVersion) =>
  // if this fails, `sweepBackups` deletes the backup later
  backup_path && rm(backup_path, { force: true }).catch(() => {});
