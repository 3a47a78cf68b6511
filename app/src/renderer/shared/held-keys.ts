// Holds back keys for a view that is still loading. Otherwise somebody who quickly types "Ctrl+K, a word, Enter" would
// send that word as a message.
import type { KeyPress } from '../../shared/shortcut-keys.ts';

const held: KeyboardEvent[] = [];
let holders = 0;

/** Holds back all keys until the returned function is called, which presses them where the focus is by then. */
export function holdKeys(): () => void {
  let isHolding = true;
  holders++;
  window.addEventListener('keydown', hold, { capture: true });
  return () => {
    if (!isHolding) return;
    isHolding = false;
    holders--;
    void pressHeld();
  };
}

/** Puts keys that the owner has pressed earlier, in another page, before the keys held back here. */
export function holdFirst(presses: KeyPress[]) {
  held.unshift(
    ...presses.map((press) => new KeyboardEvent('keydown', { ...press, bubbles: true, cancelable: true })),
  );
}

function hold(event: KeyboardEvent) {
  if (!event.isTrusted) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  held.push(event);
}

/** Presses the held keys again. If one key opens a view that must load, the other keys wait for that view. */
async function pressHeld() {
  for (let event; !holders && (event = held.shift());) {
    press(event);
    await Promise.resolve(); // lets the effects of a key happen before the next
  }
  if (!holders) window.removeEventListener('keydown', hold, { capture: true });
}

/** Does what the browser would do for a real key, since the browser ignores keys that a script presses. */
function press(event: KeyboardEvent) {
  const { key, ctrlKey, metaKey } = event;
  const focused = document.activeElement ?? document.body;
  if (!focused.dispatchEvent(new KeyboardEvent('keydown', event)) || ctrlKey || metaKey) return;
  if (key === 'Escape') return focused.closest('dialog')?.requestClose();
  if (focused instanceof HTMLButtonElement && (key === 'Enter' || key === ' ')) return focused.click();
  if (!focused.matches(':read-write')) return;
  if (key === 'Backspace') document.execCommand('delete');
  else if ([...key].length === 1) document.execCommand('insertText', false, key);
}
