// Makes a CSV file from the platform safe for spreadsheets, which would run some cells as formulas. Don't import this
// module in code that is loaded at the start, since it includes the CSV parser.
import Papa from 'papaparse';
import { csvCell, csvFile } from './csv.ts';

/** Phone numbers start with "+" like a formula, but are left as they are. */
const written = (cell: unknown) => (/^\+\d+$/.test(String(cell)) ? `"${String(cell)}"` : csvCell(cell));

export const platformCsv = (csv: string) =>
  csvFile(Papa.parse<string[]>(csv, { skipEmptyLines: true }).data, written);
