/** Messages to agents, and unsent drafts. */
import { randomUUID } from 'node:crypto';
import { tellWindow } from '../foundation/event-hub.ts';
import { api } from '../platform/client.ts';
import { sentMessage, startChat, steerRun, type WorkPlaces } from '../runs/chat-start.ts';
import { keepMessage, messageIsBack, messagesOf, shownOf } from '../runs/messages.ts';
import { composerDrafts, draftOwner } from '../session/composer-drafts.ts';
import { route } from '../shared/platform-path.ts';
import {
  BEGUN,
  type ChatStartInput,
  type ConversationMessages,
  type LeavingMessage,
} from '../shared/records/chat.ts';
import { answer } from './registry.ts';

const keep = (message: LeavingMessage) => keepMessage({ ...message, writtenIn: 'chat' });

/** Sends a message that was written in the launcher, in a new conversation. The main window shows it like any other. */
async function startElsewhere(agentId: string, input: ChatStartInput, workPlaces: WorkPlaces) {
  const { id = randomUUID(), message } = input;
  const begun = BEGUN + id;
  keep({ id, agentId, conversation: begun, text: message, files: [] });
  tellWindow('message:leaves', id);
  try {
    return await startChat(agentId, { ...input, id, begun }, workPlaces);
  } catch (failure) {
    messageIsBack(id);
    throw failure;
  }
}

async function messagesIn(agentId: string, conversation: string): Promise<ConversationMessages> {
  const path = route`/api/agents/${agentId}/conversations/${conversation}/messages?limit=120`;
  const there = await api<ConversationMessages>('GET', path);
  return { ...there, sentFromHere: shownOf(agentId, conversation, there.messages) };
}

function leaving(owner: string): LeavingMessage[] {
  composerDrafts().takeMessages(owner).forEach(keep);
  return [...(messagesOf('chat') as LeavingMessage[]), ...composerDrafts().unnamed(owner)];
}

export function registerChatChannels(workPlaces: WorkPlaces) {
  answer('chat:send', (agentId, input) =>
    input.conversation_id || input.begun
      ? startChat(agentId, input, workPlaces)
      : startElsewhere(agentId, input, workPlaces),
  );
  answer('runs:steer', steerRun);
  answer('agents:messages', messagesIn);
  answer('draft:read', (account, agent, conversation) =>
    composerDrafts().read(draftOwner(account), agent, conversation),
  );
  answer('draft:write', (account, ...draft) => composerDrafts().write(draftOwner(account), ...draft));
  answer('draft:leaves', (account, message) => void (draftOwner(account) && keep(message)));
  answer('draft:has-left', (account, id) => void (draftOwner(account) && messageIsBack(id)));
  answer('draft:leaving', (account) => leaving(draftOwner(account)));
  answer('chat:sent', sentMessage);
}
