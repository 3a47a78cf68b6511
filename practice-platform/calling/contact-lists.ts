// Reads people to call from a workbook, a text file or pasted rows.
import Papa from 'papaparse';
import { isTimeZone } from '../../app/src/shared/zoned-time.ts';
import { readWorkbook } from '../documents/read-workbook.ts';
import { asText, Refusal } from '../server/routes.ts';
import { readPhone } from './phone-numbers.ts';

export interface ListedPerson {
  name: string;
  phone: string;
  consent: boolean;
  consent_source: string;
  fields: Record<string, string>;
}

interface UnusableRow {
  /** The row's number in the file. */
  row: number;
  value: string;
  reason: string;
}

const MOST_ROWS = 50_000;
const MOST_BYTES = 7 * 1024 * 1024;

const heads = {
  phone: /^(phone|phone number|mobile|cell|tel|telephone|whatsapp|טלפון|נייד|מספר טלפון|מס' טלפון)$/i,
  name: /^(name|full[_ ]?name|first[_ ]?name|contact|שם|שם מלא|שם פרטי)$/i,
  consent: /^(consent|opt[- _]?in|agreed|הסכמה|אישור|מאשר)$/i,
  zone: /^(time ?zone|timezone|אזור זמן)$/i,
};
type Head = keyof typeof heads;

const yes = /^(yes|y|true|1|ok|כן|מאשר|מאשרת|v|x)$/i;
const no = /^(no|n|false|0|לא)$/i;

export function readList(body: Record<string, unknown>) {
  const table = tableOf(body);
  const { columns, hasHead } = columnsOf(table, asText(body.default_country));
  const given = asText(body.consent_source);
  const people: ListedPerson[] = [];
  const invalid: UnusableRow[] = [];
  let rows = 0;
  for (const [at, cells] of table.entries()) {
    if ((hasHead && at === 0) || !cells.some((cell) => cell.trim())) continue;
    const cell = (head: Head) => cells[columns[head] ?? -1]?.trim() ?? '';
    const refuse = (value: string, reason: string) => invalid.push({ row: at + 1, value, reason });
    if (++rows > MOST_ROWS) {
      refuse(cell('phone'), 'upload_limit');
      break;
    }
    const number = readPhone(cell('phone'), asText(body.default_country) || undefined);
    if ('reason' in number) refuse(cell('phone') || cells.join(' '), number.reason);
    else if (cell('zone') && !isTimeZone(cell('zone'))) refuse(cell('zone'), 'invalid_timezone');
    else {
      const consent = given ? !no.test(cell('consent')) : yes.test(cell('consent'));
      const others = (hasHead ? table[0]! : []).flatMap((head, column) =>
        Object.values(columns).includes(column) || !head.trim() ? [] : [[head.trim(), cells[column] ?? '']],
      );
      people.push({
        name: cell('name'),
        phone: number.phone,
        consent,
        consent_source: consent ? given || 'list_upload' : '',
        fields: Object.fromEntries(others) as Record<string, string>,
      });
    }
  }
  return { people, invalid };
}

function tableOf({ xlsx_base64, csv }: Record<string, unknown>): string[][] {
  if (typeof xlsx_base64 !== 'string')
    return Papa.parse<string[]>(
      asText(csv)
        .replace(/^\ufeff/, '')
        .trim(),
    ).data;
  const bytes = Buffer.from(xlsx_base64, 'base64');
  if (bytes.length > MOST_BYTES) throw unreadable(413);
  try {
    return readWorkbook(bytes);
  } catch {
    throw unreadable(422);
  }
}

const unreadable = (status: number) =>
  new Refusal(status, {
    code: 'unreadable_file',
    message: 'This file couldn’t be read. Save it as Excel (.xlsx) or CSV and try again.',
    message_he: 'לא הצלחנו לקרוא את הקובץ. יש לשמור אותו כ־Excel (.xlsx) או כ־CSV ולנסות שוב.',
  });

/** Finds the columns by their names in the first row. Without names, finds the column in which phone numbers stand. */
function columnsOf(table: string[][], country: string) {
  const [first = []] = table;
  const columns: Partial<Record<Head, number>> = {};
  for (const [head, name] of Object.entries(heads)) {
    const at = first.findIndex((cell) => name.test(cell.trim()));
    if (at >= 0) columns[head as Head] = at;
  }
  if (columns.phone !== undefined) return { columns, hasHead: true };
  const isPhone = (cell: string) => 'phone' in readPhone(cell, country || undefined);
  const sample = table.slice(0, 20);
  const phone = first.findIndex((_, at) => sample.some((cells) => isPhone(cells[at] ?? '')));
  const name = first.findIndex((cell, at) => at !== phone && !!cell.trim());
  return {
    columns: { phone: Math.max(0, phone), ...(name >= 0 && { name }) } as typeof columns,
    hasHead: false,
  };
}
