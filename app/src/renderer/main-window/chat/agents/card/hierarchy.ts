// The agent's manager, and the agents that report to it.
import type { AgentTeam } from '../../../../../shared/records/agent.ts';
import type { Agent } from '../../../../../shared/records/basics.ts';
import { labelled } from '../../../../controls/fields.ts';
import { button, el } from '../../../../shared/element.ts';
import { t } from '../../../../words/lookup.ts';
import { roleLabel } from '../../../../words/role-label.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { selectAgent } from '../../conversations/index.ts';
import { loadSidebar } from '../roster.ts';
import { refusalOfChange, section } from './section.ts';

export function hierarchySection(agentId: string, hierarchy: AgentTeam): HTMLElement {
  const team = hierarchy.team ?? [];
  const reports = el('div', 'field');
  reports.append(
    el('span', '', () => t('subordinates')),
    ...team.map(reportRow),
  );
  if (!team.length) reports.append(el('span', '', () => t('none')));
  return section(
    'hierarchy',
    labelled(() => t('reports_to'), managerChoice(agentId, hierarchy)),
    reports,
  );
}

function managerChoice(agentId: string, { all_agents, manager_agent_id }: AgentTeam) {
  const own = qv2OfOpenBusiness();
  const choice = el('select', 'styled-select');
  const others = (all_agents ?? []).filter(({ id }) => id !== agentId);
  choice.append(
    Object.assign(
      el('option', '', () => t('top_level')),
      { value: '' },
    ),
    ...others.map(({ id, name }) => new Option(name || id, id)),
  );
  let accepted = (choice.value = manager_agent_id ?? '');

  // the arrow keys can change the choice quickly; the changes are sent one after another, so that the last one wins
  let lastMove = Promise.resolve();
  choice.onchange = () => (lastMove = lastMove.then(move));

  async function move() {
    const wanted = choice.value;
    if (wanted === accepted) return;
    const tellRefusal = refusalOfChange();
    try {
      await own.setAgentManager(agentId, wanted);
      accepted = wanted;
      void loadSidebar({ quiet: true });
    } catch (failure) {
      if (choice.value === wanted) choice.value = accepted; // else the owner has chosen again, which is sent next
      await tellRefusal(failure);
    }
  }
  return choice;
}

function reportRow({ id, name, role }: Agent) {
  const row = button('list-row hier-item', undefined, () => selectAgent(id));
  const words = el('span');
  words.append(el('bdi', '', name || id));
  if (role)
    words.append(
      ' · ',
      el('bdi', 'muted', () => roleLabel(role)),
    );
  row.append(el('span', 'hier-arrow', '↳'), words);
  return row;
}
