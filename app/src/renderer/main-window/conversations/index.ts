// The open agent's conversations: opening one, beginning one, and the list that leads to the older ones.
import './conversations.css';
import { destinations } from '../layout/index.ts';
import { startConversationList } from './conversation-list.ts';
import { newConversation, openConversation } from './open-conversation.ts';

export { goToConversation, newConversation, openConversation, selectAgent } from './open-conversation.ts';

export function startConversations() {
  startConversationList({ onOpen: openConversation });
  destinations.offer('btn-new-chat', newConversation);
}
