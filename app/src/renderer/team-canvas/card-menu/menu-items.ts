// What can be done with an agent, or with the team, by a right click.
import { S } from '../live-model/store.ts';
import { t } from '../words/words.ts';
import { openCmd } from '../writing/command-box.ts';
import { lkSave, lkStart } from './linking.ts';

interface MenuEntry {
  icon: string;
  label: string;
  run(): void;
}

export type MenuItem = MenuEntry | 'divider';

/** The place is where the menu was asked for: a link begins there. */
export function menuItems(agentId: string, { x, y }: { x: number; y: number }): MenuItem[] {
  if (!agentId) return [];
  const entry = (icon: string, label: string, run: () => unknown): MenuEntry => ({ icon, label, run });
  return [
    entry('chat', t('cm_task'), () => openCmd(agentId, { keyboard: true })),
    'divider',
    entry('link', t('cm_link'), () => lkStart(agentId, x, y)),
    ...(S.parentOf.has(agentId) ? [entry('close', t('cm_unlink'), () => lkSave(agentId, ''))] : []),
  ];
}
