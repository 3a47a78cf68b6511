/** How much of a folder fits into a restore point or a private copy. What doesn't fit is listed by name. */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { constants, copyFile, rm, statfs } from '../foundation/exact-names.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { MOST_NAMED, type Uncovered } from '../shared/records/restore.ts';
import { besideJournal, hasWholePages, isDatabase } from './databases.ts';
import { foldersAbove, repositoryAmong, type FolderSurvey, type SurveyedFile } from './folder-survey.ts';
import { pieceOf } from './file-sets.ts';

/** The most bytes that one copy may write, to limit its time and disk space. */
export const MOST_WRITTEN = 256 * 1024 ** 2;
const SHARE_OF_FREE_SPACE = 0.1;
/** The part of the free space for copies that share blocks, and take space only once the original changes. */
const SHARED_PART = 0.5;
export const MOST_FILES = 20_000;

export interface UncoveredFile {
  /** The path of a file, or of a whole repository, relative to the surveyed folder. */
  rel: string;
  /** The file's size, including files that are useless without it, such as a database's journals. */
  size: number;
}

export interface Coverage {
  files: SurveyedFile[];
  /** The files of repositories. Of each repository, either all files or none. */
  history: SurveyedFile[];
  /** The files and repositories that don't fit into the copy, the largest first. */
  uncovered: UncoveredFile[];
  /**
   * The uncovered files that can still be copied while an agent's command already runs. The command can't wait until
   * all of them are copied.
   */
  rest: SurveyedFile[];
  /** The disk lets copies share blocks, so that copying is quick and takes no space. */
  shares: boolean;
}

type Found = Pick<FolderSurvey, 'files' | 'history' | 'repositories'>;

interface Storing {
  from: string;
  /** The folder below which the copies are kept. */
  into: string;
  /** Whether an earlier copy of the file can be used again, which takes no space. */
  isHeld?(file: SurveyedFile): Promise<boolean>;
}

/** Files that are kept together or not at all; mostly a single file. */
interface Piece {
  /** The repository's folder, if the piece is a repository. */
  rel?: string;
  size: number;
  files: SurveyedFile[];
}

/** The name of the file by which programs mark a folder as a cache, whose files they can make again. */
const CACHE_MARK = 'CACHEDIR.TAG';

/**
 * Decides which files fit into a copy. Databases come first: a command changes them in place, so for them it would be too
 * late to be copied with the `rest`. Then come small files, so that as many as possible fit, and files of caches last: a
 * compiler's cache may have more files than fit.
 */
export async function coverage(found: Found, storing: Storing): Promise<Coverage> {
  const pieceFor = pieceOf(found.files.map(({ rel }) => rel));
  const pieces = [...grouped(found.files, pieceFor).values(), ...repositories(found)];
  const room = await roomFor(pieces, found, storing);
  const left = new Set<SurveyedFile>();
  const rest: SurveyedFile[] = [];
  const uncovered: UncoveredFile[] = [];
  let count = 0;
  const caches = new Set(
    found.files.flatMap(({ rel }) => (basename(rel) === CACHE_MARK ? dirname(rel) : [])),
  );
  const isInCache = ({ files: [file] }: Piece) =>
    caches.size > 0 && file !== undefined && [...foldersAbove([file.rel])].some((rel) => caches.has(rel));
  const inOrder = pieces.sort((a, b) => a.size - b.size);
  const cached = new Set(inOrder.filter(isInCache));
  const owners = inOrder.filter((each) => !cached.has(each));
  for (const piece of new Set([...(await databasesAmong(owners, storing.from)), ...owners, ...cached])) {
    const written = room.isHeld(piece) ? 0 : piece.size;
    count += piece.files.length;
    if (count <= MOST_FILES && piece.size <= room.inAll && written <= room.written) {
      room.inAll -= piece.size;
      room.written -= written;
      continue;
    }
    count -= piece.files.length;
    const { size, rel = '' } = piece;
    uncovered.push(...(rel ? [{ rel, size }] : piece.files.map((file) => ({ rel: file.rel, size }))));
    for (const file of piece.files) left.add(file);
    if (piece.files.length === 1 && !rel && count < MOST_FILES) rest.push(...piece.files);
  }
  const isCovered = (file: SurveyedFile) => !left.has(file);
  return {
    files: found.files.filter(isCovered),
    history: found.history.filter(isCovered),
    uncovered: uncovered.reverse(),
    rest,
    shares: room.shares,
  };
}

