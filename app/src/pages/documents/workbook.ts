// The sheets of a workbook. Values stay as they are stored: a date is its number, a formula its last result.
import type { Block } from '../../shared/document-blocks.ts';
import { MAX_COLS, MAX_ROWS } from './limits.ts';
import { readPart, relsOf, type Tag } from './xml-parts.ts';
import type { Archive } from '../../foundation/zip.ts';

const WORKBOOK = 'xl/workbook.xml';

/** Those with content, in the workbook's order. */
export function sheets(archive: Archive): Block[] {
  const strings = sharedStrings(archive);
  const parts = relsOf(archive, WORKBOOK);
  const blocks: Block[] = [];
  readPart(archive, WORKBOOK, {
    open({ local, attributes }) {
      const part = local === 'sheet' && parts.get(attributes['r:id']);
      const rows = part ? rowsOf(archive, part, strings) : [];
      if (rows.length) blocks.push({ t: 'sheet', name: attributes.name ?? '', rows });
    },
  });
  return blocks;
}

function sharedStrings(archive: Archive): string[] {
  const strings: string[] = [];
  let string = '';
  let inText = false;
  readPart(archive, 'xl/sharedStrings.xml', {
    open({ local }) {
      inText = local === 't';
      if (local === 'si') string = '';
    },
    text(text) {
      if (inText) string += text;
    },
    close({ local }) {
      inText = false;
      if (local === 'si') strings.push(string);
    },
  });
  return strings;
}

/** Empty rows close up. */
function rowsOf(archive: Archive, part: string, strings: string[]): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = { v: '', t: '' };
  let inside = '';

  function putCell({ r: place, t: type }: Tag['attributes']) {
    const column = columnOf(place) ?? row.length;
    if (column >= MAX_COLS) return;
    while (row.length < column) row.push('');
    if (type === 's') row[column] = strings[parseInt(cell.v, 10)] ?? '';
    else row[column] = type === 'inlineStr' ? cell.t : cell.v;
  }

  readPart(archive, part, {
    open({ local }) {
      inside = local;
      if (local === 'row') row = [];
      else if (local === 'c') cell = { v: '', t: '' };
    },
    text(text) {
      if (inside === 'v' || inside === 't') cell[inside] += text;
    },
    close({ local, attributes }) {
      inside = '';
      if (local === 'c') putCell(attributes);
      else if (local === 'row' && row.some(Boolean)) rows.push(row);
    },
    hasEnough: () => rows.length >= MAX_ROWS,
  });
  return rows.slice(0, MAX_ROWS);
}

/** "A7" is in column 0, "AA7" in column 26. */
function columnOf(place = ''): number | undefined {
  const letters = /^[A-Z]+/.exec(place)?.[0];
  if (!letters) return undefined;
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}
