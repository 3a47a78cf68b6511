/**
 * Second names for files that programs have open, so that an agent can't destroy what they write by deleting the first
 * name. On the disk of the app's data this is a hard link. On another disk the app opens the file itself, and if an
 * agent deletes it, copies it after each change until no program writes it any more.
 */
import type { FileHandle } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { linkOver } from '../foundation/atomic-write.ts';
import { chmod, link, lstat, open, readlink, rename, rm, statfs } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { versionOf } from '../foundation/known-replace.ts';
import { isByProgram, isOnNetwork } from '../foundation/mounts.ts';
import { openForWriting } from '../foundation/open-elsewhere.ts';
import { fileId, filesWrittenBelow, writersOfDeleted } from '../foundation/programs-using-files.ts';
import { makeTurns } from '../foundation/turns.ts';
import { dropJournals, haveSameBytes, isDatabase, SHARED } from './databases.ts';
import { pieceOf } from './file-sets.ts';
import { isOutsidePoints } from './point-store.ts';

/**
 * How often the app looks whether programs have written into deleted files. After each copy, a file isn't copied again
 * for `REST` times as long as the copy took.
 */
const LOOK_MS = 5000;
const REST = 20;
const PIECE = 1024 * 1024;
const MODE = 0o7777;
/** The endings of the files that programs keep open beside a database. */
const BESIDE = ['-wal', SHARED];

interface OpenFile {
  place: string;
  /**
   * Maps the ending of each part to the open part: the empty ending to the file itself, others to files beside a
   * database.
   */
  parts: Map<string, FileHandle>;
  /** Set once an agent has deleted the file. */
  deleted?: { copied: string; restsUntil: number };
}

/**
 * Files that the app keeps open because it couldn't make hard links to them. The keys are the paths that the hard links
 * would have.
 */
const openFiles = new Map<string, OpenFile>();
const turns = makeTurns();
let timer: NodeJS.Timeout | undefined;

/** The open files of a folder in which agents work. The app has made a hard link to each, so that none is lost. */
interface HeldFiles {
  folder: string;
  /** Maps the files' paths in the folder to these hard links. */
  held: ReadonlyMap<string, string>;
  /** All files of the folder, by their paths. */
  files: ReadonlyMap<string, unknown>;
  /**
   * Receives the times at which files got a hard link, because the system also records this as a change to the file.
   */
  timesOfLinks: Set<number>;
}

/**
 * Makes `path` a hard link to a file. A database's journal gets one too, because it may have data that the database
 * lacks. With `isNamed` false the app only keeps the file open, as it does on another disk.
 */
export async function hold(place: string, path: string, isNamed = true): Promise<boolean> {
  const endings = (await isDatabase(place)) ? ['', ...BESIDE] : [''];
  const parts = new Map<string, FileHandle>();
  for (const ending of endings) {
    const linking = isNamed ? link(place + ending, path + ending) : Promise.reject(new Error('not wanted'));
    const isLinked = await linking.then(
      () => true,
      () => false,
    );
    const isNeeded = !isLinked && ending !== SHARED; // programs make a new index if it's missing
    const file = isNeeded ? await open(place + ending, 'r').catch(() => undefined) : undefined;
    if (file) parts.set(ending, file);
    else if (!isLinked && !ending) return false;
  }
  if (parts.has('')) openFiles.set(path, { place, parts });
  else for (const file of parts.values()) await file.close();
  return true;
}

/** Whether the app keeps the file open because it has no hard link to it at `path`. */
export const isOnlyOpen = (path: string) => openFiles.has(path);

/** Removes the app's hard link to a file. */
export async function letGo(path: string) {
  await close(path);
  await rm(path, { force: true });
  await dropJournals(path);
}

/** Notes the change times of a file and its journal. Call this after they have got or lost a hard link. */
export async function noteTimes(path: string, times: Set<number>) {
  for (const name of [path, `${path}-wal`]) {
    const found = await lstat(name).catch(() => undefined);
    if (found) times.add(found.ctimeMs);
  }
}

/**
 * Programs go on with the files that they have open, even if an agent has put exact copies in their places, as `sed -i`
 * does with every file, or has deleted a database's journal. Nobody would find what they write then, so their own files
 * get their names back. `earlierOf` returns a copy of a file from before the agent's command, if there is one. While a
 * command `isAtWork`, journals stay deleted, since it may be about to replace the database. Returns the files from
 * which programs stay cut off: those that an agent has changed too, and all on another disk than the app's data.
 */
