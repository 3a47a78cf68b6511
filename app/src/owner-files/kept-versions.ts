/** Copies of files from before an agent's program changes them, if no restore point has these versions. */
import { dirname, join } from 'node:path';
import { copyWithTime } from '../foundation/atomic-write.ts';
import { mkdir } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere } from '../foundation/file-errors.ts';
import { changedAt } from '../foundation/mounts.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { isDatabase } from './databases.ts';
import { fileSetOf } from './file-sets.ts';
import { isSince, type SurveyedFile } from './folder-survey.ts';
import { copyDatabase } from './point-copies.ts';
import { laterCopy, savedCopy } from './point-store.ts';
import { isSameState, stateNow, type FileChange, type Retouched } from './step-changes.ts';
import type { Watched } from './watched-folder.ts';

export const MOST_KEPT_BYTES = 200 * 1024 * 1024;

/** How many files are compared at once. Leaves one of Node's four file threads for everything else. */
const MOST_COMPARED = 3;

/**
 * Finds files that were changed but have the same size and time, as photo programs leave them. Only their content shows
 * it, so this finds only files of which an earlier version is kept. Those with the same content are `retouched`: their
 * tags may have changed.
 */
export async function rewrittenAmong(files: SurveyedFile[], it: Watched) {
  const rewritten: FileChange[] = [];
  const retouched: Retouched[] = [];
  const points = it.running.size ? [...it.running].map(({ point }) => point) : it.points.slice(0, 1);
  await fewAtOnce(MOST_COMPARED, points.length ? files : [], async (file) => {
    const { rel, size, mtimeMs, id } = file;
    const was = it.files.get(rel);
    const changed = changedAt(join(it.folder, rel), file);
    if (!was || !isSince({ at_ms: it.seenAt }, changed) || !isSameState(was, file)) return;
    for (const point of new Set(points)) {
      const earlier = await keptVersion(it, point, { rel, was });
      if (!earlier) continue;
      const now = await sha256File(join(it.folder, rel)); // empty if the file can't be read
      if (!now) return;
      if (now !== (await sha256File(earlier))) rewritten.push({ rel, was, now: { size, mtimeMs, id } });
      // a file that was made just before the last look isn't changed
      else if (file.ctimeMs !== it.touchedAt.get(rel)) retouched.push([rel, file.ctimeMs]);
      return;
    }
  });
  return { rewritten, retouched };
}

export async function keptVersion(
  { kept }: Watched,
  point: string,
  { rel, was }: Pick<FileChange, 'rel' | 'was'>,
): Promise<string> {
  if (!was) return '';
  const younger = kept.get(rel);
  // the copy is gone if its restore point was deleted meanwhile
  if (younger && isSameState(younger.state, was) && (await isThere(younger.path))) return younger.path;
  const saved = point && savedCopy(point, rel);
  return saved && isSameState(await stateNow(saved), was) ? saved : '';
}

/** Keeps copies of files newer than the restore point. Without a copy, "Changes" shows no earlier version. */
export async function keepVersions(it: Watched, point: string, files: Pick<FileChange, 'rel' | 'now'>[]) {
  for (const { rel, now } of files) {
    it.kept.delete(rel); // it may have the size and date of the present version, but not its content
    if (!now || it.keptBytes + now.size > MOST_KEPT_BYTES) continue;
    const path = laterCopy(point);
    try {
      await mkdir(dirname(path), { recursive: true });
      if (!(await isDatabase(join(it.folder, rel)))) await copyWithTime(join(it.folder, rel), path);
      else if (!(await copyDatabase(it.folder, rel, path))) continue;
      it.kept.set(rel, { state: now, path });
      it.keptBytes += now.size;
    } catch (failure) {
      console.error(`a version of ${rel} was not kept: ${(failure as Error).message}`);
    }
  }
  // files of a database server, for example, are useless without each other: if a program changed one of them
  // meanwhile, drops the copies of all, since they don't fit together
  const belongsTo = fileSetOf(it.files.keys());
  const busy = new Set<string>();
  for (const { rel, now } of files) {
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined && !isSameState(await stateNow(join(it.folder, rel)), now)) busy.add(fileSet);
  }
  for (const { rel } of files) if (busy.has(belongsTo(rel) ?? '\0')) it.kept.delete(rel);
}
