// Rows out of sight aren't laid out, so that a long conversation opens fast. The browser only guesses their heights,
// which would mislead the scrollbar, so they are measured when there is time.
import { framePainted } from '../../../shared/frame-painted.ts';
import type { MessageRow } from './message-row.ts';

const quietMs = 300;
const inOneFrame = 30;

const forceLayout = ({ style }: HTMLElement) => void (style.contentVisibility = 'visible');
const endForcedLayout = ({ style }: HTMLElement) => void (style.contentVisibility = '');

export function measureOutOfSight(scroller: HTMLElement, rows: HTMLElement) {
  /** The width at which each row was measured. */
  const measuredFor = new WeakMap<Element, number>();
  let timer: number | undefined;

  async function measure() {
    const width = rows.clientWidth;
    // measures the newest rows first, as the owner scrolls up from the end
    const due = ([...rows.children] as HTMLElement[])
      .reverse()
      .filter((row) => measuredFor.get(row) !== width);
    while (due.length) {
      const next = due.splice(0, inOneFrame);
      const unseen = next.filter((row) => !isInSight(row));
      unseen.forEach(forceLayout);
      await framePainted();
      unseen.forEach(endForcedLayout);
      if (rows.clientWidth !== width) return;
      next.forEach((row) => measuredFor.set(row, width));
    }
  }

  /**
   * Whether the row is in sight. Such rows aren't changed, because the browser uses one of them to keep the scroll
   * position.
   */
  function isInSight(row: Element) {
    const [view, { top, bottom }] = [scroller.getBoundingClientRect(), row.getBoundingClientRect()];
    return bottom > view.top && top < view.bottom;
  }

  new ResizeObserver(() => {
    clearTimeout(timer);
    if (rows.clientWidth) timer = window.setTimeout(measure, quietMs);
  }).observe(rows);
}

/** The text of a row as the owner sees it. `innerText` works only while the row is laid out. */
export function wordsOf({ element, body }: MessageRow): string {
  // forcing the layout of a row in sight would take away its `innerText` until the next frame
  if (body.checkVisibility({ contentVisibilityAuto: true })) return body.innerText;
  forceLayout(element);
  const words = body.innerText;
  endForcedLayout(element);
  return words;
}
