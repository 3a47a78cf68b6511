// Reads all rows and columns that a list shows while it is scrolled. Clicks nothing.
import type { Crawl } from './crawl-record.ts';
import type { GridPictures } from './grid-pictures.ts';
import type { FoundGrid, GridWalk } from './grid-walk.ts';
import { withoutWords } from './known-secrets.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Pass } from './pass.ts';
import type { Settling } from './settling.ts';

/** The list that is being read, with its page and its pictures. */
export interface Look {
  pass: Pass;
  walk: GridWalk;
  seen: GridPictures;
}

export function makeGridReading(crawl: Crawl, calls: PageCalls, settling: Settling) {
  const { exec } = calls;
  const settle = ({ frameId }: Pass) => settling.settle(frameId);

  async function read({ pass, walk }: Look): Promise<FoundGrid | null> {
    const { meta_index: metaIndex } = walk.grid;
    const found = await exec(page.swGridRead, [{ metaIndex }], pass.frameId).catch(() => null);
    if (!found?.found) return null;
    // finds the secrets that the page shows now, to hide them in these rows: before the upload, the page may change
    await calls.coverSecrets();
    return withoutWords(found, calls.words);
  }

  const scroll = ({ pass, walk }: Look, how: Parameters<typeof page.swGridScroll>[0]) =>
    exec(page.swGridScroll, [{ metaIndex: walk.grid.meta_index, ...how }], pass.frameId).catch(() => null);

  /** Reads all columns of the rows that the list shows at the moment. Returns how many of these rows are new. */
  async function sampleColumns(look: Look): Promise<number> {
    const { pass, walk, seen } = look;
    const { horizontal, meta_index } = walk.grid;
    await settle(pass);
    const first = await read(look);
    if (!first) return 0;
    let added = walk.rows.take(first);
    await seen.take(meta_index, first);
    if (!horizontal || !first.rows.length || !walk.fitsBeside(first, first)) return added;
    try {
      added += await walkAcross(look, first);
    } finally {
      await scroll(look, { axis: 'x', position: horizontal.left });
    }
    await settle(pass);
    return added;
  }

  async function walkAcross(look: Look, first: FoundGrid): Promise<number> {
    const { pass, walk, seen } = look;
    let added = 0;
    async function takeNext(): Promise<FoundGrid | null> {
      await settle(pass);
      const next = await read(look);
      if (!walk.fitsBeside(next, first)) return null;
      added += walk.rows.take(next);
      return next;
    }
    await scroll(look, { axis: 'x', to: 'start' });
    if (!(await takeNext())) return added;
    while (walk.mayStepAcross()) {
      const step = await scroll(look, { axis: 'x' });
      const isAtEnd = step !== null && 'at_end' in step && step.at_end === true;
      walk.noteStepAcross(step?.moved ?? false, isAtEnd);
      crawl.budget(pass.screen.id).scrollSteps++;
      const next = step?.moved && (await takeNext());
      if (!next) return added;
      await seen.take(walk.grid.meta_index, next);
      if (isAtEnd) return added;
    }
    return added;
  }

  async function scrollDown(look: Look) {
    const { pass, walk } = look;
    walk.beginScroll();
    while (walk.mayScroll()) {
      const step = await scroll(look, { waitMs: 250 });
      walk.noteStep(step?.moved ?? false);
      crawl.budget(pass.screen.id).scrollSteps++;
      if (!step?.moved) break;
      // tries a second time, as the page may draw slowly
      walk.noteBelow((await sampleColumns(look)) || (await sampleColumns(look)));
    }
    await scroll(look, { to: 'top', waitMs: 150 });
  }

  return { sampleColumns, scrollDown };
}
