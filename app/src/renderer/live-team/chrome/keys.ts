// Keyboard shortcuts of the whole page, for keys that no open box has handled.
import { isComposing } from '../../shared/keys.ts';
import { closeFirstLayer, closeTopLayer, isLayerOpen, keysAreHeld } from './layers.ts';
import { focusSearch, hasShortcutKey } from './toolbar.ts';
import { zoomBy } from './zoom.ts';

interface Acts {
  togglePalette(): void;
  /** Called for a letter typed outside any field. It goes into the open panel's text box, else into the palette. */
  typed(letter: string): void;
}

const zooms: Record<string, 1 | -1 | 0> = { '+': 1, '=': 1, '-': -1, _: -1, '0': 0 };

const isTyping = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.matches('input, textarea, select') || target.isContentEditable);

export function bindKeys({ togglePalette, typed }: Acts) {
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || isComposing(event) || !closeFirstLayer()) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
  document.addEventListener('keydown', (event) => {
    const { key, code, altKey, shiftKey, ctrlKey, metaKey, target } = event;
    const isPaletteKey = code === 'KeyK' || key.toLowerCase() === 'k';
    if (isPaletteKey && hasShortcutKey(event) && !altKey && !shiftKey) {
      event.preventDefault();
      if (!isLayerOpen('agent-settings') && !isLayerOpen('waiting')) togglePalette();
      return;
    }
    if (key === 'Escape') {
      if (!isComposing(event) && closeTopLayer()) event.preventDefault();
      return;
    }
    if (isTyping(target) || ctrlKey || metaKey || altKey || keysAreHeld() || isComposing(event)) return;
    const direction = zooms[key];
    if (key === '/') focusSearch();
    else if (direction !== undefined) zoomBy(direction);
    else if (/^\p{L}$/u.test(key)) typed(key);
    else return;
    event.preventDefault();
  });
}
