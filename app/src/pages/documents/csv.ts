import Papa from 'papaparse';
import { MAX_COLS, MAX_ROWS } from './limits.ts';

/** The rows with content. Cells are separated by tabs when the first line holds one, else by commas. */
export function csv(text: string): string[][] {
  const { data } = Papa.parse<string[]>(text.replaceAll('\r\n', '\n'), {
    delimiter: /^[^\n\t]*\t/.test(text) ? '\t' : ',',
    newline: '\n',
    preview: MAX_ROWS,
    fastMode: false, // it would split the whole file into lines first
  });
  return data.filter((row) => row.some(Boolean)).map((row) => row.slice(0, MAX_COLS));
}
