// Reading a hundred HTML bodies at once would freeze the window. So a row's is read when the row comes into sight.
import { inSlices } from '../../../shared/when-idle.ts';
import { untilPanelLeaves } from '../../ground/layout/index.ts';

/** Answers a function that puts off a row's work until the row is on screen or about to be. */
export function whenInSight() {
  const waiting = new WeakMap<Element, () => void>();
  const inSight = new Set<Element>();

  const watcher = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) inSight[isIntersecting ? 'add' : 'delete'](target);
      if (inSight.size) goOn();
    },
    { scrollMargin: '50%' } as IntersectionObserverInit,
  );

  const goOn = inSlices(
    (hasTime) => {
      for (const row of inSight) {
        if (!hasTime()) break;
        inSight.delete(row);
        watcher.unobserve(row);
        waiting.get(row)?.();
      }
      return inSight.size > 0;
    },
    { ms: 6, timeout: 50 },
  );

  untilPanelLeaves(() => {
    watcher.disconnect();
    inSight.clear();
  });
  return (row: Element, work: () => void) => {
    waiting.set(row, work);
    watcher.observe(row);
  };
}
