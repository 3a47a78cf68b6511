/**
 * Copies the files directly in the home folder, and a few settings, before a command: restore points hold whole folders,
 * but never the home folder itself or one with keys. `git config --global`, for example, changes such a file without
 * naming it.
 */
import { join } from 'node:path';
import { copyWithTime } from '../foundation/atomic-write.ts';
import { entriesOf, lstat } from '../foundation/exact-names.ts';
import { isDatabase } from './databases.ts';
import type { FileState } from './step-changes.ts';

const SETTINGS = ['.ssh/config', '.config/rclone/rclone.conf'];
/** Files in which programs note what somebody has done, and which they change all the time. */
const NOTES = /^\..*(hist|hsts|viminfo|recently|session|authority|cookie)/i;
/** The command waits for these copies. */
const LARGEST = 10 * 1024 ** 2;
const MOST_BYTES = 32 * 1024 ** 2;

export interface HomeFile {
  was: FileState;
  copy: string;
}

/** Copies the files to the folder `into`, the smallest first. Maps their paths to the copies. */
export async function copyHomeFiles(home: string, into: string): Promise<Map<string, HomeFile>> {
  const names = (await entriesOf(home)).flatMap(({ name }) => (NOTES.test(name) ? [] : name));
  const looks = [...names, ...SETTINGS].map(async (name) => {
    const found = await lstat(join(home, name)).catch(() => undefined);
    return found?.isFile() && found.size <= LARGEST ? { place: join(home, name), ...found } : [];
  });
  const files = (await Promise.all(looks)).flat().sort((a, b) => a.size - b.size);
  const copies = new Map<string, HomeFile>();
  let bytes = 0;
  for (const { place, size, mtimeMs, mode } of files) {
    bytes += size;
    if (bytes > MOST_BYTES) break;
    if (await isDatabase(place)) continue; // its journals belong to it
    const copy = join(into, `home-${copies.size}`);
    const isCopied = await copyWithTime(place, copy, { mtimeMs, mode }).then(
      () => true,
      () => false, // this account can't read it, or the disk is full
    );
    if (isCopied) copies.set(place, { was: { size, mtimeMs }, copy });
  }
  return copies;
}
