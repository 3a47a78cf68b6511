// Sample lists for trying the import: a workbook, a Hebrew file as old spreadsheet programs save it, and rows to paste.
import { workbook } from '../documents/office-files.ts';

/** This number is on Dana's do-not-call list. */
export const FORBIDDEN = '+12125550119';

const english = [
  ['Name', 'Phone', 'Consent', 'Time zone', 'Last order', 'City'],
  ['Emma Clarke', '(212) 555-0110', 'yes', 'America/New_York', 'Sourdough', 'New York'],
  ['Liam Ortiz', '+1 212 555 0111', 'yes', 'America/New_York', 'Rye loaf', 'New York'],
  ['Sofia Rossi', '212-555-0123', 'yes', 'America/New_York', 'Baguette', 'New York'],
  ['Noah Kim', '212 555 0126', 'no', 'America/New_York', 'Bagels', 'New York'],
  ['Ava Brooks', '212 555 0137', 'yes', 'America/New_York', 'Birthday cake', 'New York'],
  ['Grace Lee', '212 555 0119', 'yes', 'America/New_York', 'Croissants', 'New York'],
  ['Lucas Meyer', '212 555 0110', 'yes', 'America/New_York', 'Pretzels', 'New York'],
  ['Mia Novak', '12345', 'yes', 'America/New_York', 'Muffins', 'New York'],
  ['Oliver Hughes', '+44 20 7946 0120', 'yes', 'Europe/Atlantis', 'Scones', 'London'],
  ['Isla Walker', 'ask at the shop', 'yes', 'Europe/London', 'Tea cakes', 'London'],
];

const hebrew = [
  ['שם', 'טלפון', 'הסכמה', 'הזמנה אחרונה'],
  ['נועה כהן', '050-555-0101', 'כן', 'חלה'],
  ['יוסי מזרחי', '052-555-0112', 'כן', 'פיתות'],
  ['תמר אברהם', '054-555-0123', 'לא', 'עוגת שמרים'],
  ['דוד פרץ', '02-555-0134', 'כן', 'לחם מחמצת'],
  ['מאיה לוי', 'אין', 'כן', 'רוגלך'],
];

const rowsToPaste = 'Emma Clarke, +1 212 555 0110\nHenry Adams, +1 646 555 0150\nNora Quinn, +1 646 555 0169';

/** Encodes a text in the old Hebrew code page, one byte per letter. */
const inHebrewCodePage = (text: string) =>
  Buffer.from(
    [...text].map((letter) =>
      letter >= 'א' && letter <= 'ת' ? letter.charCodeAt(0) - 0x4f0 : letter.charCodeAt(0),
    ),
  );

export const sampleLists = (): Record<string, Buffer | string> => ({
  'customers.xlsx': workbook.file({ Customers: workbook.rows(english) }),
  'hebrew-customers.csv': inHebrewCodePage(hebrew.map((row) => row.join(',')).join('\r\n')),
  'rows-to-paste.txt': rowsToPaste,
});
