// Reads the first sheet of a workbook, as the platform does when the owner imports contacts.
import { unzipSync } from 'fflate';
import { SaxesParser } from 'saxes';

/** Limit for the unpacked size; lists of contacts are far smaller. */
const MOST_BYTES = 200 * 1024 * 1024;
const BYTES_AT_ONCE = 64 * 1024;

interface Reader {
  open?(tag: string, attributes: Record<string, string>): void;
  text?(text: string): void;
  close?(tag: string): void;
}

/** Returns all rows, including empty ones. Throws if the file isn't a workbook. */
export function readWorkbook(file: Uint8Array): string[][] {
  let left = MOST_BYTES;
  const parts = unzipSync(file, {
    filter: ({ name, originalSize }) =>
      /^xl\/(sharedStrings\.xml|worksheets\/[^/]+\.xml)$/.test(name) && (left -= originalSize) >= 0,
  });
  const sheet = Object.keys(parts)
    .filter((name) => name.startsWith('xl/worksheets/'))
    .sort((one, other) => one.localeCompare(other, 'en', { numeric: true }))[0];
  if (!sheet) throw new Error('This file has no sheet');
  const strings = sharedStrings(parts['xl/sharedStrings.xml']);

  const rows: string[][] = [];
  let cells: string[] = [];
  let cell = { place: '', type: '', text: '' };
  let isValue = false;
  read(parts[sheet]!, {
    open(tag, { r: place = '', t: type = '' }) {
      isValue = tag === 'v' || tag === 't';
      if (tag === 'c') cell = { place, type, text: '' };
      if (tag !== 'row') return;
      cells = [];
      // workbooks may leave out empty rows
      while (rows.length < Number(place) - 1 && rows.length < 100_000) rows.push([]);
      rows.push(cells);
    },
    text(text) {
      if (isValue) cell.text += text;
    },
    close(tag) {
      isValue = false;
      if (tag !== 'c') return;
      const column = columnOf(cell.place) ?? cells.length;
      if (column > 1000) return;
      while (cells.length < column) cells.push('');
      cells[column] = cell.type === 's' ? (strings[Number(cell.text)] ?? '') : cell.text;
    },
  });
  return rows;
}

function sharedStrings(part?: Uint8Array): string[] {
  const strings: string[] = [];
  let isText = false;
  if (part)
    read(part, {
      open(tag) {
        isText = tag === 't';
        if (tag === 'si') strings.push('');
      },
      text(text) {
        if (isText) strings[strings.length - 1] += text;
      },
      close: () => void (isText = false),
    });
  return strings;
}

/** The number of a cell's column: 0 for the cell "A7", 26 for "AA7". */
function columnOf(place: string): number | undefined {
  const letters = /^[A-Z]+/.exec(place)?.[0];
  if (!letters) return undefined;
  return [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

function read(bytes: Uint8Array, { open, text, close }: Reader) {
  const parser = new SaxesParser({ xmlns: false, position: false });
  const local = (name: string) => name.slice(name.indexOf(':') + 1);
  parser.on('opentag', ({ name, attributes }) => open?.(local(name), attributes as Record<string, string>));
  parser.on('text', (part) => text?.(part));
  parser.on('closetag', ({ name }) => close?.(local(name)));
  const decoder = new TextDecoder();
  for (let at = 0; at < bytes.length; at += BYTES_AT_ONCE)
    parser.write(decoder.decode(bytes.subarray(at, at + BYTES_AT_ONCE), { stream: true }));
}
