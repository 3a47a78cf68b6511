// Decides how far a list is scrolled and paged, and records why that ends. Has no access to the page.
import { holdRows, newDeepRecord, type DeepRecord } from './grid-rows.ts';
import type { PagerCandidate } from './page/grid-probe.ts';
import type { page } from './page-calls.ts';
import { isPagingLabel } from './safety.ts';
import type { CrawlSettings } from './settings.ts';

export type GridEntry = ReturnType<typeof page.swGridProbe>['grids'][number];
export type FoundGrid = Extract<ReturnType<typeof page.swGridRead>, { found: true }>;

export type NextPage = PagerCandidate & { page?: number };

/** The limits that end the reading of a list. */
interface WalkLimits {
  settings: Pick<CrawlSettings, 'rowsPerGrid' | 'scrollStepsPerGrid' | 'pagesPerGrid' | 'probe'>;
  hasTime(): boolean;
  isRunning(): boolean;
  wasSealLost(): boolean;
}

/** After this many steps without new rows, the list counts as read to its end. */
const MOST_DRY_STEPS = 2;

/** Reasons why a list's further pages aren't read. These don't replace an earlier reason. */
const plainEnds = ['', 'no-next-control', 'page-budget'];

const scopeOf = (place: number | string) => (typeof place === 'number' ? `page:${place}` : `url:${place}`);

export type GridWalk = ReturnType<typeof beginGridWalk>;

