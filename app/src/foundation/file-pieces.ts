/** Reads large files in small pieces, so that windows react meanwhile, and only as much as takes a few seconds. */
import { readBeginning, readingStream, readSmallFile, stat } from './exact-names.ts';
import { sha256File, SMALL } from './file-digest.ts';

/**
 * The most bytes that `piecesOf` reads of a file: of a larger file it reads only the end, where most programs add new
 * text. It also reads no more than this of all files together that `withinReach` returns as `near`.
 */
const MOST_READ = 256 * 1024 ** 2;

/**
 * The paths of a file, and of a copy of the version that it had before or is about to get. A path is empty if there is
 * no such version.
 */
export interface TwoVersions {
  present: string;
  saved: string;
}

/** The pieces of a file; none if it can't be read. Callers should use only a few milliseconds for each piece. */
export async function* piecesOf(path: string): AsyncGenerator<Buffer> {
  try {
    const found = await stat(path);
    if (!found.isFile()) return; // a pipe or a device would never end
    const start = Math.max(0, found.size - MOST_READ);
    if (found.size <= SMALL) yield await readSmallFile(path);
    else yield* readingStream(path, { highWaterMark: SMALL, start });
  } catch {
    // what can't be read has no text to look for
  }
}

/**
 * Splits files into those in which `piecesOf` finds all text that the saved version lacks (`near`), and those too large
 * for that (`beyond`).
 */
export async function withinReach<File extends TwoVersions>(files: File[]) {
  const sizes = new Map<File, number>();
  for (const file of files) sizes.set(file, await sizeOf(file.present));
  const [near, beyond]: [File[], File[]] = [[], []];
  let left = MOST_READ;
  for (const file of files.toSorted((a, b) => sizes.get(a)! - sizes.get(b)!)) {
    left -= Math.min(sizes.get(file)!, MOST_READ);
    const isWhole = Math.max(sizes.get(file)!, await sizeOf(file.saved)) <= MOST_READ;
    const isNear = left >= 0 && (isWhole || (await hasOnlyGrown(file)));
    (isNear ? near : beyond).push(file);
  }
  return { near, beyond };
}

/** Whether the present version is the same as the saved one, or only has more text at its end. */
export async function hasOnlyGrown({ present, saved }: TwoVersions): Promise<boolean> {
  const size = await sizeOf(saved);
  if ((await sizeOf(present)) < size) return false;
  // most changes show near the beginning, since all that follows has moved: then large files needn't be read whole
  if (size > SMALL && !(await beginningOf(present)).equals(await beginningOf(saved))) return false;
  return (await sha256File(present, size)) === (await sha256File(saved));
}

const beginningOf = (path: string) => readBeginning(path, SMALL).catch(() => Buffer.of());

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  );
