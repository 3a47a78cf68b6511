import { h } from '../host/index.ts';
import { t } from './words.ts';

/** A left-to-right field whose placeholder has the page's direction. The browser neither fills in nor corrects it. */
export const codeField = (placeholder: string, autocomplete = 'off') =>
  h('input.vault-code', { placeholder, ariaLabel: placeholder, autocomplete, spellcheck: 'false' });

export const valueField = () =>
  Object.assign(codeField(t('secretsCard.valuePlaceholder'), 'new-password'), { type: 'password' });
