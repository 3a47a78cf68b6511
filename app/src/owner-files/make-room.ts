/**
 * Frees space before a restore. On a disk that an agent has filled, nothing can be brought back, and the recycle bin is
 * on the same disk. So the largest new or grown files of agents are deleted for good.
 */
import { dirname, join } from 'node:path';
import { writeInPlace } from '../foundation/copy-file.ts';
import { lookAt, lstat, rm, stat, statfs, utimes } from '../foundation/exact-names.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { isDatabase } from './databases.ts';
import { waysBack } from './files-in-use.ts';
import { savedCopy } from './point-store.ts';
import type { Restorable } from './restorable.ts';
import { planRestore } from './restore-plan.ts';
import { liesBehindLink } from './saved-file-state.ts';
import { stateNow, type FileChange } from './step-changes.ts';

/** Room for the restore's records and the recycle bin's notes. */
const SPARE_BYTES = 8 * 1024 * 1024;

interface Disk {
  /** A folder on the disk. */
  place: string;
  needed: number;
}

interface Gain {
  file: PlannedFile;
  disk: Disk;
  bytes: number;
}

/**
 * If the disk is too full for the restore, makes room: deletes new files, and puts back the smaller saved versions of
 * grown ones. Leaves files that the owner is known to have changed. `mayTouch` is called just before each change.
 */
export async function makeRoom(
  target: Restorable,
  mayTouch: (rel: string) => Promise<boolean>,
): Promise<(FileChange & Pick<PlannedFile, 'does'>)[]> {
  const { point, folder } = target;
  const full = new Map<number, Disk>();
  for (const [disk, place] of await disksIn(target))
    if ((await freeIn(place)) <= 2 * point.bytes + SPARE_BYTES)
      full.set(disk, { place, needed: SPARE_BYTES });
  if (!full.size) return [];
  const { files, newer } = await planRestore(target);
  const gains: Gain[] = [];
  const renamed = new Set(newer.values());
  for (const file of files) {
    const path = join(folder, file.rel);
    const disk = full.get(await diskOf(path));
    if (!disk) continue;
    const present = lookAt(path);
    const saved = file.does === 'remove' ? 0 : await sizeOf(savedCopy(point.id, file.rel));
    const size = present?.isFile() ? present.size : 0;
    disk.needed += saved;
    if (
      file.yours === 'yes' ||
      newer.has(file.rel) ||
      renamed.has(path) || // the restore only gives it its old name back
      size <= saved ||
      (present?.nlink ?? 1) > 1 || // its space stays taken, and another file would be overwritten with it
      (await liesBehindLink(folder, file.rel))
    )
      continue;
    // a database that is to stay isn't overwritten here, because a program may be using it
    if (file.does === 'remove' || !(await isDatabase(path))) gains.push({ file, disk, bytes: size - saved });
  }
  const made: (FileChange & Pick<PlannedFile, 'does'>)[] = [];
  const ways = await waysBack(
    target,
    gains.map(({ file }) => file),
  );
  for (const { file, disk } of gains.sort(surestFirst)) {
    if ((await freeIn(disk.place)) > disk.needed || typeof ways.get(file.rel) === 'object') continue;
    const { rel, does } = file;
    if (!(await mayTouch(rel))) continue;
    const path = join(folder, rel);
    const was = await stateNow(path);
    // overwrites the file itself, because a copy beside it would need space that the disk doesn't have
    await (does === 'remove' ? rm(path) : overwrite(path, savedCopy(point.id, rel)));
    made.push({ rel, does, was, now: await stateNow(path) });
  }
  return made;
}

async function overwrite(path: string, copy: string) {
  await writeInPlace(copy, path);
  const { atimeMs, mtimeMs } = await stat(copy);
  await utimes(path, atimeMs / 1000, mtimeMs / 1000).catch(() => {}); // fails if another account owns the file
}

/** Puts first the files that only an agent can have made, then the largest ones. */
const surestFirst = (a: Gain, b: Gain) =>
  Number(Boolean(a.file.yours)) - Number(Boolean(b.file.yours)) || b.bytes - a.bytes;

/** Maps the disks in the folder to a path on each of them: another disk may be mounted inside. */
async function disksIn({ point, folder }: Restorable): Promise<Map<number, string>> {
  const disks = new Map([[(await stat(folder)).dev, folder]]);
  for (const { rel } of point.folders ?? []) {
    const found = await lstat(join(folder, rel)).catch(() => undefined);
    if (found?.isDirectory() && !disks.has(found.dev)) disks.set(found.dev, join(folder, rel));
  }
  return disks;
}

async function diskOf(path: string): Promise<number> {
  const found = lookAt(path);
  return found ? found.dev : diskOf(dirname(path));
}

/** The free space on the folder's disk; `Infinity` if the disk doesn't tell its size, like simple FUSE disks. */
async function freeIn(folder: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(folder);
  return blocks === 0 ? Infinity : bavail * bsize;
}

const sizeOf = async (path: string) => (await unlessMissing(stat(path)))?.size ?? 0;
