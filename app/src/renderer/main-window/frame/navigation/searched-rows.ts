// A search field joined with the rows that it finds, for the "···" menu and the command palette.
import { el } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { nameField } from '../../../shared/localized-nodes.ts';
import { t, type WordKey } from '../../../words/lookup.ts';

export function searchField(placeholder: WordKey): HTMLInputElement {
  const field = el('input');
  Object.assign(field, { type: 'search', autocomplete: 'off', spellcheck: false, autofocus: true });
  // an empty field keeps the window's direction, which its placeholder needs
  field.addEventListener('input', () => (field.dir = field.value ? 'auto' : ''));
  return nameField(field, () => t(placeholder));
}

/** Joins a search field and its list: arrow keys lead into the list, Enter clicks its first row, typing leads back. */
export function joinFieldAndRows(field: HTMLInputElement, list: HTMLElement, rows: string) {
  field.addEventListener('keydown', (event) => {
    if (isComposing(event) || !['ArrowDown', 'ArrowUp', 'Enter'].includes(event.key)) return;
    event.preventDefault();
    if (event.key === 'Enter') list.querySelector<HTMLElement>(rows)?.click();
    else [...list.querySelectorAll('button')].at(event.key === 'ArrowDown' ? 0 : -1)?.focus();
  });
  list.addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
    const types = key === 'Backspace' || (key.length === 1 && key !== ' ');
    if (types && !ctrlKey && !metaKey) field.focus();
  });
}
