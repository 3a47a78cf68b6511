// A table of a document. The browser lays out a whole table to find the widths of its columns, which blocks the window
// for seconds if it is large. So a large table gets fixed widths, and only its rows near the screen are laid out.
import { el } from '../../../shared/element.ts';

const LARGE = { cells: 1000, letters: 20_000 };
/** The widths of columns, in characters. */
const COLUMN = { least: 3, most: 40 };

export function drawTable(rows: string[][], className: string): HTMLElement {
  const columns = Math.max(0, ...rows.map((row) => row.length));
  const widths = Array.from({ length: columns }, (_, column) => {
    const longest = Math.max(...rows.map((row) => row[column]?.length ?? 0));
    return Math.min(COLUMN.most, Math.max(COLUMN.least, longest));
  });
  const table = el('table', className);
  let lines = 0;
  for (const [at, cells] of rows.entries()) {
    const row = table.appendChild(el('tr'));
    row.append(...widths.map((_, column) => el(at ? 'td' : 'th', '', cells[column])));
    const ownLines = Math.max(1, ...cells.map(linesOf));
    if (ownLines > 1) row.style.setProperty('--lines', String(ownLines));
    lines += ownLines;
  }
  if (rows.length * columns > LARGE.cells || lettersOf(rows) > LARGE.letters) {
    const sizes = widths.map((letters) => `(${letters}ch + var(--cell-edges))`);
    table.classList.add('large');
    table.style.setProperty('--columns', sizes.map((size) => `minmax(calc${size}, 1fr)`).join(' '));
    table.style.inlineSize = `calc(${sizes.join(' + ')})`;
  }
  const frame = el('div', 'doc-table');
  frame.style.setProperty('--all-lines', String(lines));
  frame.append(table);
  return frame;
}

/** An estimate of how many lines the cell takes. */
const linesOf = (cell: string) => Math.ceil(cell.length / COLUMN.most);

const lettersOf = (rows: string[][]) => rows.flat().reduce((letters, cell) => letters + cell.length, 0);
