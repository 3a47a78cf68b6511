// Collects the rows of one list from many readings. Each row is kept once, with each cell in its column.
import { hashString } from './url-identity.ts';

interface GridRead {
  rows: string[][];
  keys: string[];
  idx: string[];
  stable_ids?: string[];
  headers: string[];
  column_indices?: number[];
  truncated?: boolean;
}

/** What the platform is told about how a list was read. */
export interface DeepRecord {
  mode: 'none' | 'scroll' | 'pages' | 'scroll+pages' | 'dom-only';
  rows_captured: number;
  rows_in_dom: number;
  total_reported: number;
  total_pages: number;
  pages_visited: number;
  scroll_steps: number;
  scroll_moved: number;
  horizontal_steps: number;
  duplicates_skipped: number;
  blocked_paging_requests: number;
  page_size: object | null;
  stopped_because: string;
  horizontal_stopped_because: string;
  read_truncated: boolean;
  identity_ambiguous: boolean;
  page_identity_unconfirmed: boolean;
  missing_columns: number[];
  partial_column_rows: number;
}

export const newDeepRecord = (given: Partial<DeepRecord>): DeepRecord => ({
  mode: 'none',
  rows_captured: 0,
  rows_in_dom: 0,
  total_reported: 0,
  total_pages: 0,
  pages_visited: 1,
  scroll_steps: 0,
  scroll_moved: 0,
  horizontal_steps: 0,
  duplicates_skipped: 0,
  blocked_paging_requests: 0,
  page_size: null,
  stopped_because: '',
  horizontal_stopped_because: '',
  read_truncated: false,
  identity_ambiguous: false,
  page_identity_unconfirmed: false,
  missing_columns: [],
  partial_column_rows: 0,
  ...given,
});

/**
 * Whether all `rows` were first read on another page than `url`. `read` has the page of each known row. The same page
 * doesn't count, since it may be captured again after a pause.
 */
export const wereReadElsewhere = (rows: string[], read: ReadonlyMap<string, string>, url: string) =>
  rows.length > 0 && rows.every((row) => (read.get(row) ?? url) !== url);

/**
 * Collects a list's rows. Those without an id are identified by their content and `scope`, a text that stands for the
 * open page of the list.
 */
export function holdRows(deep: DeepRecord, headers: string[], most: number, scope: string) {
  const held = new Map<string, { cells: string[]; covered: Set<number> }>();
  const seenColumns = new Set<number>();
  const places = new Map<string, string>();

  /**
   * Returns the page of the list from which a reading is, as a text like `scope`. A reading that begins with all rows
   * of an earlier one is from the same page of the list, even if the address has changed: the new page may not have
   * loaded, the pager may have led nowhere, or rows were added.
   */
  function placeOf({ keys, idx }: GridRead): string {
    if (idx.some(Boolean) || new Set(keys).size < 2) return rows.scope;
    const content = `${keys.join()},`;
    const [, place = rows.scope] = [...places].find(([earlier]) => content.startsWith(earlier)) ?? [];
    places.set(content, place);
    return place;
  }

  function keyOf(read: GridRead, at: number, place: string, occurrences: Map<string, number>): string {
    const stable = read.stable_ids?.[at];
    if (stable) return `record:${stable}`;
    const index = read.idx[at];
    if (index) return `${place}|index:${index}`;
    deep.identity_ambiguous = true;
    const content = read.keys[at] ?? hashString(JSON.stringify(read.rows[at]));
    const occurrence = (occurrences.get(content) ?? 0) + 1;
    occurrences.set(content, occurrence);
    return `${place}|content:${content}:${occurrence}`;
  }

  const rows = {
    scope,
    headers: [...headers],
    get count() {
      return held.size;
    },
    isFull: () => held.size >= most,
    all: () => [...held.values()].map(({ cells }) => cells),
    /** Adds the rows of a reading. Returns how many of them are new. */
    take(read: GridRead): number {
      const columns = (read.column_indices ?? read.headers.map((_, at) => at + 1)).filter(
        (column) => Number.isInteger(column) && column >= 1 && column <= 256,
      );
      for (const column of columns) {
        seenColumns.add(column);
        if (read.headers[column - 1]) rows.headers[column - 1] = read.headers[column - 1]!;
      }
      if (read.truncated) {
        deep.read_truncated = true;
        deep.stopped_because ||= 'dom-row-budget';
      }
      const occurrences = new Map<string, number>();
      const place = placeOf(read);
      let added = 0;
      for (const [at, cells] of read.rows.entries()) {
        const key = keyOf(read, at, place, occurrences);
        const known = held.get(key);
        if (known) {
          deep.duplicates_skipped++;
          for (const column of columns) {
            known.cells[column - 1] = cells[column - 1] ?? '';
            known.covered.add(column);
          }
        } else if (held.size >= most) {
          deep.stopped_because ||= 'row-budget';
          break;
        } else {
          held.set(key, { cells: [...cells], covered: new Set(columns) });
          added++;
        }
      }
      return added;
    },
    /** Notes which columns were never read, and how many rows lack some columns. Call this after the last reading. */
    close() {
      deep.rows_captured = held.size;
      if (deep.mode === 'none' && held.size) deep.mode = 'dom-only';
      const all = Array.from({ length: rows.headers.length }, (_, at) => at + 1);
      deep.missing_columns = all.filter((column) => !seenColumns.has(column));
      deep.partial_column_rows = [...held.values()].filter(({ covered }) =>
        all.some((column) => !covered.has(column)),
      ).length;
    },
  };
  return rows;
}

interface Column {
  header?: string;
  [field: string]: unknown;
}

/** What is stored about a table on a captured screen. */
export interface TableRecord {
  columns: Column[];
  rows: string[][];
  deep?: DeepRecord;
  missing_columns?: number[];
}

export interface GridResult {
  meta_index: number;
  deep: DeepRecord;
  rows: string[][];
  headers: string[];
}

/**
 * Adds the result of reading a list to its table in the screen's record. The table still gets only a few rows, as
 * samples; facts about all rows go to its columns.
 */
export function fillTable(table: TableRecord, { deep, rows, headers }: GridResult) {
  table.deep = deep;
  if (!rows.length) return;
  // a list without headings, such as contacts, has no columns so far
  const widest = () => rows.reduce((most, row) => Math.max(most, row.length), 0);
  const width = Math.max(table.columns.length, headers.length) || widest();
  const columns = Array.from({ length: width }, (_, at) => ({
    ...table.columns[at],
    header: headers[at] || table.columns[at]?.header || '',
  }));
  table.columns = gridColumns(columns, rows);
  table.rows = rows.slice(0, table.rows.length || 12);
  table.missing_columns = deep.missing_columns;
}

const WIDE_SAMPLE = 40;

/** Adds facts about all rows to the columns. Samples are taken evenly, to show how frequent a value is. */
export function gridColumns(columns: Column[], rows: string[][]): Column[] {
  return columns.map((column, at) => {
    const values = rows.map((row) => row[at] ?? '').filter((value) => value.trim());
    if (!values.length) return column;
    const step = Math.max(1, Math.floor(values.length / WIDE_SAMPLE));
    const sample_wide = values.filter((_, place) => place % step === 0).slice(0, WIDE_SAMPLE);
    return { ...column, sample_wide, distinct_total: new Set(values).size, values_total: values.length };
  });
}
