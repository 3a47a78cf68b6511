// Reads a customer spreadsheet. Anything unclear is refused instead of guessed, since each row becomes a contract.
import { tableIn } from '../../../../shared/table-text.ts';
import { problem } from '../errors.ts';

const LARGEST = 1_048_576;
/** One row of headers and 200 customers. */
const MOST_ROWS = 201;
const MOST_COLUMNS = 600;

export interface Sheet {
  headers: string[];
  rows: string[][];
}

export function parseCsv(text: string): Sheet {
  if (text.length > LARGEST) throw problem('bulk_file_too_large');
  const [first, ...rows] = rowsIn(text.replace(/^\ufeff/, ''));
  if (!first || !rows.length) throw problem('bulk_size_invalid');
  const headers = first.map((header) => header.trim());
  const isBad =
    headers.length > MOST_COLUMNS ||
    headers.includes('') ||
    rows.some(({ length }) => length !== headers.length);
  if (isBad) throw problem('invalid_csv');
  return { headers, rows };
}

function rowsIn(file: string): string[][] {
  const { separator, rows: text } = tableIn(file);
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let state: 'open' | 'quoted' | 'closed' = 'open';

  function endCell() {
    row.push(cell);
    cell = '';
    state = 'open';
  }
  function endRow() {
    endCell();
    if (row.some((one) => one.trim())) rows.push(row);
    if (rows.length > MOST_ROWS) throw problem('bulk_size_invalid');
    row = [];
  }

  for (let at = 0; at < text.length; at++) {
    const sign = text[at]!;
    if (state === 'quoted') {
      if (sign !== '"') cell += sign;
      else if (text[at + 1] === '"') cell += text[++at];
      else state = 'closed';
    } else if (sign === separator) endCell();
    else if (sign === '\n' || sign === '\r') {
      if (sign === '\r' && text[at + 1] === '\n') at++;
      endRow();
    } else if (sign === '"' && !cell && state === 'open') state = 'quoted';
    else if (sign === '"' || state === 'closed') throw problem('invalid_csv');
    else cell += sign;
  }
  if (state === 'quoted') throw problem('invalid_csv');
  endRow();
  return rows;
}
