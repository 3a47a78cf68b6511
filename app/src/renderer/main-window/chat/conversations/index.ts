// The open agent's conversations: opening and beginning one, and the panel that lists, groups and searches them.
import './conversations.css';
import { destinations, VIEW_REFRESH } from '../../ground/layout/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { archiveConversation, endUndo } from './archive-with-undo.ts';
import { openConversationArchive } from './archived-conversations.ts';
import {
  openConversationSearch,
  renderConversations,
  startConversationPanel,
  toggleConversationPanel,
} from './conversation-panel.ts';
import { startConversationSearch } from './conversation-search.ts';
import { newConversation, openAtMessage, openConversation, pickUpRun } from './open-conversation.ts';
import { startUnreadMarks } from './unread-marks.ts';

export { archiveRow } from './archive-row.ts';
export { listedConversation, type ConversationList } from './conversation-list.ts';
export { hideConversationPanel } from './conversation-panel.ts';
export { addToConversationMenu } from './conversation-row.ts';
export {
  catchUpWith,
  goToConversation,
  loadIntoChat,
  openConversation,
  selectAgent,
} from './open-conversation.ts';

export function startConversations() {
  startUnreadMarks();
  startConversationPanel({ open: openConversation, archive: archiveConversation });
  startConversationSearch({ openHit: openAtMessage, showList: renderConversations });
  onPlace('business', endUndo);
  whenSignedIn(pickUpRun, { afterMainView: false });
  destinations.offer('btn-new-chat', newConversation);
  destinations.offer('btn-conversations', toggleConversationPanel);
  destinations.offer('btn-search-conversations', openConversationSearch);
  destinations.offer('btn-conversation-archive', openConversationArchive);
  VIEW_REFRESH.arch_title = openConversationArchive;
}
