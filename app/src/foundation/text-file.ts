// Reads text files: detects their encoding, byte-order mark and line ends.
import { isUtf8 } from 'node:buffer';
import { readFile, stat } from 'node:fs/promises';
import { decoded, encodingOf, wideEncodingOf, type TextEncoding } from '../shared/table-text.ts';
import { readBeginning } from './exact-names.ts';

export const MAX_TEXT_BYTES = 5 * 1024 * 1024;
export const BYTE_ORDER_MARK = '\uFEFF';
/** How many bytes show whether a file is text. */
export const SHOWS_TEXT = 4096;
/** How many bytes show a file's encoding: the first letter that isn't ASCII may come late. */
export const MOST_FOR_ENCODING = 64 * 1024;

export interface TextFile {
  raw: Buffer;
  /** Whether all bytes are UTF-8. */
  utf8: boolean;
  encoding: TextEncoding;
  bom: boolean;
  /** The text without the byte-order mark, with its own line ends. */
  body: string;
  /** Whether CRLF line ends outnumber the lone LF ones. */
  crlf: boolean;
  /** Whether the file has both kinds of line ends. */
  mixed: boolean;
  size: number;
}

export async function loadText(path: string | Buffer): Promise<TextFile> {
  const found = await stat(path);
  if (!found.isFile()) throw new Error('not a file');
  if (found.size > MAX_TEXT_BYTES) throw new Error('file larger than 5MB');
  const raw = await readFile(path);
  if (isBinary(raw)) throw new Error('binary file - only text files can be read or changed here');

  const { text, utf8, encoding } = decodeText(raw);
  const bom = text.startsWith(BYTE_ORDER_MARK);
  const body = bom ? text.slice(1) : text;
  const ends = countLineEnds(body);
  const mixed = ends.crlf > 0 && ends.lf > 0;
  return { raw, utf8, encoding, bom, body, crlf: ends.crlf > ends.lf, mixed, size: raw.length };
}

/**
 * The file's text, to compare with a version in the encoding `other`. If the encodings differ, the file is read as
 * UTF-8: lines with non-ASCII letters then show as changed, as they are for other programs.
 */
export const textBeside = ({ raw, body, encoding }: TextFile, other: TextEncoding) =>
  encoding === 'utf-8' || encoding === other ? body : raw.toString('utf8');

export const isBinary = (bytes: Buffer) => bytes.includes(0) && !wideEncodingOf(bytes);

/** Whether a file that begins with these bytes is a database or another binary file, not a text. */
export const beginsBinary = (bytes: Buffer) => isBinary(bytes.subarray(0, SHOWS_TEXT));

/** The same for the file at a path. False also if it can't be read. */
export const isBinaryFile = (path: string) => readBeginning(path, SHOWS_TEXT).then(isBinary, () => false);

/**
 * Returns a function that gives the pieces of a text file in UTF-8, in whatever encoding the file is. `beginning` are
 * its first `MOST_FOR_ENCODING` bytes.
 */
export function inUtf8(beginning: Buffer): (piece: Buffer) => Buffer {
  const encoding = isUtf8(beginning) ? 'utf-8' : encodingOf(beginning);
  if (encoding === 'utf-8') return (piece) => piece;
  const decoder = new TextDecoder(encoding);
  return (piece) => Buffer.from(decoder.decode(piece, { stream: true }));
}

/** Decodes bytes as UTF-8, or else in the detected encoding. In UTF-8 a byte-order mark stays in the text. */
export function decodeText(bytes: Buffer): { text: string; utf8: boolean; encoding: TextEncoding } {
  const utf8 = isUtf8(bytes);
  const encoding = utf8 ? 'utf-8' : encodingOf(bytes);
  return { text: encoding === 'utf-8' ? bytes.toString('utf8') : decoded(bytes, encoding), utf8, encoding };
}

/** A page or program that names this at its beginning has to be UTF-8. */
const UTF8 = /utf-?8/i;

/**
 * A new text for a file, in the file's encoding and with its byte-order mark: other programs expect these. Undefined if
 * the encoding lacks a character of the text.
 */
export function encodedFor(
  { encoding, bom }: Pick<TextFile, 'encoding' | 'bom'>,
  text: string,
): { bytes: Buffer; encoding: TextEncoding } | undefined {
  const isWide = encoding === 'utf-16le' || encoding === 'utf-16be';
  const marked = (bom || isWide) && !text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + text : text;
  if (encoding === 'utf-8') return { bytes: Buffer.from(marked), encoding };
  if (UTF8.test(text.slice(0, 1000))) return { bytes: Buffer.from(text), encoding: 'utf-8' };
  if (isWide) {
    const bytes = Buffer.from(marked, 'utf16le');
    return { bytes: encoding === 'utf-16le' ? bytes : bytes.swap16(), encoding };
  }
  const letters = Array.from({ length: 256 }, (_, code) => decoded(Uint8Array.of(code), encoding));
  const codes = new Map(letters.map((letter, code) => [letter, code]));
  const bytes = Buffer.alloc(text.length);
  for (let at = 0; at < text.length; at++) {
    const code = codes.get(text[at]!);
    if (code === undefined) return undefined;
    bytes[at] = code;
  }
  return { bytes, encoding };
}

function countLineEnds(text: string) {
  const ends = { crlf: 0, lf: 0 };
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
    if (text[at - 1] === '\r') ends.crlf++;
    else ends.lf++;
  }
  return ends;
}
