import { isOwnChat } from '../../../shared/own-chat.ts';
import { listIn } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { Live } from '../page/routes.ts';
import { str } from '../page/text.ts';

/** The conversation that a command to this agent continues; empty if there is none. Read once, then kept. */
export async function convLookup(agentId: string): Promise<string> {
  if (convLocal()) return '';
  const known = S.conv.get(agentId);
  if (known) return known;
  const looking = S.convLook.get(agentId) ?? look(agentId);
  S.convLook.set(agentId, looking);
  return looking;
}

async function look(agentId: string): Promise<string> {
  try {
    const own = listIn(await Live.conversations(agentId), 'conversations').find(isOwnChat);
    if (own && !S.conv.has(agentId)) S.conv.set(agentId, str(own.id));
  } catch {
    S.convLook.delete(agentId); // the next command asks again
  }
  return S.conv.get(agentId) ?? '';
}
