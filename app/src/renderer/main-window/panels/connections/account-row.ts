import type { ConnectionInstance, InstanceGrants } from '../../../../shared/records/connection.ts';
import { grantEditor, shareButton } from '../../../controls/grant-editor.ts';
import { askingButton, panelCard } from '../../../controls/panel-card.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { fill, h } from '../../../shared/h.ts';
import { needsAttention } from '../../../shared/plugins-catalog.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { readTeam } from '../../chat/agents/index.ts';
import { state } from '../../ground/window-state.ts';
import { showStatus } from './plugin-card.ts';
import { t } from './words.ts';

export function accountRow(
  account: ConnectionInstance,
  readAgain: () => Promise<void>,
): LiveRow<ConnectionInstance> {
  const own = qv2OfOpenBusiness();
  const { row, actions, show } = panelCard();
  const tag = h('span');
  row.querySelector('.card-standing')?.after(tag);
  actions.append(
    shareButton(row, () => accountGrants(account.id)),
    askingButton(
      'ghost',
      () => t('remove'),
      () => t('plugins_remove_confirm'),
      () => own.deleteInstance(account.id).then(readAgain),
    ),
  );

  function update(latest: ConnectionInstance) {
    show({ icon: 'link', title: latest.label || latest.id });
    showStatus(tag, needsAttention(latest) ? 'attention' : 'saved');
  }
  update(account);
  return { row, update };
}

function accountGrants(instanceId: string) {
  const own = qv2OfOpenBusiness();
  const switches = h('div');
  const notEnabled = h('p.connector-note.bad', { role: 'alert' });

  function paint({ agent_ids: granted = [] }: InstanceGrants) {
    async function now() {
      fill(notEnabled);
      return (await own.instanceGrants(instanceId)).agent_ids;
    }
    async function save(sent: string[]) {
      const { agent_ids, capability_enabled_for: enabled } = await own.setInstanceGrants(instanceId, sent);
      granted = Array.isArray(agent_ids) ? agent_ids : sent;
      if (Array.isArray(enabled) && granted.some((id) => !enabled.includes(id)))
        fill(notEnabled, () => `${t('connect_failed')}: ${t('grant_not_enabled')}`);
    }
    fill(switches, grantEditor({ agents: everyAgent(), granted, now, save, held: () => granted }).node);
  }

  const reading = panelRead({
    content: [switches, notEnabled],
    load: () => Promise.all([own.instanceGrants(instanceId), readTeam()]),
    paint: ([grants]) => paint(grants),
  });
  void reading.read();
  return reading.node;
}

function everyAgent() {
  const { manager, agents: roster } = state.roster;
  const agents = roster.map(({ agent }) => agent);
  if (!manager || agents.some(({ id }) => id === manager.agent_id)) return agents;
  return [{ id: manager.agent_id, name: manager.name || t('manager') }, ...agents];
}