export async function reconnectPrograms(
  { folder, held, files, timesOfLinks }: HeldFiles,
  isAtWork: boolean,
  earlierOf: (rel: string) => Promise<string>,
): Promise<Set<string>> {
  const unnamed: Unnamed[] = [];
  for (const [rel, path] of held) {
    const place = join(folder, rel);
    const version = versionOf(place);
    const parts = files.has(rel) ? await partsWithoutName(place, path) : new Map<string, string>();
    if (parts.size) unnamed.push({ rel, path, place, version, parts });
  }
  if (!unnamed.length) return new Set();
  const written = await filesWrittenBelow(folder);
  const pieceAt = pieceOf([...files.keys()]);
  const isWritten = ({ parts }: Unnamed) => [...parts.values()].some((id) => written.has(id));
  // files that are useless without each other, such as those of a database server, get their names back together, or
  // none of them does
  const pieces = new Set(unnamed.filter(isWritten).map(({ rel }) => pieceAt(rel)));
  for (const file of unnamed) {
    const piece = pieceAt(file.rel);
    if (!pieces.has(piece)) continue;
    const comesBack =
      (await isThere(file.path)) && // not on another disk
      (file.parts.has('') ? await isReplacedByCopy(file, await earlierOf(file.rel), written) : !isAtWork);
    if (!comesBack) pieces.delete(piece);
  }
  const cutOff = new Set<string>();
  for (const file of unnamed) {
    const isBack = pieces.has(pieceAt(file.rel)) && (await giveNamesBack(file));
    if (isBack) await noteTimes(file.path, timesOfLinks);
    else if (file.parts.has('') || (isWritten(file) && !isAtWork)) cutOff.add(file.rel);
  }
  return cutOff;
}

/**
 * A file that still exists by the app's hard link, but whose own path is gone or belongs to another file. Also a
 * database if this is true only of its journal.
 */
interface Unnamed {
  rel: string;
  place: string;
  /** The app's hard link. */
  path: string;
  /** The result of `versionOf` for the file that is at `place` now. */
  version: string | undefined;
  /**
   * Maps the ending of each part that is no longer at its own path to the part's `fileId`. The file itself has an empty
   * ending.
   */
  parts: Map<string, string>;
}

/**
 * The `parts` of an `Unnamed` file. None if nothing is at `place`, because then the whole file was deleted or moved.
 */
async function partsWithoutName(place: string, path: string): Promise<Unnamed['parts']> {
  const parts = new Map<string, string>();
  for (const ending of ['', ...BESIDE]) {
    const present = await lstat(place + ending).catch(() => undefined);
    if (!ending && !present?.isFile()) break;
    const file = await heldFacts(path, ending);
    if (file && !(present && fileId(present) === fileId(file))) parts.set(ending, fileId(file));
  }
  return parts;
}

/**
 * Whether the new file is a mere copy: it has the same content as the replaced file has now, or as `earlier`, a copy of
 * the replaced file. False if a program has the new file open for writing, so that `written` has its `fileId`.
 */
async function isReplacedByCopy({ place, path, parts }: Unnamed, earlier: string, written: Set<string>) {
  const present = await lstat(place).catch(() => undefined);
  if (!present || written.has(fileId(present))) return false;
  for (const ending of parts.keys())
    if (ending !== SHARED && !(await isCopied(place, path, earlier, ending))) return false;
  return true;
}

/**
 * Whether the file at `place`, or its journal, has the same content as the file with this hard link has now, or as
 * `earlier`, a copy of that file.
 */
export async function isCopied(place: string, path: string, earlier: string, ending = ''): Promise<boolean> {
  const open = openFiles.get(path)?.parts.get(ending);
  const copies = [open ? nameOf(open) : path && path + ending, earlier && earlier + ending];
  for (const copy of copies) if (copy && (await haveSameBytes(copy, place + ending))) return true;
  return false;
}

async function giveNamesBack({ place, path, version, parts }: Unnamed): Promise<boolean> {
  try {
    const [present, own] = [await lstat(place), await lstat(path)];
    // takes over the mode of the agent's copy, which may be closed to others
    if (parts.has('') && present.mode !== own.mode) await chmod(path, present.mode & MODE);
    for (const ending of parts.keys())
      await linkOver(path + ending, place + ending, ending ? undefined : version);
    return true;
  } catch (failure) {
    console.error(`a program is cut off from ${place}: ${(failure as Error).message}`);
    return false;
  }
}

/** Closes the file if the app has it open: until then, its disk can't be removed. */
export async function close(path: string) {
  const { parts } = openFiles.get(path) ?? {};
  openFiles.delete(path);
  for (const file of parts?.values() ?? []) await file.close();
}

/** The facts of the file that has the app's hard link `path`, or of the part of a database with this ending. */
export const heldFacts = (path: string, ending = '') => {
  const file = openFiles.get(path)?.parts.get(ending);
  return (file ? file.stat() : lstat(path + ending)).catch(() => undefined);
};

/** Whether the file with this hard link, or the part of a database with this ending, still has a path of its own. */
export async function isElsewhere(path: string, ending = ''): Promise<boolean> {
  const [file, found] = [openFiles.get(path)?.parts.get(ending), await heldFacts(path, ending)];
  if (file && found) return found.nlink > ((await isHidden(file)) ? 1 : 0);
  return found !== undefined && isOutsidePoints(found);
}

/** Whether the file with this hard link exists, but not at `place`: it was deleted, moved or replaced there. */
export async function isApart(place: string, path: string): Promise<boolean> {
  const [present, file] = [await lstat(place).catch(() => undefined), await heldFacts(path)];
  return file !== undefined && !(present && fileId(present) === fileId(file));
}

