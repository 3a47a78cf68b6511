/** The previous versions of overwritten files: one plain copy for each overwrite, for 30 days. */
import { randomBytes } from 'node:crypto';
import { basename, join } from 'node:path';
import { copyWithTime, flushFile } from '../foundation/atomic-write.ts';
import { entriesOf, mkdir, rm, stat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { errorCode, isDiskFull, unlessMissing } from '../foundation/file-errors.ts';
import { DAY_MS } from '../shared/durations.ts';
import type { KeptVersion } from '../shared/records/action.ts';
import { foldJournals } from './databases.ts';

const MB = 1024 * 1024;
export const LARGEST_BACKUP = 50 * MB;
const LARGEST_TOTAL = 500 * MB;
const KEPT_MS = 30 * DAY_MS;
const BACKUP_NAME = /^([0-9a-z]+)-[0-9a-f]{6}-/;

let folder = '';
let sweptAt = 0;

export function openBackups(profileFolder: string) {
  folder = join(profileFolder, 'backups');
}

/** Keeps a copy of the file. Returns `{}` if there is no file. If this throws, the file must not be overwritten. */
export async function backupBeforeOverwrite(path: string): Promise<KeptVersion> {
  const found = await unlessMissing(stat(path));
  if (!found?.isFile()) return {};
  // moves the data of a database's journal into the file. Otherwise the copy would lack this data, and the journal
  // would damage the file's new version
  await foldJournals(path);
  if (found.size > LARGEST_BACKUP) return { backup_skipped: 'larger than 50MB' };
  // old backups are deleted here too, since the app may run for months without a new start
  if (Date.now() - sweptAt > DAY_MS) await sweepBackups();
  const backup_path = join(folder, backupName(path));
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await copyWithTime(path, backup_path);
    await flushFile(backup_path); // the copy must be on the disk before the original is overwritten
    return { backup_path, sha256_before: await sha256File(backup_path) };
  } catch (failure) {
    await rm(backup_path, { force: true }).catch(() => {}); // if this fails, `sweepBackups` removes it later
    // only the error's code: the system's message would tell the agent where the app keeps its data
    const why = errorCode(failure);
    throw new Error(`the previous version of ${path} could not be kept (${why}), so nothing was written`, {
      cause: failure,
    });
  }
}

/** Keeps a copy that was made before a program changed the file at `path`. Returns its new path. */
export async function backupFromCopy(copy: string, path: string): Promise<string> {
  const backup = join(folder, backupName(path));
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await copyWithTime(copy, backup);
  return backup;
}

/** Keeps a copy of a file that is to be removed, unless the disk is full: removing the file then makes room. */
export function backupBeforeRemoval(path: string): Promise<KeptVersion> {
  return backupBeforeOverwrite(path).catch((failure: Error) => {
    if (!isDiskFull(failure.cause)) throw failure;
    return {};
  });
}

/** Deletes the oldest backups until age and total size are within their limits. */
export async function sweepBackups({ now = Date.now(), largestTotal = LARGEST_TOTAL } = {}) {
  sweptAt = now;
  const backups = await oldestFirst().catch(() => []);
  let total = backups.reduce((sum, { size }) => sum + size, 0);
  let removed = 0;
  for (const { path, size, takenAt } of backups) {
    if (now - takenAt <= KEPT_MS && total <= largestTotal) break;
    total -= size;
    removed += await rm(path).then(
      () => 1,
      () => 0,
    );
  }
  return { removed };
}

/** All backups, sorted by the time in their names: the backup's file itself has the time of the original file. */
async function oldestFirst() {
  const backups = [];
  for (const { name } of await entriesOf(folder)) {
    const time = BACKUP_NAME.exec(name)?.[1];
    const path = join(folder, name);
    if (time) backups.push({ path, size: (await stat(path)).size, takenAt: parseInt(time, 36) });
  }
  return backups.sort((a, b) => a.takenAt - b.takenAt);
}

function backupName(path: string): string {
  const ending = [...basename(path)].slice(-80);
  while (Buffer.byteLength(ending.join('')) > 200) ending.shift(); // file systems limit a name's length in bytes
  return `${Date.now().toString(36)}-${randomBytes(3).toString('hex')}-${ending.join('')}`;
}
