// The saved page of a report. The platform writes it word for word, and a spreadsheet would run a cell that begins like
// a formula.
import Papa from 'papaparse';
import { csvFile } from '../../../shared/csv.ts';
import type { ExplorerQuery } from './explorer-columns.ts';

export const explorerFile = (csv: string) =>
  csvFile(Papa.parse<string[]>(csv, { skipEmptyLines: true }).data);

export const explorerFileName = ({ view, period: { start, end }, page }: ExplorerQuery) =>
  `marketing-${view}-${start}-${end}-page-${page + 1}.csv`;
