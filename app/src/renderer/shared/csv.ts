// CSV files that a page writes. Reading one is papaparse's job.

/** Always in quotes. What a spreadsheet would run as a formula gets an apostrophe before it. */
export function csvCell(value: unknown): string {
  const text = String(value ?? '');
  const harmless = /^[\s\0-\x1f]*[=+@-]/.test(text) ? `'${text}` : text;
  return `"${harmless.replaceAll('"', '""')}"`;
}

/** For `saveFile`. Without the byte-order mark, spreadsheets misread every letter beyond ASCII. */
export function csvFile(rows: unknown[][], written = csvCell): Blob {
  const lines = rows.map((cells) => cells.map(written).join(','));
  return new Blob([`\ufeff${lines.join('\r\n')}`], { type: 'text/csv;charset=utf-8' });
}
