// Reads all rows of a screen's lists, including those that the page hasn't loaded yet. Scrolls the lists and, while
// requests that write are refused, turns their pages. Restores the screen afterwards.
import { messageOf } from '../../shared/error-mark.ts';
import type { Clicks } from './clicks.ts';
import { endsScreen, pause, type Crawl, type CrawlItem } from './crawl-record.ts';
import { makeGridPictures, noteLost, type GridPictures } from './grid-pictures.ts';
import { makeGridReading, type Look } from './grid-reading.ts';
import { fillTable, wereReadElsewhere, type GridResult, type TableRecord } from './grid-rows.ts';
import { beginGridWalk, pagerRefusal, type GridEntry, type NextPage } from './grid-walk.ts';
import type { KeptValues } from './kept-values.ts';
import type { NetworkEvidence, Trigger } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import { beginPass, bringBack, recordOf, type Pass } from './pass.ts';
import type { Pictures } from './pictures.ts';
import type { Queue } from './queue.ts';
import type { Report } from './report.ts';
import { SAFETY } from './safety.ts';
import type { CapturedScreen, ScreenCapture } from './screen-capture.ts';
import { STAMP, SUB, type Seal } from './seal.ts';
import type { ContentFrame } from './content-frame.ts';
import type { Settling } from './settling.ts';
import { hashString, sameOrigin } from './url-identity.ts';

