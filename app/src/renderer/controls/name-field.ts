import { inOneLine } from '../../shared/short-text.ts';
import { el } from '../shared/element.ts';
import { isComposing } from '../shared/keys.ts';
import { hold } from './redraw-when-free.ts';

interface NameQuestion {
  value: string;
  /** The field's accessible name and placeholder. */
  prompt: string;
  maxLength: number;
}

/**
 * Replaces `text` by a field. Enter or a lost focus returns the trimmed name. Null after Escape or the field's removal,
 * or if `text` isn't shown.
 */
export function askName(
  text: HTMLElement,
  { value, prompt, maxLength }: NameQuestion,
): Promise<string | null> {
  if (!text.isConnected || text.classList.contains('hidden')) return Promise.resolve(null);
  const field = el('input', 'name-field');
  Object.assign(field, {
    value,
    maxLength,
    dir: 'auto',
    placeholder: prompt,
    ariaLabel: prompt,
    spellcheck: false,
  });
  const focusedBefore = document.activeElement;
  const row = text.closest<HTMLElement>('button, [tabindex="0"]');
  // dragging is switched off, since selecting text with the mouse would drag the row
  const dragged = text.closest<HTMLElement>('[draggable="true"]');
  if (dragged) dragged.draggable = false;
  const release = hold(field);
  text.classList.add('hidden');
  text.after(field);
  field.focus();
  field.select();

  return new Promise((resolve) => {
    function end(keep: boolean) {
      const hadFocus = document.activeElement === field;
      field.onblur = null;
      field.remove();
      text.classList.remove('hidden');
      if (dragged) dragged.draggable = true;
      if (hadFocus) (row ?? (focusedBefore as HTMLElement | null))?.focus({ preventScroll: true });
      resolve(keep ? inOneLine(field.value) : null);
      release();
    }
    // removing the field triggers `blur` too, but `isConnected` shows only afterwards that it was removed
    field.onblur = () => queueMicrotask(() => end(field.isConnected));
    field.onkeydown = (event) => {
      event.stopPropagation();
      if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
      event.preventDefault();
      end(event.key === 'Enter');
    };
    // a button around the field would be pressed by typing a space
    field.onkeyup = (event) => event.preventDefault();
    field.onclick = field.ondblclick = (event) => event.stopPropagation();
  });
}
