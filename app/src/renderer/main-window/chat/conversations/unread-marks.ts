// Tells the platform which conversations the owner has read, so that they are marked as read on all devices.
import { isChatShown, onMainArea } from '../../ground/layout/index.ts';
import { onPlace, place, whenSettled } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { markRead, onConversationsChanged } from './conversation-list.ts';

export function startUnreadMarks() {
  onPlace('entered', readOpenConversation);
  onConversationsChanged(readOpenConversation);
  onMainArea(readOpenConversation);
  document.addEventListener('visibilitychange', readOpenConversation);
  // the platform marks every reply as unread, even one that the owner watched arriving, so the conversation is marked
  // as read if it is in sight
  whenSettled.fill('readMark', () => {
    const conv = openRecord();
    if (conv) conv.unread = true;
    if (isInSight()) markConversationRead();
  });
}

const openRecord = () => state.openAgent.conversations.find(({ id }) => id === place.conversationId);

const isInSight = () => !document.hidden && isChatShown();

function readOpenConversation() {
  if (openRecord()?.unread && isInSight()) markConversationRead();
}

function markConversationRead() {
  const conv = openRecord();
  if (conv) conv.unread = false;
  markRead(place.conversationId);
}
