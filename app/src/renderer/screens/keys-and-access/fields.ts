import { h } from '../host/index.ts';
import { t } from './words.ts';

/** Its text reads left to right and its placeholder as the page does. Nothing is filled in, corrected or remembered. */
export const codeField = (placeholder: string, autocomplete = 'off') =>
  h('input.vault-code', { placeholder, ariaLabel: placeholder, autocomplete, spellcheck: 'false' });

export const valueField = () =>
  Object.assign(codeField(t('secretsCard.valuePlaceholder'), 'new-password'), { type: 'password' });
