// The sidebar's agents: the manager, then the others in the owner's arrangement. Redraw with `renderSidebar`.
import type { ManagerRef } from '../../../../shared/records/basics.ts';
import { closeMenu } from '../../../controls/floating-menu.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { isHeld, redrawWhenFree } from '../../../controls/redraw-when-free.ts';
import { leadsInto, walkByArrows } from '../../../shared/arrow-keys.ts';
import { $, el } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { markOpenRow, noteFocus, replaceRows } from '../../../shared/replace-rows.ts';
import { formatNumber } from '../../../words/figures.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { searchable } from '../../../words/searchable.ts';
import { sideFold } from '../../ground/layout/index.ts';
import { onLocalWaiting } from '../../ground/notices/index.ts';
import { onPlace, place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { selectAgent } from '../conversations/index.ts';
import { renderChatFailure, renderChatLoading } from '../transcript/index.ts';
import { workingNow } from './agent-activity.ts';
import { managerDisplayName } from './agent-names.ts';
import {
  applyNavLayout,
  arrangedRows,
  managerRow,
  renderBulkBar,
  type ListWiring,
} from './arrangement/index.ts';
import { delegationRows, delegationsOf, openDelegation } from './delegated-work.ts';
import { sweepRows } from './kept-rows.ts';
import { agentHasWa } from './whatsapp.ts';

const ROW_HEIGHT = 48;
const STOPS = '[data-agent], .deleg-item, button.side-section-toggle';

const wiring: ListWiring = { onOpen: selectAgent, below: delegationRows, hasWhatsApp: agentHasWa };

export function startSidebar() {
  const search = $<HTMLInputElement>('agent-search');
  localize(search, () => t('agent_search'), 'ariaLabel'); // the field's `label` has no text
  search.oninput = showSearch;
  search.onkeydown = leadsInto($('agent-list'), '[data-agent]');
  $('running-chip').onclick = () => {
    state.roster.onlyRunning = !state.roster.onlyRunning;
    renderSidebar();
  };
  walkByArrows($('agent-list'), STOPS);
  onPlace('business', () => {
    search.value = '';
    closeMenu();
    paintRunningChip(0);
  });
  // opening a conversation may add a row: old delegated work is listed only while its conversation is open
  onPlace('entered', renderSidebar);
  onLocalWaiting(renderSidebar);
  // Redraws a moment later. To rename an agent in the folded sidebar, the sidebar is unfolded first. The field for the
  // name opens right after that, and then keeps the agent's row from being redrawn.
  sideFold.onChange(() => queueMicrotask(renderSidebar));
  window.addEventListener('desktop-language-change', renderSidebar);
  window.addEventListener('desktop-businesses-changed', renderSidebar);
}

/** Redraws the list from the window's state. Waits while a menu, a name field or a drag is using a row. */
export function renderSidebar() {
  markOpenPlace();
  redrawWhenFree($('sidebar'), draw);
}

/** Shows what the search has found: the visible rows at once and the others a frame later, to keep typing fast. */
function showSearch() {
  if (isHeld($('sidebar'))) return renderSidebar();
  draw(Math.ceil(innerHeight / ROW_HEIGHT));
  $('agent-list').scrollTop = 0;
  void framePainted().then(renderSidebar);
}

function draw(mostRows = Infinity) {
  const { roster } = state;
  if (!roster.read) return;
  const working = roster.agents.reduce((sum, row) => sum + workingNow(row), 0);
  if (!working) roster.onlyRunning = false;
  // a folded sidebar shows neither the search field nor the filter, so neither may hide agents there
  const query = sideFold.folded() ? '' : searchText();
  const onlyRunning = roster.onlyRunning && !sideFold.folded();

  const rows = [
    ...managerRows(roster.manager, query),
    ...arrangedRows(onlyRunning ? roster.agents.filter(workingNow) : roster.agents, query, wiring),
  ];
  if (!rows.length) rows.push(query ? el('p', 'empty', t('agent_search_none')) : noAgentsNote());
  const restoreFocus = noteFocus($('agent-list'), STOPS, 'row');
  replaceRows($('agent-list'), rows.slice(0, mostRows), 'row');
  restoreFocus();
  // keep the rows that a search or filter hides, because they will be needed again
  if (!query && !onlyRunning) sweepRows();
  paintRunningChip(working);
  applyNavLayout();
  renderBulkBar();
  markOpenPlace();
}

export function showRosterLoading() {
  $('agent-list').replaceChildren(loadingNote('agents'));
}

/** Shows in the chat why the agents couldn't be read: the chat has more room, and no agent to show. */
export function showRosterFailure(failure: unknown, retry: () => unknown) {
  $('agent-list').replaceChildren();
  renderChatFailure(failure, () => {
    renderChatLoading();
    retry();
  });
}

const searchText = () => searchable($<HTMLInputElement>('agent-search').value).trim();

function managerRows(manager: ManagerRef | null, query: string) {
  if (!manager || ![manager.name, t('manager')].some((words) => searchable(words).includes(query))) return [];
  const id = manager.agent_id;
  const isWorking = delegationsOf(id).some(({ live_state }) => live_state === 'working');
  return [managerRow(id, managerDisplayName(), isWorking, wiring), ...delegationRows(id)];
}

/**
 * Marks the row of the open agent. While the owner reads work that this agent has delegated, the work's row is marked
 * as the open one, and the agent's row only faintly.
 */
function markOpenPlace() {
  const list = $('agent-list');
  const work = openDelegation();
  markOpenRow(list.querySelectorAll('.deleg-item'), 'delegation', work?.id ?? '');
  const agents = list.querySelectorAll<HTMLElement>('[data-agent]');
  markOpenRow(agents, 'agent', place.agentId);
  for (const row of agents) {
    const isBehind = work !== undefined && row.dataset.agent === place.agentId;
    row.classList.toggle('behind', isBehind);
    if (isBehind) row.ariaCurrent = null;
  }
}

function paintRunningChip(count: number) {
  const chip = $('running-chip');
  chip.classList.toggle('hidden', !count);
  chip.classList.toggle('on', state.roster.onlyRunning);
  chip.ariaPressed = String(state.roster.onlyRunning);
  $('running-count').textContent = `· ${formatNumber(count)}`;
}

function noAgentsNote() {
  const note = el('div', 'empty');
  note.append(el('strong', '', t('no_agents_yet')), el('p', '', t('no_agents_yet_hint')));
  return note;
}
