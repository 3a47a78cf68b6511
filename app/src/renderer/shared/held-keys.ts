// Keys that are meant for something that is still on its way. Left alone, "Ctrl+K, a word, Enter" would send the word.
import type { KeyPress } from '../../shared/shortcut-keys.ts';

const held: KeyboardEvent[] = [];
let holders = 0;

/** Until the answer is first called no key acts. Then each is pressed again, wherever the focus is by then. */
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

/** These were pressed before all that is held. */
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

/** A key may itself open something late: the rest then waits for that. */
async function pressHeld() {
  for (let event; !holders && (event = held.shift());) {
    press(event);
    await Promise.resolve(); // what follows from a key is done before the next
  }
  if (!holders) window.removeEventListener('keydown', hold, { capture: true });
}

/** For a key that a script presses, the browser does nothing of its own. */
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
