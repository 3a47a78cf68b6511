// The context menu's entries for an agent, or for the empty space between cards.
import { openSettings } from '../agent-settings/index.ts';
import { sayName } from '../live-model/agent-words.ts';
import { S } from '../live-model/store.ts';
import { openNewAgent } from '../new-agent/index.ts';
import { FIXTURE } from '../page/environment.ts';
import { t } from '../words/words.ts';
import { openCmd } from '../writing/command-box.ts';
import { lkSave, lkStart } from './linking.ts';

interface MenuEntry {
  icon: string;
  label: string;
  run(): void;
}

type MenuItem = MenuEntry | 'divider';

/** The menu's entries. `x` and `y` are where the menu was opened; the line to a new parent starts at the same point. */
export function menuItems(agentId: string, { x, y }: { x: number; y: number }): MenuItem[] {
  const entry = (icon: string, label: string, run: () => unknown): MenuEntry => ({ icon, label, run });
  const agent = S.byId.get(agentId);
  if (!agent) {
    return [
      entry('plus', t('na_btn'), () => openNewAgent()),
      entry('people', t('na_team'), () => openNewAgent({ team: true })),
    ];
  }
  return [
    entry('chat', t('cm_task'), () => openCmd(agentId, { keyboard: true })),
    'divider',
    entry('plus', t('cm_newUnder', { name: sayName(agent) }), () => openNewAgent({ parent: agentId })),
    entry('link', t('cm_link'), () => lkStart(agentId, x, y)),
    ...(S.parentOf.has(agentId) ? [entry('close', t('cm_unlink'), () => lkSave(agentId, ''))] : []),
    ...(FIXTURE ? [] : ['divider' as const, entry('gear', t('ag_title'), () => openSettings(agentId))]),
  ];
}
