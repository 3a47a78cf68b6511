import { el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';

/** The moving light that is shown until the page or document is there. */
export function loader(): HTMLElement {
  const light = el('div', 'preview-loading');
  light.role = 'progressbar';
  return localize(light, () => t('loading_short'), 'ariaLabel');
}
