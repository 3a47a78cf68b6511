// Tables as text. Each country's spreadsheets save them with other separators, and old ones in the code page of their system.

/** Without a byte-order mark. */
export function textOfFile(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first && second === 0) return decoded(bytes, 'utf-16le');
  if (first === 0 && second) return decoded(bytes, 'utf-16be');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return decoded(bytes, encodingOf(bytes));
  }
}

export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252' | 'windows-1255';

/** By the mark at its start. Every other text with zeros is none. */
export function wideEncodingOf([first, second]: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

/** Of a text that isn't sound UTF-8. */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  const wide = wideEncodingOf(bytes);
  if (wide) return wide;
  const start = bytes.subarray(0, 100_000);
  if (isNearlyUtf8(decoded(start, 'utf-8'))) return 'utf-8';
  return isHebrew(decoded(start, 'windows-1252')) ? 'windows-1255' : 'windows-1252';
}

/** In one go, Node's decoder of the Western code page loses "€" and curly quotes. */
export const decoded = (bytes: Uint8Array, encoding: string) =>
  new TextDecoder(encoding).decode(bytes, { stream: true });

const countOf = (text: string, marks: RegExp) => text.match(marks)?.length ?? 0;

/** A log that was cut off within a letter, or a few foreign bytes in a long text. */
const isNearlyUtf8 = (text: string) => countOf(text, /[^\0-\x7f\ufffd]/g) > countOf(text, /\ufffd/g);

/** The bytes of Hebrew letters are those of accented ones, which seldom stand side by side and never without plain ones. */
const isHebrew = (latin: string) => countOf(latin, /[à-ú]{2,}/g) > countOf(latin, /[a-z][à-ú]|[à-ú][a-z]/gi);

/** A table's rows, and what separates their cells. The line "sep=;", which spreadsheets hide, only names it. */
export function tableIn(text: string): { separator: string; rows: string } {
  const [line, separator] = /^"?sep=(.)"?(?:\r\n?|\n|$)/i.exec(text) ?? [''];
  return { separator: separator ?? separatorIn(text), rows: text.slice(line.length) };
}

/** What the first line holds most of, outside quotes. A comma within a number or before a blank seldom separates cells. */
function separatorIn(text: string): string {
  const counts = { '\t': 0, ',': 0, ';': 0 };
  let isQuoted = false;
  for (let at = 0; at < text.length; at++) {
    const sign = text[at]!;
    if (sign === '"') isQuoted = !isQuoted;
    else if (isQuoted) continue;
    else if (sign === '\r' || sign === '\n') break;
    else if (sign === ',' && /\d,\d|, /.test(text.slice(at - 1, at + 2))) continue;
    else if (sign in counts) counts[sign as keyof typeof counts]++;
  }
  const most = Math.max(...Object.values(counts));
  return Object.entries(counts).find(([, count]) => count && count === most)?.[0] ?? ',';
}
