// A panel's search field, and the note when nothing matches.
import './panel-search.css';
import { iconEl } from '../look/icons.ts';
import { button, type Words } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';

interface Search {
  name: () => string;
  value: string;
  hint?: Words;
  onType(text: string): void;
  /** Resets the other filters; `onType` is then called with an empty text. */
  clearFilters(): void;
}

export function panelSearch({ name, value, hint, onType, clearFilters }: Search) {
  const input = h('input', { type: 'search', dir: 'auto', placeholder: name, ariaLabel: name, value });
  input.oninput = () => onType(input.value);

  function clear() {
    clearFilters();
    onType((input.value = ''));
    input.focus();
  }

  const nothingFound = h(
    '.empty.nothing-found',
    { hidden: true },
    h('h3', () => t('myApps.noResults')),
    hint && h('p', hint),
    button('', () => t('myApps.clearFilters'), clear),
  );
  return { node: h('.panel-search', iconEl('search', 15), input), input, nothingFound };
}
