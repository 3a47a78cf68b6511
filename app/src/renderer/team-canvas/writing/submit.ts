// The one send of the boxes. Once a command is accepted, the place where the owner talks to agents follows it.
import { S } from '../live-model/store.ts';
import { sendCommand } from '../missions/sending.ts';
import { toast } from '../page/toasts.ts';
import { canConverse, convOpen } from './conversation.ts';
import type { Outgoing } from './outgoing.ts';

export async function convSubmit(agentId: string, message: Outgoing, useConv: boolean) {
  const { text, own, hint } = message;
  const sent = await sendCommand(agentId, text, useConv, { files: message, hint });
  if (sent === true) {
    const convId = S.conv.get(agentId);
    if (convId && canConverse()) convOpen(agentId, convId);
    return;
  }
  if (sent.error) toast(sent.error);
  keepDraft(agentId, own || text);
}

/** What couldn't be sent is there when the agent is chosen again, unless something newer is. */
export function keepDraft(agentId: string, text: string) {
  if (!S.drafts.get(agentId)) S.drafts.set(agentId, text);
}
