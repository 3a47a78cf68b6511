// Finds the text of each column in each row, for HTML tables and for elements with the role of a table.
import { deepClosest, deepQ } from './deep.ts';
import { visible } from './sight.ts';
import { rendered, short } from './text.ts';

const MOST_COLUMNS = 256;
const MOST_ROWS = 600;
const MOST_HEADER_ROWS = 40;
const GRIDS = 'table, [role=grid], [role=table], [role=treegrid]';

export const gridOwner = (element: Element | null) => deepClosest(element, GRIDS);

/** The text of a cell, without the texts of tables inside the cell. */
function ownedText(cell: Element): string {
  if (!cell.querySelector(GRIDS)) return short(rendered(cell), 80);
  const owner = gridOwner(cell);
  const texts: string[] = [];
  const nodes = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT);
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    const { parentElement } = node;
    if (gridOwner(parentElement) === owner && visible(parentElement)) texts.push(node.nodeValue ?? '');
  }
  return short(texts.join(' '), 80);
}

export interface GridShape {
  headers: string[];
  bodyRows: HTMLElement[];
  values: Map<Element, string[]>;
  column_indices: number[];
  missing_columns: number[];
  truncated: boolean;
}

const numbersTo = (width: number) => Array.from({ length: width }, (_, at) => at + 1);

export function tableShape(table: Element): GridShape {
  const rows = deepQ('tr', table).filter((row) => gridOwner(row) === table && visible(row));
  const isIn = (row: Element, part: string) => row.parentElement?.tagName === part;
  let heads = rows.filter((row) => isIn(row, 'THEAD'));
  const [first] = rows;
  const isHead = (cell: Element) => cell.tagName === 'TH' && cell.getAttribute('scope') !== 'row';
  if (!heads.length && first?.childElementCount && [...first.children].every(isHead)) heads = [first];
  const bodyRows = rows.filter((row) => !heads.includes(row) && !isIn(row, 'TFOOT'));
  let truncated = heads.length > MOST_HEADER_ROWS || bodyRows.length > MOST_ROWS;

  /** Puts the texts of all cells into their columns. A cell that spans several columns or rows is in each. */
  function place(all: HTMLElement[], limit: number): string[][] {
    const placed: string[][] = all.slice(0, limit).map(() => []);
    const groupEnds = all.map((row, at) => {
      let end = at;
      while (end < all.length && all[end]!.parentElement === row.parentElement) end++;
      return Math.min(end, limit);
    });
    for (const [at, line] of placed.entries()) {
      let column = 0;
      for (const cell of all[at]!.children) {
        if (!/^T[DH]$/.test(cell.tagName)) continue;
        while (line[column] !== undefined) column++;
        if (column >= MOST_COLUMNS) {
          truncated = true;
          break;
        }
        const { colSpan, rowSpan } = cell as HTMLTableCellElement;
        const width = Math.min(MOST_COLUMNS - column, Math.max(1, colSpan));
        if (colSpan > width) truncated = true;
        const rest = groupEnds[at]! - at;
        const height = cell.getAttribute('rowspan') === '0' ? rest : Math.min(rest, Math.max(1, rowSpan));
        const text = ownedText(cell);
        for (let down = 0; down < height; down++)
          for (let across = 0; across < width; across++) placed[at + down]![column + across] = text;
        column += width;
      }
    }
    return placed;
  }

  const headLines = place(heads, MOST_HEADER_ROWS);
  const bodyLines = place(bodyRows, MOST_ROWS);
  const width = Math.max(0, ...[...headLines, ...bodyLines].map(({ length }) => length));
  const filled = (line: string[]) => Array.from({ length: width }, (_, at) => line[at] ?? '');
  const headers = heads.length
    ? filled([]).map((_, at) => [...new Set(headLines.map((line) => line[at]).filter(Boolean))].join(' / '))
    : [];
  return {
    headers,
    bodyRows,
    values: new Map(bodyLines.map((line, at) => [bodyRows[at]!, filled(line)])),
    column_indices: numbersTo(width),
    missing_columns: [],
    truncated,
  };
}

export function ariaShape(grid: Element): GridShape {
  const isOwned = (element: Element) => gridOwner(element) === grid;
  const headerCells = deepQ('[role=columnheader]', grid).filter(isOwned);
  const bodyRows = deepQ('[role=row]', grid).filter(
    (row) => isOwned(row) && visible(row) && !deepQ('[role=columnheader]', row).some(isOwned),
  );
  const present = new Set<number>();
  let truncated = bodyRows.length > MOST_ROWS;
  const positive = (element: Element | null, name: string, otherwise: number) => {
    const value = Number(element?.getAttribute(name));
    return Number.isSafeInteger(value) && value > 0 ? value : otherwise;
  };
  const declared = positive(grid, 'aria-colcount', 0);
  if (declared > MOST_COLUMNS) truncated = true;
  let width = Math.min(declared, MOST_COLUMNS);

  function place(cells: HTMLElement[], row: Element | null): string[] {
    const line: string[] = [];
    let next = positive(row, 'aria-colindex', 1);
    for (const cell of cells) {
      const column = positive(cell, 'aria-colindex', next);
      const span = positive(cell, 'aria-colspan', 1);
      if (column + span - 1 > MOST_COLUMNS) truncated = true;
      if (column > MOST_COLUMNS) continue;
      const text = ownedText(cell);
      for (let at = column; at < column + span && at <= MOST_COLUMNS; at++) {
        line[at - 1] = text;
        present.add(at);
        width = Math.max(width, at);
      }
      next = column + span;
    }
    return line;
  }

  const headLine = place(headerCells, null);
  const lines = bodyRows
    .slice(0, MOST_ROWS)
    .map((row) => place(deepQ('[role=gridcell], [role=cell], [role=rowheader]', row).filter(isOwned), row));
  const padded = (line: string[]) => Array.from({ length: width }, (_, at) => line[at] ?? '');
  return {
    headers: padded(headLine),
    bodyRows,
    values: new Map(lines.map((line, at) => [bodyRows[at]!, padded(line)])),
    column_indices: [...present].sort((one, other) => one - other),
    missing_columns: numbersTo(width).filter((at) => !present.has(at)),
    truncated,
  };
}
