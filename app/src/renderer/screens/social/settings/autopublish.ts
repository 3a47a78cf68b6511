// Asks before automatic publishing is turned on or off, for all places that have the switch.
import { h } from '../../host/index.ts';
import { accountLine } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { t } from '../words.ts';

/**
 * Asks the owner, then turns automatic publishing on or off, even if somebody else has changed the setting since.
 * Rejects if saving fails.
 */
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
