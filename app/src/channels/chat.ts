/** What the owner writes: messages that are sent, and drafts that are not yet. */
import { randomUUID } from 'node:crypto';
import { tellWindow } from '../foundation/event-hub.ts';
import { sentMessage, startChat, type WorkPlaces } from '../runs/chat-start.ts';
import { composerDrafts, draftOwner } from '../session/composer-drafts.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { BEGUN, type ChatStartInput } from '../shared/records/chat.ts';
import { answer } from './registry.ts';

/** A page without conversations begins one: the window shows it as on its way, like its own. */
async function startElsewhere(agentId: string, input: ChatStartInput, workPlaces: WorkPlaces) {
  const owner = draftOwner(loadConfig().owner_id ?? '');
  const { id = randomUUID() } = input;
  const begun = BEGUN + id;
  composerDrafts().leaves(owner, agentId, begun, id, input.message);
  tellWindow('message:leaves', id);
  try {
    return await startChat(agentId, { ...input, id, begun }, workPlaces);
  } finally {
    composerDrafts().hasLeft(owner, id);
  }
}

export function registerChatChannels(workPlaces: WorkPlaces) {
  answer('chat:send', (agentId, input) =>
    input.conversation_id || input.begun
      ? startChat(agentId, input, workPlaces)
      : startElsewhere(agentId, input, workPlaces),
  );
  answer('draft:read', (account, agent, conversation) =>
    composerDrafts().read(draftOwner(account), agent, conversation),
  );
  answer('draft:write', (account, agent, conversation, text) =>
    composerDrafts().write(draftOwner(account), agent, conversation, text),
  );
  answer('draft:leaves', (account, { agentId, conversation, id, text }) =>
    composerDrafts().leaves(draftOwner(account), agentId, conversation, id, text),
  );
  answer('draft:has-left', (account, id) => composerDrafts().hasLeft(draftOwner(account), id));
  answer('draft:leaving', (account) => composerDrafts().leaving(draftOwner(account)));
  answer('chat:sent', sentMessage);
}
