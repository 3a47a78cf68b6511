// A plain list of the open business's agents. Choosing one shows who it is.
import './agents.css';
import { $, el } from '../../shared/element.ts';
import { qv2 } from '../../shared/qv2.ts';
import { localize } from '../../words/bound-texts.ts';
import { failedNote, loadingNote } from '../../words/load-notes.ts';
import { t } from '../../words/lookup.ts';
import { businesses } from '../businesses/index.ts';
import { whenSignedIn } from '../sign-in/index.ts';
import { state } from '../window-state.ts';
import { paintAvatar } from './avatar.ts';

const reloadEvery = 30_000;

/** The role is a function because the manager's follows the window's language. */
interface ListedAgent {
  id: string;
  name: string;
  role: () => string;
}

let timer: number | undefined;
let painted = '';

export function startAgents() {
  whenSignedIn(loadAgents, { wait: true });
  whenSignedIn(() => (timer ??= window.setInterval(loadAgents, reloadEvery, { quiet: true })), {
    wait: false,
  });
}

/** A quiet load shows nothing while it runs or when it fails, and opens no agent. */
export async function loadAgents({ quiet = false } = {}): Promise<void> {
  if (businesses.failed) return fill();
  const { epoch } = businesses;
  if (!quiet) {
    fill(loadingNote('side_main'));
    paintOpenAgent();
  }
  try {
    const [{ agents = [] }, manager] = await Promise.all([
      qv2.operations(),
      state.manager ?? qv2.ensureManager().catch(() => null), // the others are there without it
    ]);
    if (epoch !== businesses.epoch) return;
    state.manager = manager;
    state.agents = agents.filter(({ agent }) => !agent.metadata?.is_agent_manager);
    if (!quiet) state.agentId ||= listedAgents()[0]?.id ?? '';
    paintList();
    paintOpenAgent();
  } catch (failure) {
    if (!quiet && epoch === businesses.epoch) fill(failedNote(failure, loadAgents));
  }
}

function listedAgents(): ListedAgent[] {
  const manager = state.manager && {
    id: state.manager.agent_id,
    name: state.manager.name.trim() || t('manager'),
    role: () => t('manager'),
  };
  const others = state.agents.map(({ agent: { id, name, role } }) => ({
    id,
    name,
    role: () => role?.trim() || t('agent_no_role'),
  }));
  return manager ? [manager, ...others] : others;
}

/** Rows that say the same stay: a press or the focus on one survives the reload. */
function paintList() {
  const agents = listedAgents();
  const next = JSON.stringify(agents.map(({ id, name, role }) => [id, name, role()]));
  if (next !== painted) fill(...(agents.length ? agents.map(makeRow) : [emptyNote()]));
  painted = next;
}

function makeRow(agent: ListedAgent) {
  const row = el('button', 'list-row');
  const avatar = el('span');
  const meta = el('span', 'meta');
  const name = el('span', 'name', agent.name);
  const role = el('span', 'sub', agent.role);
  row.type = 'button';
  row.dataset.agent = agent.id;
  paintAvatar(avatar, agent);
  name.dir = role.dir = 'auto';
  meta.append(name, role);
  row.append(avatar, meta);
  row.onclick = () => {
    state.agentId = agent.id;
    paintOpenAgent();
  };
  return row;
}

function paintOpenAgent() {
  for (const row of $('agent-list').querySelectorAll<HTMLElement>('[data-agent]')) {
    const isOpen = row.dataset.agent === state.agentId;
    row.classList.toggle('active', isOpen);
    row.ariaCurrent = String(isOpen);
  }
  const agents = listedAgents();
  const open = agents.find(({ id }) => id === state.agentId);
  const nothing = () => '';
  $('chat-avatar').hidden = !open;
  if (open) paintAvatar($('chat-avatar'), open);
  localize($('chat-title'), open ? () => open.name : agents.length ? () => t('agent_pick') : nothing);
  localize($('chat-sub'), open ? open.role : agents.length ? () => t('agent_pick_hint') : nothing);
}

function fill(...content: HTMLElement[]) {
  const list = $('agent-list');
  const focused = list.contains(document.activeElement) ? document.activeElement : null;
  const agentId = (focused as HTMLElement | null)?.dataset.agent;
  painted = '';
  list.replaceChildren(...content);
  content.find(({ dataset }) => agentId && dataset.agent === agentId)?.focus();
}

function emptyNote() {
  const note = el('div', 'empty');
  note.append(
    el('strong', '', () => t('no_agents_yet')),
    el('p', '', () => t('no_agents_yet_hint')),
  );
  return note;
}
