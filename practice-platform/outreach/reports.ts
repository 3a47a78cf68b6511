// A contact's activity as a file that can be opened: PDF, web page or workbook.
import { workbook } from '../documents/office-files.ts';
import { html } from '../server/page.ts';
import { Refusal, timeAt, type Reply } from '../server/routes.ts';
import type { Contact, ContactEvent } from './records.ts';

const HEAD = ['When', 'What', 'About', 'Text'];

export function activityReport(contact: Contact, events: ContactEvent[], format: string): Reply {
  const rows = events.map(({ at, kind, title = '', body = '' }) => [
    timeAt(at).slice(0, 16).replace('T', ' '),
    kind,
    title,
    body,
  ]);
  const name = contact.full_name || contact.email || contact.phone;
  if (format === 'xlsx')
    return {
      headers: { 'content-type': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet' },
      body: workbook.file({ Activity: workbook.rows([[name], HEAD, ...rows]) }),
    };
  if (format === 'html') {
    const line = (cells: string[]) =>
      html`<tr>
        ${cells.map((cell) => html`<td dir="auto">${cell}</td>`)}
      </tr>`;
    const { text } = html`<!doctype html>
      <meta charset="utf-8" />
      <title>${name}</title>
      <h1>${name}</h1>
      <table>
        ${[HEAD, ...rows].map(line)}
      </table>`;
    return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: text };
  }
  if (format !== 'pdf') throw new Refusal(422, 'Unknown format');
  const lines = rows.map(([when, what, about]) => `${when}   ${what}   ${about}`);
  return { headers: { 'content-type': 'application/pdf' }, body: pdf([name, ...lines]) };
}

/** A single page in a built-in font, which has only Latin letters. */
export function pdf(lines: string[]): Buffer {
  const written = lines
    .slice(0, 48)
    .map((line) => `(${line.replace(/[^\x20-\x7e]/g, '?').replace(/[\\()]/g, '\\$&')}) Tj T*`);
  const content = `BT /F1 11 Tf 15 TL 50 790 Td ${written.join('\n')} ET`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ];
  let file = '%PDF-1.4\n';
  const places = objects.map((object, at) => {
    const place = file.length;
    file += `${at + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const table = `xref\n0 ${places.length + 1}\n0000000000 65535 f \n${places.join('')}`;
  const end = `trailer << /Size ${places.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`;
  return Buffer.from(file + table + end, 'latin1');
}
