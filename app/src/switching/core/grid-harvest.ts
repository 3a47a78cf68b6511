// Reads the grids of a screen past the rows that its page happens to hold: by scrolling, and under the seal by turning
// their pages. Afterwards the screen stands there as before.
import type { Clicks } from './clicks.ts';
import { pause, textOf, type Crawl, type CrawlItem } from './crawl-record.ts';
import { makeGridPictures, visualOf, type GridPictures } from './grid-pictures.ts';
import { gridColumns, holdRows, newDeepRecord, type DeepRecord, type HeldRows } from './grid-rows.ts';
import type { NetworkEvidence, Trigger } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import { beginPass, bringBack, recordOf, type Pass } from './pass.ts';
import type { Pictures } from './pictures.ts';
import type { Queue } from './queue.ts';
import type { Report } from './report.ts';
import { isDestructiveLabel, isPagingLabel, SAFETY } from './safety.ts';
import type { CapturedScreen, ScreenCapture } from './screen-capture.ts';
import { SUB, type Seal } from './seal.ts';
import type { ContentFrame } from './content-frame.ts';
import type { Settling } from './settling.ts';
import { hashString, sameOrigin } from './url-identity.ts';

type GridEntry = ReturnType<typeof page.swGridProbe>['grids'][number];
type FoundGrid = Extract<ReturnType<typeof page.swGridRead>, { found: true }>;

/** The walk through one grid. */
interface Walk {
  pass: Pass;
  grid: GridEntry;
  deep: DeepRecord;
  rows: HeldRows;
  pictures: GridPictures;
  hasTime(): boolean;
}

interface GridResult {
  meta_index: number;
  deep: DeepRecord;
  rows?: string[][];
  headers?: string[];
}

interface TableRecord {
  columns: { header?: string }[];
  rows: string[][];
  deep?: DeepRecord;
  missing_columns?: number[];
}

export type GridHarvest = ReturnType<typeof makeGridHarvest>;

