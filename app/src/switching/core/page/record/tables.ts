// Collects tables: HTML tables, elements with the role of a table, and the tables of five well-known libraries.
import { deepQ } from '../shared/deep.ts';
import { gridOwner } from '../shared/grid-shapes.ts';
import { discoverGrids } from '../shared/grids.ts';
import { childrenOf } from '../shared/plain.ts';
import { visible } from '../shared/sight.ts';
import { norm, rendered, short } from '../shared/text.ts';
import { cssPath, cuts, labelOf, rectOf } from './common.ts';

const CONTROLS = 'a, button, [role=button]';

/**
 * The elements that `discoverGrids` has checked, tables or not. `details.ts` leaves them out when it collects lists of
 * similar elements.
 */
export const seenTables = new Set<Element>();

export function collectTables(mostRows: number) {
  const { grids, seen } = discoverGrids();
  for (const element of seen) seenTables.add(element);
  return grids.map((grid) => {
    const { element, kind, headers, shape } = grid;
    const sampled = grid.rows.slice(0, mostRows);
    const rows = sampled.map(grid.valuesOf);
    const controls = shape
      ? sampled.flatMap((row) => deepQ(CONTROLS, row)).filter((one) => gridOwner(one) === element)
      : sampled.flatMap(grid.cellsOf).flatMap((cell) => deepQ(CONTROLS, cell));
    if (shape?.truncated || shape?.missing_columns.length) cuts.any = true;
    return {
      ...entry(element, kind, headers, rows, grid.rows.length, controls),
      ...(kind === 'aria-grid' && { missing_columns: shape?.missing_columns }),
      ...(shape && { structure_truncated: shape.truncated }),
    };
  });
}

const emptyReasons: Record<string, string> = {
  table: 'table-found-but-empty',
  'aria-grid': 'aria-grid-found-but-empty',
};

function entry(
  table: HTMLElement,
  kind: string,
  headers: string[],
  rows: string[][],
  row_count: number,
  controls: HTMLElement[],
) {
  const labels = controls.map(labelOf).filter((label) => label && label.length <= 30);
  return {
    name: nameOf(table),
    selector: cssPath(table),
    kind,
    columns: headers.map((header, at) => ({
      header,
      samples: rows
        .map((row) => row[at] ?? '')
        .filter(Boolean)
        .slice(0, 8),
    })),
    rows,
    row_count,
    row_actions: [...new Set(labels)].slice(0, 12),
    pagination: pagerOf(table),
    sort_indicators: [
      ...table.querySelectorAll(
        '[aria-sort], .sorted, .sort-asc, .sort-desc, .ag-header-cell-sorted-asc, .ag-header-cell-sorted-desc',
      ),
    ]
      .slice(0, 6)
      .map((one) => short(rendered(one) || one.getAttribute('aria-sort'), 40)),
    filters: filtersOf(table),
    rect: rectOf(table),
    empty_reason: headers.length || rows.length ? '' : (emptyReasons[kind] ?? 'lib-grid-found-but-empty'),
  };
}

function nameOf(table: Element): string {
  const caption = rendered(table.querySelector('caption'));
  if (norm(caption)) return short(caption, 80);
  const label = table.getAttribute('aria-label');
  if (label) return short(label, 80);
  let above = table.parentElement;
  for (let steps = 0; above && steps < 4; steps++, above = above.parentElement) {
    const heading = childrenOf(above).find(
      (one) => /^H[1-5]$/.test(one.tagName) || /title|header|heading/i.test(one.getAttribute('class') ?? ''),
    );
    if (heading && norm(rendered(heading))) return short(rendered(heading), 80);
  }
  return '';
}

function pagerOf(table: Element) {
  const pager = (table.parentElement?.parentElement ?? document).querySelector(
    '[role=navigation][aria-label*="agination" i], .pagination, [class*="paginat"], [class*="pager"], ' +
      '.MuiTablePagination-root, .ag-paging-panel, .k-pager, .dx-pages',
  );
  if (!pager) return undefined;
  const next = pager.querySelector('[aria-label*="next" i], .next, [class*="next"]') !== null;
  return { text: short(rendered(pager), 160), selector: cssPath(pager), next };
}

function filtersOf(table: Element) {
  const fields = table.parentElement?.parentElement?.querySelectorAll<HTMLInputElement>(
    'input[type=search], input[placeholder*="חיפוש"], input[placeholder*="search" i], select, [role=combobox]',
  );
  return [...(fields ?? [])]
    .filter((field) => visible(field) && !table.contains(field))
    .slice(0, 8)
    .map((field) => ({
      label: short(field.placeholder || field.getAttribute('aria-label') || field.name, 60),
      type: field.type || field.tagName.toLowerCase(),
      selector: cssPath(field),
    }));
}