/** All lists of a page together may take this many times as long as the time limit of a single list. */
const MOST_LONG_LISTS = 4;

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
  kept: KeptValues,
) {
  const { exec } = calls;
  const probe = ({ frameId }: Pass) =>
    exec(page.swGridProbe, [{ safety: SAFETY, subAttr: SUB, stampAttr: STAMP }], frameId).catch(() => null);
  const { sampleColumns, scrollDown } = makeGridReading(crawl, calls, settling);

  async function harvestRows(screen: CapturedScreen, item: CrawlItem, frame: ContentFrame | null) {
    const pass = beginPass(screen, item, frame);
    const { deepGrids, gridMsPerScreen } = crawl.now.settings;
    if (!deepGrids || !recordOf(pass)?.tables.length) return;
    if (frame) pass.frameId = (await settling.frameByUrl(frame.url))?.frameId ?? pass.frameId;
    const deadline = Date.now() + gridMsPerScreen;
    const seen = makeGridPictures(pass, crawl.now.settings, calls, pictures, () => Date.now() < deadline);
    // the time that pictures take isn't counted, so that the rows get their full time
    const now = () => Date.now() - seen.tookMs();
    const end = now() + MOST_LONG_LISTS * gridMsPerScreen;
    let endOfList = end;
    const hasTime = () => now() < Math.min(endOfList, end);
    const results: GridResult[] = [];
    const grids = (await probe(pass))?.grids ?? [];
    const { possibleChanges: changesBefore } = calls;
    try {
      const isSealed = await seal.raise();
      await settling.whileTrying(async () => {
        for (const found of grids) {
          endOfList = now() + gridMsPerScreen;
          const grid = crawl.isRunning() && hasTime() && (await fromItsStart(pass, found));
          if (grid) results.push(await walkGrid(pass, grid, seen, hasTime, isSealed));
        }
      });
      await tellRequests(screen.id);
    } finally {
      await returnFrom(pass, calls.possibleChanges !== changesBefore);
    }
    if (seen.hasSkipped()) report.warn(`visual_grid_snapshots_incomplete: ${item.url}`);
    if (results.length) await writeGridResults(screen, frame, results, seen.files);
  }

  /** Finds the list again, after going back to the page's own address if paging through another list has changed it. */
  async function fromItsStart(pass: Pass, grid: GridEntry): Promise<GridEntry | undefined> {
    if (!(await settling.leftFor(pass.item))) return grid;
    await bringBack(pass, settling).catch(() => false); // if this fails, the next call doesn't find the list
    return (await probe(pass))?.grids[grid.meta_index];
  }

  async function tellRequests(screenId: string) {
    await seal.flushRefusedWrites(screenId);
    await network.drain(screenId);
  }

  /**
   * Restores the screen after its lists were read. If that fails, its controls aren't clicked. If the owner has paused
   * the capture, the screen is captured again later.
   */
  async function returnFrom(pass: Pass, isMoved: boolean) {
    await settling.clearSubStamps(pass.frameId);
    try {
      if (isMoved && !(await bringBack(pass, settling)) && !(await turnBack(pass)))
        pass.screen.isUnsafeToProbe = true;
    } catch {
      pass.screen.isUnsafeToProbe = true;
      if (crawl.isRunning()) report.warn('לא ניתן לחזור בבטחה למסך; בדיקת הכפתורים שלו נעצרה');
    } finally {
      await seal.lower();
    }
    if (!crawl.isRunning()) throw new Error('capture_interrupted');
  }

  /**
   * Turns the lists back to their first pages and restores the screen again: some servers remember at which page a list
   * was left. Returns whether the screen is as it was.
   */
  async function turnBack(pass: Pass): Promise<boolean> {
    const { pagesPerGrid } = crawl.now.settings;
    for (let turns = 0; crawl.isRunning() && !seal.wasLost(); turns++) {
      const grids = (await probe(pass))?.grids ?? [];
      const back = grids.flatMap(
        ({ pager }) => pager?.candidates.filter(({ dir }) => dir === 'prev') ?? [],
      )[0];
      if (!back || pagerRefusal(back, isOffLimits)) return turns > 0 && bringBack(pass, settling);
      if (turns === pagesPerGrid * grids.length) break;
      await pressPager(pass, back.sub);
    }
    return false;
  }

  async function walkGrid(
    pass: Pass,
    grid: GridEntry,
    seen: GridPictures,
    hasTime: () => boolean,
    isSealed: boolean,
  ): Promise<GridResult> {
    const { settings } = crawl.now;
    const { url } = pass.item;
    const limits = { settings, hasTime, isRunning: crawl.isRunning, wasSealLost: seal.wasLost };
    const walk = beginGridWalk(grid, url, limits);
    const look: Look = { pass, walk, seen };
    await readAll(look, isSealed).catch(async (failure: unknown) => {
      if (!crawl.isRunning() || !endsScreen(failure)) throw failure;
      // the rows that were read so far are kept, unless `bringBack` throws: then the whole application has failed
      await bringBack(pass, settling);
      report.warn(`list_ended_early:${messageOf(failure)}`);
      walk.breakOff();
    });
    // rows that were read during a pause aren't noted, since the list is read again afterwards
    const added = crawl.isRunning() ? rowKeysOf(look).filter((key) => !crawl.rowsRead.has(key)) : [];
    for (const key of added) crawl.rowsRead.set(key, url);
    return close(look);
  }

  const rowKeysOf = ({ pass, walk }: Look) =>
    walk.rows.all().map((row) => hashString([queue.pathOf(pass.item.url), ...row].join('\n')));

  async function readAll(look: Look, isSealed: boolean) {
    const { pass, walk } = look;
    const { url } = pass.item;
    await sampleColumns(look);
    if (walk.isScrolled) await scrollDown(look);
    if (!walk.hasPager) return;
    const isKnown = queue.isView(url) && wereReadElsewhere(rowKeysOf(look), crawl.rowsRead, url);
    const refusal = walk.beginPages(isSealed, isKnown);
    const onFirstPage = walk.rows.count;
    if (!refusal) await turnPages(look);
    if (isKnown || walk.rows.count > onFirstPage) passOverPager(look);
    if (refusal && refusal !== 'rows-read-before') reportSkippedPaging(walk.grid, isSealed);
  }

  /**
   * Marks the controls that turn the pages of a list that was read, so that they aren't clicked once more. Some servers
   * would then open the list at its last page, where the screen's other controls can't be found again.
   */
  function passOverPager({ pass, walk }: Look) {
    const turning = new Set(walk.grid.pager?.candidates.flatMap(({ swids }) => swids));
    for (const control of recordOf(pass)?.interactive ?? [])
      if (turning.has(control.swid)) control.effect = 'skipped:list-read';
  }

  function reportSkippedPaging({ pager }: GridEntry, isSealed: boolean) {
    crawl.count('clicksSkipped', pager?.candidates.length);
    const why = isSealed ? 'סריקה ללא לחיצות' : 'ללא אטם רשת';
    report.say('skip', `${why} — לא דפדפתי בטבלה`, String(pager?.total_reported));
  }

  function close({ pass, walk }: Look): GridResult {
    const { grid, deep, rows } = walk;
    for (const gap of walk.close()) report.warn(`${gap}: ${pass.item.url} grid=${grid.meta_index}`);
    const { total_reported, mode, stopped_because } = deep;
    if (rows.count > deep.rows_in_dom) {
      const of = total_reported ? ` מתוך ${total_reported}` : '';
      report.say('grid', `טבלה: אספתי ${rows.count} שורות${of} (${mode})`, stopped_because);
    }
    return { meta_index: grid.meta_index, deep, rows: rows.all(), headers: rows.headers };
  }

  async function turnPages(look: Look) {
    const { pass, walk } = look;
    for (;;) {
      // finds the pager's controls again, since they get new numbers on each page of the list
      const next = walk.nextIn(await pagerOf(look));
      if (!next) return walk.endPages('no-next-control');
      if (!walk.mayTurnNext()) return walk.endPages();
      const stop = seal.wasLost() ? 'seal-lost' : await turnPage(look, next);
      if (stop) return walk.endPages(stop);
      if (walk.deep.pages_visited % 4 === 0) await tellRequests(pass.screen.id);
    }
  }

  const pagerOf = async ({ pass, walk }: Look) => (await probe(pass))?.grids[walk.grid.meta_index]?.pager;

  /** Turns to the next page of a list. Returns why the list can't be paged further, or "". */
  async function turnPage(look: Look, next: NextPage): Promise<string> {
    const { pass, walk } = look;
    const { meta_index } = walk.grid;
    const refusal = pagerRefusal(next, isOffLimits);
    if (refusal) return refusal;

    const { label, sub } = next;
    const trigger: Trigger = { label, kind: 'paging', swid: Number(sub), grid: meta_index };
    network.trigger = trigger;
    const refusals = seal.watchRefusals(trigger);
    const { hasLanded, hasRested } = await pressPager(pass, sub, () => refusals() > 0);
    network.trigger = undefined;
    const refused = refusals();
    walk.noteRefused(refused);
    if (!hasLanded) return 'pager-click-failed';
    crawl.budget(pass.screen.id).pagerClicks++;
    crawl.count('probes');
    if (refused && !hasRested) return blockedBy(label);

    const address = await settling.leftFor(pass.item);
    if (settling.takeStray() || (address && isOffLimits(address))) return 'pager-navigated-off-limits';
    if (address) {
      await settling.scrollThrough();
      if (pass.frame) pass.frameId = (await settling.frameByUrl(pass.frame.url))?.frameId ?? pass.frameId;
    }
    if (!refused) walk.noteScope((await pagerOf(look))?.current || next.page || (await addressOf(pass)));
    const stop = walk.notePage(await sampleColumns(look), refused);
    return stop === 'paging-post-blocked' ? blockedBy(label) : stop;
  }

  async function pressPager({ frameId }: Pass, sub: string, wasRefused = () => false) {
    const putBack = await kept.remember();
    const hasLanded = await click(sub, { attribute: SUB, frameId });
    await putBack(); // restores the cookies and storage after every click; some lists store their page number there
    await pause(400);
    const hasRested = await settling.settle(frameId, { wasRefused });
    await putBack();
    return { hasLanded, hasRested };
  }

  /** The address of the document with the list. For a list in a frame, this isn't the window's address. */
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
    noteLost(screen, lost);
    report.warn('visual_upload_unconfirmed');
    await uploadScreenSafe(meta, {}, 'visual receipt gap');
  }

  return { harvestRows };
}
