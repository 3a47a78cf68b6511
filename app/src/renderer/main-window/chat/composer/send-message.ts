// What Enter does with the text box: send a message, answer a question, or correct the live run.
import { MOST_PICTURES } from '../../../../shared/records/chat.ts';
import { failureTitle, unansweredText } from '../../../words/failure-sentences.ts';
import { t, tf } from '../../../words/lookup.ts';
import { businesses } from '../../ground/businesses/index.ts';
import { hideNotice, showNotice } from '../../ground/layout/index.ts';
import { isOpen, onPlace, openPlaceKeys, place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside, steerRun } from '../run/index.ts';
import { boxDraft } from './box.ts';
import type { Leaving } from './draft-keeper.ts';
import { drafts } from './drafts.ts';
import { noteQueue } from './note-queue.ts';
import { markDelivered, endSending, trackSending } from './messages-being-sent.ts';
import { composeOutgoing, outgoingImageRefs } from './outgoing-text.ts';
import { sendText, tellElsewhere, type SendOptions, type SendResult } from './send-text.ts';

/** Returned by a feature that takes the message itself, such as an open question. `onResult` gets the outcome. */
type Claim = SendOptions & { onResult?(result: SendResult): void };
/** Decides before a message is sent: a claim takes it, "hold" keeps it in the box, undefined lets it pass. */
type SendCheck = () => Claim | 'hold' | undefined;

const checks: SendCheck[] = [];

/** Adds a check that runs before each message from the box is sent. The first check that returns something decides. */
export function checkBeforeSend(check: SendCheck) {
  checks.push(check);
}

export function startSending() {
  onPlace('left', () => hideNotice('send-draft'));
}

export async function send() {
  const draft = boxDraft();
  if (draft.attachments.some(({ status }) => status !== 'ready'))
    return sayAside(() => t('attachments_pending'));
  const imageRefs = outgoingImageRefs(draft);
  // there may be too many pictures if a message that couldn't be sent has returned to a draft with pictures of its own
  if (imageRefs.length > MOST_PICTURES) return sayAside(() => tf('attach_too_many', { most: MOST_PICTURES }));
  const message = composeOutgoing(draft);
  if (!message || !place.agentId) return;
  const words = draft.text.trim() || message;
  drafts.changed(draft); // text recalled from the history isn't stored as a draft yet

  const claim = checks.reduce<ReturnType<SendCheck>>((found, check) => found ?? check(), undefined);
  if (claim === 'hold') return;
  const isCorrection = state.run.busy && !claim?.answering;
  // a correction is text only: file contents are part of it, but images would be lost
  if (isCorrection && imageRefs.length) return sayAside(() => t('steer_image_waits'));

  const id = drafts.idAt(openPlaceKeys());
  if (!claim && !imageRefs.length && noteQueue.isAhead(openPlaceKeys())) {
    const writtenIn = openPlaceKeys();
    const leaving = drafts.take(id);
    return noteQueue.takes(writtenIn, message, businesses.selected)
      ? leaving.delivered()
      : leaving.giveBack();
  }
  if (isCorrection) return correct(message, id, drafts.take(id));

  const sending = sendText(message, words, { ...claim, imageRefs, id });
  const leaving = drafts.take(id);
  hideNotice('send-draft');
  const result = await sending;
  if (result.ok) leaving.delivered();
  else leaving.giveBack();
  if (!result.ok && leaving.isShown()) {
    const { error } = result;
    showNotice('send-draft', {
      title: () => failureTitle(t('send_error'), error),
      body: () => unansweredText(error)?.text ?? t('draft_send_failed'),
    });
  }
  claim?.onResult?.(result);
}

async function correct(note: string, id: string, leaving: Leaving) {
  if (await steerLiveRun(note, id)) leaving.delivered();
  else leaving.giveBack();
}

/** Sends a correction to the live run. True if it was taken or queued: only then may its field be emptied. */
export async function steerLiveRun(note: string, id: string = crypto.randomUUID()): Promise<boolean> {
  const business = businesses.selected;
  const { steered, agentId, conversation } = await steerInSight(note, id);
  if (steered === 'taken') return true;
  // if it is unclear whether the run took the correction, it isn't queued, as it might arrive twice
  return steered === 'refused' && noteQueue.takes({ agentId, conversationId: conversation }, note, business);
}

/** Sends a correction to the live run, and shows it in its conversation unless the run doesn't take it. */
export async function steerInSight(note: string, id: string = crypto.randomUUID()) {
  const { agentId, conversationId: conversation } = openPlaceKeys();
  const one = trackSending({ id, agentId, conversation, message: note, words: note, kind: 'correction' });
  const { steered, failure } = await steerRun(note, id);
  if (steered === 'taken') markDelivered(one);
  else endSending(one, { hasFailed: steered === 'unsure' });
  if (steered !== 'taken') one.bubble?.remove();
  if (steered === 'unsure' && !isOpen(agentId, one.conversation)) tellElsewhere(one, failure);
  return { ...one, steered };
}
