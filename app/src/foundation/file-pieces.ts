/** Reads large files in small pieces, so that windows react meanwhile, and only as much as takes a few seconds. */
import { readingStream, readSmallFile, stat } from './exact-names.ts';
import { SMALL } from './file-digest.ts';

/** Of a larger file only the end is read, where most programs add new text. */
const MOST_OF_ONE = 64 * 1024 ** 2;
const MOST_OF_ALL = 256 * 1024 ** 2;

/** The pieces of a file; none if it can't be read. Take only a few milliseconds for each: nothing else runs then. */
export async function* piecesOf(path: string): AsyncGenerator<Buffer> {
  try {
    const found = await stat(path);
    if (!found.isFile()) return; // a pipe or a device would never end
    const start = Math.max(0, found.size - MOST_OF_ONE);
    if (found.size <= SMALL) yield await readSmallFile(path);
    else yield* readingStream(path, { highWaterMark: SMALL, start });
  } catch {
    // what can't be read has no text to look for
  }
}

/** Leaves out the largest files if `piecesOf` would read too much in all. */
export async function notTooMany<File extends { present: string }>(files: File[]): Promise<File[]> {
  const sizes = new Map<File, number>();
  for (const file of files) {
    const { size } = await stat(file.present).catch(() => ({ size: 0 }));
    sizes.set(file, Math.min(size, MOST_OF_ONE));
  }
  let left = MOST_OF_ALL;
  const smallestFirst = files.toSorted((a, b) => sizes.get(a)! - sizes.get(b)!);
  return smallestFirst.filter((file) => (left -= sizes.get(file)!) >= 0);
}
