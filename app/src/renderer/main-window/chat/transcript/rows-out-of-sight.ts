// Rows out of sight aren't laid out, so nobody waits for a long conversation: not at its opening, and not when a screen
// opens beside it and its lines are wrapped anew. What they are guessed to take would mislead the scrollbar, so they are
// measured as soon as there is time, a few in each frame.
import { framePainted } from '../../../shared/frame-painted.ts';
import type { MessageRow } from './message-row.ts';

const quietMs = 300;
const inOneFrame = 30;

const layOut = ({ style }: HTMLElement) => void (style.contentVisibility = 'visible');
const letBe = ({ style }: HTMLElement) => void (style.contentVisibility = '');

export function measureOutOfSight(scroller: HTMLElement, rows: HTMLElement) {
  /** The width that a row was laid out for. */
  const measuredFor = new WeakMap<Element, number>();
  let timer: number | undefined;

  async function measure() {
    const width = rows.clientWidth;
    // the newest first: whoever scrolls comes from the end
    const due = ([...rows.children] as HTMLElement[])
      .reverse()
      .filter((row) => measuredFor.get(row) !== width);
    while (due.length) {
      const next = due.splice(0, inOneFrame);
      const unseen = next.filter((row) => !isInSight(row));
      unseen.forEach(layOut);
      await framePainted();
      unseen.forEach(letBe);
      if (rows.clientWidth !== width) return;
      next.forEach((row) => measuredFor.set(row, width));
    }
  }

  /** Such a row is laid out, and the browser holds the reader's text still by it while rows above it grow: hands off. */
  function isInSight(row: Element) {
    const [view, { top, bottom }] = [scroller.getBoundingClientRect(), row.getBoundingClientRect()];
    return bottom > view.top && top < view.bottom;
  }

  new ResizeObserver(() => {
    clearTimeout(timer);
    if (rows.clientWidth) timer = window.setTimeout(measure, quietMs);
  }).observe(rows);
}

/** The browser has no `innerText` of what it hasn't laid out. */
export function wordsOf({ element, body }: MessageRow): string {
  layOut(element);
  const words = body.innerText;
  letBe(element);
  return words;
}
