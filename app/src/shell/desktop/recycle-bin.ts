// Moves files to the recycle bin on Linux, with a note of their old path, so that any file manager can restore them.
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { copyWithTime } from '../../foundation/atomic-write.ts';
import {
  entriesOf,
  lstat,
  mkdir,
  percentEncoded,
  readlink,
  realpath,
  rename,
  rm,
  rmdir,
  stat,
  symlink,
  writeFile,
} from '../../foundation/exact-names.ts';
import { errorCode, isThere } from '../../foundation/file-errors.ts';
import { versionOf } from '../../foundation/known-replace.ts';

export async function moveToBin(given: string) {
  // a link is moved itself, not its target
  const path = join(await realpath(dirname(resolve(given))), basename(resolve(given)));
  const { bin, noted } = await binFor(path);
  for (const part of ['files', 'info']) await makeOnce(join(bin, part));
  const { place, note } = await reserve(bin, basename(path), noteFor(noted));
  const copied: Copied[] = [];
  try {
    await rename(path, place).catch((failure: unknown) => {
      if (errorCode(failure) !== 'EXDEV') throw failure;
      return copyAll(path, place, copied);
    });
  } catch (failure) {
    await rm(place, { recursive: true, force: true });
    await rm(note, { force: true });
    throw failure;
  }
  await removeCopied(copied);
}

/** A file, link or folder that has been copied to the bin, as it was then. */
interface Copied {
  path: string;
  isFolder: boolean;
  version?: string;
}

/** Copies a file, link or folder to a bin on another disk. */
async function copyAll(path: string, place: string, copied: Copied[]) {
  const version = versionOf(path);
  const found = await lstat(path);
  if (found.isDirectory()) {
    await mkdir(place, { mode: found.mode | 0o700 });
    for (const { name } of await entriesOf(path)) await copyAll(join(path, name), join(place, name), copied);
  } else if (found.isSymbolicLink()) await symlink(await readlink(path), place);
  else if (found.isFile()) await copyWithTime(path, place, found);
  else throw new Error(`${path} can't be copied`);
  if (!found.isDirectory() && versionOf(path) !== version) throw changed(path);
  copied.push({ path, version, isFolder: found.isDirectory() });
}

/**
 * Deletes the originals of what was copied to the bin. An original that has changed since stays, and so do its folders.
 */
async function removeCopied(copied: Copied[]) {
  for (const { path, version, isFolder } of copied) {
    if (isFolder)
      await rmdir(path).catch((failure: unknown) => {
        if (errorCode(failure) !== 'ENOTEMPTY') throw failure;
      });
    else if (versionOf(path) === version) await rm(path, { force: true });
  }
  const whole = copied.at(-1)?.path;
  if (whole && versionOf(whole)) throw changed(whole);
}

const changed = (path: string) => new Error(`${path} has just changed`);

/**
 * The recycle bin on the file's own disk, so that the file needn't be copied. If this account can't have a bin there,
 * as on a company's drive, the bin in the home folder. `noted` is the file's old path in the bin's note.
 */
async function binFor(path: string): Promise<{ bin: string; noted: string }> {
  const { dev } = await stat(dirname(path));
  const data = process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share');
  await makeOnce(data);
  const own = { bin: join(data, 'Trash'), noted: path };
  if ((await stat(data)).dev === dev) return own;

  let top = dirname(path);
  while (top !== dirname(top) && (await stat(dirname(top))).dev === dev) top = dirname(top);
  const user = process.getuid?.();
  const bin = join(top, `.Trash-${user}`);
  await makeOnce(bin).catch(() => {});
  const found = await lstat(bin).catch(() => undefined);
  // on a shared disk another user may have created the bin
  return found?.isDirectory() && found.uid === user ? { bin, noted: relative(top, path) } : own;
}

/** Makes a folder if it is missing. Checking first is much faster when thousands of files are moved. */
async function makeOnce(folder: string) {
  if (!(await isThere(folder))) await mkdir(folder, { recursive: true, mode: 0o700 });
}

function noteFor(path: string): string {
  const now = new Date();
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  return `[Trash Info]\nPath=${path.split('/').map(percentEncoded).join('/')}\nDeletionDate=${localTime}\n`;
}

/** Finds a free name in the bin and reserves it by writing the file's note. */
async function reserve(bin: string, ownName: string, text: string) {
  // leaves room for a number and an ending, in whatever script the name is written
  const stem = [...ownName].slice(-56).join('');
  for (let count = 1; ; count++) {
    const name = count === 1 ? stem : `${count}-${stem}`;
    const [place, note] = [join(bin, 'files', name), join(bin, 'info', `${name}.trashinfo`)];
    if (await isThere(place)) continue;
    try {
      await writeFile(note, text, { flag: 'wx', mode: 0o600 });
      return { place, note };
    } catch (failure) {
      if (errorCode(failure) !== 'EEXIST') throw failure;
    }
  }
}
