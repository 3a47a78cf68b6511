/**
 * Copies the files directly in the home folder, and some settings, before a command: restore points hold whole folders,
 * but never the home folder itself or one with keys, such as `~/.config`. `git config --global`, for example, changes such
 * a file without naming it.
 */
import { join } from 'node:path';
import { copyWithTime } from '../foundation/atomic-write.ts';
import { entriesOf, lstat } from '../foundation/exact-names.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { holdsProtectedPlace, protectionOf } from '../permissions/protected-places.ts';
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

/**
 * Copies the files to the folder `into`, the smallest first. Maps their paths to the copies. `changed` are the folders in
 * which the command plainly writes.
 */
export async function copyHomeFiles(home: string, changed: string[], into: string) {
  const lacking = changed.filter(
    (path) => pathBelow(home, path) && holdsProtectedPlace(path) && !protectionOf(path),
  );
  const places = new Set(SETTINGS.map((name) => join(home, name)));
  for (const folder of [home, ...lacking])
    for (const { name } of await entriesOf(folder).catch(() => []))
      if (!NOTES.test(name)) places.add(join(folder, name));
  const looks = [...places].map(async (place) => {
    const found = await lstat(place).catch(() => undefined);
    return found?.isFile() && found.size <= LARGEST ? { place, ...found } : [];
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