export function beginGridWalk(grid: GridEntry, address: string, limits: WalkLimits) {
  const { settings, hasTime, isRunning, wasSealLost } = limits;
  const { pager, headers, rows_in_dom, page_size, stopped_because } = grid;
  const { total_reported = 0, total_pages = 0, current = 0, candidates = [] } = pager ?? {};
  const deep = newDeepRecord({ rows_in_dom, total_reported, total_pages, page_size, stopped_because });
  const rows = holdRows(deep, headers, settings.rowsPerGrid, scopeOf(current || address));
  let drySteps = 0;
  let isNumbered = true;
  /** The page numbers that were opened. Used for pagers that have no "next" control. */
  const pagesShown = new Set<number>();

  return {
    grid,
    rows,
    /** The record that the platform gets. Only this module and `grid-rows.ts` change it. */
    deep: deep as Readonly<DeepRecord>,
    hasPager: candidates.length > 0,

    /** Whether the list may show further rows when it is scrolled. */
    isScrolled: Boolean(grid.scroll) || (total_reported > rows_in_dom && !candidates.length),
    beginScroll: () => void (deep.mode = 'scroll'),
    mayScroll: () =>
      drySteps < MOST_DRY_STEPS &&
      deep.scroll_steps < settings.scrollStepsPerGrid &&
      hasTime() &&
      !rows.isFull() &&
      isRunning() &&
      !wasSealLost(),
    noteStep(hasMoved: boolean) {
      deep.scroll_steps++;
      if (hasMoved) deep.scroll_moved++;
    },
    noteBelow: (added: number) => void (drySteps = added ? 0 : drySteps + 1),

    /** Whether the columns of `next` can be added to `first`: its rows need ids, and its columns the same numbering. */
    fitsBeside(next: FoundGrid | null, first: FoundGrid): next is FoundGrid {
      const refusal = joinRefusal(next, first);
      if (refusal) deep.horizontal_stopped_because = refusal;
      return !refusal;
    },
    /** Whether the list may be scrolled sideways again. The limit is for all rows and pages of the list together. */
    mayStepAcross(): boolean {
      const ends: [isReached: boolean, reason: string][] = [
        [!hasTime(), 'time'],
        [!isRunning(), 'interrupted'],
        [wasSealLost(), 'seal-lost'],
        [deep.horizontal_steps >= settings.scrollStepsPerGrid, 'horizontal-step-budget'],
      ];
      const reached = ends.find(([isReached]) => isReached);
      if (reached) deep.horizontal_stopped_because = reached[1];
      return !reached;
    },
    noteStepAcross(hasMoved: boolean, isAtEnd: boolean) {
      deep.horizontal_steps++;
      if (!hasMoved && !isAtEnd) deep.horizontal_stopped_because = 'no-horizontal-movement';
    },

    /**
     * Call this before turning the list's pages. Returns why they may not be turned, or "". `isKnown`: all rows of the
     * list were already read at another address.
     */
    beginPages(isSealed: boolean, isKnown: boolean) {
      const refusal = isKnown
        ? 'rows-read-before'
        : !isSealed
          ? 'no-seal'
          : settings.probe
            ? ''
            : 'probe-off';
      if (refusal) deep.stopped_because = refusal;
      else deep.mode = deep.mode === 'scroll' ? 'scroll+pages' : 'pages';
      return refusal;
    },
    mayTurnNext: () =>
      deep.pages_visited < settings.pagesPerGrid && hasTime() && !rows.isFull() && isRunning(),
    /** The next control to click: one named "next", or else the lowest page number that wasn't opened yet. */
    nextIn(now: GridEntry['pager'] | undefined): NextPage | undefined {
      const forward = now?.candidates.find(({ dir }) => dir === 'next');
      isNumbered &&= !forward;
      if (!now || !isNumbered) return forward;
      if (!pagesShown.size) pagesShown.add(now.current || 1);
      const [next] = now.candidates
        .filter(({ dir }) => dir === 'page')
        .map((one) => ({ ...one, page: Number(/\d+/.exec(one.label)) }))
        .filter(({ page }) => !pagesShown.has(page))
        .sort((one, other) => one.page - other.page);
      if (next) pagesShown.add(next.page);
      return next;
    },
    noteRefused: (requests: number) => void (deep.blocked_paging_requests += requests),
    /**
     * Notes which page of the list is open, by its number or address. Rows without an id are told apart by their page.
     */
    noteScope(place: number | string) {
      const scope = scopeOf(place);
      if (scope === rows.scope) deep.page_identity_unconfirmed = true;
      rows.scope = scope;
    },
    /** Notes that a page was read. Returns why there is no further page, or "". */
    notePage(added: number, refused: number): string {
      deep.pages_visited++;
      return added ? '' : refused ? 'paging-post-blocked' : 'no-new-rows';
    },
    endPages(reason = deep.pages_visited < settings.pagesPerGrid ? '' : 'page-budget') {
      if (plainEnds.includes(reason)) deep.stopped_because ||= reason;
      else deep.stopped_because = reason;
    },
    /** Call this when the page fails while the list is read: the list then ends with the rows read so far. */
    breakOff: () =>
      void (deep.stopped_because = /pages/.test(deep.mode) ? 'pager-click-failed' : 'no-new-rows'),

    /** Completes the record of the list. Returns the warnings for the owner. */
    close(): string[] {
      if (!hasTime()) deep.stopped_because ||= 'time';
      rows.close();
      const lacks = deep.total_reported > rows.count && deep.stopped_because !== 'rows-read-before';
      if (lacks) deep.stopped_because ||= 'total-not-reached';
      const isAmbiguous = deep.identity_ambiguous && deep.mode !== 'dom-only';
      const isWhole = deep.total_reported > 0 && deep.total_reported === rows.count;
      const lacksRows = !isWhole && (deep.read_truncated || deep.page_identity_unconfirmed || isAmbiguous);
      const lacksColumns =
        deep.horizontal_stopped_because || deep.missing_columns.length || deep.partial_column_rows;
      return [
        ...(lacks ? [`grid_rows_missing (${rows.count}/${deep.total_reported})`] : []),
        ...(lacksRows ? ['grid_identity_or_row_limit'] : []),
        ...(grid.horizontal && lacksColumns ? ['grid_columns_incomplete'] : []),
      ];
    },
  };
}

/** Why a control may not be clicked to turn the page, or "". Checks its label too: "Save and next" would also save. */
export function pagerRefusal(
  { label, href }: { label: string; href: string },
  isOffLimits: (address: string) => boolean,
): string {
  if (!isPagingLabel(label)) return 'label-refused';
  return href && isOffLimits(href) ? 'pager-url-refused' : '';
}

function joinRefusal(next: FoundGrid | null, first: FoundGrid): string {
  if (!next || next.idx.includes('') || new Set(next.idx).size < next.idx.length)
    return 'row-identity-missing';
  if (next.column_coordinates === 'unknown') return 'column-coordinates-missing';
  return next.column_coordinates === first.column_coordinates ? '' : 'column-coordinates-changed';
}
