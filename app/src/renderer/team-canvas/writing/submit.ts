// The one send of the boxes. Once a command is accepted, the place where the owner talks to agents follows it.
import { S } from '../live-model/store.ts';
import { sendCommand, sendCommandWhen, type Sent } from '../missions/sending.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { canConverse, convOpen } from './conversation.ts';
import { keepDraft } from './drafts.ts';
import { attBusy, attGoing, attNothing, attSent, type FileRecord } from './message-files.ts';
import { attLater, outgoing, type ReadyAction } from './outgoing.ts';

/** What a box holds. */
export interface Written {
  text: string;
  act?: ReadyAction;
}

/** False when there is nothing to send; the box then keeps what it has. */
export function convSubmit(agentId: string, written: Written, useConv: boolean): boolean {
  const { text, act } = written;
  if (attBusy(agentId)) {
    const later = attLater(agentId, text, act);
    if (!later) return false;
    toast(t('att_wait'));
    void settle(agentId, written, later.files, sendCommandWhen(agentId, later.ready, useConv));
    return true;
  }
  const message = outgoing(agentId, text, act);
  if (!message.text) {
    attNothing(agentId);
    return false;
  }
  attGoing(agentId, message.files, true);
  const { hint, files } = message;
  void settle(agentId, written, files, sendCommand(agentId, message.text, useConv, { files: message, hint }));
  return true;
}

async function settle(agentId: string, { text, act }: Written, files: FileRecord[], sending: Promise<Sent>) {
  const sent = await sending;
  if (sent === true) {
    attSent(agentId, files);
    const convId = S.conv.get(agentId);
    if (convId && canConverse()) convOpen(agentId, convId);
    return;
  }
  if (sent.error) toast(sent.error);
  attGoing(agentId, files, false);
  keepDraft(agentId, text, act);
}
