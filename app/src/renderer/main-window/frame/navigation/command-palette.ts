// The command palette: conversations, agents, businesses, commands, panels and screens in one searchable list.
import './command-palette.css';
import type { Agent } from '../../../../shared/records/basics.ts';
import { iconEl } from '../../../look/icons.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { button, el } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { isComposing } from '../../../shared/keys.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { roleLabel } from '../../../words/role-label.ts';
import { agentFace, managerDisplayName } from '../../chat/agents/index.ts';
import { goToConversation, selectAgent } from '../../chat/conversations/index.ts';
import { businessDisplayName, businesses, switchBusiness } from '../../ground/businesses/index.ts';
import { destinations, isDialogOpen } from '../../ground/layout/index.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { listDialog } from './list-dialog.ts';
import { COMMANDS, findEntries, placeEntries, type PaletteEntry } from './palette-entries.ts';
import { quitEntries } from './quit.ts';
import { runChoice } from './run-choice.ts';
import { joinFieldAndRows, searchField } from './searched-rows.ts';
import { showShaded } from './shaded-dialog.ts';

const listedConversations = 8;
/** Rows drawn at first; more than fit into view. */
const firstSight = 14;

export function openCommandPalette() {
  if (isDialogOpen()) return;
  const entries = gatherEntries();
  const { dialog, closeButton } = listDialog('commands_title', 'command-palette');
  const search = searchField('commands_search');
  const list = el('div', 'palette-rows');
  const status = el('p', 'palette-status');
  status.role = 'status';
  dialog.append(search, list, status);

  // closes the palette first, so that the choice finds the focus where the owner had it before
  const choose = ({ choice }: PaletteEntry) => {
    dialog.close();
    return runChoice(choice);
  };
  const paint = () => {
    const found = findEntries(entries, search.value);
    list.replaceChildren(...drawEntries(found, choose));
    localize(status, () => (found.length ? '' : t('myApps.noResults')));
  };
  search.oninput = () => {
    paint();
    list.scrollTop = 0;
  };
  joinFieldAndRows(search, list, '.palette-row');
  walkByArrows(list, '.palette-row');
  // Escape closes the palette at once: by default, the first Escape would only empty the search field
  search.onkeydown = (event) => {
    if (event.key !== 'Escape' || isComposing(event)) return;
    event.preventDefault();
    dialog.close();
  };
  list.append(...drawEntries(findEntries(entries, '').slice(0, firstSight), choose));
  showShaded(dialog, [search, closeButton]);
  oncePaintedOrUsed(dialog, paint);
}

/** Runs `run` after the first paint or at the first key, so that rows out of view don't delay the opening. */
function oncePaintedOrUsed(dialog: HTMLElement, run: () => void) {
  const waiting = new AbortController();
  const runOnce = () => {
    if (!waiting.signal.aborted) run();
    waiting.abort();
  };
  dialog.addEventListener('keydown', runOnce, { capture: true, signal: waiting.signal });
  void framePainted().then(runOnce);
}

function drawEntries(entries: PaletteEntry[], choose: (entry: PaletteEntry) => unknown) {
  return entries.flatMap((entry, index) => {
    const { group } = entry;
    const row = entryRow(entry, () => choose(entry));
    row.classList.toggle('first', index === 0);
    if (group === entries[index - 1]?.group) return [row];
    return [group ? el('h3', 'rows-heading', () => t(group)) : el('hr'), row];
  });
}

function entryRow({ label, detail, picture }: PaletteEntry, choose: () => unknown) {
  const words = el('span', 'row-words');
  words.append(el('bdi', '', label));
  if (detail?.()) words.appendChild(el('span', 'muted', ' · ')).append(el('bdi', '', detail));
  const row = button('list-row palette-row', undefined, choose);
  row.tabIndex = -1;
  row.append(typeof picture === 'string' ? iconEl(picture, 16) : agentFace(picture), words);
  return row;
}

function gatherEntries(): PaletteEntry[] {
  const entries = [
    ...COMMANDS.slice(0, 1),
    ...conversationEntries(),
    ...agentEntries(),
    ...businessEntries(),
    ...COMMANDS.slice(1),
    ...placeEntries(),
    ...quitEntries(),
  ];
  return entries.filter(({ choice }) => typeof choice === 'function' || destinations.has(choice));
}

function conversationEntries() {
  const { agentId } = place;
  return state.openAgent.conversations.slice(0, listedConversations).map(({ id, title }): PaletteEntry => ({
    label: () => title?.trim() || t('no_title'),
    picture: 'message',
    aliases: 'conversation',
    group: 'conversations',
    choice: () => goToConversation(agentId, id),
  }));
}

function agentEntries() {
  const { manager, agents } = state.roster;
  const entries = agents.filter(({ agent }) => agent.id).map(({ agent }) => agentEntry(agent));
  if (!manager) return entries;
  const lead = agentEntry({ id: manager.agent_id, name: manager.name });
  return [{ ...lead, label: managerDisplayName, aliases: 'manager agent' }, ...entries];
}

function agentEntry(agent: Agent): PaletteEntry {
  return {
    label: () => agent.name,
    detail: () => roleLabel(agent.role),
    picture: agent,
    aliases: 'agent',
    group: 'agents',
    choice: () => selectAgent(agent.id),
  };
}

function businessEntries() {
  return businesses.items
    .filter(({ id }) => id !== businesses.selected)
    .map((business): PaletteEntry => ({
      label: () => businessDisplayName(business),
      picture: 'layers',
      aliases: 'business',
      group: 'nav_businesses',
      choice: () => switchBusiness(business.id),
    }));
}
