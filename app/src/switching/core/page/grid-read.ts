// Reads the rows of a list (grid), and scrolls the list by one step.
import { hashString } from '../url-identity.ts';
import { deepQ } from './shared/deep.ts';
import {
  discoverGrids,
  horizontalScrollerOf,
  rowId,
  scrollerOf,
  stableRowId,
  type Grid,
} from './shared/grids.ts';

const gridAt = (metaIndex: number): Grid | undefined => discoverGrids().grids[metaIndex];

/** Scrolls the page and the boxes around the element until it is visible, but not sideways. */
function reveal(element: Element) {
  const around: Element[] = [];
  for (let at: Element | null = element; at; at = at.parentElement) around.push(at);
  const places = around.map((one) => one.scrollLeft);
  element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  around.forEach((one, at) => one.scrollTo({ left: places[at], behavior: 'instant' }));
}

export function swGridRead(options: { metaIndex?: number; reveal?: boolean; maxRows?: number } = {}) {
  const grid = gridAt(options.metaIndex ?? -1);
  if (!grid) return { found: false as const, rows: [], keys: [], idx: [], headers: [], rows_in_dom: 0 };
  const { element, kind, headers, shape, rows: all } = grid;
  if (options.reveal) reveal(element);
  const most = options.maxRows || 600;
  const read = all.slice(0, most);
  const rows = read.map(grid.valuesOf);
  const isDeclared = kind === 'aria-grid' && deepQ('[aria-colindex]', element).length > 0;
  const scroller = scrollerOf(grid);
  return {
    found: true as const,
    headers,
    rows,
    keys: rows.map((cells) => hashString(cells.join('\u0001'))),
    idx: read.map(rowId),
    stable_ids: read.map(stableRowId),
    truncated: all.length > most || (shape?.truncated ?? false),
    missing_columns: shape?.missing_columns ?? [],
    column_indices: shape?.column_indices ?? headers.map((_, at) => at + 1),
    column_coordinates: kind === 'table' ? 'static' : isDeclared ? 'declared' : 'unknown',
    rows_in_dom: all.length,
    scroll: scroller
      ? { top: scroller.scrollTop, height: scroller.scrollHeight, client: scroller.clientHeight }
      : null,
    doc: { top: scrollY, height: document.documentElement.scrollHeight, client: innerHeight },
  };
}

/** Waits until the page has been drawn at its new scroll position. */
async function drawn(waitMs = 250) {
  await new Promise(requestAnimationFrame);
  await new Promise((resolve) => setTimeout(resolve, Math.min(waitMs || 250, 1000)));
}

interface StepOptions {
  metaIndex?: number;
  axis?: string;
  to?: string;
  position?: number;
  waitMs?: number;
}

export async function swGridScroll(options: StepOptions = {}) {
  const grid = gridAt(options.metaIndex ?? -1);
  if (!grid) return { found: false, moved: false };
  return options.axis === 'x' ? stepAcross(grid, options) : stepDown(grid, options);
}

async function stepAcross(grid: Grid, { to, position, waitMs }: StepOptions) {
  const scroller = horizontalScrollerOf(grid);
  if (!scroller) return { found: true, has_scroller: false, moved: false };
  const { scrollLeft: before, scrollWidth, clientWidth } = scroller;
  const most = Math.max(0, scrollWidth - clientWidth);
  const sign = getComputedStyle(scroller).direction === 'rtl' ? -1 : 1;
  const onwards = sign * Math.min(most, Math.abs(before) + Math.max(40, clientWidth - 40));
  const isGiven = typeof position === 'number' && Number.isFinite(position);
  const left = isGiven ? Math.min(most, Math.max(-most, position)) : to === 'start' ? 0 : onwards;
  scroller.scrollTo({ left, behavior: 'instant' });
  await drawn(waitMs);
  const now = scroller.scrollLeft;
  return {
    ...{ found: true, has_scroller: true, left: now },
    moved: Math.abs(now - before) > 1,
    at_end: Math.abs(now) >= most - 1,
    width: scroller.scrollWidth,
    client: scroller.clientWidth,
  };
}

async function stepDown(grid: Grid, { to, waitMs }: StepOptions) {
  const scroller = scrollerOf(grid);
  const root = document.documentElement;
  const place = () => scroller?.scrollTop ?? scrollY;
  const height = scroller?.clientHeight ?? innerHeight;
  const before = place();
  const top = to === 'top' ? 0 : before + Math.max(120, height - 40);
  (scroller ?? window).scrollTo({ top, left: scroller?.scrollLeft ?? 0, behavior: 'instant' });
  await drawn(waitMs);
  return {
    has_scroller: scroller !== undefined,
    top: place(),
    moved: Math.abs(place() - before) > 1,
    height: (scroller ?? root).scrollHeight,
    client: height,
    docHeight: root.scrollHeight,
  };
}
