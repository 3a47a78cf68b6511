/**
 * Finds files into which an agent has moved lines of others: letters into the archive, or tasks into the list of those
 * that are done. If a restore took them back and left the other files as they are, the lines would be in neither. The
 * agent may also have packed a list, or made a spreadsheet of it, before a till began it anew.
 */
import { basename } from 'node:path';
import { onDisk, readingStream, readSmallFile, stat } from '../foundation/exact-names.ts';
import { isBinary } from '../foundation/text-file.ts';
import { contentOf, packingOf } from './packed-content.ts';

/** Shorter lines, such as a closing bracket, are in many files. */
const SHORTEST = 8;
const PIECE = 1024 * 1024;
/** How much is read of a file into which lines may have been moved, and how many lines are looked for. */
const MOST_READ = 8 * PIECE;
const MOST_LINES = 100_000;
/** The present lines are noted as bits, at places that their hashes give. A line is missed if another has its place. */
const MOST_BYTES_OF_BITS = 8 * PIECE;

/** How many of the lines are looked for in a packed file. */
const MOST_IN_PACKED = 20;
/** What separates the fields of a table's line: each may have a cell of its own in a spreadsheet. */
const BETWEEN_FIELDS = /[,;|"\t]/;

/** A file's path, and that of its saved copy; empty if it is new. */
interface TwoVersions {
  present: string;
  saved: string;
}

/** Those of the files `taken` that have got lines which the saved copies of `staying` have, but these files no longer. */
export async function haveMovedLines<File extends TwoVersions>(
  taken: File[],
  staying: TwoVersions[],
): Promise<File[]> {
  const gone = new Set<string>();
  for (const file of taken.length ? staying : []) await addGoneLines(file, gone);
  const found: File[] = [];
  for (const file of gone.size ? taken : []) if (await hasGotAny(file, gone)) found.push(file);
  return found;
}

async function addGoneLines({ present, saved }: TwoVersions, gone: Set<string>) {
  const bits = new Uint8Array(Math.min(MOST_BYTES_OF_BITS, (await sizeOf(present)) + 1024));
  const placeOf = (line: string) => hashOf(line) % (bits.length * 8);
  for await (const lines of linesOf(present))
    for (const place of lines.map(placeOf)) bits[place >> 3]! |= 1 << (place & 7);
  let isText = false;
  for await (const lines of linesOf(saved)) {
    isText = true;
    if (gone.size >= MOST_LINES) return;
    for (const line of lines) {
      const place = placeOf(line);
      if (!(bits[place >> 3]! & (1 << (place & 7)))) gone.add(line);
    }
  }
  // an archive names the photos and the like that are in it
  if (!isText) gone.add(Buffer.from(onDisk(basename(present))).toString('latin1'));
}

function hashOf(line: string): number {
  let hash = 0;
  for (let at = 0; at < line.length; at++) hash = (Math.imul(hash, 31) + line.charCodeAt(at)) | 0;
  return hash >>> 0;
}

async function hasGotAny({ present, saved }: TwoVersions, gone: ReadonlySet<string>): Promise<boolean> {
  const packing = await packingOf(present);
  if (packing) return packing === 'unknown' || hasPackedAny({ present, saved }, gone);
  // most programs add to the end, so of a large file only that is read
  const [size, had] = [await sizeOf(present), saved ? await sizeOf(saved) : 0];
  const start = size > MOST_READ && had < size ? Math.max(0, had - PIECE) : 0;
  const got = new Set<string>();
  for await (const lines of linesOf(present, { start, end: start + MOST_READ }))
    for (const line of lines) if (gone.has(line)) got.add(line);
  for await (const lines of got.size && saved ? linesOf(saved) : [])
    for (const line of lines) got.delete(line);
  return got.size > 0;
}

async function hasPackedAny({ present, saved }: TwoVersions, gone: ReadonlySet<string>): Promise<boolean> {
  const step = Math.ceil(gone.size / MOST_IN_PACKED);
  const some = [...gone].filter((_line, index) => index % step === 0).map(longestField);
  const [now, before] = [await contentOf(present), saved ? await contentOf(saved) : Buffer.of()];
  return some.some((text) => now.includes(text, 0, 'latin1') && !before.includes(text, 0, 'latin1'));
}

const longestField = (line: string) =>
  line.split(BETWEEN_FIELDS).reduce((longest, field) => (field.length > longest.length ? field : longest));

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  );

/** The longer lines of a text file, without the blanks around them, in portions. None if it can't be read. */
async function* linesOf(path: string, part?: { start: number; end: number }): AsyncGenerator<string[]> {
  const longer = (lines: string[]) =>
    lines.flatMap((line) => (line.length < SHORTEST || line.trim().length < SHORTEST ? [] : line.trim()));
  let rest = '';
  try {
    const isSmall = (await sizeOf(path)) <= PIECE;
    const pieces = isSmall
      ? [await readSmallFile(path)]
      : readingStream(path, { highWaterMark: PIECE, ...part });
    for await (const bytes of pieces) {
      if (!rest && isBinary(bytes as Buffer)) return;
      // bytes are compared, so their encoding doesn't matter
      const lines = (rest + (bytes as Buffer).toString('latin1')).split(/[\r\n]+/);
      rest = lines.pop() ?? '';
      yield longer(lines);
    }
  } catch {
    return;
  }
  yield longer([rest]);
}
