// Postpones slow work for a row until it is visible. Parsing a hundred HTML emails at once would freeze the window.
import { inSlices } from '../../../shared/when-idle.ts';
import { nearnessObserver } from '../../../shared/when-near.ts';
import { untilPanelLeaves } from '../../ground/layout/index.ts';

/** Returns a function that runs a row's work once the row is on screen or close to it. */
export function whenInSight() {
  const waiting = new WeakMap<Element, () => void>();
  const inSight = new Set<Element>();

  const watcher = nearnessObserver((changes) => {
    for (const { target, isIntersecting } of changes) inSight[isIntersecting ? 'add' : 'delete'](target);
    if (inSight.size) goOn();
  }, '50%');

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