/** Whether the file was deleted, and its disk only hides it until all programs have closed it. */
async function isHidden(file: FileHandle): Promise<boolean> {
  const place = await readlink(nameOf(file)).catch(() => '');
  return place.endsWith(' (deleted)') && isByProgram(dirname(place));
}

/** The hard links in `paths` whose files some program may still be writing. */
export async function writtenByAnybody(paths: string[]): Promise<Set<string>> {
  const names = new Map(
    paths.map((path) => {
      const file = openFiles.get(path)?.parts.get('');
      return [file ? nameOf(file) : path, path];
    }),
  );
  return new Set([...(await openForWriting([...names.keys()]))].map((name) => names.get(name)!));
}

/**
 * Keeps a file that is no longer at its own path: from then on `path` is a link to it or an up-to-date copy. False if
 * nothing is kept, since the file was only moved: what programs write into it isn't lost then.
 */
export async function keepDeleted(path: string): Promise<boolean> {
  const own = openFiles.get(path);
  if (!own) return true;
  // a database was only moved if its journal was moved with it
  const [journal, left] = [
    await heldFacts(path, '-wal'),
    await lstat(`${own.place}-wal`).catch(() => undefined),
  ];
  const isJournalApart =
    journal && (!(await isElsewhere(path, '-wal')) || (left && fileId(left) === fileId(journal)));
  if ((await isElsewhere(path)) && !isJournalApart) {
    await close(path);
    return false;
  }
  own.deleted = { copied: '', restsUntil: 0 };
  await copyDeleted();
  lookAgain();
  return isThere(path);
}

function lookAgain() {
  clearTimeout(timer);
  const isNeeded = [...openFiles.values()].some(({ deleted }) => deleted);
  if (isNeeded) timer = setTimeout(() => void copyDeleted(Date.now()).finally(lookAgain), LOOK_MS).unref();
}

/** Copies what programs have written into deleted files. With `now`, leaves out files that were copied just before. */
export async function copyDeleted(now = Infinity) {
  const due = [...openFiles].filter(([, { deleted }]) => deleted && deleted.restsUntil <= now);
  for (const [path, file] of due)
    await turns
      .take([path], () => copyOne(path, file))
      .catch((failure: Error) =>
        console.error(`what a program wrote into ${file.place} was not kept: ${failure.message}`),
      );
}

async function copyOne(path: string, file: OpenFile) {
  const { place, parts, deleted } = file;
  if (!deleted || openFiles.get(path) !== file) return;
  if (!(await isThere(dirname(path)))) return close(path); // the restore point was deleted
  const beganAt = Date.now();
  const names = [...parts.values()].map(nameOf);
  // checked before copying, so that the last copy has all that was written
  const isWritten =
    (await writersOfDeleted([place])).size > 0 ||
    // in a folder on another computer, each file may seem to belong to another account, and so to be open for ever
    (!isOnNetwork(place) && (await openForWriting(names)).size > 0);
  const seen = await stateOf(file);
  if (seen !== deleted.copied) {
    const fresh = `${path}.new`;
    if (!(await hasRoom(dirname(path), parts))) throw new Error('the disk has too little room');
    for (const [ending, part] of parts) {
      await rm(fresh + ending, { force: true });
      await copyOpen(part, fresh + ending);
    }
    // a copy made while a program wrote may be of no use, so the one before it stays until the next look
    const isWhole = (await stateOf(file)) === seen;
    if (isWhole || !deleted.copied)
      for (const ending of parts.keys()) await rename(fresh + ending, path + ending);
    if (isWhole) deleted.copied = seen;
  }
  deleted.restsUntil = beganAt + (Date.now() - beganAt) * REST;
  if (!isWritten && seen === deleted.copied) await close(path);
}

/** Whether copies of these files leave at least half of the free room in a folder. */
async function hasRoom(folder: string, parts: OpenFile['parts']): Promise<boolean> {
  const found = await Promise.all([...parts.values()].map((part) => part.stat()));
  const { bavail, bsize } = await statfs(folder);
  return found.reduce((sum, { size }) => sum + size, 0) <= (bavail * bsize) / 2;
}

/** Copies an open file with its time and mode. It can't be opened again if it was deleted from an encrypted folder. */
async function copyOpen(file: FileHandle, path: string) {
  const { atime, mtime, mode } = await file.stat();
  const copy = await open(path, 'wx');
  try {
    const piece = Buffer.alloc(PIECE);
    for (let [at, count] = [0, PIECE]; count; at += count) {
      count = (await file.read(piece, 0, PIECE, at)).bytesRead;
      await copy.appendFile(piece.subarray(0, count));
    }
    await copy.chmod(mode);
    await copy.utimes(atime, mtime);
  } finally {
    await copy.close();
  }
}

/** A text that differs once a program has written to the file. */
async function stateOf({ parts }: OpenFile): Promise<string> {
  const found = await Promise.all([...parts.values()].map((part) => part.stat()));
  return found.map(({ size, mtimeMs }) => `${size} ${mtimeMs}`).join();
}

/** A path by which this process and its children can open the file, even if it is deleted. */
const nameOf = ({ fd }: FileHandle) => `/proc/${process.pid}/fd/${fd}`;
