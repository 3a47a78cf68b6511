// Finds the lists (grids) of a document. Both the page's record and the reading of all rows use this module, since they
// must agree on the order of the lists, their rows and cells.
import { isSecretName, isValue } from '../../secret-names.ts';
import { REDACTED } from '../../known-secrets.ts';
import { deepQ, upOf } from './deep.ts';
import { ariaShape, gridOwner, tableShape, type GridShape } from './grid-shapes.ts';
import { visible } from './sight.ts';
import { rendered, short } from './text.ts';

const LIBRARIES = [
  ['.ag-root', '.ag-header-cell-text', '.ag-center-cols-container .ag-row, .ag-row', '.ag-cell'],
  ['.MuiDataGrid-root', '.MuiDataGrid-columnHeaderTitle', '.MuiDataGrid-row', '.MuiDataGrid-cell'],
  ['.k-grid', '.k-grid-header th, .k-header', '.k-grid-content tr', 'td'],
  ['.dx-datagrid', '.dx-datagrid-headers td', '.dx-datagrid-rowsview tr.dx-data-row', 'td'],
  ['.rt-table', '.rt-th', '.rt-tr-group', '.rt-td'],
] as const;

export interface Grid {
  element: HTMLElement;
  kind: string;
  headers: string[];
  /**
   * The list's columns and rows. Missing for the lists of known libraries, which are found by the names of their
   * classes.
   */
  shape?: GridShape;
  rows: HTMLElement[];
  cellsOf(row: HTMLElement): HTMLElement[];
  /** The texts of a row, one for each column. */
  valuesOf(row: HTMLElement): string[];
}

/** Finds all lists. `seen` also contains tables that aren't lists but only contain labels with their values. */
export function discoverGrids(): { grids: Grid[]; seen: Set<Element> } {
  const grids: Grid[] = [];
  const seen = new Set<Element>();

  function take(selector: string, use: (element: HTMLElement) => void) {
    for (const element of deepQ(selector)) {
      if (!visible(element) || seen.has(element)) continue;
      seen.add(element);
      use(element);
    }
  }

  const withoutSecrets = (headers: string[], cells: string[]) => {
    const secret = headers.map(isSecretName);
    return cells.map((cell, at) => (secret[at] && isValue(cell) ? REDACTED : cell));
  };
  const addShaped = (element: HTMLElement, kind: string, shape: GridShape) =>
    grids.push({
      ...{ element, kind, shape },
      headers: shape.headers,
      rows: shape.bodyRows,
      cellsOf: () => [],
      valuesOf: (row) => withoutSecrets(shape.headers, shape.values.get(row) ?? []),
    });

  take('table', (table) => {
    const shape = tableShape(table);
    // a table of labels with their values; if the first column is empty in all rows, they are records with a tick box
    // or a picture before the name
    const isPairs =
      shape.bodyRows.length > 0 &&
      shape.bodyRows.every((row) => row.childElementCount === 2) &&
      (shape.bodyRows.length === 1 || shape.bodyRows.some((row) => shape.values.get(row)?.[0]));
    if (shape.headers.length || !isPairs) addShaped(table, 'table', shape);
  });
  take('[role=grid], [role=table], [role=treegrid]', (grid) => addShaped(grid, 'aria-grid', ariaShape(grid)));
  for (const [root, head, row, cell] of LIBRARIES)
    take(root, (element) => {
      const headers = deepQ(head, element).map((one) => short(rendered(one), 60));
      const cellsOf = (line: HTMLElement) => deepQ(cell, line);
      grids.push({
        element,
        kind: root.slice(1),
        headers: headers.filter(Boolean),
        rows: deepQ(row, element).filter(visible),
        cellsOf,
        valuesOf: (line) =>
          withoutSecrets(
            headers,
            cellsOf(line).map((one) => short(rendered(one), 80)),
          ),
      });
    });
  return { grids, seen };
}

const styleOf = (element: Element, property: 'overflowX' | 'overflowY') =>
  /auto|scroll/.test(getComputedStyle(element)[property]);

const scrollsDown = (element: Element) =>
  element.scrollHeight - element.clientHeight > 40 &&
  element.clientHeight >= 80 &&
  styleOf(element, 'overflowY');

const scrollsSideways = (element: Element) =>
  element.scrollWidth - element.clientWidth > 4 && element.clientWidth >= 40 && styleOf(element, 'overflowX');

const KNOWN_SCROLLERS =
  '.ag-body-viewport, .MuiDataGrid-virtualScroller, .k-grid-content, .dx-scrollable-container, .rt-tbody, ' +
  '[class*="virtual"][class*="scroll"]';

/** The element itself and the elements around it, the nearest first. */
export function upwards(element: Element, most: number): Element[] {
  const all: Element[] = [];
  for (let at: Element | null = element; at && all.length < most; at = upOf(at)) all.push(at);
  return all;
}

export function scrollerOf({ element }: Grid): Element | undefined {
  const [known] = deepQ(KNOWN_SCROLLERS, element);
  return known ?? deepQ('*', element).find(scrollsDown) ?? upwards(element, 6).find(scrollsDown);
}

export function horizontalScrollerOf({ element }: Grid): Element | undefined {
  if (scrollsSideways(element)) return element;
  const inside = deepQ('*', element).find((one) => scrollsSideways(one) && gridOwner(one) === element);
  if (inside) return inside;
  const around = upwards(element, 5).slice(1);
  const end = around.findIndex((one) => /^(?:BODY|HTML)$/.test(one.tagName));
  return around.slice(0, end < 0 ? undefined : end).find(scrollsSideways);
}

const firstOf = (element: Element, names: string[]) =>
  names.map((name) => element.getAttribute(name)).find(Boolean) ?? '';

/** The id of a row, if it stays the same on every page and at every scroll position. "" if there is none. */
export const stableRowId = (row: Element) =>
  firstOf(row, ['data-row-id', 'data-record-id', 'row-id', 'data-id', 'data-key']);
export const rowId = (row: Element) =>
  stableRowId(row) || firstOf(row, ['data-row', 'aria-rowindex', 'data-rowindex']);
