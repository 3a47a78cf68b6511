// Reading a hundred HTML bodies at once would freeze the window. So a row's is read when the row comes into sight.
import { untilPanelLeaves } from '../../ground/layout/index.ts';

/** How long rows are worked on between two frames. */
const SLICE_MS = 6;

/** Answers a function that puts off a row's work until the row is on screen or about to be. */
export function whenInSight() {
  const waiting = new WeakMap<Element, () => void>();
  const inSight = new Set<Element>();
  let slice: number | undefined;

  const watcher = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) inSight[isIntersecting ? 'add' : 'delete'](target);
      askForSlice();
    },
    { scrollMargin: '50%' } as IntersectionObserverInit,
  );

  function askForSlice() {
    if (inSight.size) slice ??= requestIdleCallback(workSlice, { timeout: 50 });
  }

  function workSlice() {
    slice = undefined;
    const until = performance.now() + SLICE_MS;
    for (const row of inSight) {
      if (performance.now() > until) break;
      inSight.delete(row);
      watcher.unobserve(row);
      waiting.get(row)?.();
    }
    askForSlice();
  }

  untilPanelLeaves(() => {
    watcher.disconnect();
    inSight.clear();
  });
  return (row: Element, work: () => void) => {
    waiting.set(row, work);
    watcher.observe(row);
  };
}
