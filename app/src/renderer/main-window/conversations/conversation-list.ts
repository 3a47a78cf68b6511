// The open agent's conversations, in a panel that drops over the chat.
import type { ConversationSummary } from '../../../shared/chat-records.ts';
import { walkByArrows } from '../../shared/arrow-keys.ts';
import { $, el } from '../../shared/element.ts';
import { qv2 } from '../../shared/qv2.ts';
import { markOpenRow, replaceRows } from '../../shared/replace-rows.ts';
import { failedNote, loadingNote } from '../../words/load-notes.ts';
import { t } from '../../words/lookup.ts';
import { relTime } from '../../words/relative-time.ts';
import { onPlace, place, stillHere, whenSettled } from '../place/index.ts';
import { state } from '../window-state.ts';

let onOpen: (conversationId: string) => unknown;

export function startConversationList(given: { onOpen: typeof onOpen }) {
  onOpen = given.onOpen;
  $('btn-conversations').onclick = () => (isShown() ? hideConversationPanel() : showConversationPanel());
  $('btn-close-conv').onclick = hideConversationPanel;
  // a sheet, a dialog or a menu lies above the panel, and its Escape is not ours
  document.addEventListener('keydown', ({ key, defaultPrevented }) => {
    const isCovered = document.querySelector('dialog:modal, [popover=auto]:popover-open');
    if (key === 'Escape' && !defaultPrevented && !isCovered) hideConversationPanel();
  });
  walkByArrows($('conv-list'), '.conv-item');

  const markDrawnRows = () => markOpenConversation($('conv-list').querySelectorAll('.conv-item'));
  onPlace('entered', markDrawnRows);
  onPlace('named', markDrawnRows);
  onPlace('business', hideConversationPanel);
  whenSettled.fill('conversationList', () => {
    if (isShown()) void loadConversationPanel({ quiet: true });
  });
  window.addEventListener('desktop-language-change', () => {
    if (isShown() && state.openAgent.conversations.length) renderConversations();
  });
}

/** The open agent's newest conversations, newest first. They are kept in the window's state. */
export async function readConversations(): Promise<ConversationSummary[]> {
  const { openAgent } = state;
  const { conversations } = await qv2.listConversations(place.agentId);
  return (openAgent.conversations = conversations ?? []);
}

export function hideConversationPanel() {
  if ($('conv-panel').contains(document.activeElement)) $('btn-conversations').focus();
  setShown(false);
  $('conv-list').replaceChildren();
}

function showConversationPanel() {
  setShown(true);
  void loadConversationPanel();
  const panel = $('conv-panel');
  const row = panel.querySelector<HTMLElement>('.conv-item.active') ?? panel.querySelector('.conv-item');
  (row ?? panel).focus();
}

const isShown = () => !$('conv-panel').classList.contains('hidden');

function setShown(shown: boolean) {
  $('conv-panel').classList.toggle('hidden', !shown);
  $('btn-conversations').ariaExpanded = String(shown);
}

/** What is known already shows while the list is read. A quiet load that fails leaves the list as it is. */
async function loadConversationPanel({ quiet = false } = {}) {
  const here = stillHere('agent');
  if (state.openAgent.conversations.length) renderConversations();
  else if (!quiet) $('conv-list').replaceChildren(loadingNote());
  try {
    await readConversations();
    if (here() && isShown()) renderConversations();
  } catch (failure) {
    if (quiet || !here() || !isShown()) return;
    $('conv-list').replaceChildren(failedNote(failure, showConversationPanel, 'conversations_load_failed'));
  }
}

function renderConversations() {
  const rows = state.openAgent.conversations.map(conversationItem);
  markOpenConversation(rows);
  replaceRows(
    $('conv-list'),
    rows.length ? rows : [el('p', 'empty', () => t('no_conversations'))],
    'conversationId',
  );
}

function conversationItem({ id, title, updated_at, created_at }: ConversationSummary) {
  const name = el('span', 'conv-title', title?.trim() || t('no_title'));
  name.dir = 'auto';
  const row = el('button', 'list-row conv-item');
  row.type = 'button';
  row.dataset.conversationId = id;
  row.append(name, el('span', 'conv-when', relTime(updated_at || created_at)));
  row.onclick = () => void onOpen(id);
  return row;
}

function markOpenConversation(rows: Iterable<HTMLElement>) {
  markOpenRow(rows, 'conversationId', place.conversationId);
}
