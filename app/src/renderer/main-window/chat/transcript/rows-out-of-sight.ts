// Rows out of sight aren't laid out, so nobody waits for a long conversation: not at its opening, and not when a screen
// opens beside it and its lines are wrapped anew. What they are guessed to take would mislead the scrollbar, so they are
// measured as soon as there is time, a few in each frame.
import { framePainted } from '../../../shared/frame-painted.ts';

const quietMs = 300;
const inOneFrame = 30;

/** The others have their height, and one that is touched may not hold the reader's text still while rows above it grow. */
const isSkipped = (row: Element) => !row.firstElementChild?.checkVisibility({ contentVisibilityAuto: true });

export function measureOutOfSight(rows: HTMLElement) {
  /** The width that a row was laid out for. */
  const measuredFor = new WeakMap<Element, number>();
  let timer: number | undefined;

  async function measure() {
    const width = rows.clientWidth;
    // the newest first: whoever scrolls comes from the end
    const due = [...rows.children].reverse().filter((row) => measuredFor.get(row) !== width);
    while (due.length && rows.clientWidth === width) {
      const next = due.splice(0, inOneFrame).filter(isSkipped);
      next.forEach((row) => row.classList.add('measured'));
      await framePainted();
      for (const row of next) {
        row.classList.remove('measured');
        measuredFor.set(row, width);
      }
    }
  }

  new ResizeObserver(() => {
    clearTimeout(timer);
    if (rows.clientWidth) timer = window.setTimeout(measure, quietMs);
  }).observe(rows);
}
