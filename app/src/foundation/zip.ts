// Reads zip archives, and unpacks each entry only when asked for it. Doesn't trust the sizes that an archive claims.
import { createInflateRaw, inflateRawSync } from 'node:zlib';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorCode } from './file-errors.ts';

const MIB = 1024 * 1024;
const PIECE = MIB / 16;
/** The largest unpacked size of one entry. */
const MAX_PART = 40 * MIB;
/** The largest unpacked size of all entries together. */
export const MAX_UNPACKED = 200 * MIB;

export interface Archive {
  names: string[];
  /** The entry's content: empty if missing; null if larger than `most` or what is left of `MAX_UNPACKED`. */
  read(name: string, most?: number): Buffer | null;
  /** The entry's content in small pieces; other work runs between them. The caller must limit how much it reads. */
  pieces(name: string): AsyncIterable<Buffer>;
}

interface Entry {
  stored: boolean;
  packedSize: number;
  headerAt: number;
}

const END_RECORD = Buffer.from('PK\x05\x06', 'latin1');
const END_RECORD_SIZE = 22;
const DIRECTORY_HEADER = 0x02014b50;

export function unzip(file: Buffer): Archive {
  const entries = readDirectory(file);
  let left = MAX_UNPACKED;
  return {
    names: [...entries.keys()],
    read(name, most = MAX_PART) {
      const entry = entries.get(name);
      if (!entry) return Buffer.alloc(0);
      const limit = Math.min(most, left);
      const bytes = limit > 0 ? unpack(file, entry, limit) : null;
      left -= bytes?.length ?? limit; // an entry that is too large was unpacked up to the limit
      return bytes;
    },
    async *pieces(name) {
      const entry = entries.get(name);
      const packed = entry ? packedIn(file, entry) : Buffer.of();
      if (entry && !entry.stored) return yield* createInflateRaw().end(packed);
      for (let at = 0; at < packed.length; at += PIECE) {
        yield packed.subarray(at, at + PIECE);
        await nextTurn();
      }
    },
  };
}

function readDirectory(file: Buffer): Map<string, Entry> {
  const end = file.length < END_RECORD_SIZE ? -1 : file.lastIndexOf(END_RECORD, -END_RECORD_SIZE);
  if (end < 0) throw new Error('not a zip');
  const entries = new Map<string, Entry>();
  let at = file.readUInt32LE(end + 16);
  for (let left = file.readUInt16LE(end + 10); left && file.readUInt32LE(at) === DIRECTORY_HEADER; left--) {
    const nameEnd = at + 46 + file.readUInt16LE(at + 28);
    entries.set(file.toString('utf8', at + 46, nameEnd), {
      stored: file.readUInt16LE(at + 10) === 0,
      packedSize: file.readUInt32LE(at + 20),
      headerAt: file.readUInt32LE(at + 42),
    });
    at = nameEnd + file.readUInt16LE(at + 30) + file.readUInt16LE(at + 32);
  }
  return entries;
}

function packedIn(file: Buffer, { packedSize, headerAt }: Entry): Buffer {
  const start = headerAt + 30 + file.readUInt16LE(headerAt + 26) + file.readUInt16LE(headerAt + 28);
  return file.subarray(start, start + packedSize);
}

function unpack(file: Buffer, entry: Entry, limit: number): Buffer | null {
  const packed = packedIn(file, entry);
  if (entry.stored) return packed.length > limit ? null : packed;
  try {
    return inflateRawSync(packed, { maxOutputLength: limit });
  } catch (failure) {
    if (errorCode(failure) === 'ERR_BUFFER_TOO_LARGE') return null;
    throw failure;
  }
}
