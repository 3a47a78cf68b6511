// Opens an agent's settings, whose code is loaded on first use.
import { late } from '../../shared/late.ts';
import { iconButton } from '../chrome/icon-button.ts';
import { leaveLayers } from '../chrome/layers.ts';
import { isManager, S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';

const sheet = late(() => import('./sheet.ts'));

/** Opens an agent's settings. The agent manager has no settings. */
export function openSettings(agentId: string) {
  leaveLayers('linking', 'menu');
  const agent = S.byId.get(agentId);
  if (!agent || isManager(agent)) return;
  if (convLocal()) return toast(t('demoNote'));
  leaveLayers('command-box');
  void sheet.open(({ agsOpen }) => agsOpen(agent));
}

/** The gear button in the header of a box about an agent. */
export const settingsButton = (agentId: () => string) =>
  iconButton('gear', t('ag_title'), () => openSettings(agentId()));
