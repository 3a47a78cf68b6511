import { el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';

/** The moving light that is shown while a web page or document is loading. */
export function loader(): HTMLElement {
  const light = el('div', 'preview-loading');
  light.role = 'progressbar';
  return localize(light, () => t('loading_short'), 'ariaLabel');
}
