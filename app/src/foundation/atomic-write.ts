// Writes a temporary file and renames it, so that the path has the old content or the whole new one, never a part. Only
// a file of another account is changed in place.
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import type { Stats } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { copyFile, writeInPlace } from './copy-file.ts';
import {
  access,
  chmod,
  constants as fileFlags,
  lchown,
  link,
  lstat,
  lstatIfThere,
  open,
  rename,
  rm,
  stat,
  utimes,
} from './exact-names.ts';
import { attributesOf, giveAttributes } from './file-attributes.ts';
import { sha256File } from './file-digest.ts';
import { errorCode, unlessMissing } from './file-errors.ts';
import { ChangedSince, placeAsNew, replaceKnown, replaceVersion, versionOf } from './known-replace.ts';
import { leftovers } from './leftovers.ts';
import { realPath } from './real-path.ts';

const LONGEST_NAME_BYTES = 255;

/** The setuid, setgid and sticky bits, which the system clears when a file is written. */
const SPECIAL_MODE_BITS = 0o7000;

/** Unfinished files that a killed app has left in the owner's folders. */
export const partFiles = leftovers<string>('part-file', async (path) => {
  if (/\.part-[0-9a-f]{16}$/.test(path)) await rm(path, { force: true });
});

interface WriteOptions {
  overwrite?: boolean;
  /**
   * The path of a copy of the version that may be replaced. If the file no longer has that content, this fails with
   * `ChangedSince`.
   */
  kept?: string | undefined;
  /**
   * The result of `versionOf` for the version that may be replaced. With it, the file is replaced by a plain renaming.
   * With `kept` alone, the old and the new file exchange their names, so that not even a save at the same moment is lost;
   * but a photo program that follows renamings then takes the photo for one that was renamed and deleted.
   */
  version?: string | undefined;
  /** The modification time that the file gets; the present time if missing. */
  time?: Date | undefined;
}

/**
 * Writes to the file to which `target` leads, so a link stays a link; a replaced file keeps its mode. Without
 * `overwrite` this fails with EEXIST, even if the file appeared a moment ago. The folder must exist.
 */
export async function atomicWrite(
  target: string,
  data: string | Uint8Array,
  { overwrite = false, kept, version, time }: WriteOptions = {},
) {
  const place = realPath(target);
  const replaced = overwrite ? await unlessMissing(stat(place)) : undefined;
  await withFileBeside(place, async (temporary) => {
    await writeNew(temporary, data, replaced);
    if (time) await utimes(temporary, time, time);
    await (overwrite ? replace(temporary, place, kept, version) : placeAsNew(temporary, place));
  });
}

/**
 * Copies `source` with its mode and time to `place`, and replaces the file or link there. Calls `whenReady` when the
 * copy is complete, just before the replacement. `whenReady` may return the path of a copy of the version that may be
 * replaced, or "" if nothing may be at `place`; if anything else is there, this fails with `ChangedSince`. With
 * `flushes` false, the caller has to call `flushFile` for each of its files once all are copied, which takes a tenth of
 * the time. With `keepsMode`, the replaced file's mode stays.
 */
export async function atomicCopy(
  source: string,
  place: string,
  whenReady?: () => Promise<string | undefined | void>,
  { flushes = true, keepsMode = false } = {},
) {
  await withFileBeside(place, async (temporary) => {
    await copyWithTime(source, temporary);
    const replaced = await unlessMissing(lstat(place));
    if (replaced?.isFile()) await ownLike(replaced, (uid, gid) => lchown(temporary, uid, gid));
    if (keepsMode && replaced?.isFile())
      await chmod(temporary, replaced.mode & 0o777).catch(whereUnsupported);
    if (flushes) await flushFile(temporary);
    await replace(temporary, place, await whenReady?.());
  });
}

/**
 * Gives `source` itself, not a copy, the name `place` too, so that what programs write into the open `source` is then
 * at `place`. Replaces what is there, but fails with `ChangedSince` if that isn't the given `version` any more.
 */
export const linkOver = (source: string, place: string, version = versionOf(place)) =>
  withFileBeside(place, async (temporary) => {
    await link(source, temporary);
    replaceVersion(temporary, place, version);
  });

/**
 * Replaces the file at `place`, or overwrites it if it belongs to another account, such as a colleague's. A new file
 * would belong to this account, and a program of the colleague that has the old one open would go on writing to that.
 * Whether there is such a program can't be checked: the system doesn't show which files other accounts have open.
 */
async function replace(temporary: string, place: string, kept: string | undefined | void, version = '') {
  if (kept !== '' && (await isAnothers(place, temporary))) {
    if (kept && (await sha256File(place)) !== (await sha256File(kept))) throw new ChangedSince(place);
    return writeInPlace(temporary, place).catch(async (failure: unknown) => {
      if (kept) await writeInPlace(kept, place);
      throw failure;
    });
  }
  if (version) {
    const attributes = (await attributesOf([place])).get(place);
    if (attributes) await giveAttributes(temporary, attributes);
    return replaceVersion(temporary, place, version);
  }
  if (kept) return replaceKnown(temporary, place, kept);
  if (kept === undefined) return rename(temporary, place);
  await placeAsNew(temporary, place).catch((failure: unknown) => {
    throw errorCode(failure) === 'EEXIST' ? new ChangedSince(place) : failure;
  });
}

/** Whether a file belongs to another account than the file that would replace it, or can't be replaced at all. */
async function isAnothers(place: string, made: string): Promise<boolean> {
  const present = await unlessMissing(lstat(place));
  if (!present?.isFile()) return false;
  const isBeside = dirname(made) === dirname(place);
  return (!isBeside || (await lstat(made)).uid !== present.uid) && (await mayWrite(place));
}

