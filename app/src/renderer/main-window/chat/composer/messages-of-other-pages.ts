// Messages that another page of the app, or this one before a restart, has sent and the platform hasn't answered yet.
// This page shows them as being sent.
import type { LeavingMessage } from '../../../../shared/records/chat.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { isBegun, isOpen, onRenamed, rename } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { renderStart } from '../transcript/index.ts';
import { account, drafts } from './drafts.ts';
import { isFromHere, endSending, trackSending } from './messages-being-sent.ts';
import { resumeQueues } from './queue/message-queue.ts';
import { attachmentsOf } from './outgoing-text.ts';
import { endUnsent, hasArrived } from './send-text.ts';

/** True once the messages from before a restart were looked for. This isn't repeated when the owner signs in again. */
let isTakenUp = false;

/**
 * Shows messages that other pages send, or that were being sent before a restart. Call it after the `start…` functions
 * of the main window's other parts: what they do at a sign-in has to come first.
 */
export function showMessagesOfOtherPages() {
  whenSignedIn(() => requestIdleCallback(() => void takeUp(), { timeout: 2000 }), { afterMainView: true });
  qv2.onMessageLeaves((id) => void takeUpNew(id).catch(notTakenUp));
}

async function takeUp() {
  const known = isTakenUp ? undefined : takeUpLeft().catch(notTakenUp);
  isTakenUp = true;
  await known;
  resumeQueues();
}

const notTakenUp = (failure: unknown) => console.error('A message on its way is not shown', failure);

/** Shows a message that another open page sends. If sending fails, that page puts the text back into its text box. */
async function takeUpNew(id: string) {
  const one = (await qv2.messagesLeaving(account())).find((other) => other.id === id);
  if (!one) return;
  await hearRest(one, true);
  // the main process may forget the message now, because the messages queued behind it have already got the id of the
  // new conversation
  await qv2.draftHasLeft(account(), id);
}

/**
 * Shows messages that were being sent when the app was restarted. If one of them didn't arrive, its text becomes a
 * draft again.
 */
async function takeUpLeft() {
  const left = (await qv2.messagesLeaving(account())).filter(({ id }) => !isFromHere(id));
  const unnamed = new Map(
    left.filter(({ conversation }) => isBegun(conversation)).map((one) => [one.conversation, one.agentId]),
  );
  onRenamed(({ from }) => void unnamed.delete(from));
  await Promise.all(left.filter(({ id }) => id).map(giveBackUnlessSent));
  // the conversation never began: its text moves to the agent's next new conversation, unless that has a draft already
  for (const [from, agentId] of unnamed) {
    const isFree = !(await drafts.hasDraft({ agentId, conversationId: '' }));
    if (isFree) rename({ agentId, from, to: '' });
    else await drafts.hasDraft({ agentId, conversationId: from });
  }
}

async function giveBackUnlessSent(left: LeavingMessage) {
  const { agentId, conversation, arrived } = await hearRest(left, false);
  const place = { agentId, conversationId: conversation };
  await drafts.hasDraft(place);
  // if the app was killed right after sending had failed, the text is already in the draft again
  if (!arrived && drafts.idAt(place) !== left.id)
    drafts.add(place, left.text, { attachments: attachmentsOf(left.files), message: left.id });
  await qv2.draftHasLeft(account(), left.id);
}

const lookMs = 1500;

const isThereWithin = (ms: number, answer: Promise<unknown>) =>
  Promise.race([answer.then(() => true), new Promise<false>((resolve) => setTimeout(resolve, ms, false))]);

async function hearRest({ id, agentId, conversation, text }: LeavingMessage, isFollowed: boolean) {
  const kind = isBegun(conversation) ? 'message' : 'correction';
  const what = { id, agentId, conversation, message: text, words: text, kind } as const;
  const heard = qv2.sentMessage(id);
  // if the outcome is known within a moment, no bubble is drawn: the conversation may already show the message
  const isKnown = !isFollowed && (await isThereWithin(lookMs, heard));
  const one = isKnown ? { ...what, at: Date.now() } : trackSending(what);
  const { arrived, ...run } = await heard;
  if (arrived) hasArrived(one, run, { isFollowed });
  else {
    endSending(one, { hasFailed: true });
    one.bubble?.remove();
    endUnsent(one);
    if (isBegun(one.conversation) && isOpen(agentId, one.conversation)) renderStart();
  }
  return { ...one, arrived };
}
