// When a change is refused because its record has changed or is gone, the error often stands in the record's own row.
// Reading the list again removes that row, so the error is repeated as a toast.
import { toast } from './toast.ts';

/** Milliseconds after which the error of a refused change is on the screen. */
const SAID_AFTER_MS = 300;
/** When to check whether an error has disappeared, in milliseconds: most lists have been read again by then. */
const LOOKS_AFTER_MS = [500, 1500, 3000];

const sentences = () =>
  [...document.querySelectorAll('[role=alert]')]
    .filter((one) => one.checkVisibility())
    .map((one) => one.textContent.trim())
    .filter(Boolean);

/**
 * Calls `read`, which reads the records again. Errors that this removes from the page are shown as toasts, unless the
 * owner has clicked somewhere since.
 */
export function toastVanishingErrors(read: () => void) {
  const before = sentences();
  setTimeout(() => {
    let said = sentences().filter((text) => !before.includes(text));
    const forget = () => (said = []);
    window.addEventListener('click', forget, { capture: true, once: true });
    read();
    for (const ms of LOOKS_AFTER_MS)
      setTimeout(() => {
        const now = sentences();
        const gone = said.filter((text) => !now.includes(text));
        said = said.filter((text) => now.includes(text));
        for (const text of gone) toast(text, 'error');
        if (ms === LOOKS_AFTER_MS.at(-1)) window.removeEventListener('click', forget, true);
      }, ms);
  }, SAID_AFTER_MS);
}
