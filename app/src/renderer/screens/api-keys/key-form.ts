// Creates a key. The form keeps the typed label until the key was created.
import { whileBusy } from '../../controls/busy-button.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { button } from '../../shared/element.ts';
import { fill, h, acrossBusinesses, openOrder, whenSubmitted, type ScreenContext } from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { createKey } from './routes.ts';
import { t } from './words.ts';

interface Around {
  showKey(key: string, made: { name: string }): void;
  reloadList(): unknown;
  onCancel(): void;
}

export function keyForm(ctx: ScreenContext, { showKey, reloadList, onCancel }: Around) {
  const label = h('input', { dir: 'auto', maxLength: 100, placeholder: t('apiKeysPage.labelPlaceholder') });
  const submit = h('button.primary', { type: 'submit' }, t('apiKeysPage.generate'));
  const line = statusLine();
  const onsubmit = whenSubmitted(() => whileBusy(submit, () => kept.save(generate)));
  const node = h(
    'form.ns-card.ns-stack',
    { onsubmit },
    h('h2', t('apiKeysPage.createTitle')),
    field(t('name'), label),
    line,
    h('.ns-row.ns-end', button('', t('cancel'), cancel), submit),
  );

  function open() {
    node.hidden = false;
    label.focus();
  }

  function cancel() {
    node.hidden = true;
    status(line);
    onCancel();
  }

  const making = openOrder<{ key: string; name: string }>(acrossBusinesses(ctx), 'key', {
    isOnlyHere: true,
    changed: paintSubmit,
    done({ key, name }) {
      reloadList();
      if (!key) return sayFailed(t('api_keys_no_key'));
      // keep the form open if the owner has typed another label meanwhile
      if (wished() === name || !label.value) {
        node.hidden = true;
        label.value = '';
      }
      showKey(key, { name });
    },
    failed: sayFailed,
  });
  const wished = () => label.value || 'Default';

  async function generate() {
    status(line);
    const name = wished();
    let isMade = false;
    await making.place(async () => {
      const key = await createKey(ctx, name);
      isMade = true;
      return { key, name };
    });
    return isMade;
  }

  function paintSubmit() {
    fill(submit, t(making.isUnderWay() ? 'apiKeysPage.creating' : 'apiKeysPage.generate'));
    making.lock(submit);
  }

  /** Opens the form again if the owner has closed it. */
  function sayFailed(why: unknown) {
    node.hidden = false;
    status(line, why, 'error');
  }

  const kept = keepFields(node, { ...ctx.copyOf('key'), fields: { label } });
  paintSubmit();
  node.hidden = !making.isUnderWay();
  return { node, open };
}
