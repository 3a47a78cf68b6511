// Writes CSV files. The package `papaparse` reads them.

/** A quoted cell. Text that a spreadsheet would run as a formula gets an apostrophe in front. */
export function csvCell(value: unknown): string {
  const text = String(value ?? '');
  const harmless = /^[\s\0-\x1f]*[=+@-]/.test(text) ? `'${text}` : text;
  return `"${harmless.replaceAll('"', '""')}"`;
}

/** A CSV file for `saveFile`. Without the file's byte-order mark, spreadsheets misread all non-ASCII letters. */
export function csvFile(rows: unknown[][], written = csvCell): Blob {
  const lines = rows.map((cells) => cells.map(written).join(','));
  return new Blob([`\ufeff${lines.join('\r\n')}`], { type: 'text/csv;charset=utf-8' });
}
