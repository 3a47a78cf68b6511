// The form that adds a secret. The input stays until it is saved or cancelled.
import { isUnderWay } from '../../shared/under-way.ts';
import { whileSent } from '../../controls/locked-form.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { button } from '../../shared/element.ts';
import { isolate } from '../../words/isolate.ts';
import { textWithoutSecret, fill, h, whenSubmitted, type ScreenContext } from '../host/index.ts';
import { status, statusLine } from '../kits/account/index.ts';
import { codeField, valueField } from './fields.ts';
import { addSecret, listSecrets } from './routes.ts';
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
  const onsubmit = whenSubmitted(() => whileSent(submit, () => kept.save(save)));
  const node = h(
    'form.ns-card.ns-stack',
    { hidden: true, ariaLabel: t('secretsCard.newSecret'), onsubmit },
    name,
    h('.ns-row', h('.ns-grow', value), toggle),
    description,
    line,
    h('.ns-row.ns-end', button('', t('cancel'), cancel), submit),
  );

  function showValue(isShown: boolean) {
    value.type = isShown ? 'text' : 'password';
    fill(toggle, t(isShown ? 'hide' : 'show'));
  }

  function open() {
    node.hidden = false;
    showValue(true);
    name.focus();
  }

  /** Closes the form, except during a save: a save can't be cancelled, and its failure shows in the form. */
  function cancel() {
    if (!isUnderWay(submit)) close();
  }

  function close() {
    node.hidden = true;
    node.reset();
    kept.end();
    status(line);
    onClose();
  }

  /** Adding a secret under an existing name replaces that secret's value for good, so the owner is asked first. */
  async function mayTakeName(wanted: string) {
    const known = (await listSecrets(ctx)).secrets.find((secret) => secret.name === wanted);
    if (!known) return true;
    const { agent_ids, app_ids, revoked } = known;
    const facts = { name: isolate(wanted), agents: agent_ids.length, apps: app_ids.length };
    return ctx.confirm(t(revoked ? 'vault_taken_revoked' : 'vault_taken', facts), {
      title: t('vault_taken_title'),
      ok: t('replace'),
      danger: true,
    });
  }

  async function save() {
    const missing = [name, value].find((field) => !field.value.trim());
    status(line, missing && t('secretsCard.errRequired'), 'error');
    if (missing) {
      missing.focus();
      return false;
    }
    const wanted = name.value.trim();
    try {
      if (!(await mayTakeName(wanted))) return false;
      await addSecret(ctx, { name: wanted, value: value.value, description: description.value.trim() });
      close();
      reloadList();
      return true;
    } catch (failure) {
      status(line, textWithoutSecret(failure, t('secretsCard.errSave')), 'error', failure);
      return false;
    }
  }

  // `fields` leaves out the secret's value, which must never be stored
  const kept = keepFields(node, { ...ctx.copyOf('secret'), fields: { name, description } });
  return { node, open };
}
