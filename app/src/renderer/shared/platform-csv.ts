// A table that the platform has written word for word. A spreadsheet would run a cell that begins like a formula.
// Imported by itself, from what is fetched late: it brings the reader of CSV along.
import Papa from 'papaparse';
import { csvCell, csvFile } from './csv.ts';

/** Phone numbers begin like one too, and stay as they are. */
const written = (cell: unknown) => (/^\+\d+$/.test(String(cell)) ? `"${String(cell)}"` : csvCell(cell));

export const platformCsv = (csv: string) =>
  csvFile(Papa.parse<string[]>(csv, { skipEmptyLines: true }).data, written);
