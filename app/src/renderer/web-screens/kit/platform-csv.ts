// A table that the platform has written word for word. A spreadsheet would run a cell that begins like a formula.
// Imported by itself, from what is fetched late: it brings the reader of CSV along.
import Papa from 'papaparse';
import { csvFile } from '../../shared/csv.ts';

export const platformCsv = (csv: string) => csvFile(Papa.parse<string[]>(csv, { skipEmptyLines: true }).data);
