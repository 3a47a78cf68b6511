// A modal dialog that doesn't use `showModal()`. That function recalculates the style of every element, both at the
// opening and at the closing, which is slow with a long conversation.
import { raiseCover } from '../../../controls/top-layer.ts';
import { el } from '../../../shared/element.ts';

/** Shows the dialog until it is closed, then removes it. Tab cycles through `stops`; the first gets the focus. */
export function showShaded(dialog: HTMLDialogElement, stops: HTMLElement[]) {
  const shade = el('div', 'dialog-shade');
  shade.onmousedown = (press) => void (press.target === shade && press.preventDefault());
  dialog.ariaModal = 'true';
  dialog.addEventListener('keydown', (event) => {
    if (event.key !== 'Tab') return;
    event.preventDefault();
    const at = stops.findIndex((stop) => stop === event.target);
    stops.at((at + (event.shiftKey ? -1 : 1)) % stops.length)?.focus();
  });
  // a view that finishes loading behind the dialog may take the focus, and with it what the owner is typing
  const takeFocusBack = ({ target }: FocusEvent) => {
    if (dialog.open && !dialog.contains(target as Node)) stops[0]?.focus();
  };
  document.addEventListener('focusin', takeFocusBack);
  dialog.addEventListener('close', () => {
    document.removeEventListener('focusin', takeFocusBack);
    shade.remove();
  });
  document.body.appendChild(shade).append(dialog);
  raiseCover(shade);
  dialog.show();
}
