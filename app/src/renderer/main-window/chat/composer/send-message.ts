// What Enter does with the content of the box: a message, the answer to a question, or a correction of the live run.
import { MOST_PICTURES } from '../../../../shared/records/chat.ts';
import { failureTitle, unansweredText } from '../../../words/failure-sentences.ts';
import { t, tf } from '../../../words/lookup.ts';
import { businesses } from '../../ground/businesses/index.ts';
import { hideNotice, showNotice } from '../../ground/layout/index.ts';
import { isOpen, onPlace, openKeys, place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside, steerRun } from '../run/index.ts';
import { boxDraft } from './box.ts';
import type { Leaving } from './draft-keeper.ts';
import { drafts } from './drafts.ts';
import { noteQueue } from './note-queue.ts';
import { isDelivered, isOver, leaves } from './on-its-way.ts';
import { composeOutgoing, outgoingImageRefs } from './outgoing-text.ts';
import { sendText, tellElsewhere, type SendOptions, type SendResult } from './send-text.ts';

/** How something that waits for the owner's words takes the next message, and hears what became of it. */
type Claim = SendOptions & { onResult?(result: SendResult): void };
/** "hold" leaves the text in the box. */
type SendCheck = () => Claim | 'hold' | undefined;

const checks: SendCheck[] = [];

/** Asked before each send from the box; the first check that answers decides. */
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
  // those of a message that came back may have joined others
  if (imageRefs.length > MOST_PICTURES) return sayAside(() => tf('attach_too_many', { most: MOST_PICTURES }));
  const message = composeOutgoing(draft);
  if (!message || !place.agentId) return;
  const words = draft.text.trim() || message;
  drafts.changed(draft); // a text recalled from the history is no draft yet

  const claim = checks.reduce<ReturnType<SendCheck>>((found, check) => found ?? check(), undefined);
  if (claim === 'hold') return;
  const isCorrection = state.run.busy && !claim?.answering;
  // a note is text alone: the content of a file goes with it, and an image would stay behind
  if (isCorrection && imageRefs.length) return sayAside(() => t('steer_image_waits'));

  const id = drafts.idAt(openKeys());
  if (!claim && !imageRefs.length && noteQueue.isAhead(openKeys())) {
    const writtenIn = openKeys();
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

/** Whether the note was taken or queued. Only then does the caller empty the field it came from. */
export async function steerLiveRun(note: string, id: string = crypto.randomUUID()): Promise<boolean> {
  const business = businesses.selected;
  const { steered, agentId, conversation } = await steerInSight(note, id);
  if (steered === 'taken') return true;
  // unsure, it might be given twice
  return steered === 'refused' && noteQueue.takes({ agentId, conversationId: conversation }, note, business);
}

/** The note stands in its conversation, wherever the owner looks, unless the run doesn't take it. */
export async function steerInSight(note: string, id: string = crypto.randomUUID()) {
  const { agentId, conversationId: conversation } = openKeys();
  const one = leaves({ id, agentId, conversation, message: note, words: note, kind: 'correction' });
  const { steered, failure } = await steerRun(note, id);
  if (steered === 'taken') isDelivered(one);
  else isOver(one, { hasFailed: steered === 'unsure' });
  if (steered !== 'taken') one.bubble?.remove();
  if (steered === 'unsure' && !isOpen(agentId, one.conversation)) tellElsewhere(one, failure);
  return { ...one, steered };
}
