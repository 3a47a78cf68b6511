// Formats a workbook's numbers as a spreadsheet program does: the file has a date as days, and 19 % as 0.19.
import { format, getFormatFromId, isDateFormat } from 'numfmt';
import type { Archive } from '../../foundation/zip.ts';
import { readPart } from './xml-parts.ts';

/** The days from 1900 to 1904. Some workbooks count dates from 1904. */
const DAYS_TO_1904 = 1462;
/** Built-in formats for money, shown without a currency: they would add that of the owner's country. */
const MONEY = [5, 6, 7, 8, 42, 44];
const PLAIN_MONEY = 4;
/** Formats from this id on are defined in the workbook itself. */
const FIRST_OWN = 164;

/** Returns the text for a cell's stored value and the id of its style. */
export type CellText = (stored: string, style: string | undefined) => string;

/** Functions that format numbers and truth values in `language`. */
export function valueTexts(archive: Archive, language: string): { number: CellText; truth: CellText } {
  const [locale = 'en'] = Intl.getCanonicalLocales(language);
  const patterns = patternsByStyle(archive, locale);
  const dateShift = countsFrom1904(archive) ? DAYS_TO_1904 : 0;
  return {
    number(stored, style) {
      const number = Number(stored);
      if (!stored.trim() || Number.isNaN(number)) return stored;
      const pattern = patterns[Number(style ?? 0)] ?? 'General';
      // "General" would show a phone number of twelve digits as 9.72521E+11
      if (pattern === 'General' && Number.isSafeInteger(number)) return String(number);
      const shift = isDateFormat(pattern) ? dateShift : 0;
      return format(pattern, number + shift, { locale, throws: false, invalid: stored }).trim();
    },
    truth: (stored) => format('General', stored === '1', { locale }),
  };
}

function patternsByStyle(archive: Archive, locale: string): string[] {
  const own = new Map<string | undefined, string | undefined>();
  const patterns: string[] = [];
  let isOfCells = false;
  readPart(archive, 'xl/styles.xml', {
    open({ local, attributes: { numFmtId, formatCode } }) {
      if (local === 'numFmt') own.set(numFmtId, formatCode);
      else if (local === 'cellXfs') isOfCells = true;
      else if (local === 'xf' && isOfCells)
        patterns.push(own.get(numFmtId) ?? usual(Number(numFmtId), locale));
    },
    close({ local }) {
      if (local === 'cellXfs') isOfCells = false;
    },
  });
  return patterns;
}

function usual(id: number, locale: string): string {
  if (!(id < FIRST_OWN)) return 'General';
  return getFormatFromId(MONEY.includes(id) ? PLAIN_MONEY : id, locale);
}

function countsFrom1904(archive: Archive): boolean {
  let found = false;
  readPart(archive, 'xl/workbook.xml', {
    open({ attributes: { date1904 } }) {
      found ||= date1904 === '1' || date1904 === 'true';
    },
  });
  return found;
}
