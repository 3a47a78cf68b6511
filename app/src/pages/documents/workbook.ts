// Reads the sheets of a workbook. Formulas are shown by their stored results.
import type { Block } from '../../shared/document-blocks.ts';
import { valueTexts, type CellText } from './cell-formats.ts';
import { firstRows, MAX_COLS, MAX_ROWS } from './limits.ts';
import { readPart, relsOf, type Tag } from './xml-parts.ts';
import type { Archive } from '../../foundation/zip.ts';

const WORKBOOK = 'xl/workbook.xml';

/** The sheets that aren't empty, in the workbook's order. */
export function sheets(archive: Archive, language: string): Block[] {
  const strings = sharedStrings(archive);
  const parts = relsOf(archive, WORKBOOK);
  const { number, truth } = valueTexts(archive, language);
  const texts = { s: (index: string) => strings[parseInt(index, 10)] ?? '', b: truth, n: number };
  const blocks: Block[] = [];
  readPart(archive, WORKBOOK, {
    open({ local, attributes }) {
      const part = local === 'sheet' && parts.get(attributes['r:id']);
      const found = part && rowsOf(archive, part, texts);
      if (found && found.rows.length) blocks.push({ t: 'sheet', name: attributes.name ?? '', ...found });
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

/** The rows that aren't empty. `texts` has a function for each type of cell; cells without a type are "n". */
function rowsOf(archive: Archive, part: string, texts: Partial<Record<string, CellText>>) {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = { v: '', t: '' };
  let inside = '';
  let skipped = 0;

  function putCell({ r: place, t: type = 'n', s: style }: Tag['attributes']) {
    const column = columnOf(place) ?? row.length;
    if (column >= MAX_COLS) return;
    while (row.length < column) row.push('');
    row[column] = type === 'inlineStr' ? cell.t : (texts[type]?.(cell.v, style) ?? cell.v);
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
      else if (local === 'row') {
        if (row.some(Boolean)) rows.push(row);
        row = [];
      }
    },
    hasEnough: () => rows.length >= MAX_ROWS,
    rest(xml) {
      skipped = rowsIn(xml, row.some(Boolean));
    },
  });
  return firstRows(rows, rows.length + skipped);
}

/**
 * Counts the remaining non-empty rows in the plain text: reading all cells of a long sheet takes many seconds.
 * `hasBegun`: the first row has content that was read before.
 */
function rowsIn(xml: string, hasBegun: boolean): number {
  const rows = xml.split(/<\/(?:\w+:)?row>/).slice(0, -1);
  return rows.filter((row, at) => (hasBegun && !at) || /<(?:\w+:)?[vt][ >]/.test(row)).length;
}

/** The column's number: "A7" is in column 0, "AA7" in column 26. */
function columnOf(place = ''): number | undefined {
  const letters = /^[A-Z]+/.exec(place)?.[0];
  if (!letters) return undefined;
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}
