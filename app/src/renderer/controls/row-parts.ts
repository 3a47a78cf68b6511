// What the rows of lists are made of.
import { el, type Words } from '../shared/element.ts';

/** An empty row that opens by a click, Enter or Space. It is no button, because it may hold some. */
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

/** For what people wrote, which may run the other way than the window. */
export function ownDirection(className: string, text: Words): HTMLElement {
  const line = el('span', className, text);
  line.dir = 'auto';
  return line;
}

/** A dot or an icon that says its meaning as a tooltip and to a screen reader. */
export function namedMark(mark: HTMLElement, words: string): HTMLElement {
  mark.role = 'img';
  mark.ariaLabel = mark.dataset.tip = words;
  return mark;
}
