import { csvCell, csvFile } from '../../../shared/csv.ts';

/** Recognizes figures such as -0:30 and 125%, which aren't formulas. */
const isFigure = (cell: unknown) => /^[+-]?\d[\d.,:]*%?$/.test(String(cell));

/** Makes the platform's report safe to open in a spreadsheet. */
export async function reportFile(text: string): Promise<Blob> {
  const { parse } = (await import('papaparse')).default;
  const { data } = parse<string[]>(text.replace(/^\ufeff/, ''), { skipEmptyLines: true });
  return csvFile(data, (cell) => (isFigure(cell) ? `"${cell}"` : csvCell(cell)));
}
