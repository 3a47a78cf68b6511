// What panels are made of: sections with a heading, and rows of an icon, some lines and their buttons.
import { el, type Words } from '../shared/element.ts';
import { rowsAnew } from '../shared/long-list.ts';

export function panelSection(heading: Words, hint?: Words): HTMLElement {
  const section = el('section', 'panel-section');
  section.appendChild(el('h2', '', heading)).dataset.rowName = '';
  if (hint) section.append(el('p', 'panel-hint', hint));
  return section;
}

export interface PanelRow {
  /** Takes the focus of a button that goes, but is no stop of the Tab key. */
  row: HTMLElement;
  /** For a `.panel-row-title` and the `.panel-row-line`s under it; `oneWrite` adds its sentence here. */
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

/** A path, a command or an address keeps its own direction in any window. */
export function literal(text: string): HTMLElement {
  const node = el('bdi', 'literal', text);
  node.dir = 'ltr';
  return node;
}

/** A button that has done its work leaves the focus on its row. */
export function retire(control: HTMLElement) {
  if (control === document.activeElement)
    control.closest<HTMLElement>('.panel-row')?.focus({ preventScroll: true });
  control.remove();
}
