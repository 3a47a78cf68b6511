/**
 * Reads what is packed in a file: an archive, a compressed list, or a document of an office or drawing program. A
 * search in the plain bytes of such a file wouldn't find the names and lines in it.
 */
import { pipeline } from 'node:stream';
import { createGunzip } from 'node:zlib';
import { onDisk, readBeginning, readFile, readingStream, readlink, stat } from '../foundation/exact-names.ts';
import { SMALL } from '../foundation/file-digest.ts';
import { piecesOf } from '../foundation/file-pieces.ts';
import { beginsBinary, SHOWS_TEXT } from '../foundation/text-file.ts';
import { unzip } from '../foundation/zip.ts';
import { withLetters } from './coded-letters.ts';

/** Larger archives aren't opened, and no more than this is unpacked. */
const MOST_READ = 64 * 1024 ** 2;
const GZIP = '\x1f\x8b';
const ZIP = 'PK\x03\x04';
/** How files begin that this module can read. A `.tar` file has its mark after the facts of the first file in it. */
const KNOWN = /^(\x1f\x8b|PK\x03\x04|SQLite format 3|.{257}ustar)/s;
/**
 * The beginnings of files that this module can't read: `.xz`, `.7z`, `.bz2` and `.zst`, files encrypted with `gpg`, and
 * those in which programs keep tables of measured values (HDF5, NetCDF, Parquet, Arrow, Avro, NumPy, Matlab, RRDtool,
 * DuckDB).
 */
const UNKNOWN =
  /^(\xfd7zXZ|7z\xbc\xaf|BZh|\(\xb5\/\xfd|\x8c.\x04|\x84.\x03|\x85..\x03|-----BEGIN PGP MESSAGE|\x89HDF|CDF[\x01\x02\x05]|PAR1|ARROW1|FEA1|Obj\x01|\x93NUMPY|MATLAB 5|RRD\0|.{8}DUCK)/s;
const LONGEST_MARK = 262;
/** Parts of documents, and files in archives, that have text. */
const TEXT = /\.(xml|model|kml|rels|json|csv|txt|md|html?|svg|css|opf|mbox|eml|log)$|(^|\/)[^.]+$/i;

/**
 * The content of a file, followed by what is packed in it, in small pieces; see `piecesOf`. For a link, the path to
 * which it leads.
 */
export async function* contentOf(path: string): AsyncGenerator<Buffer> {
  const target = await readlink(path).catch(() => '');
  if (target) return yield Buffer.from(onDisk(`/${target}\n`));
  yield* piecesOf(path);
  yield* unpackedFrom(path);
}

/** What is packed in a file, in small pieces; nothing for other files. */
export async function* unpackedFrom(path: string): AsyncGenerator<Buffer> {
  const beginning = await beginningOf(path);
  const packed = beginning.startsWith(GZIP) ? gunzipped : beginning.startsWith(ZIP) ? textsIn : undefined;
  let left = MOST_READ;
  try {
    for await (const piece of packed?.(path) ?? []) {
      yield Buffer.from(withLetters(piece.toString('latin1')), 'latin1');
      left -= piece.length;
      if (left <= 0) return;
    }
  } catch {
    // the rest is damaged, so only what was unpacked before counts
  }
}

/**
 * Whether other files may be packed in this one, or their lines: an archive, a compressed list, a spreadsheet or a
 * database. "unknown" if this module can't read it.
 */
export const packingOf = async (path: string) => packingIn(await beginningOf(path));

function packingIn(beginning: string): 'known' | 'unknown' | undefined {
  if (KNOWN.test(beginning)) return 'known';
  return UNKNOWN.test(beginning) ? 'unknown' : undefined;
}

export type ReadableKind = 'known' | 'unknown' | 'text';

/** Like `packingOf`, but returns "text" for a plain text, and undefined only for other files, such as photos. */
export async function kindOf(path: string): Promise<ReadableKind | undefined> {
  const bytes = await readBeginning(path, SHOWS_TEXT).catch(() => Buffer.of());
  return packingIn(bytes.toString('latin1', 0, LONGEST_MARK)) ?? (beginsBinary(bytes) ? undefined : 'text');
}

/** Whether the file is a text, or may have text packed in it. */
export const mayHaveText = async (path: string) => (await kindOf(path)) !== undefined;

const beginningOf = (path: string) =>
  readBeginning(path, LONGEST_MARK).then(
    (bytes) => bytes.toString('latin1'),
    () => '',
  );

const gunzipped = (path: string): AsyncIterable<Buffer> =>
  // a failure also reaches whoever reads the unpacked stream, so it isn't handled here
  pipeline(readingStream(path, { highWaterMark: SMALL }), createGunzip({ chunkSize: SMALL }), () => {});

async function* textsIn(path: string): AsyncGenerator<Buffer> {
  if ((await stat(path)).size > MOST_READ) return;
  const archive = unzip(await readFile(path));
  for (const name of archive.names) if (TEXT.test(name)) yield* archive.pieces(name);
}
