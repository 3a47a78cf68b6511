// What Enter does with the content of the box: a message, the answer to a question, or a note into the live run.
import { failureTitle, unansweredText } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { hideNotice, showNotice } from '../../ground/layout/index.ts';
import { keptFor, onPlace, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside, steerRun } from '../run/index.ts';
import { transcript } from '../transcript/index.ts';
import { boxDraft } from './box.ts';
import { drafts } from './drafts.ts';
import { composeOutgoing, outgoingImageRefs } from './outgoing-text.ts';
import { sendText, type SendOptions, type SendResult } from './send-text.ts';

/** How something that waits for the owner's words takes the next message, and hears what became of it. */
type Claim = SendOptions & { onResult?(result: SendResult): void };
/** "hold" leaves the text in the box. */
type SendCheck = () => Claim | 'hold' | undefined;
/** Whether it keeps the note for later. */
type NoteQueue = (writtenIn: typeof place, note: string) => boolean;

const checks: SendCheck[] = [];
let queueNote: NoteQueue = () => false;
const steering = keptFor('conversation', () => ({ underWay: false }));

/** Asked before each send from the box; the first check that answers decides. */
export function checkBeforeSend(check: SendCheck) {
  checks.push(check);
}

/** What becomes of a note that the run can't take. Without a queue it stays where it was written. */
export function queueNotesWith(queue: NoteQueue) {
  queueNote = queue;
}

export function startSending() {
  onPlace('left', () => hideNotice('send-draft'));
}

export async function send() {
  const draft = boxDraft();
  if (draft.attachments.some(({ status }) => status !== 'ready'))
    return sayAside(() => t('attachments_pending'));
  const message = composeOutgoing(draft);
  if (!message || !place.agentId) return;
  const words = draft.text.trim() || message;
  drafts.changed(draft); // a text recalled from the history is no draft yet

  const claim = checks.reduce<ReturnType<SendCheck>>((found, check) => found ?? check(), undefined);
  if (claim === 'hold') return;
  if (state.run.busy && !claim?.answering) {
    // a note is text alone: the content of a file goes with it, and an image would stay behind
    if (outgoingImageRefs(draft).length) return sayAside(() => t('steer_image_waits'));
    return steerFromBox(message);
  }

  const here = stillHere('conversation');
  const leaving = drafts.take();
  hideNotice('send-draft');
  const result = await sendText(message, words, { ...claim, imageRefs: outgoingImageRefs(draft) });
  if (result.ok) leaving.delivered();
  else leaving.giveBack();
  if (!result.ok && here()) {
    const { error } = result;
    showNotice('send-draft', {
      title: () => failureTitle(t('send_error'), error),
      body: () => unansweredText(error)?.text ?? t('draft_send_failed'),
    });
  }
  claim?.onResult?.(result);
}

async function steerFromBox(note: string) {
  const visit = steering();
  if (visit.underWay) return;
  visit.underWay = true;
  const removeFromBox = drafts.lend();
  if (await steerLiveRun(note)) removeFromBox();
  visit.underWay = false;
}

/** Whether the note was taken or queued. Only then does the caller empty the field it came from. */
export async function steerLiveRun(note: string): Promise<boolean> {
  const writtenIn = { ...place };
  const here = stillHere('conversation');
  const { runId } = state.run;
  const steered = await steerRun(note);
  // queued, it would be given twice
  if (steered !== 'taken') return steered === 'refused' && queueNote(writtenIn, note);
  // after the run's settle the platform's own list shows the note
  if (here() && state.run.runId === runId) transcript().append({ role: 'user', content: note });
  return true;
}
