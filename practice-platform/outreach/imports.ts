// Reads contacts from a spreadsheet or a text. Skips rows with neither email nor phone, and merges known contacts.
import Papa from 'papaparse';
import { textOfFile } from '../../app/src/shared/table-text.ts';
import { readWorkbook } from '../documents/read-workbook.ts';
import { Refusal } from '../server/routes.ts';

interface ImportedRow {
  full_name: string;
  email: string;
  phone: string;
}

const heads: Record<keyof ImportedRow, RegExp> = {
  full_name: /^(full[_ ]?name|name|first[_ ]?name|שם|שם מלא)$/i,
  email: /^(e-?mail|email address|מייל|אימייל|דוא״?ל)$/i,
  phone: /^(phone|mobile|whatsapp|phone number|טלפון|נייד)$/i,
};

/** Reads the contacts in a table. Undefined stands for a row without phone and email. */
export function readRows(table: string[][]): (ImportedRow | undefined)[] {
  const rows = table.map((row) => row.map((cell) => cell.trim())).filter((row) => row.some(Boolean));
  const places = Object.entries(heads).map(
    ([field, head]) => [field, rows[0]?.findIndex((cell) => head.test(cell)) ?? -1] as const,
  );
  const hasHead = places.some(([, at]) => at >= 0);
  return rows.slice(hasHead ? 1 : 0).map((row) => {
    const found = hasHead
      ? Object.fromEntries(places.map(([field, at]) => [field, row[at] ?? '']))
      : {
          email: row.find(isEmail) ?? '',
          phone: row.find(isPhone) ?? '',
          full_name: row.find((cell) => cell && !isEmail(cell) && !isPhone(cell)) ?? '',
        };
    const contact = { full_name: '', email: '', phone: '', ...found };
    if (!isEmail(contact.email)) contact.email = '';
    contact.phone = isPhone(contact.phone) ? contact.phone.replace(/[^\d+]/g, '') : '';
    return contact.email || contact.phone ? contact : undefined;
  });
}

const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
const isPhone = (text: string) => /^\+?[\d\s()-]{7,}$/.test(text);

export const readText = (text: string): string[][] =>
  Papa.parse<string[]>(text.replace(/^\ufeff/, ''), { skipEmptyLines: true }).data;

export async function readFile(file: File): Promise<string[][]> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  if (/\.(csv|tsv|txt)$/i.test(file.name)) return readText(textOfFile(bytes));
  try {
    return readWorkbook(bytes);
  } catch {
    throw new Refusal(400, 'This file could not be read. Save it as Excel or CSV and try again.');
  }
}
