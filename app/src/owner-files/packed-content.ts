/**
 * Reads what is packed in a file. Names and lines can't be found in the own bytes of an archive, a compressed list, or a
 * document of an office or drawing program.
 */
import { createGunzip } from 'node:zlib';
import { open, readFile, stat } from '../foundation/exact-names.ts';
import { unzip } from '../foundation/zip.ts';

/** Of larger files nothing is read, and no more than this is unpacked. */
const MOST_READ = 64 * 1024 ** 2;
const GZIP = Buffer.of(0x1f, 0x8b);
const ZIP = Buffer.from('PK\x03\x04', 'latin1');
const KNOWN = [GZIP, ZIP, Buffer.from('SQLite format 3')];
/** The beginnings of `.xz`, `.7z`, `.bz2` and `.zst` files. */
const UNKNOWN = ['\xfd7zXZ', '7z\xbc\xaf', 'BZh', '(\xb5/\xfd'].map((mark) => Buffer.from(mark, 'latin1'));
/** Parts of documents, and files in archives, that have text. */
const TEXT = /\.(xml|rels|json|csv|txt|md|html?|svg|css|opf|mbox|eml|log)$|(^|\/)[^.]+$/i;

const beginsWith = (bytes: Buffer, mark: Buffer) => bytes.subarray(0, mark.length).equals(mark);

/** The content of a file, followed by what is packed in it. Empty if the file is too large or can't be read. */
export async function contentOf(path: string): Promise<Buffer> {
  const size = await stat(path).then(
    (found) => found.size,
    () => Infinity,
  );
  const bytes = size > MOST_READ ? Buffer.of() : await readFile(path).catch(() => Buffer.of());
  return Buffer.concat([bytes, ...(await unpacked(bytes).catch(() => []))]);
}

async function unpacked(bytes: Buffer): Promise<Buffer[]> {
  if (beginsWith(bytes, GZIP)) return gunzipped(bytes);
  return beginsWith(bytes, ZIP) ? textsIn(bytes) : [];
}

/**
 * Whether other files may be packed in this one, or their lines: an archive, a compressed list, a spreadsheet or a database.
 * "unknown" if this module can't read it.
 */
export async function packingOf(path: string): Promise<'known' | 'unknown' | undefined> {
  const file = await open(path, 'r').catch(() => undefined);
  try {
    const { buffer, bytesRead } = (await file?.read(Buffer.alloc(16))) ?? {
      buffer: Buffer.of(),
      bytesRead: 0,
    };
    const beginning = buffer.subarray(0, bytesRead);
    if (KNOWN.some((mark) => beginsWith(beginning, mark))) return 'known';
    return UNKNOWN.some((mark) => beginsWith(beginning, mark)) ? 'unknown' : undefined;
  } finally {
    await file?.close();
  }
}

async function gunzipped(bytes: Buffer): Promise<Buffer[]> {
  const pieces: Buffer[] = [];
  let left = MOST_READ;
  const unpacking = createGunzip();
  unpacking.end(bytes);
  try {
    for await (const piece of unpacking) {
      pieces.push(piece as Buffer);
      left -= (piece as Buffer).length;
      if (left <= 0) break;
    }
  } catch {
    return pieces; // the rest is damaged
  }
  return pieces;
}

function textsIn(bytes: Buffer): Buffer[] {
  const texts: Buffer[] = [];
  let left = MOST_READ;
  const archive = unzip(bytes);
  for (const name of archive.names) {
    const text = TEXT.test(name) && left > 0 ? archive.read(name, left) : undefined;
    if (text) texts.push(text);
    left -= text?.length ?? 0;
  }
  return texts;
}
