// A list row that can be pressed, and parts of rows.
import { el, type Words } from '../shared/element.ts';

/** An empty row that opens by a click, Enter or Space. Not a `button`, because it may contain buttons. */
export function pressableRow(className: string, open: () => unknown): HTMLElement {
  const row = el('div', `list-row ${className}`);
  row.role = 'button';
  row.tabIndex = 0;
  row.onclick = () => void open();
  row.onkeydown = (event) => {
    if (event.target !== row || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    void open();
  };
  return row;
}

/** A text that people wrote, in its own text direction. */
export function ownDirection(className: string, text: Words): HTMLElement {
  const line = el('span', className, text);
  line.dir = 'auto';
  return line;
}

/** A dot or an icon whose meaning is its tooltip and its name for screen readers. */
export function namedMark(mark: HTMLElement, words: string): HTMLElement {
  mark.role = 'img';
  mark.ariaLabel = mark.dataset.tip = words;
  return mark;
}
