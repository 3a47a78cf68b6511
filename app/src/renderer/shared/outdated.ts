// What is shown may not be true any more: the owner was away, or nobody knows whether a change was done. Whatever shows
// records reads them again. What the owner has begun stays.
import { listeners } from './listeners.ts';
import { qv2 } from './qv2.ts';

/** A look at another window changes nothing for so long. */
const AWAY_MS = 5000;

const outdated = listeners();

/** The answer ends it. */
export const onOutdated = outdated.add;

/** For the whole window. */
export function startOutdated() {
  qv2.onOutdated(() => outdated.tell());
  let leftAt = Infinity;
  window.addEventListener('blur', () => (leftAt = performance.now()));
  window.addEventListener('focus', () => {
    if (performance.now() - leftAt > AWAY_MS) outdated.tell();
    leftAt = Infinity;
  });
}