/** Whether this account may write to a file, or change what is in a folder. */
export const mayWrite = (path: string) =>
  access(path, fileFlags.W_OK).then(
    () => true,
    () => false,
  );

/** Removes the file if it still has this digest. Otherwise it stays, and this fails with `ChangedSince`. */
export async function removeKnown(place: string, digest: string) {
  await withFileBeside(place, async (temporary) => {
    await unlessMissing(rename(place, temporary));
    if (!(await unlessMissing(lstat(temporary))) || (await sha256File(temporary)) === digest) return;
    await placeAsNew(temporary, place).catch((failure: unknown) => {
      if (errorCode(failure) !== 'EEXIST') throw failure; // somebody may have saved a newer file there already
    });
    throw new ChangedSince(place);
  });
}

/** Makes a new file under the first free one of `names`, lets `write` fill it, and returns its path. */
export async function createFreely(
  folder: string,
  names: Iterable<string>,
  write: (temporary: string) => Promise<void>,
): Promise<string> {
  const [first = ''] = names;
  let place = '';
  await withFileBeside(join(folder, first), async (temporary) => {
    await write(temporary);
    await flushFile(temporary);
    for (const name of names) {
      try {
        place = join(folder, name);
        return await placeAsNew(temporary, place);
      } catch (failure) {
        if (errorCode(failure) !== 'EEXIST') throw failure;
      }
    }
  });
  return place;
}

/** Copies bytes, mode and modification time. Fails if the name is taken. `known`: the source's details, if known. */
export async function copyWithTime(
  source: string,
  copy: string,
  known?: { mtimeMs: number; mode: number; atimeMs?: number },
) {
  // reads the time before copying: if the source changes meanwhile, the copy must count as outdated
  const { mtimeMs, mode, atimeMs = mtimeMs } = known ?? (await stat(source));
  await copyFile(source, copy);
  if (mode & SPECIAL_MODE_BITS) await chmod(copy, mode & 0o7777).catch(whereUnsupported);
  await utimes(copy, atimeMs / 1000, mtimeMs / 1000);
}

/** Resolves when the file's bytes are on the disk, safe from a power cut. */
export async function flushFile(path: string) {
  // Windows flushes only what is open for writing; elsewhere reading is enough, and works on a read-only file.
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r').catch(whereUnsupported);
  try {
    await file?.sync().catch(whereUnsupported);
  } finally {
    await file?.close();
  }
}

/** The paths whose disks are being flushed, and whether files were written there since. */
const flushing = new Map<string, boolean>();

/**
 * Begins to put all that was written to the disk of `path` safe from a power cut, which takes much less than `flushFile`
 * for each of many files. Does nothing on Windows.
 */
export function flushDisk(path: string) {
  if (process.platform === 'win32') return;
  if (flushing.has(path)) return void flushing.set(path, true);
  flushing.set(path, false);
  execFile('sync', process.platform === 'linux' ? ['-f', path] : [], (failure) => {
    if (failure) console.error(`new files may not outlast a power cut: ${failure.message}`);
    const isBehind = flushing.get(path);
    flushing.delete(path);
    if (isBehind) flushDisk(path);
  });
}

async function writeNew(path: string, data: string | Uint8Array, like: Stats | undefined) {
  // the new text of a private file is never readable for others, not even for a moment
  const file = await open(path, 'wx', like ? 0o600 : 0o666);
  try {
    await file.writeFile(data);
    if (like) {
      await ownLike(like, (uid, gid) => file.chown(uid, gid));
      await file.chmod(like.mode & 0o777).catch(whereUnsupported);
    }
    await file.sync().catch(whereUnsupported);
  } finally {
    await file.close();
  }
}

/** Gives a file this owner and group, or at least the group: only an administrator may give files to other accounts. */
async function ownLike({ uid, gid }: Stats, change: (uid: number, gid: number) => Promise<void>) {
  await change(uid, gid)
    .catch(() => change(-1, gid))
    .catch(whereUnsupported);
}

async function withFileBeside(place: string, use: (temporary: string) => Promise<void>) {
  const ending = `.part-${randomBytes(8).toString('hex')}`;
  const name = [...basename(place)];
  while (Buffer.byteLength(name.join('') + ending) > LONGEST_NAME_BYTES) name.pop();
  // in a web server's folder, for example, this account may be allowed to change a file but not to make one: then the
  // temporary file goes to a private folder
  const isClosed = !(await mayWrite(dirname(place))) && (await mayWrite(place));
  const aside = isClosed ? await mkdtemp(join(tmpdir(), 'zevovozo-')) : '';
  const temporary = join(aside || dirname(place), name.join('') + ending);
  const note = partFiles.note(temporary);
  try {
    await use(temporary);
  } finally {
    // usually the file has its final name by now; `lstat` finds out faster than `rm` that nothing is left here
    await lstatIfThere(temporary)
      .then((found) => found && rm(temporary, { force: true }))
      .then(note.drop, (failure: unknown) =>
        console.error('temporary write cleanup failed:', errorCode(failure)),
      );
    if (aside) await rm(aside, { recursive: true, force: true }).catch(() => {}); // at worst, an empty folder is left
  }
}

/** Ignores failures of memory sticks and network folders, which may not support owners, modes or flushing. */
function whereUnsupported(failure: unknown): undefined {
  if (!['EPERM', 'EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'].includes(errorCode(failure))) throw failure;
}
