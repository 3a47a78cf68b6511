// Converts a table that a spreadsheet saved as text to what the platform reads: UTF-8, separated by commas.
import { tableIn, textOfFile } from '../../../shared/table-text.ts';

export async function listText(file: Blob): Promise<string> {
  const { separator: delimiter, rows } = tableIn(textOfFile(new Uint8Array(await file.arrayBuffer())));
  if (delimiter === ',') return rows;
  const { parse, unparse } = (await import('papaparse')).default;
  return unparse(parse<string[]>(rows, { delimiter }).data);
}

/** For requests to the platform that upload a file: the table as a CSV file, but an Excel workbook as it is. */
export async function plainListFile(file: File): Promise<File> {
  if (/\.xls[xm]$/i.test(file.name)) return file;
  return new File([await listText(file)], file.name.replace(/\.tsv$/i, '.csv'), { type: 'text/csv' });
}
