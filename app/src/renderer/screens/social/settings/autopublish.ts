// Whether posts go out by themselves: asked and saved in the same way wherever it is shown.
import { h } from '../../host/index.ts';
import { accountLine } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { t } from '../words.ts';

/** Sends what was confirmed, whatever holds by then. Fails when it isn't saved; a refusal by the owner changes nothing. */
export async function askAutopublish(hub: Hub, isOn: boolean): Promise<void> {
  const question = isOn && [
    h('p', t('gantt.autopublishBody')),
    h(
      'ul.gantt-confirm-accounts',
      hub.accounts().map((account) => h('li', accountLine(account))),
    ),
  ];
  const isSure = await hub.ctx.confirm(question || t('gantt.autopublishOffBody'), {
    title: t(isOn ? 'gantt.autopublishTitle' : 'gantt.autopublishOffConfirm'),
    ok: t(isOn ? 'gantt.autopublishConfirm' : 'gantt.autopublishOffConfirm'),
    cancel: t('cancel'),
  });
  if (isSure) await hub.saveSettings({ autopublish: isOn });
}
