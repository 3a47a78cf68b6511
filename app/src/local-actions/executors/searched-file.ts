/** A file as a search reads it. */
import { closeSync, constants, fstatSync, open, read } from 'node:fs';
import { promisify } from 'node:util';
import { MAX_TEXT_BYTES } from '../../foundation/text-file.ts';

/** Read before its turn, and searched in one go. */
export const PIECE_BYTES = 256 * 1024;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

const openFile = promisify(open);
const readInto = (file: number, bytes: Buffer, from: number) =>
  new Promise<number>((resolve, reject) =>
    read(file, bytes, from, bytes.length - from, null, (failure, count) =>
      failure ? reject(failure) : resolve(count),
    ),
  );

/**
 * "large" with more than `most` bytes. Opening and reading can take long (a network drive, a file kept in the cloud),
 * so only what the system knows at once of an open file is asked with blocking calls.
 */
export async function readSearched(
  place: string,
  most = MAX_TEXT_BYTES,
): Promise<Buffer | 'large' | 'unreadable'> {
  try {
    // since its folder was listed, it may have become a link or a pipe
    const file = await openFile(place, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    try {
      const found = fstatSync(file);
      if (!found.isFile()) return 'unreadable';
      return found.size > most ? 'large' : await readWhole(file, found.size, most);
    } finally {
      closeSync(file);
    }
  } catch {
    return 'unreadable';
  }
}

/** Files that the system makes up as they are read tell a size of 0. */
async function readWhole(file: number, size: number, most: number) {
  const bytes = Buffer.allocUnsafe(size || most + 1);
  let filled = 0;
  while (filled < bytes.length) {
    const count = await readInto(file, bytes, filled);
    if (!count) break;
    filled += count;
  }
  return filled > most ? 'large' : bytes.subarray(0, filled);
}

/** Whole lines, without the line end between two pieces. A file that is no text has none. */
export function* piecesOf(bytes: Buffer): Generator<{ text: string; firstLine: number }> {
  if (bytes.subarray(0, 8000).includes(0)) return;
  let firstLine = 1;
  for (let start = 0; ;) {
    const end = bytes.indexOf(LINE_FEED, start + PIECE_BYTES);
    if (end < 0) return yield { text: bytes.toString('utf8', start), firstLine };
    yield {
      text: bytes.toString('utf8', start, bytes[end - 1] === CARRIAGE_RETURN ? end - 1 : end),
      firstLine,
    };
    for (; start <= end; firstLine++) start = bytes.indexOf(LINE_FEED, start) + 1;
  }
}
