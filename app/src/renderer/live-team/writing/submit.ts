// Sends what the owner has written in a text box. Once the platform has accepted it, its conversation is shown.
import { listeners } from '../../shared/listeners.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import type { Conversation } from '../live-model/mission-records.ts';
import { S } from '../live-model/store.ts';
import { takeMessageId } from '../missions/returned-messages.ts';
import { sendCommand, sendCommandWhen, type Sent } from '../missions/sending.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { desktop } from '../page/environment.ts';
import { canConverse, convOpen, newConversation } from './conversation.ts';
import { keepDraft } from './drafts.ts';
import { attBusy, attGoing, attNothing, attSent, type FileRecord } from './message-files.ts';
import { attLater, outgoing, type ReadyAction } from './outgoing.ts';

/** The content of a text box. */
interface Written {
  text: string;
  act?: ReadyAction;
}

/** A message that the owner has sent and that the platform hasn't accepted yet. */
interface OnTheWay {
  id: string;
  agentId: string;
  text: string;
  /** True while the message waits for its files, which the platform is still turning into text. */
  isQueued: boolean;
  conversation: Conversation;
}

export const onTheWay = new Set<OnTheWay>();
/** Tells that a message was added to `onTheWay`, has changed there, or was removed. */
export const onTheWayChanged = listeners<OnTheWay>();

/** The conversation that the owner goes on with: one whose first message is still on its way, else the last known one. */
export function lastConversation(agentId: string): Conversation {
  const begun = [...onTheWay].findLast((one) => one.agentId === agentId && !one.conversation.id);
  return begun?.conversation ?? { id: S.conv.get(agentId) ?? '', isNew: false };
}

/** Shows a refusal in the open conversation. False if that conversation is with another agent. */
let showInPanel = (_agentId: string, _error: string) => false;
export const showRefusalsWith = (panel: typeof showInPanel) => void (showInPanel = panel);

/** Sends the content of a text box. If there is nothing to send, returns false and the text box keeps its content. */
export function convSubmit(
  agentId: string,
  written: Written,
  useConv: boolean,
  conversation = useConv ? lastConversation(agentId) : newConversation(),
): boolean {
  const { text, act } = written;
  if (attBusy(agentId)) {
    const later = attLater(agentId, text, act);
    if (!later) return false;
    const id = takeMessageId(agentId);
    const message = { id, agentId, text: later.preview, isQueued: true, conversation };
    showAsSent(message);
    void later.ready.then((ready) => {
      Object.assign(message, { isQueued: false, text: ready?.text || message.text });
      onTheWayChanged.tell(message);
    });
    const sending = sendCommandWhen(
      agentId,
      { useConv, waitsForEarlier: true },
      { ...later, id, conversation },
    );
    void settle(message, written, later.files, sending);
    return true;
  }
  const message = outgoing(agentId, text, act);
  if (!message.text) {
    attNothing(agentId);
    return false;
  }
  attGoing(agentId, message.files, true);
  const { hint, files } = message;
  const id = takeMessageId(agentId);
  const options = { id, files: message, hint, typed: message.written, conversation };
  const sending = sendCommand(agentId, message.text, useConv, options);
  const one = { id, agentId, text: message.text, isQueued: false, conversation };
  showAsSent(one);
  void settle(one, written, files, sending);
  return true;
}

/**
 * Shows a message that was just sent. On the site the panel shows it at once; in the app the chat opens once the
 * platform has accepted it, if the owner still waits for that.
 */
function showAsSent(message: OnTheWay) {
  const { agentId, isQueued, conversation } = message;
  onTheWay.add(message);
  if (!desktop && canConverse()) convOpen(agentId, '', { sent: conversation, focus: true });
  else if (isQueued) toast(t('att_wait'));
  onTheWayChanged.tell(message);
}

async function settle(
  message: OnTheWay,
  { text, act }: Written,
  files: FileRecord[],
  sending: Promise<Sent>,
) {
  const { id, agentId } = message;
  // the chat opens only if the owner still waits for it: otherwise it could switch to this agent while the owner writes
  // to another one
  const hasWaited = ownerWaits({ inWindow: true });
  const sent = await sending;
  onTheWay.delete(message);
  if (sent === true) {
    attSent(agentId, files);
    const convId = S.conv.get(agentId);
    if (convId && desktop && hasWaited()) convOpen(agentId, convId);
  } else {
    if (sent.error && !showInPanel(agentId, sent.error)) toast(sent.error);
    attGoing(agentId, files, false);
    keepDraft(agentId, id, text, act);
  }
  onTheWayChanged.tell(message);
}
