// What is shown may not be true any more: the owner was away, the platform answers again after an outage, a change was refused
// since its record has changed or is gone, or nobody knows whether it was done. Whatever shows records reads them again,
// and so does what couldn't be read. What the owner has begun stays.
import { listeners } from './listeners.ts';
import { qv2 } from './qv2.ts';

/** A look at another window changes nothing for so long. */
const AWAY_MS = 2000;

const outdated = listeners<boolean>();

/** `read` is told whether the owner has just come back, perhaps from a page on which they paid or signed in. The answer ends it. */
export const onOutdated = outdated.add;
/** Something was changed by a view that has gone: another one may have read the record before. */
export const changedUnseen = () => outdated.tell(false);

/** For the whole window. `keepReasons` tells what says why a change was refused, should its row go with the reading. */
export function startOutdated(keepReasons: (read: () => void) => void) {
  qv2.onOutdated(() => keepReasons(() => outdated.tell(false)));
  qv2.onBack(() => outdated.tell(false));
  let leftAt = Infinity;
  function follow(isHere: boolean) {
    if (isHere && performance.now() - leftAt > AWAY_MS) outdated.tell(true);
    leftAt = isHere ? Infinity : Math.min(leftAt, performance.now()); // both tell of the same leaving
  }
  window.addEventListener('blur', () => follow(false));
  // one that is being put away can be given the focus once more
  window.addEventListener('focus', () => document.hidden || follow(true));
  document.addEventListener('visibilitychange', () => document.hidden && follow(false));
  // put away, or with the keys in another page of it, a window returns without either
  qv2.onKeyboard(follow);
}

/**
 * What couldn't be read is read again by itself, as long as `note` stands there and says so. A view with `data-reads-again`
 * does so with all that it shows.
 */
export function readAgainFor(note: Element, read: () => unknown) {
  const stop = onOutdated(() => {
    stop();
    if (note.isConnected && !note.closest('[data-reads-again]')) void read();
  });
}
