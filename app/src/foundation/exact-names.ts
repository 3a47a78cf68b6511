/**
 * The functions of `node:fs/promises` for file names that aren't valid UTF-8. On Linux a name is bytes, and Node would
 * look for another file. Here each byte that isn't UTF-8 becomes a lone surrogate, which no real text has. So the name
 * is a string like any other, also in JSON, and leads back to the same file.
 */
import {
  accessSync as accessAt,
  chmodSync as chmodAt,
  closeSync as closeAt,
  createReadStream,
  existsSync as existsAt,
  fstatSync as statOf,
  linkSync as linkAt,
  lstatSync as lstatAt,
  openSync as openAt,
  readFileSync as readFileAt,
  readSync as readAt,
  readlinkSync as targetAt,
  statSync as statAt,
  utimesSync as setTimesAt,
  writeFileSync as writeFileAt,
} from 'node:fs';
import type { Dirent, MakeDirectoryOptions, Mode, RmOptions, StatSyncOptions, Stats } from 'node:fs';
import * as files from 'node:fs/promises';
import { inItsTurn } from './in-turns.ts';
import { throughKept } from './kept-disks.ts';

export { constants } from 'node:fs';

export interface Entry {
  name: string;
  isFolder: boolean;
  isLink: boolean;
}

const REPLACED = '\uFFFD';
const BYTE = /([\uDC80-\uDCFF])/u;
const BYTES_BEGIN = 0xdc00;
/** How many bytes a UTF-8 character beyond ASCII has, by its first byte. */
const lengthFrom = (first: number) => (first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4);

export const isTextName = (name: string) => !BYTE.test(name);

/** Turns a file name's bytes into a string, with a lone surrogate for each byte that isn't UTF-8. */
export function nameOf(bytes: Buffer): string {
  const text = bytes.toString();
  if (!text.includes(REPLACED) || bytes.equals(Buffer.from(text))) return text;
  let name = '';
  for (let at = 0; at < bytes.length;) {
    const first = bytes[at]!;
    const length = first < 0x80 ? 1 : lengthFrom(first);
    const piece = bytes.subarray(at, at + length);
    const character = piece.toString();
    const isText = Buffer.from(character).equals(piece);
    name += isText ? character : String.fromCharCode(BYTES_BEGIN + first);
    at += isText ? length : 1;
  }
  return name;
}

/** The path as Node's own functions need it: as bytes if the path isn't UTF-8, and through a disk that is kept. */
export function onDisk(path: string): string | Buffer {
  const way = throughKept(path);
  return isTextName(way) ? way : bytesOf(way);
}

function bytesOf(path: string): Buffer {
  const pieces = path.split(BYTE);
  return Buffer.concat(
    pieces.map((piece, index) =>
      index % 2 ? Buffer.of(piece.charCodeAt(0) - BYTES_BEGIN) : Buffer.from(piece),
    ),
  );
}

/** The name as it stands in a `file:` address. */
export function percentEncoded(name: string): string {
  if (isTextName(name)) return encodeURIComponent(name);
  const letter = (byte: number) =>
    byte < 0x80 ? encodeURIComponent(String.fromCharCode(byte)) : `%${byte.toString(16).toUpperCase()}`;
  return [...bytesOf(name)].map(letter).join('');
}

export async function entriesOf(folder: string): Promise<Entry[]> {
  const path = onDisk(folder);
  const entries = await files.readdir(path, { withFileTypes: true });
  const kindOf = (entry: Pick<Dirent, 'isDirectory' | 'isSymbolicLink'>) => ({
    isFolder: entry.isDirectory(),
    isLink: entry.isSymbolicLink(),
  });
  const plain = entries.map((entry) => ({ name: entry.name, ...kindOf(entry) }));
  if (!plain.some(({ name }) => name.includes(REPLACED))) return plain;
  const exact = await files.readdir(path, { withFileTypes: true, encoding: 'buffer' });
  return exact.map((entry) => ({ name: nameOf(entry.name), ...kindOf(entry) }));
}

/** The link's target as it is written in the link. */
export const readlink = (path: string): Promise<string> =>
  inItsTurn(() => nameOf(targetAt(onDisk(path), 'buffer')));

/** The path after following every link. Fails if nothing is at the path. */
export async function realpath(path: string): Promise<string> {
  return nameOf(await files.realpath(onDisk(path), 'buffer'));
}

export const existsSync = (path: string) => existsAt(onDisk(path));
export const lstatSync = (path: string, options?: StatSyncOptions & { bigint?: false }): Stats | undefined =>
  lstatAt(onDisk(path), options);
