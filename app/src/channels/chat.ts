/** What the owner writes: messages that are sent, and drafts that are not yet. */
import { startChat, type WorkPlaces } from '../runs/chat-start.ts';
import { composerDrafts, draftOwner } from '../session/composer-drafts.ts';
import { answer } from './registry.ts';

export function registerChatChannels(workPlaces: WorkPlaces) {
  answer('chat:send', (agentId, input) => startChat(agentId, input, workPlaces));
  answer('draft:read', (account, agent, conversation) =>
    composerDrafts().read(draftOwner(account), agent, conversation),
  );
  answer('draft:write', (account, agent, conversation, text) =>
    composerDrafts().write(draftOwner(account), agent, conversation, text),
  );
}
