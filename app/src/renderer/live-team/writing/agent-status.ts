import { whileBusy } from '../../controls/busy-button.ts';
import { h } from '../../shared/h.ts';
import { sayName } from '../live-model/agent-words.ts';
import type { Agent } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { failureWords } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { agsReload } from './conversation.ts';

/** Turns the agent on. True if the platform has accepted the change. */
async function turnOn(agentId: string): Promise<boolean> {
  const agent = S.byId.get(agentId);
  if (!agent) return false;
  if (convLocal()) {
    toast(t('demoNote'));
    return false;
  }
  try {
    await Live.change(agentId, { status: 'active' });
  } catch (failure) {
    const detail = failureWords(failure, t('network'));
    if (detail) toast(t('ag_fail', { detail }));
    return false;
  }
  toast(t('ag_resumed', { name: sayName(agent) }));
  await reloadWithStatus(agentId, 'active');
  return true;
}

/** Reads the agents again after a change of an agent's status. The new status is shown even if reading fails. */
export async function reloadWithStatus(agentId: string, status: string) {
  await agsReload();
  const now = S.byId.get(agentId);
  if (now) now.status = status;
}

/** The text "This agent is off", with a switch that turns the agent on. */
export function offSwitch(agent: Agent, after: () => void) {
  const input = h('input', {
    type: 'checkbox',
    role: 'switch',
    title: t('ag_resume'),
    'aria-label': `${t('ag_resume')}: ${sayName(agent)}`,
  });
  input.onchange = () =>
    whileBusy(input, async () => {
      input.checked = true;
      if (await turnOn(agent.id)) return after();
      input.checked = false;
      if (input.isConnected) input.focus();
    });
  return h('label.off-row', h('span', t('offNow')), h('span.toggle', input, h('span.slider')));
}
