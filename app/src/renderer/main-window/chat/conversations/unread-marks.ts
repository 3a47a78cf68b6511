// Tells the platform what the owner has read, so that the mark goes on all their devices.
import { isChatShown, onMainArea } from '../../ground/layout/index.ts';
import { onPlace, place, whenSettled } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { markRead, onConversationsChanged } from './conversation-list.ts';

export function startUnreadMarks() {
  onPlace('entered', readOpenConversation);
  onConversationsChanged(readOpenConversation);
  onMainArea(readOpenConversation);
  document.addEventListener('visibilitychange', readOpenConversation);
  // the platform takes every reply for unread, also one that the owner watched coming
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
