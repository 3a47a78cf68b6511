// Adds a secret. What was typed stays until it is saved or the owner cancels.
import { whileBusy } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { isolate } from '../../words/isolated.ts';
import { fill, h, type ScreenContext } from '../host/index.ts';
import { status, statusLine } from '../kits/account/index.ts';
import { codeField, valueField } from './fields.ts';
import { addSecret } from './routes.ts';
import { t } from './words.ts';

interface Around {
  reloadList(): unknown;
  onClose(): void;
}

export function secretForm(ctx: ScreenContext, { reloadList, onClose }: Around) {
  const name = codeField(t('secretsCard.namePlaceholder', { example: isolate('STRIPE_API_KEY') }));
  const value = valueField();
  const about = t('secretsCard.descriptionPlaceholder');
  const description = h('input.vault-description', {
    placeholder: about,
    ariaLabel: about,
    autocomplete: 'off',
  });
  const toggle = button('', '', () => showValue(value.type === 'password'));
  const submit = h('button.primary', { type: 'submit' }, t('secretsCard.saveSecret'));
  const line = statusLine();
  const node = h(
    'form.ns-card.ns-stack',
    { hidden: true, ariaLabel: t('secretsCard.newSecret'), onsubmit },
    name,
    h('.ns-row', h('.ns-grow', value), toggle),
    description,
    line,
    h('.ns-row.ns-end', button('', t('common.cancel'), cancel), submit),
  );

  function showValue(isShown: boolean) {
    value.type = isShown ? 'text' : 'password';
    fill(toggle, t(isShown ? 'acc_keys_hide' : 'acc_keys_show'));
  }

  function open() {
    node.hidden = false;
    showValue(true);
    name.focus();
  }

  /** A save that has left can't be taken back, and its failure needs the form. */
  function cancel() {
    if (!submit.ariaBusy) close();
  }

  function close() {
    node.hidden = true;
    node.reset();
    status(line);
    onClose();
  }

  function onsubmit(event: Event) {
    event.preventDefault();
    void whileBusy(submit, save);
  }

  async function save() {
    const missing = [name, value].find((field) => !field.value.trim());
    status(line, missing && t('secretsCard.errRequired'), 'error');
    if (missing) return missing.focus();
    try {
      await addSecret(ctx, {
        name: name.value.trim(),
        value: value.value,
        description: description.value.trim(),
      });
      close();
      reloadList();
    } catch {
      status(line, t('secretsCard.errSave'), 'error'); // never the platform's sentence, which may quote the value
    }
  }

  return { node, open };
}
