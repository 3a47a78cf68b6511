import Papa from 'papaparse';
import { tableIn } from '../../shared/table-text.ts';
import { firstRows, MAX_COLS, MAX_ROWS } from './limits.ts';

/** Reads the first rows of a CSV file, and counts all rows. Skips empty ones. */
export function csv(text: string) {
  const rows: string[][] = [];
  let allRows = 0;
  const table = tableIn(text);
  Papa.parse<string[]>(table.rows.replaceAll('\r\n', '\n'), {
    delimiter: table.separator,
    newline: '\n',
    fastMode: false, // the fast mode would split the whole file into lines first
    step({ data }) {
      if (!data.some(Boolean)) return;
      allRows++;
      if (rows.length < MAX_ROWS) rows.push(data.slice(0, MAX_COLS));
    },
  });
  return firstRows(rows, allRows);
}
