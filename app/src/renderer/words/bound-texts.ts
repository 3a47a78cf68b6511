import { isLocalized, localize } from '../shared/localized-nodes.ts';
import { t, type WordKey } from './lookup.ts';

export { localize, nameControl, refreshLocalizedNodes } from '../shared/localized-nodes.ts';

/** Fills in the texts for which the HTML has keys: the text of elements, placeholders and tooltips. */
export function applyI18n(root: ParentNode = document) {
  for (const node of root.querySelectorAll<HTMLElement>('[data-i18n]')) {
    const key = node.dataset.i18n as WordKey;
    if (!isLocalized(node, 'textContent')) localize(node, () => t(key));
  }
  for (const node of root.querySelectorAll<HTMLElement>('[data-i18n-placeholder]')) {
    const key = node.dataset.i18nPlaceholder as WordKey;
    if (!isLocalized(node, 'placeholder')) localize(node, () => t(key), 'placeholder');
  }
  for (const node of root.querySelectorAll<HTMLElement>('[data-i18n-title]')) {
    const key = node.dataset.i18nTitle as WordKey;
    if (!isLocalized(node, 'tip')) localize(node, () => t(key), 'tip');
    node.ariaLabel = t(key);
    node.removeAttribute('title');
  }
}
