// A conversation in the list, and its menu. The row may outlive the record it was drawn from, so handlers use the id.
import type { ConversationSummary } from '../../../../shared/records/chat.ts';
import { dragAs } from '../../../controls/dragging.ts';
import { menuButton, offerMenu, type MenuEntry, type MenuItem } from '../../../controls/floating-menu.ts';
import { askName } from '../../../controls/name-field.ts';
import { namedMark, ownDirection, pressableRow } from '../../../controls/row-parts.ts';
import { el } from '../../../shared/element.ts';
import { joined } from '../../../words/figures.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { runChannelText } from '../../../words/run-words.ts';
import { place } from '../../ground/place/index.ts';
import { sidebarGroups } from './conversation-groups.ts';
import {
  changeConversation,
  listedConversation,
  listedOf,
  moveConversationTo,
  wantedTitle,
} from './conversation-list.ts';
import { groupOf } from './conversation-sections.ts';

export const DRAG_TYPE = 'application/x-qv-conversation';

const CONV_STATES = new Map<string | undefined, WordKey>([
  ['working', 'nav_working'],
  ['waiting', 'nav_waiting'],
  ['failed', 'nav_failed'],
  ['done', 'nav_done'],
]);

export interface RowActions {
  open(conversationId: string): unknown;
  archive(conversationId: string): unknown;
}

/** An entry for a conversation's menu; `false` if the conversation needs none. */
type MoreEntry = (conv: ConversationSummary, agentId: string) => MenuEntry | false;

const moreEntries: MoreEntry[] = [];

/** Adds another feature's entry between "Archive" and the groups. `entry` is called each time a menu opens. */
export function addToConversationMenu(entry: MoreEntry) {
  moreEntries.push(entry);
}

export function conversationItem(conv: ConversationSummary, actions: RowActions): HTMLElement {
  const { id } = conv;
  const isOpen = id === place.conversationId;
  const isUnread = Boolean(conv.unread) && !isOpen;
  const title = ownDirection('conv-title', conv.title?.trim() || t('no_title'));
  const rename = () => renameConversation(id, title);
  const menu = () => conversationMenu(id, rename, actions);

  const facts = secondLine(conv);
  const unread = isUnread ? [namedMark(el('span', 'conv-unread'), t('nav_unread'))] : [];
  const head = el('div', 'conv-head');
  head.append(conversationState(conv), title, ...unread, menuButton('conv-more', menu));

  const row = pressableRow('conv-item', () => actions.open(id));
  row.dataset.conversationId = id;
  row.classList.toggle('active', isOpen);
  row.classList.toggle('pinned', Boolean(conv.pinned));
  row.classList.toggle('unread', isUnread);
  row.ariaCurrent = isOpen ? 'true' : null;
  row.append(head, facts);
  row.ariaLabelledByElements = [title, ...unread, facts]; // leaves out the label of the menu button
  row.addEventListener('keydown', ({ key }) => key === 'F2' && void rename());
  offerMenu(row, menu);
  dragAs(row, DRAG_TYPE, id);
  return row;
}

function conversationState({ live_state }: ConversationSummary) {
  const word = CONV_STATES.get(live_state);
  if (word) return namedMark(el('span', `conv-state ${live_state}`), t(word));
  const none = el('span', 'conv-state none');
  none.ariaHidden = 'true';
  return none;
}

function secondLine({ live_state, updated_at, created_at, channel }: ConversationSummary) {
  const word = live_state !== 'done' && CONV_STATES.get(live_state);
  const facts = joined(
    word && t(word),
    relTime(updated_at || created_at),
    channel !== 'agent_chat' && runChannelText(channel),
  );
  return el('span', 'conv-when', facts);
}

function conversationMenu(id: string, rename: () => unknown, actions: RowActions): MenuItem[] {
  const conv = listedConversation(id);
  if (!conv) return [];
  return [
    {
      label: t(conv.pinned ? 'nav_unpin' : 'nav_pin'),
      run: () => changeConversation(id, { pinned: !conv.pinned }),
    },
    { label: t('rename'), aside: 'F2', run: rename },
    { label: t('archive'), run: () => actions.archive(id) },
    ...moreEntries.map((entry) => entry(conv, place.agentId)),
    'divider',
    ...groupMenuEntries(conv),
  ];
}

function groupMenuEntries(conv: ConversationSummary): MenuItem[] {
  const groups = sidebarGroups();
  const own = groupOf(conv, groups);
  const labelFor = (name: string) => `${t('grp_move')}: ${name}`;
  return [
    ...groups
      .filter((group) => group !== own || conv.pinned)
      .map(({ id, name }) => ({ label: labelFor(name), run: () => moveConversationTo(conv.id, `g:${id}`) })),
    own !== undefined && { label: labelFor(t('grp_none')), run: () => moveConversationTo(conv.id, 'rest') },
  ];
}

async function renameConversation(id: string, title: HTMLElement) {
  const listed = listedOf();
  const value = wantedTitle(id);
  const name = await askName(title, { value, prompt: t('nav_rename_prompt'), maxLength: 200 });
  if (name && name !== value) await changeConversation(id, { title: name }, listed);
}
