// The panel over the chat that lists the open agent's conversations.
import { newest } from '../../../../shared/late-answers.ts';
import { onOutdated } from '../../../shared/outdated.ts';
import { closeMenu } from '../../../controls/floating-menu.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { isHeld, redrawWhenFree } from '../../../controls/redraw-when-free.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { $, el } from '../../../shared/element.ts';
import { t } from '../../../words/lookup.ts';
import { isChatShown, isOverlayOpen, showChat } from '../../ground/layout/index.ts';
import { onLocalWaiting } from '../../ground/notices/index.ts';
import { onPlace, place, stillHere, whenSettled } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { onRunChanged } from '../run/index.ts';
import {
  markGroupsStale,
  loadSidebarGroups,
  onGroupsChanged,
  sidebarGroups,
  wereGroupsAsked,
} from './conversation-groups.ts';
import { listedConversations, onConversationsChanged, readConversations } from './conversation-list.ts';
import type { RowActions } from './conversation-row.ts';
import { conversationLoadError, endSearch, isSearching, searchIn } from './conversation-search.ts';
import { conversationSections } from './conversation-sections.ts';
import { drawSections } from './section-boxes.ts';

const refreshEveryMs = 6000;

let actions: RowActions;
let convRefreshTimer: number | undefined;
let lastRunId = '';
const beginLoad = newest();
/** How far reading the list has come since the panel was opened. */
let reading: 'under way' | 'done' | { failure: unknown } = 'under way';

export function startConversationPanel(given: RowActions) {
  actions = given;
  $('btn-close-conv').onclick = hideConversationPanel;
  document.addEventListener('keydown', (event) => {
    const isOnTop = isConversationPanelShown() && isChatShown() && !isOverlayOpen();
    if (event.key !== 'Escape' || event.defaultPrevented || !isOnTop) return;
    event.preventDefault();
    hideConversationPanel();
  });
  walkByArrows($('conv-list'), '.conv-item');

  onConversationsChanged(renderConversations);
  onLocalWaiting(renderConversations);
  onGroupsChanged(renderConversations);
  onPlace('entered', () => (place.agentId ? renderConversations() : hideConversationPanel()));
  onPlace('named', renderConversations);
  window.addEventListener('desktop-language-change', renderConversations);
  onRunChanged(showRunThatBegan);
  const readAnew = () => {
    markGroupsStale();
    void refreshConversationPanel();
  };
  whenSettled.fill('conversationList', readAnew);
  onOutdated(readAnew);
}

export const isConversationPanelShown = () => !$('conv-panel').classList.contains('hidden');

export function toggleConversationPanel() {
  if (isConversationPanelShown() && isChatShown()) hideConversationPanel();
  else showConversationPanel();
}

/** Opens the panel and focuses its search, which covers all agents. */
export function openConversationSearch() {
  showConversationPanel();
  if (isConversationPanelShown()) searchIn('all agents');
}

export function hideConversationPanel() {
  if (!isConversationPanelShown()) return;
  if (isHeld($('conv-list'))) closeMenu();
  if ($('conv-panel').contains(document.activeElement)) $('btn-conversations').focus();
  setShown(false);
  endSearch();
  clearTimeout(convRefreshTimer);
  $('conv-list').replaceChildren();
}

function showConversationPanel() {
  if (!place.agentId) return;
  showChat();
  if (isConversationPanelShown()) return;
  setShown(true);
  void loadConversationPanel();
}

function setShown(shown: boolean) {
  $('conv-panel').classList.toggle('hidden', !shown);
  $('btn-conversations').ariaExpanded = String(shown);
}

/** Reads the list for the open panel. Meanwhile the known conversations are shown. */
async function loadConversationPanel() {
  const isWanted = beginLoad();
  reading = 'under way';
  $('conv-panel').focus();
  renderConversations();
  const outcome = await readListAndGroups();
  if (!isWanted()) return;
  reading = outcome;
  renderConversations();
  scheduleConversationRefresh();
}

/** Reads the list again without showing progress. If that fails, the list stays as it is. */
export async function refreshConversationPanel() {
  if (!isConversationPanelShown()) return;
  const here = stillHere('agent');
  if ((await readListAndGroups()) === 'done' && here()) reading = 'done';
  renderConversations();
  scheduleConversationRefresh();
}

const readListAndGroups = () =>
  Promise.all([readConversations(), loadSidebarGroups()]).then(
    () => 'done' as const,
    (failure: unknown) => ({ failure }),
  );

/** Refreshes the list when a run begins: without a working conversation it doesn't refresh regularly. */
function showRunThatBegan() {
  const { runId } = state.run;
  if (runId && runId !== lastRunId) void refreshConversationPanel();
  lastRunId = runId;
}

/** Refreshes the list regularly while a conversation is working or waiting. */
function scheduleConversationRefresh() {
  clearTimeout(convRefreshTimer);
  const isLive = listedConversations().some(({ live_state }) =>
    ['working', 'waiting'].includes(live_state ?? ''),
  );
  if (isLive && isConversationPanelShown())
    convRefreshTimer = window.setTimeout(refreshConversationPanel, refreshEveryMs);
}

export function renderConversations() {
  redrawWhenFree($('conv-list'), paintList);
}

function paintList() {
  if (!isConversationPanelShown() || isSearching()) return;
  const [panel, list] = [$('conv-panel'), $('conv-list')];
  const conversations = listedConversations();
  const note = noteInPlaceOfList(conversations.length);
  if (note) {
    if (list.contains(document.activeElement)) panel.focus();
    return list.replaceChildren(note);
  }
  const isFirstSight = !list.querySelector('.conv-item');
  drawSections(list, conversationSections(conversations, sidebarGroups()), actions);
  // focus a row only when the rows first appear: later, the focus could scroll the list away from where the owner is
  if (!isFirstSight || document.activeElement !== panel) return;
  (list.querySelector<HTMLElement>('.conv-item.active') ?? list.querySelector('.conv-item'))?.focus();
}

/** The note in place of the rows; undefined if rows can be shown. They are shown only once the groups are known. */
function noteInPlaceOfList(count: number) {
  if (typeof reading === 'object') return conversationLoadError(reading.failure, loadConversationPanel);
  if (!count && reading === 'done') return el('p', 'empty', t('no_conversations'));
  return count && wereGroupsAsked() ? undefined : loadingNote();
}
