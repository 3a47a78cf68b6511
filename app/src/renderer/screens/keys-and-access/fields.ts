import { h } from '../host/index.ts';
import { t } from './words.ts';

/**
 * A field whose text reads left to right, while the placeholder follows the page's direction. The browser doesn't fill
 * in, correct or remember the text.
 */
export const codeField = (placeholder: string, autocomplete = 'off') =>
  h('input.vault-code', { placeholder, ariaLabel: placeholder, autocomplete, spellcheck: 'false' });

export const valueField = () =>
  Object.assign(codeField(t('secretsCard.valuePlaceholder'), 'new-password'), { type: 'password' });
