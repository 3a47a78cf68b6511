// The parts of panels: sections with a heading, and rows with an icon, some lines and buttons.
import { el, type Words } from '../shared/element.ts';
import { rowsAnew } from '../shared/long-list.ts';

export function panelSection(heading: Words, hint?: Words): HTMLElement {
  const section = el('section', 'panel-section');
  section.appendChild(el('h2', '', heading)).dataset.rowName = '';
  if (hint) section.append(el('p', 'panel-hint', hint));
  return section;
}

interface PanelRow {
  /** The row's element. The element can take the focus of a removed button, but isn't reached by Tab. */
  row: HTMLElement;
  /** Holds a `.panel-row-title` and `.panel-row-line`s. If a change fails, `oneWrite` adds the reason here. */
  text: HTMLElement;
  actions: HTMLElement;
}

export function panelRow(icon: HTMLElement): PanelRow {
  const row = el('li', 'panel-row');
  row.tabIndex = -1;
  row.dataset.writeRow = '';
  const text = el('div', 'set-text');
  const actions = el('div', 'panel-row-actions');
  row.append(icon, text, actions);
  return { row, text, actions };
}

export const panelRows = <Item>(build: (item: Item) => HTMLElement, className = '') =>
  rowsAnew(() => el('ul', `panel-rows ${className}`.trim()), build);

/** A path, command or address: always left to right, in any language. */
export function literal(text: string): HTMLElement {
  const node = el('bdi', 'literal', text);
  node.dir = 'ltr';
  return node;
}

/** Removes a button that is no longer needed, and moves its focus to the row. */
export function retire(control: HTMLElement) {
  if (control === document.activeElement)
    control.closest<HTMLElement>('.panel-row')?.focus({ preventScroll: true });
  control.remove();
}
