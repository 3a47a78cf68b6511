// Scrolls through a page, so that it also loads the content that it only loads when somebody scrolls to it.
import { pause, type Crawl } from './crawl-record.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Readout } from './readout.ts';
import type { Report } from './report.ts';

/** How long a page may take to begin loading or drawing more after it was scrolled. */
const SCROLLED_MS = 400;
const MOST_SCROLLS = 40;

export function makeScrollThrough(
  crawl: Crawl,
  report: Report,
  { exec, execAllFrames }: PageCalls,
  settle: () => Promise<boolean>,
  { paintHud }: Readout,
) {
  async function scrollThrough() {
    let size = await exec(page.swScrollInfo);
    if (!size) return;
    const ceiling = Math.max(size.h, crawl.now.settings.fullPageMaxHeight);
    try {
      let y = 0;
      for (let step = 0; step < MOST_SCROLLS && crawl.isRunning(); step++) {
        const next = Math.min(y + size.h, Math.max(0, size.docH - size.h), ceiling);
        if (next <= y) break;
        await exec(page.swScrollTo, [next]);
        await pause(SCROLLED_MS); // this pause isn't needed when scrolling back, which shows nothing new
        y = next;
        await settle();
        const after = await exec(page.swScrollInfo);
        if (!after) break;
        size = after;
      }
      if (y + size.h < size.docH) report.warn('scroll_extent_limited');
      await scrollPanes();
    } finally {
      await exec(page.swScrollTo, [0]).catch(() => {});
      await execAllFrames(page.swScrollInnerPanes, [{ action: 'restore' }]).catch(() => {});
    }
    await settle();
    await paintHud(); // draws the card with the progress again, since it is missing in a new document
  }

  async function scrollPanes() {
    for (let step = 0; step < MOST_SCROLLS; step++) {
      const moved = await execAllFrames(page.swScrollInnerPanes, [{ action: 'step' }]);
      if (!moved.some(({ result }) => result?.scrolled)) return;
      await pause(SCROLLED_MS);
      await settle();
    }
    const left = await execAllFrames(page.swScrollInnerPanes, [{ action: 'status' }]);
    if (left.some(({ result }) => result?.remaining)) report.warn('inner_scroll_extent_limited');
  }

  return scrollThrough;
}
