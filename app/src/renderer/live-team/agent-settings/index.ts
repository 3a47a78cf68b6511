// Opens an agent's settings, whose code is loaded on first use.
import { h } from '../../shared/h.ts';
import { late } from '../../shared/late.ts';
import { leaveLayers } from '../chrome/layers.ts';
import { isManager, S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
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
export function settingsButton(agentId: () => string) {
  const name = { title: t('ag_title'), 'aria-label': t('ag_title') };
  const open = () => openSettings(agentId());
  return h('button.ghost.tiny-btn', { type: 'button', ...name, onclick: open }, ico('gear'));
}
