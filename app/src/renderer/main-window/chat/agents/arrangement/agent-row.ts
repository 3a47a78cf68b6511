// One agent's row in the sidebar: avatar, name, current state and last activity.
import type { Agent, AgentSummary } from '../../../../../shared/records/basics.ts';
import { aliasOf } from '../../../../../shared/records/sidebar-layout.ts';
import { makeAvatar } from '../../../../controls/avatar.ts';
import { menuButton, offerMenu } from '../../../../controls/floating-menu.ts';
import { namedMark, ownDirection, pressableRow } from '../../../../controls/row-parts.ts';
import { iconEl } from '../../../../look/icons.ts';
import { button, el } from '../../../../shared/element.ts';
import { lookupLanguage, t, tf } from '../../../../words/lookup.ts';
import { relTime } from '../../../../words/relative-time.ts';
import { roleLabel } from '../../../../words/role-label.ts';
import { agentWaitsHere } from '../../../ground/notices/index.ts';
import { lastActivity, workingNow } from '../agent-activity.ts';
import { keptRow } from '../kept-rows.ts';
import { hasAnswered } from '../unread-agents.ts';
import { dragAgent } from './arrangement-drag.ts';
import { agentMenu } from './arrangement-menus.ts';
import { togglePick } from './bulk-bar.ts';
import { renameAgentInSidebar } from './naming.ts';
import { sideLayout } from './open-layout.ts';
import { displayName, type PlacedAgent } from './sorting-and-nesting.ts';

/** What the sidebar passes to its rows. */
export interface RowWiring {
  onOpen(agentId: string): unknown;
  hasWhatsApp(agentId: string): boolean;
}

type RowFacts = ReturnType<typeof factsOf>;

/**
 * The row of one agent. Agents dropped on it move to `list`: a section, the pinned agents, or those without a section.
 * If `list` is empty, the row takes no drops.
 */
export function agentRow({ row: summary, depth }: PlacedAgent, list: string, wiring: RowWiring): HTMLElement {
  const facts = factsOf(summary, wiring);
  const row = keptRow(`agent ${summary.agent.id}`, facts, () => buildRow(facts, wiring.onOpen));
  // a new position changes only these attributes: the row isn't rebuilt
  if (row.dataset.list !== list) row.dataset.list = list;
  row.style.setProperty('--nest', String(depth));
  return row;
}

export function managerRow(id: string, name: string, isWorking: boolean, { onOpen }: RowWiring): HTMLElement {
  return keptRow(
    `agent ${id}`,
    { name, isWorking, waits: agentWaitsHere(id), sub: t('manager'), isUnread: hasAnswered(id) },
    ({ sub, waits, isUnread }) => {
      const face = el('span', 'avatar manager');
      face.append(iconEl('team', 18));
      const row = makeRow(id, onOpen, [face], [nameAlone(name, isUnread), ownDirection('sub', sub)]);
      row.classList.add('manager');
      row.classList.toggle('is-working', isWorking && !waits);
      row.classList.toggle('is-waiting', waits);
      return row;
    },
  );
}

function factsOf(summary: AgentSummary, { hasWhatsApp }: RowWiring) {
  const { id, name, role, status, description, metadata } = summary.agent;
  const approvals = Math.max(0, Number(summary.pending_approvals) || 0);
  const isWorking = workingNow(summary) > 0;
  const atRest = [aliasOf(sideLayout(), id) && name, roleLabel(role)].filter(Boolean);
  const waits = approvals > 0 || agentWaitsHere(id);
  const sub = waits ? [t('approval_title')] : isWorking ? [t('nav_working')] : atRest;
  const about = description?.trim() ?? '';
  const { avatar_url, avatar_updated_at } = metadata ?? {};
  return {
    agent: { id, name, metadata: { avatar_url, avatar_updated_at } } satisfies Agent,
    name: displayName(sideLayout(), summary.agent),
    status: status === 'draft' || status === 'paused' ? t(`status_${status}`) : '',
    whatsApp: hasWhatsApp(id),
    sub: sub.length ? sub : [t('agent_no_role')],
    about: about === sub.join(' · ') ? '' : about,
    when: relTime(lastActivity(summary)),
    approvals,
    waits,
    isWorking,
    isUnread: hasAnswered(id),
    language: lookupLanguage(),
  };
}

function buildRow(facts: RowFacts, onOpen: RowWiring['onOpen']) {
  const { agent } = facts;
  const lines = [nameLine(facts), subLine(facts.sub)];
  if (facts.about) lines.push(ownDirection('about', facts.about));
  const row = makeRow(agent.id, onOpen, [makeAvatar(agent), pickMarker(agent.id, facts.name)], lines);
  if (facts.waits) row.classList.add('is-waiting');
  else if (facts.isWorking) row.classList.add('is-working');
  row.classList.toggle('is-resting', facts.status !== '');

  const menu = () => agentMenu(agent);
  row.append(menuButton('side-more', menu, () => `${t('side_agent_options')}: ${facts.name}`));
  offerMenu(row, menu);
  row.addEventListener('keydown', (event) => {
    if (event.key === 'F2') void renameAgentInSidebar(agent);
  });
  dragAgent(row, agent.id);
  return row;
}

function makeRow(agentId: string, onOpen: RowWiring['onOpen'], face: HTMLElement[], lines: HTMLElement[]) {
  const slot = el('span', 'avatar-slot');
  slot.append(...face);
  const meta = el('span', 'meta');
  meta.append(...lines);
  const row = pressableRow('agent-item', () => onOpen(agentId));
  row.dataset.agent = agentId;
  row.append(slot, meta);
  row.ariaLabelledByElements = [meta]; // otherwise screen readers would read its buttons' labels too
  return row;
}

const unreadMark = () => namedMark(el('span', 'unread-dot'), t('nav_unread'));

function nameAlone(name: string, isUnread: boolean) {
  const whole = el('span', 'name-line');
  whole.append(ownDirection('name', name));
  if (isUnread) whole.append(unreadMark());
  return whole;
}

function nameLine({ name, status, whatsApp, when, approvals, isUnread }: RowFacts) {
  const whole = nameAlone(name, isUnread);
  if (whatsApp) whole.append(namedMark(iconEl('message', 13), t('whatsapp_label')));
  if (status) whole.append(el('span', 'agent-status', `· ${status}`));
  const time = el('span', 'when', when);
  if (approvals)
    time.append(namedMark(el('span', 'agent-approvals', String(approvals)), t('approval_title')));
  whole.append(time);
  return whole;
}

/**
 * The line below the agent's name. `parts` is the agent's state or role. If the owner has renamed the agent in the
 * sidebar, its real name comes first. Each part is isolated, as name and role may have different writing directions.
 */
function subLine(parts: string[]) {
  const [first = '', second] = parts;
  if (!second) return ownDirection('sub', first);
  const whole = el('span', 'sub');
  whole.append(el('bdi', '', first), ' · ', el('bdi', '', second));
  return whole;
}

function pickMarker(agentId: string, name: string) {
  const marker = button('pick', undefined, () => togglePick(agentId));
  marker.role = 'checkbox';
  marker.ariaChecked = 'false';
  marker.ariaLabel = tf('side_pick', { name });
  marker.append(iconEl('check', 10));
  marker.addEventListener('click', (event) => event.stopPropagation());
  return marker;
}
