// One row of the sidebar for each agent. The list is drawn again when the language changes, so the words are plain.
import type { AgentSummary, ManagerRef } from '../../../shared/records.ts';
import { iconEl } from '../../look/icons.ts';
import { el } from '../../shared/element.ts';
import { t } from '../../words/lookup.ts';
import { relTime } from '../../words/relative-time.ts';
import { selectAgent } from '../conversations/index.ts';
import { managerDisplayName, roleLabel } from './agent-names.ts';
import { makeAvatar } from '../../shared/avatar.ts';

/** An older platform counts only everything that is open, also what has long been waiting. */
export function workingNow(row: AgentSummary): number {
  return Number(row.working_now_count ?? row.active_count) || 0;
}

export function managerRow(manager: ManagerRef): HTMLElement {
  const face = el('span', 'avatar manager');
  face.append(iconEl('team', 18));
  const row = makeRow(manager.agent_id, face, managerDisplayName(), t('manager'));
  row.classList.add('manager');
  return row;
}

/** The agents that the search finds, in the platform's order. */
export function flatAgentRows(agents: AgentSummary[], query: string): HTMLElement[] {
  return agents
    .filter(({ agent: { name, role } }) =>
      `${name} ${role ?? ''} ${roleLabel(role)}`.toLowerCase().includes(query),
    )
    .map(agentRow);
}

function agentRow(summary: AgentSummary) {
  const { agent, last_event } = summary;
  const isWorking = workingNow(summary) > 0;
  const sub = isWorking ? t('nav_working') : roleLabel(agent.role) || t('agent_no_role');
  const row = makeRow(agent.id, makeAvatar(agent), agent.name, sub);
  row.classList.toggle('is-working', isWorking);
  row.append(el('span', 'when', relTime(last_event?.created_at ?? agent.updated_at)));
  return row;
}

function makeRow(agentId: string, face: HTMLElement, name: string, sub: string) {
  const slot = el('span', 'avatar-slot');
  slot.append(face);
  const lines = [el('span', 'name', name), el('span', 'sub', sub)];
  for (const line of lines) line.dir = 'auto';
  const meta = el('span', 'meta');
  meta.append(...lines);

  const row = el('button', 'list-row agent-item');
  row.type = 'button';
  row.dataset.agent = agentId;
  row.append(slot, meta);
  row.onclick = () => void selectAgent(agentId);
  return row;
}
