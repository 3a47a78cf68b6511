// The dialogs that share a secret or replace its value. After a failed save they stay open, with the input.
import { route } from '../../../shared/platform-path.ts';
import { whileBusy } from '../../controls/busy-button.ts';
import type { Kept } from '../../controls/kept-fields.ts';
import { button } from '../../shared/element.ts';
import { textWithoutSecret, h, loadedView, type Child, type ScreenContext } from '../host/index.ts';
import {
  keptGrants,
  readAgents,
  readOwnedApps,
  status,
  statusLine,
  type Grants,
} from '../kits/account/index.ts';
import { changeGrants, changesBetween, readGrants } from '../kits/connections/index.ts';
import { valueField } from './fields.ts';
import { replaceValue, type CloudSecret } from './routes.ts';
import { code, t, tNodes } from './words.ts';

interface Around {
  onSaved(): unknown;
  /** Reports a failure that arrives after the dialog was closed. */
  sayFailed(why: string): void;
}

/** Opens the dialog for who may use a secret. Saving is disabled until it is known who may use the secret now. */
export function openGrant(ctx: ScreenContext, { id, name }: CloudSecret, around: Around) {
  let before: Grants | undefined;
  const grants = keptGrants();
  const picker = loadedView(ctx, {
    load: () => Promise.all([readGrants(ctx, id, 'secret'), readAgents(ctx), readOwnedApps(ctx)]),
    paint([stored, agents, apps]) {
      before = stored;
      grants.show({ agents, apps }, stored, dialog.kept!);
      submit.disabled = false;
      return grants.node;
    },
    failed: t('vault_sharing_load_failed'),
  });
  picker.node.classList.add('vault-picker');
  const { submit, dialog } = openChange(ctx, around, {
    title: tNodes('secretsCard.shareTitle', { name: code(name) }),
    body: [h('p.muted', tNodes('secretsCard.shareHint', { code: code('secret_get') })), picker.node],
    label: t('save'),
    save: () => changeGrants(ctx, id, changesBetween(before!, grants.chosen), 'secret'),
    failed: t('secretsCard.errShare'),
    keeps: {
      ...ctx.copyOf('secret', `${id}/sharing`, route`/api/connections/secrets#${id}`),
      fields: grants.fields,
    },
  });
}

export function openRotate(ctx: ScreenContext, { id, name }: CloudSecret, around: Around) {
  const value = valueField();
  value.oninput = () => (submit.disabled = !value.value);
  const { submit } = openChange(ctx, around, {
    title: tNodes('secretVault.rotateTitle', { name: code(name) }),
    body: [h('p.muted', t('secretVault.rotateHint')), value],
    label: t('replace'),
    save: () => replaceValue(ctx, id, value.value),
    failed: t('secretsCard.errSave'),
  });
}

interface Change {
  title: Child;
  body: Child;
  label: string;
  save(): Promise<unknown>;
  failed: string;
  keeps?: Kept;
}

/** The save button is disabled until the caller enables it. */
function openChange(ctx: ScreenContext, { onSaved, sayFailed }: Around, change: Change) {
  const line = statusLine();
  const submit = h('button.primary', { type: 'submit', disabled: true }, change.label);
  const dialog = ctx.dialog({
    title: change.title,
    body: h('.ns-stack', change.body, line),
    actions: [button('', t('cancel'), () => dialog.close()), submit],
    onSubmit: () => whileBusy(submit, save),
    keeps: change.keeps,
  });

  async function save() {
    status(line);
    try {
      await change.save();
      dialog.close();
      onSaved();
    } catch (failure) {
      const why = textWithoutSecret(failure, change.failed);
      if (!dialog.node.open) return sayFailed(why);
      status(line, why, 'error');
      line.scrollIntoView({ block: 'nearest' });
    }
  }

  return { submit, dialog };
}