/** The facts about a file or link. Undefined if it is gone, and if an agent has made its folder unreadable. */
export function lookAt(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
export const readingStream = (
  path: string,
  options: { highWaterMark: number; start?: number; end?: number },
) => createReadStream(onDisk(path), options);

// synchronous calls in turns, as in `lstat`, are ten times as fast as Node's asynchronous ones
export const lstat = (path: string): Promise<Stats> => inItsTurn(() => lstatAt(onDisk(path)));
/**
 * The details of a file or link; undefined if nothing is at the path. For missing files this is several times as fast
 * as a failing `lstat`.
 */
export const lstatIfThere = (path: string) => inItsTurn(() => lstatSync(path, { throwIfNoEntry: false }));
export const stat = (path: string): Promise<Stats> => inItsTurn(() => statAt(onDisk(path)));
export const access = (path: string, rights: number) => inItsTurn(() => accessAt(onDisk(path), rights));
export const statfs = (path: string) => files.statfs(onDisk(path));
export const open = (path: string, flags: string, mode?: Mode) => files.open(onDisk(path), flags, mode);
export const readFile = (path: string): Promise<Buffer> => files.readFile(onDisk(path));
export const readSmallFile = (path: string): Promise<Buffer> => inItsTurn(() => readFileAt(onDisk(path)));
/** The first bytes of a file, up to `length`; none of a pipe or a device, which might never answer. */
export const readBeginning = (path: string, length: number) => readPart(path, length, () => 0);
/** Up to `length` bytes from the middle of a file. Two photos of one camera often differ only there. */
export const readMiddle = (path: string, length: number) =>
  readPart(path, length, (size) => Math.floor(size / 2));
const readPart = (path: string, length: number, startIn: (size: number) => number): Promise<Buffer> =>
  inItsTurn(() => {
    const found = statAt(onDisk(path));
    if (!found.isFile()) return Buffer.of();
    const file = openAt(onDisk(path), 'r');
    try {
      const bytes = Buffer.alloc(Math.min(length, found.size));
      return bytes.subarray(0, readAt(file, bytes, { position: startIn(found.size) }));
    } finally {
      closeAt(file);
    }
  });
export const writeFile = (
  path: string,
  data: string | Uint8Array,
  options?: { flag?: string; mode?: Mode },
) => files.writeFile(onDisk(path), data, options);
export const copyFile = (from: string, to: string, mode?: number) =>
  files.copyFile(onDisk(from), onDisk(to), mode);
/** Copies a small file with its mode and, if given, its time in seconds since 1970. Fails if the name is taken. */
export const copySmallFile = (from: string, to: string, time?: number) =>
  inItsTurn(() => {
    const source = openAt(onDisk(from), 'r');
    try {
      const { mode } = statOf(source);
      // not by Node's `copyFileSync`, which never ends if the file gets shorter meanwhile
      writeFileAt(onDisk(to), readFileAt(source), { flag: 'wx', mode });
      if ((statAt(onDisk(to)).mode ^ mode) & 0o777) setMode(onDisk(to), mode);
    } finally {
      closeAt(source);
    }
    if (time !== undefined) setTimesAt(onDisk(to), exactTime(time), exactTime(time));
  });
export const rename = (from: string, to: string) => files.rename(onDisk(from), onDisk(to));
export const link = (from: string, to: string) => inItsTurn(() => linkAt(onDisk(from), onDisk(to)));
export const symlink = (target: string, path: string) => files.symlink(onDisk(target), onDisk(path));
export const mkdir = (path: string, options?: MakeDirectoryOptions) => files.mkdir(onDisk(path), options);
export const rmdir = (path: string) => files.rmdir(onDisk(path));
export const rm = (path: string, options?: RmOptions) => files.rm(onDisk(path), options);
export const chmod = (path: string, mode: Mode) => files.chmod(onDisk(path), mode);
export const lchown = (path: string, uid: number, gid: number) => files.lchown(onDisk(path), uid, gid);
export const utimes = (path: string, atime: number | Date, mtime: number | Date) =>
  files.utimes(onDisk(path), exactTime(atime), exactTime(mtime));

/** Sets the times of a link itself, not of its target. */
export const lutimes = (path: string, time: number) =>
  files.lutimes(onDisk(path), exactTime(time), exactTime(time));

/** Node loses milliseconds by rounding, and takes a negative number for the present. This prevents both. */
function exactTime(time: number | Date): number | Date {
  if (typeof time !== 'number') return time;
  return time < 0 ? new Date(time * 1000) : time + 5e-7;
}

/** Sets the mode, unless the disk refuses that, as a company's drive may. */
function setMode(place: string | Buffer, mode: number) {
  try {
    chmodAt(place, mode);
  } catch {
    // the file then has fewer rights, never more
  }
}
