// The list of agents: what goes on now, the manager, then the others.
import type { AgentSummary, ManagerRef } from '../../../shared/records.ts';
import { walkByArrows } from '../../shared/arrow-keys.ts';
import { $, el } from '../../shared/element.ts';
import { isComposing } from '../../shared/keys.ts';
import { markOpenRow, replaceRows } from '../../shared/replace-rows.ts';
import { loadingNote } from '../../words/load-notes.ts';
import { lookupLanguage, t } from '../../words/lookup.ts';
import { onPlace, place } from '../place/index.ts';
import { renderChatFailure, renderChatLoading } from '../transcript/index.ts';
import { state } from '../window-state.ts';
import { flatAgentRows, managerRow, workingNow } from './agent-rows.ts';

/** Makes the rows below the manager. `query` is the search text, trimmed and in lower case. */
type DrawAgentRows = (agents: AgentSummary[], query: string) => HTMLElement[];

let drawAgentRows: DrawAgentRows = flatAgentRows;

export function startSidebar() {
  const search = $<HTMLInputElement>('agent-search');
  search.oninput = renderSidebar;
  search.onkeydown = leaveSearch;
  walkByArrows($('agent-list'), '[data-agent]');
  onPlace('business', () => (search.value = ''));
  onPlace('entered', () => markOpenAgent($('agent-list').querySelectorAll('[data-agent]')));
  window.addEventListener('desktop-language-change', renderSidebar);
  window.addEventListener('desktop-businesses-changed', renderSidebar);
}

export function drawAgentRowsBy(draw: DrawAgentRows) {
  drawAgentRows = draw;
}

/** Draws the list from the window's state. */
export function renderSidebar() {
  if (!state.roster.read) return;
  const query = searchText();
  const working = state.roster.agents.reduce((sum, row) => sum + workingNow(row), 0);
  if (!working) state.roster.onlyRunning = false;

  const rows = drawAgentRows(
    state.roster.onlyRunning ? state.roster.agents.filter(workingNow) : state.roster.agents,
    query,
  );
  if (state.roster.manager && findsManager(state.roster.manager, query))
    rows.unshift(managerRow(state.roster.manager));
  markOpenAgent(rows);
  if (!rows.length) rows.push(query ? el('p', 'empty', t('agent_search_none')) : noAgentsNote());
  if (working) rows.unshift(runningChip(working));
  replaceRows($('agent-list'), rows, 'agent');
}

export function showRosterLoading() {
  $('agent-list').replaceChildren(loadingNote('side_main'));
}

/** It is told in the chat, which has no agent to show and more room. */
export function showRosterFailure(failure: unknown, retry: () => unknown) {
  $('agent-list').replaceChildren();
  renderChatFailure(failure, () => {
    renderChatLoading();
    retry();
  });
}

/** The arrow leads to the first agent that was found; Enter opens it. */
function leaveSearch(event: KeyboardEvent) {
  const opens = event.key === 'Enter' && searchText() !== '';
  if (isComposing(event) || !(opens || event.key === 'ArrowDown')) return;
  if (!$('agent-list').checkVisibility()) return; // the field searches the apps
  event.preventDefault();
  const first = $('agent-list').querySelector<HTMLElement>('[data-agent]');
  first?.focus();
  if (opens) first?.click();
}

const searchText = () => $<HTMLInputElement>('agent-search').value.trim().toLowerCase();

function findsManager({ name }: ManagerRef, query: string) {
  return [name, t('manager')].some((words) => words.toLowerCase().includes(query));
}

function markOpenAgent(rows: Iterable<HTMLElement>) {
  markOpenRow(rows, 'agent', place.agentId);
}

function runningChip(count: number) {
  const chip = el(
    'button',
    'running-chip',
    `${t('nav_running_now')} · ${count.toLocaleString(lookupLanguage())}`,
  );
  chip.type = 'button';
  chip.classList.toggle('on', state.roster.onlyRunning);
  chip.ariaPressed = String(state.roster.onlyRunning);
  chip.onclick = () => {
    state.roster.onlyRunning = !state.roster.onlyRunning;
    renderSidebar();
  };
  return chip;
}

function noAgentsNote() {
  const note = el('div', 'empty');
  note.append(el('strong', '', t('no_agents_yet')), el('p', '', t('no_agents_yet_hint')));
  return note;
}
