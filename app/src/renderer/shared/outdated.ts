// Tells views to read their records again when these may be outdated: the owner was away or signed out, the platform
// was unreachable, or a change was refused or has an unknown result. Views that failed to load try again too. Unsaved
// changes stay.
import { listeners } from './listeners.ts';
import { qv2 } from './qv2.ts';

/** After a shorter absence of the owner, nothing is read again. */
const AWAY_MS = 2000;

const outdated = listeners<boolean>();

/** The listener gets true if the owner has just come back, perhaps from a payment. Returns a function to remove it. */
export const onOutdated = outdated.add;
/** Tells views to read again: after a new sign-in, or when a closed view has changed data that other views may show. */
export const readOutdated = () => outdated.tell(false);

/**
 * Makes views read again when their records may be outdated. Call it once per window. `toastVanishingErrors` calls
 * `read`, and shows errors as toasts if reading removes them from the page.
 */
export function startOutdated(toastVanishingErrors: (read: () => void) => void) {
  qv2.onOutdated(() => toastVanishingErrors(() => outdated.tell(false)));
  qv2.onBack(() => outdated.tell(false));
  let leftAt = Infinity;
  function follow(isHere: boolean) {
    if (isHere && performance.now() - leftAt > AWAY_MS) outdated.tell(true);
    // `blur` and `visibilitychange` may both report the same leaving
    leftAt = isHere ? Infinity : Math.min(leftAt, performance.now());
  }
  window.addEventListener('blur', () => follow(false));
  // a window that is being minimised may get a focus event too
  window.addEventListener('focus', () => document.hidden || follow(true));
  document.addEventListener('visibilitychange', () => document.hidden && follow(false));
  // the page gets no `focus` event when a minimised window is restored, or when another page in the window is focused
  qv2.onKeyboard(follow);
}

/**
 * Repeats a failed `read` when data may be outdated, if its error `note` is still shown. Does nothing in a view with
 * `data-reads-again`, which reads all its data again itself.
 */
export function readAgainFor(note: Element, read: () => unknown) {
  const stop = onOutdated(() => {
    stop();
    if (note.isConnected && !note.closest('[data-reads-again]')) void read();
  });
}
