// Reads tables in text files (CSV). The separator depends on the country, and so does the encoding of old programs.

/** The text of a file in any known encoding, without the byte-order mark. */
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

/** The encoding, if the file begins with a byte-order mark of UTF-16. Undefined if it doesn't. */
export function wideEncodingOf([first, second]: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

/** Guesses the encoding of a text that isn't valid UTF-8. */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  const wide = wideEncodingOf(bytes);
  if (wide) return wide;
  const start = bytes.subarray(0, 100_000);
  if (isNearlyUtf8(decoded(start, 'utf-8'))) return 'utf-8';
  return isHebrew(decoded(start, 'windows-1252')) ? 'windows-1255' : 'windows-1252';
}

/** Decodes bytes as text. Without `stream`, Node would decode windows-1252 as Latin-1 and lose "€" and curly quotes. */
export const decoded = (bytes: Uint8Array, encoding: string) =>
  new TextDecoder(encoding).decode(bytes, { stream: true });

const countOf = (text: string, marks: RegExp) => text.match(marks)?.length ?? 0;

/** Whether a text is mostly valid UTF-8, such as a log that was cut off inside a character. */
const isNearlyUtf8 = (text: string) => countOf(text, /[^\0-\x7f\ufffd]/g) > countOf(text, /\ufffd/g);

/** Whether a text decoded as windows-1252 is Hebrew, which looks like a row of accented letters. */
const isHebrew = (latin: string) => countOf(latin, /[à-ú]{2,}/g) > countOf(latin, /[a-z][à-ú]|[à-ú][a-z]/gi);

/** A table's rows and the separator of its cells. A first line such as "sep=;" names the separator and is no row. */
export function tableIn(text: string): { separator: string; rows: string } {
  const [line, separator] = /^"?sep=(.)"?(?:\r\n?|\n|$)/i.exec(text) ?? [''];
  return { separator: separator ?? separatorIn(text), rows: text.slice(line.length) };
}

/** The first line's most frequent separator, outside quotes. Commas within numbers or before a blank aren't counted. */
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