export function makeGridHarvest(
  crawl: Crawl,
  report: Report,
  calls: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  settling: Settling,
  queue: Queue,
  { uploadScreenSafe }: ScreenCapture,
  { click }: Clicks,
  pictures: Pictures,
) {
  const { exec } = calls;
  const probe = ({ frameId }: Pass) =>
    exec(page.swGridProbe, [{ safety: SAFETY, subAttr: SUB }], frameId).catch(() => null);
  const settle = ({ frameId }: Pass) => settling.settle(frameId);

  async function harvestRows(screen: CapturedScreen, item: CrawlItem, frame: ContentFrame | null) {
    const pass = beginPass(screen, item, frame);
    const { deepGrids, gridMsPerScreen } = crawl.now.settings;
    if (!deepGrids || !recordOf(pass)?.tables.length) return;
    if (frame) pass.frameId = (await settling.frameByUrl(frame.url))?.frameId ?? pass.frameId;
    const deadline = Date.now() + gridMsPerScreen;
    const hasTime = () => Date.now() < deadline;
    const seen = makeGridPictures(pass, crawl.now.settings, calls, pictures, hasTime);
    const results: GridResult[] = [];
    const grids = (await probe(pass))?.grids ?? [];
    const isMoved = grids.some(
      ({ scroll, horizontal, pager }) => scroll || horizontal || pager?.candidates.length,
    );
    try {
      const isSealed = await seal.raise();
      await settling.whileTrying(async () => {
        for (const grid of grids)
          if (crawl.isRunning() && hasTime())
            results.push(await walkGrid(pass, grid, seen, hasTime, isSealed));
      });
      await tellRequests(screen.id);
    } finally {
      await returnFrom(pass, isMoved);
    }
    if (seen.hasSkipped()) report.warn(`visual_grid_snapshots_incomplete: ${item.url}`);
    if (results.length) await writeGridResults(screen, frame, results, seen.files);
  }

  async function tellRequests(screenId: string) {
    await seal.flushRefusedWrites(screenId);
    await network.drain(screenId);
  }

  /** A pause here ends the screen, which is walked again then; any other failure only keeps its controls alone. */
  async function returnFrom(pass: Pass, isMoved: boolean) {
    await settling.clearSubStamps(pass.frameId);
    try {
      if (isMoved && !(await bringBack(pass, settling))) pass.screen.isUnsafeToProbe = true;
    } catch {
      pass.screen.isUnsafeToProbe = true;
      if (crawl.isRunning()) report.warn('לא ניתן לחזור בבטחה למסך; בדיקת הכפתורים שלו נעצרה');
    } finally {
      await seal.lower();
    }
    if (!crawl.isRunning()) throw new Error('capture_interrupted');
  }

  async function walkGrid(
    pass: Pass,
    grid: GridEntry,
    seen: GridPictures,
    hasTime: () => boolean,
    isSealed: boolean,
  ): Promise<GridResult> {
    const { pager, headers, rows_in_dom, page_size, stopped_because } = grid;
    const { total_reported = 0, total_pages = 0, current = 0, candidates = [] } = pager ?? {};
    const deep = newDeepRecord({ rows_in_dom, total_reported, total_pages, page_size, stopped_because });
    const scope = current ? `page:${current}` : `url:${pass.item.url}`;
    const rows = holdRows(deep, headers, crawl.now.settings.rowsPerGrid, scope);
    const walk: Walk = { pass, grid, deep, rows, pictures: seen, hasTime };
    await sampleColumns(walk);
    if (grid.scroll || (total_reported > rows_in_dom && !candidates.length)) await scrollDown(walk);
    const rowKeys = () =>
      rows.all().map((row) => hashString([queue.pathOf(pass.item.url), ...row].join('\n')));
    const isKnown = queue.isView(pass.item.url) && rowKeys().every((key) => crawl.rowsRead.has(key));
    if (candidates.length && isKnown) deep.stopped_because = 'rows-read-before';
    else if (candidates.length && isSealed && crawl.now.settings.probe) await turnPages(walk);
    else if (candidates.length) {
      crawl.count('clicksSkipped', candidates.length);
      deep.stopped_because = isSealed ? 'probe-off' : 'no-seal';
      const why = isSealed ? 'סריקה ללא לחיצות' : 'ללא אטם רשת';
      report.say('skip', `${why} — לא דפדפתי בטבלה`, String(total_reported));
    }
    if (crawl.isRunning()) for (const key of rowKeys()) crawl.rowsRead.add(key); // else it is read again
    return close(walk);
  }

  function close({ pass, grid, deep, rows, hasTime }: Walk): GridResult {
    if (!hasTime()) deep.stopped_because ||= 'time';
    rows.close();
    const place = `${pass.item.url} grid=${grid.meta_index}`;
    const isAmbiguous = deep.identity_ambiguous && deep.mode !== 'dom-only';
    if (deep.read_truncated || deep.page_identity_unconfirmed || isAmbiguous)
      report.warn(`grid_identity_or_row_limit: ${place}`);
    const lacks = deep.horizontal_stopped_because || deep.missing_columns.length || deep.partial_column_rows;
    if (grid.horizontal && lacks) report.warn(`grid_columns_incomplete: ${place}`);
    const { total_reported, mode, stopped_because } = deep;
    if (rows.count > deep.rows_in_dom) {
      const of = total_reported ? ` מתוך ${total_reported}` : '';
      report.say('grid', `טבלה: אספתי ${rows.count} שורות${of} (${mode})`, stopped_because);
    }
    return { meta_index: grid.meta_index, deep, rows: rows.all(), headers: rows.headers };
  }

  async function read({ pass, grid }: Walk): Promise<FoundGrid | null> {
    const found = await exec(page.swGridRead, [{ metaIndex: grid.meta_index }], pass.frameId).catch(
      () => null,
    );
    return found?.found ? found : null;
  }

  const scroll = ({ pass, grid }: Walk, how: Parameters<typeof page.swGridScroll>[0]) =>
    exec(page.swGridScroll, [{ metaIndex: grid.meta_index, ...how }], pass.frameId).catch(() => null);

  /** All columns of the rows that the grid holds by now. Answers how many rows are new. */
  async function sampleColumns(walk: Walk): Promise<number> {
    const { pass, grid, deep, rows, pictures: seen } = walk;
    await settle(pass);
    const first = await read(walk);
    if (!first) return 0;
    let added = rows.take(first);
    await seen.take(grid.meta_index, first);
    if (!grid.horizontal || !first.rows.length) return added;
    const refusal = acrossRefusal(first, first);
    if (refusal) {
      deep.horizontal_stopped_because = refusal;
      return added;
    }
    try {
      added += await walkAcross(walk, first);
    } finally {
      await scroll(walk, { axis: 'x', position: grid.horizontal.left });
    }
    await settle(pass);
    return added;
  }

  async function walkAcross(walk: Walk, first: FoundGrid): Promise<number> {
    const { pass, grid, deep, rows, pictures: seen, hasTime } = walk;
    const { scrollStepsPerGrid } = crawl.now.settings;
    let added = 0;
    /** False when these rows can't be laid beside the ones before. */
    async function takeNext(): Promise<FoundGrid | null> {
      await settle(pass);
      const next = await read(walk);
      const refusal = next ? acrossRefusal(next, first) : 'row-identity-missing';
      if (refusal) deep.horizontal_stopped_because = refusal;
      if (!next || refusal) return null;
      added += rows.take(next);
      return next;
    }
    await scroll(walk, { axis: 'x', to: 'start' });
    if (!(await takeNext())) return added;
    while (deep.horizontal_steps < scrollStepsPerGrid && hasTime() && crawl.isRunning() && !seal.wasLost()) {
      const step = await scroll(walk, { axis: 'x' });
      deep.horizontal_steps++;
      crawl.budget(pass.screen.id).scrollSteps++;
      const isAtEnd = step !== null && 'at_end' in step && step.at_end;
      if (!step?.moved) {
        if (!isAtEnd) deep.horizontal_stopped_because = 'no-horizontal-movement';
        return added;
      }
      const next = await takeNext();
      if (!next) return added;
      await seen.take(grid.meta_index, next);
      if (isAtEnd) return added;
    }
    deep.horizontal_stopped_because = !hasTime()
      ? 'time'
      : !crawl.isRunning()
        ? 'interrupted'
        : seal.wasLost()
          ? 'seal-lost'
          : 'horizontal-step-budget';
    return added;
  }

  async function scrollDown(walk: Walk) {
    const { pass, deep, rows, hasTime } = walk;
    deep.mode = 'scroll';
    let dry = 0;
    while (
      dry < 2 &&
      deep.scroll_steps < crawl.now.settings.scrollStepsPerGrid &&
      hasTime() &&
      !rows.isFull()
    ) {
      if (!crawl.isRunning() || seal.wasLost()) break;
      const step = await scroll(walk, { waitMs: 250 });
      deep.scroll_steps++;
      crawl.budget(pass.screen.id).scrollSteps++;
      if (!step?.moved) break;
      deep.scroll_moved++;
      const added = (await sampleColumns(walk)) || (await sampleColumns(walk)); // the page may be slow to draw them
      dry = added ? 0 : dry + 1;
    }
    await scroll(walk, { to: 'top', waitMs: 150 });
  }

  async function turnPages(walk: Walk) {
    const { pass, deep, rows, hasTime } = walk;
    const { pagesPerGrid } = crawl.now.settings;
    deep.mode = deep.mode === 'scroll' ? 'scroll+pages' : 'pages';
    while (deep.pages_visited < pagesPerGrid && hasTime() && !rows.isFull()) {
      if (!crawl.isRunning()) return;
      const stop = seal.wasLost() ? 'seal-lost' : await turnPage(walk);
      if (stop) {
        deep.stopped_because = stop === 'no-next-control' ? deep.stopped_because || stop : stop;
        return;
      }
      if (deep.pages_visited % 4 === 0) await tellRequests(pass.screen.id);
    }
    if (deep.pages_visited >= pagesPerGrid) deep.stopped_because ||= 'page-budget';
  }

  /** Answers why there is no further page. */
  async function turnPage(walk: Walk): Promise<string> {
    const { pass, grid, deep, rows } = walk;
    const pagerNow = async () => (await probe(pass))?.grids[grid.meta_index]?.pager;
    // a pager is drawn anew with each page, and its numbers with it
    const next = (await pagerNow())?.candidates.find(({ dir }) => dir === 'next');
    if (!next) return 'no-next-control';
    const { label, href, sub } = next;
    if (!isPagingLabel(label) || isDestructiveLabel(label)) return 'label-refused';
    if (href && isOffLimits(href)) return 'pager-url-refused';

    const trigger: Trigger = { label, kind: 'paging', swid: Number(sub), grid: grid.meta_index };
    network.trigger = trigger;
    const refusals = seal.watchRefusals(trigger);
    const hasLanded = await click(sub, { attribute: SUB, frameId: pass.frameId });
    await pause(400);
    const unrest = await settle(pass).then(
      () => undefined,
      (failure: unknown) => failure,
    );
    network.trigger = undefined;
    const refused = refusals();
    deep.blocked_paging_requests += refused;
    // a page whose request was refused may wait for it for ever
    if (unrest && (!refused || textOf(unrest) !== 'source_still_loading')) throw unrest;
    if (!hasLanded) return 'pager-click-failed';
    crawl.budget(pass.screen.id).pagerClicks++;
    crawl.count('probes');
    if (unrest) return blockedBy(label);

    const address = await settling.leftFor(pass.item);
    if (settling.takeStray() || (address && isOffLimits(address))) return 'pager-navigated-off-limits';
    if (address) {
      await settling.scrollThrough();
      if (pass.frame) pass.frameId = (await settling.frameByUrl(pass.frame.url))?.frameId ?? pass.frameId;
    }
    if (!refused) {
      const current = (await pagerNow())?.current;
      const scope = current ? `page:${current}` : `url:${await addressOf(pass)}`;
      if (scope === rows.scope) deep.page_identity_unconfirmed = true;
      rows.scope = scope;
    }
    const added = await sampleColumns(walk);
    deep.pages_visited++;
    if (added) return '';
    return refused ? blockedBy(label) : 'no-new-rows';
  }

  /** A list in a frame turns its pages there, and the window's address stays. */
  async function addressOf({ frame, frameId }: Pass): Promise<string> {
    const inner = frame && (await exec(page.swFrameInfo, [], frameId).catch(() => null));
    return inner?.url ?? (await settling.tab()).url;
  }

  function blockedBy(label: string): string {
    crawl.count('pagingBlocked');
    report.say('blocked', 'דפדוף דרך POST נחסם (כצפוי) — הטבלה נדגמה חלקית', label);
    return 'paging-post-blocked';
  }

  const isOffLimits = (address: string) =>
    !sameOrigin(address, crawl.now.allowedOrigins) || queue.isUnsafeNavigation(address);

  async function writeGridResults(
    screen: CapturedScreen,
    frame: ContentFrame | null,
    results: GridResult[],
    files: Record<string, string>,
  ) {
    const { meta } = screen;
    const owner = frame ? meta.frames_meta.find(({ frameId }) => frameId === frame.frameId) : meta;
    const tables = (owner?.tables ?? []) as unknown as TableRecord[];
    const touched = results.filter(({ meta_index }) => tables[meta_index]);
    if (!touched.length) return;
    for (const result of touched) fillTable(tables[result.meta_index]!, result);
    const answer = await uploadScreenSafe(meta, files, 'grid harvest');
    const lost = Object.keys(files).filter((name) => !answer?.files?.[name]?.path);
    if (!lost.length) return;
    const visual = visualOf(screen);
    for (const snapshot of visual.snapshots)
      if (lost.includes(snapshot.image)) snapshot.status = 'upload_unconfirmed';
    visual.skipped_snapshots += lost.length;
    visual.incomplete_reason = 'server_did_not_confirm_images';
    report.warn('visual_upload_unconfirmed');
    await uploadScreenSafe(meta, {}, 'visual receipt gap');
  }

  return { harvestRows };
}

/** Whether the rows of both reads are surely the same, and their columns numbered alike. */
function acrossRefusal({ idx, column_coordinates }: FoundGrid, first: FoundGrid): string {
  if (idx.includes('') || new Set(idx).size < idx.length) return 'row-identity-missing';
  if (column_coordinates === 'unknown') return 'column-coordinates-missing';
  return column_coordinates === first.column_coordinates ? '' : 'column-coordinates-changed';
}

function fillTable(table: TableRecord, { deep, rows = [], headers = [] }: GridResult) {
  table.deep = deep;
  if (!rows.length) return;
  const width = Math.max(table.columns.length, headers.length);
  const columns = Array.from({ length: width }, (_, at) => ({
    ...table.columns[at],
    header: headers[at] || table.columns[at]?.header || '',
  }));
  table.columns = gridColumns(columns, rows);
  table.rows = rows.slice(0, table.rows.length || 12);
  table.missing_columns = deep.missing_columns;
}
