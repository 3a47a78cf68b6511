// A change was refused since its record has changed or is gone. The sentence that says so often stands in the very row that
// goes once the list is read again.
import { toast } from './toast.ts';

/** The refusal is in sight by then. */
const SAID_AFTER_MS = 300;
/** The lists are mostly there again. */
const LOOKS_AFTER_MS = [500, 1500, 3000];

const sentences = () =>
  [...document.querySelectorAll('[role=alert]')]
    .filter((one) => one.checkVisibility())
    .map((one) => one.textContent.trim())
    .filter(Boolean);

/** Reads again. What went with that, and the owner hasn't pressed anything since, is told at the foot of the window. */
export function keepReasons(read: () => void) {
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