/** The SQLite databases that need at most half of the room; the rest is left for other files. */
async function databasesAmong(pieces: Piece[], from: string): Promise<Piece[]> {
  const found: Piece[] = [];
  let left = MOST_WRITTEN / 2;
  for (const piece of pieces) {
    const [file, ...others] = piece.files.filter(({ rel }) => !besideJournal(rel));
    const mayBeOne = file && !others.length && hasWholePages(file.size) && piece.size <= left;
    if (!mayBeOne || !(await isDatabase(join(from, file.rel)))) continue;
    left -= piece.size;
    found.push(piece);
  }
  return found;
}

/** Sums up the files that a copy lacks; undefined if it lacks none. With `sawAll` false, it may lack more. */
export function uncoveredPart(
  uncovered: readonly string[],
  sawAll = true,
  most = MOST_NAMED,
): Uncovered | undefined {
  if (!uncovered.length && sawAll) return undefined;
  return { names: uncovered.slice(0, most), count: uncovered.length, ...(!sawAll && { more: true }) };
}

function repositories({ repositories, history }: Found): Piece[] {
  return [...grouped(history, repositoryAmong(repositories))].map(([rel, piece]) => ({ ...piece, rel }));
}

function grouped(files: SurveyedFile[], keyOf: (rel: string) => string): Map<string, Piece> {
  const pieces = new Map<string, Piece>();
  for (const file of files) {
    const key = keyOf(file.rel);
    const piece = pieces.get(key) ?? { size: 0, files: [] };
    piece.size += file.size;
    piece.files.push(file);
    pieces.set(key, piece);
  }
  return pieces;
}

/** How many bytes copies may take on a folder's disk in all. `already`: the bytes that copies take now. */
export async function spareRoom(folder: string, already = 0): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return (bavail * bsize + already) * SHARE_OF_FREE_SPACE;
}

/**
 * How many more bytes copies may take, if `MOST_WRITTEN` bytes are left for the next one. However much earlier copies take,
 * half of `spareRoom` counts as free: old ones soon make way, so that the latest work isn't the one without a copy.
 */
export async function roomForMore(folder: string, already: number): Promise<number> {
  const most = await spareRoom(folder, already);
  return Math.max(most - already, most / 2) - MOST_WRITTEN;
}

async function roomFor(pieces: Piece[], found: Found, { from, into, isHeld }: Storing) {
  const size = pieces.reduce((sum, piece) => sum + piece.size, 0);
  const inAll = await spareRoom(into);
  const held = new Set<Piece>();
  const isPieceHeld = (piece: Piece) => held.has(piece);
  const room = { inAll, written: MOST_WRITTEN, isHeld: isPieceHeld, shares: false };
  if (size <= Math.min(inAll, MOST_WRITTEN)) return room;
  if (await sharesBlocks(from, into, found)) {
    return { ...room, inAll: (inAll / SHARE_OF_FREE_SPACE) * SHARED_PART, written: Infinity, shares: true };
  }
  await fewAtOnce(32, isHeld ? pieces : [], async (piece) => {
    for (const file of piece.files) if (!(await isHeld?.(file))) return;
    held.add(piece);
  });
  return room;
}

/** Whether copies on this disk share blocks with the original. Copies one file, since no system call tells. */
async function sharesBlocks(from: string, into: string, { files }: Found): Promise<boolean> {
  const sample = files.find(({ size }) => size > 0);
  if (!sample) return false;
  const copy = join(into, `.sample-${randomUUID()}`);
  try {
    await copyFile(join(from, sample.rel), copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE);
    return true;
  } catch {
    return false;
  } finally {
    await rm(copy, { force: true });
  }
}
