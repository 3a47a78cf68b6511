import { isUtf8 } from 'node:buffer';
import { closeSync, constants, fstatSync, open, read } from 'node:fs';
import { promisify } from 'node:util';
import { MAX_TEXT_BYTES } from '../../foundation/text-file.ts';
import { decoded, encodingOf, wideEncodingOf } from '../../shared/table-text.ts';

/** Files up to this size are read whole before the search. Longer files are searched in parts of this size. */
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
 * Reads files for a search; "large" means more than `most` bytes. Opening and reading don't block, since a network
 * drive may be slow; only an open file's size is asked with a blocking call. All files are opened before the first is
 * read: calls are twice as fast while Node's file threads are awake.
 */
export async function readSearched(places: string[], most = MAX_TEXT_BYTES): Promise<Searched[]> {
  // doesn't follow a link or wait for a pipe, which the file may have become since its folder was listed
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const files = await Promise.all(places.map((place) => openFile(place, flags).catch(() => undefined)));
  const sizes = files.map((file) => (file === undefined ? 'unreadable' : sizeOf(file, most)));
  // all files are read into one buffer, since making a small one takes as long as filling it
  const total = sizes.reduce<number>((sum, size) => sum + (typeof size === 'number' ? size : 0), 0);
  const shared = Buffer.allocUnsafeSlow(total);
  let used = 0;
  const reads = await Promise.all(
    sizes.map((size, at) => {
      if (typeof size === 'string') return size;
      const bytes = size ? shared.subarray(used, (used += size)) : Buffer.allocUnsafe(most + 1);
      return readWhole(files[at]!, bytes, most).catch(() => 'unreadable' as const);
    }),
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
    return 'unreadable'; // the file's drive was removed
  }
}

function close(file: number) {
  try {
    closeSync(file);
  } catch {
    // the file's drive was removed
  }
}

/** Fills `bytes` from an open file. A file of size 0 is read too: the system may create its content only then. */
async function readWhole(file: number, bytes: Buffer, most: number) {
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

/** Splits a text into parts with whole lines. Yields nothing for a file that isn't text. */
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
