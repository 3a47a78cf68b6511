// Every reader of a text file treats encodings, byte-order marks and line ends alike.
import { isUtf8 } from 'node:buffer';
import { readFile, stat } from 'node:fs/promises';

export const MAX_TEXT_BYTES = 5 * 1024 * 1024;
export const BYTE_ORDER_MARK = '\uFEFF';

export interface TextFile {
  raw: Buffer;
  /** False when `body` holds replacement characters for bytes that are no UTF-8: writing it back would damage the file. */
  utf8: boolean;
  bom: boolean;
  /** Without the byte-order mark, with the line ends it has. */
  body: string;
  /** CRLF line ends outnumber the lone LF ones. */
  crlf: boolean;
  /** It has both kinds. */
  mixed: boolean;
  size: number;
}

export async function loadText(path: string): Promise<TextFile> {
  const found = await stat(path);
  if (!found.isFile()) throw new Error('not a file');
  if (found.size > MAX_TEXT_BYTES) throw new Error('file larger than 5MB');
  const raw = await readFile(path);
  if (raw.includes(0)) throw new Error('binary file - only text files can be read or changed here');

  const text = raw.toString('utf8');
  const bom = text.startsWith(BYTE_ORDER_MARK);
  const body = bom ? text.slice(1) : text;
  const ends = countLineEnds(body);
  const mixed = ends.crlf > 0 && ends.lf > 0;
  return { raw, utf8: isUtf8(raw), bom, body, crlf: ends.crlf > ends.lf, mixed, size: raw.length };
}

function countLineEnds(text: string) {
  const ends = { crlf: 0, lf: 0 };
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
    if (text[at - 1] === '\r') ends.crlf++;
    else ends.lf++;
  }
  return ends;
}
