import { el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';

/** Stands where a page or a document will be. */
export function loader(): HTMLElement {
  const light = el('div', 'preview-loading');
  light.role = 'progressbar';
  return localize(light, () => t('loading_short'), 'ariaLabel');
}
