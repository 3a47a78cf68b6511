/** A file as a search reads it. */
import { isUtf8 } from 'node:buffer';
import { closeSync, constants, fstatSync, open, read } from 'node:fs';
import { promisify } from 'node:util';
import { MAX_TEXT_BYTES } from '../../foundation/text-file.ts';
import { decoded, encodingOf, wideEncodingOf } from '../../shared/table-text.ts';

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

export type Searched = Buffer | 'large' | 'unreadable';

/**
 * "large" with more than `most` bytes. Opening and reading can take long (a network drive, a file kept in the cloud),
 * so only what the system knows at once of an open file is asked with blocking calls. First all are opened, then all are
 * asked, then all are read: a call that finds Node's file threads at work takes half as long as one that has to wake them.
 */
export async function readSearched(places: string[], most = MAX_TEXT_BYTES): Promise<Searched[]> {
  // since its folder was listed, it may have become a link or a pipe
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const files = await Promise.all(places.map((place) => openFile(place, flags).catch(() => undefined)));
  const sizes = files.map((file) => (file === undefined ? 'unreadable' : sizeOf(file, most)));
  const reads = await Promise.all(
    sizes.map((size, at) =>
      typeof size === 'string' ? size : readWhole(files[at]!, size, most).catch(() => 'unreadable' as const),
    ),
  );
  for (const file of files) if (file !== undefined) close(file);
  return reads;
}

function sizeOf(file: number, most: number) {
  try {
    const found = fstatSync(file);
    if (!found.isFile()) return 'unreadable';
    return found.size > most ? 'large' : found.size;
  } catch {
    return 'unreadable'; // its drive has gone
  }
}

function close(file: number) {
  try {
    closeSync(file);
  } catch {
    // its drive has gone, and the file with it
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
  if (filled > most) return 'large';
  const found = bytes.subarray(0, filled);
  const wide = wideEncodingOf(found);
  return wide ? Buffer.from(decoded(found, wide)) : found;
}

/** Whole lines, without the line end between two pieces. A file that is no text has none. */
export function* piecesOf(bytes: Buffer): Generator<{ text: string; firstLine: number }> {
  if (bytes.subarray(0, 8000).includes(0)) return;
  const encoding = isUtf8(bytes) ? 'utf-8' : encodingOf(bytes);
  const textFrom = (start: number, end?: number) =>
    encoding === 'utf-8' ? bytes.toString('utf8', start, end) : decoded(bytes.subarray(start, end), encoding);
  let firstLine = 1;
  for (let start = 0; ;) {
    const end = bytes.indexOf(LINE_FEED, start + PIECE_BYTES);
    if (end < 0) return yield { text: textFrom(start), firstLine };
    yield {
      text: textFrom(start, bytes[end - 1] === CARRIAGE_RETURN ? end - 1 : end),
      firstLine,
    };
    for (; start <= end; firstLine++) start = bytes.indexOf(LINE_FEED, start) + 1;
  }
}
