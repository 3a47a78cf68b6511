// A dialog that holds pointer and focus without making the page inert. `showModal()` has the style of every element
// worked out anew, at the opening and again at the closing: with a long conversation that is most of what either costs.
import { raiseCover } from '../../../controls/top-layer.ts';
import { el } from '../../../shared/element.ts';

/** Shows it until it is closed, then takes it out of the page. Tab goes round its `stops`; the first has the focus. */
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
  // what finishes loading behind it may ask for the focus, and would get the rest of the typing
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
