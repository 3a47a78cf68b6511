/** One file is written so that it can be taken back, and is taken back. */
import { lstat, mkdir, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { atomicCopy, atomicWrite } from '../foundation/atomic-write.ts';
import { sha256, sha256File } from '../foundation/file-digest.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import { realPath, writtenForm } from '../foundation/real-path.ts';
import { makeTurns } from '../foundation/turns.ts';
import type { KeptVersion, LocalFacts } from '../shared/records/action.ts';
import type { UndoAnswer, UndoRefusal } from '../shared/records/activity.ts';
import { backupBeforeOverwrite } from './backups.ts';
import { sawWrite } from './step-watch.ts';

export type WrittenFile = KeptVersion & Required<Omit<LocalFacts, keyof KeptVersion>>;

/** No write slips in between an undo's look at a file and its replacing it. */
const fileTurns = makeTurns();

/**
 * Makes the parent folders, keeps the previous version and writes whole at the real place. The answer belongs into
 * the activity row. Without `overwrite` a file that is there fails the write with EEXIST. `beforeWrite` hears
 * what the answer will be, for the case that it never comes.
 */
export async function writeUndoably(
  target: string,
  data: string | Uint8Array,
  { overwrite = false, beforeWrite }: { overwrite?: boolean; beforeWrite?(planned: WrittenFile): void } = {},
): Promise<WrittenFile> {
  const place = realPath(target);
  return fileTurns.take([writtenForm(place)], async () => {
    const replaces = overwrite && Boolean(await unlessMissing(stat(place)));
    await mkdir(dirname(place), { recursive: true });
    const kept = replaces ? await backupBeforeOverwrite(place) : {};
    if (realPath(place) !== place) throw new Error(`${target} leads somewhere else now; nothing was written`);
    const facts = { saved_path: target, resolved_path: place, created_new: !replaces, ...kept };
    beforeWrite?.({ ...facts, sha256_after: sha256(data) });
    await atomicWrite(place, data, { overwrite: replaces });
    await sawWrite(place);
    return { ...facts, sha256_after: await sha256File(place) };
  });
}

/** `force` replaces what was written there since; a link, another place or an unreadable file it never touches. */
export function takeBack(written: LocalFacts & { saved_path: string }, force: boolean): Promise<UndoAnswer> {
  const { saved_path, resolved_path } = written;
  const place = resolved_path || saved_path;
  return fileTurns.take([writtenForm(place)], async () => {
    if (resolved_path && realPath(saved_path) !== resolved_path) return refusal('changed_since');
    const answer = (await objection(place, written, force)) ?? (await putBack(place, written));
    await sawWrite(place);
    return answer;
  });
}

export function refusal(reason: UndoRefusal, detail?: string): UndoAnswer {
  return { ok: false, reason, ...(detail && { detail }) };
}

async function objection(place: string, { sha256_before, sha256_after }: LocalFacts, force: boolean) {
  const found = await unlessMissing(lstat(place));
  if (!found) return undefined;
  if (!found.isFile()) return refusal('changed_since');
  const digest = await sha256File(place);
  if (!digest) return refusal('io_error', 'could not verify the current file');
  // a write that was cut off may have left the file as it was
  if (force || digest === sha256_after || digest === sha256_before) return undefined;
  return refusal(
    'changed_since',
    sha256_after
      ? 'the file was changed after the agent wrote it'
      : 'the original post-write digest is unavailable; cannot verify this file',
  );
}

async function putBack(place: string, written: LocalFacts & { saved_path: string }): Promise<UndoAnswer> {
  const { saved_path, backup_path, sha256_before, created_new } = written;
  if (backup_path) {
    const digest = await sha256File(backup_path);
    // a damaged backup must not replace a sound file
    if (!digest || (sha256_before && digest !== sha256_before)) return refusal('backup_gone');
    await mkdir(dirname(place), { recursive: true });
    await atomicCopy(backup_path, place);
    return { ok: true, restored: 'previous', saved_path };
  }
  if (!created_new) return refusal('nothing_to_undo');
  await rm(place, { force: true });
  return { ok: true, restored: 'removed', saved_path };
}
