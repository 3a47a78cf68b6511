// The road of one message to the platform. The reply is the run feature's: only its settle ends the busy state.
import { messageOf } from '../../../../shared/error-mark.ts';
import type { ChatStarted, ChatStartInput } from '../../../../shared/records/chat.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { failedBecause } from '../../../words/failure-sentences.ts';
import { lookupLanguage, t } from '../../../words/lookup.ts';
import { isOpen, keptFor, nameConversation, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { changeRun, followStartedRun, restoreActiveRun, setActivity } from '../run/index.ts';
import { appendFailure, transcript } from '../transcript/index.ts';

export interface SendOptions {
  /** The message answers the open question, and may go while the run is still busy. */
  answering?: boolean;
  inputRequestId?: string;
  imageRefs?: string[];
}

export type SendResult = { ok: true; run_id: string } | { ok: false; stale?: true; error: string };

type MoreFields = (options: SendOptions) => Promise<Partial<ChatStartInput>>;

const moreFields: MoreFields[] = [];
const begun = listeners<typeof place>();
/** The rows of a message that wasn't sent; they go when the next one is tried. */
const lastFailure = keptFor('conversation', (): HTMLElement[] => []);

/** A first message has given its conversation an id, wherever the owner is by now. */
export const onConversationBegun = begun.add;

/** `fields` is asked at every send; the message waits for the answer, and it goes along. */
export function addToSend(fields: MoreFields) {
  moreFields.push(fields);
}

/** Sends in the open conversation and never throws. `displayText` is what the owner's bubble shows. */
export async function sendText(
  message: string,
  displayText = '',
  options: SendOptions = {},
): Promise<SendResult> {
  const { agentId, conversationId: sentIn } = place;
  if (!message || !agentId) return { ok: false, error: 'nothing to send' };
  if (state.run.busy && !options.answering) return { ok: false, error: 'busy' };

  const here = stillHere('conversation');
  const withAgent = stillHere('agent');
  /** The agent was opened again before its first conversation existed. Who only began another one stays in that. */
  const isBackAtStart = () => !sentIn && !withAgent() && isOpen(agentId, '');
  const showOwnWords = () => transcript().append({ role: 'user', content: displayText || message });
  for (const row of lastFailure().splice(0)) row.remove();
  const intoLiveRun = state.run.busy;
  if (!intoLiveRun) changeRun({ busy: true, runId: '' });
  // an answer may be refused, so its bubble waits until it is taken
  const bubble = options.answering ? undefined : showOwnWords();
  setActivity(() => t('thinking'));

  try {
    const answer = await qv2Here().sendChat(agentId, await payload(message, options));
    if (answer.error) {
      if (here() && !intoLiveRun) endUnsent();
      return { ok: false, stale: true, error: answer.detail };
    }
    const runId = runOf(answer);
    const conversationId = answer.conversation?.id;
    if (conversationId && !sentIn) begun.tell({ agentId, conversationId });
    if (here()) {
      if (conversationId) nameConversation(conversationId);
      if (!bubble) showOwnWords();
      // once more: the settle of the run that asked may have come in between
      followStartedRun(runId);
      setActivity(() => t('thinking'));
    } else if (conversationId && !state.run.busy) {
      // the owner may have come back before the platform knew of the run
      if (isBackAtStart()) {
        nameConversation(conversationId);
        showOwnWords();
      }
      if (isOpen(agentId, conversationId)) restoreActiveRun({ id: runId });
    }
    return { ok: true, run_id: runId };
  } catch (failure) {
    if (here() && !intoLiveRun) endUnsent();
    if (here() && bubble) showFailure(bubble, failure);
    if (here() && sentIn && isUnsure(failure)) void showWhatArrived();
    return { ok: false, error: messageOf(failure) };
  }
}

async function payload(message: string, options: SendOptions): Promise<ChatStartInput> {
  const { inputRequestId, imageRefs } = options;
  const fields: ChatStartInput = {
    message,
    conversation_id: place.conversationId || undefined,
    ui_language: lookupLanguage(),
    team_mission_input_request_id: inputRequestId || undefined,
    image_refs: imageRefs?.length ? imageRefs : undefined,
  };
  return Object.assign(fields, ...(await Promise.all(moreFields.map((more) => more(options)))));
}

const runOf = (started: ChatStarted) =>
  started.followed_run_id || started.followup_run_id || started.run_id || '';

function endUnsent() {
  changeRun({ busy: false });
  setActivity('');
}

/** The conversation itself tells whether the message is there. */
async function showWhatArrived() {
  const here = stillHere('conversation');
  const answer = await qv2Here()
    .listMessages(place.agentId, place.conversationId)
    .catch(() => undefined);
  if (!answer || !here() || state.run.busy) return; // it stays as it was
  transcript().paint(answer.messages ?? []);
  restoreActiveRun(answer.active_run);
}

function showFailure(bubble: HTMLElement, failure: unknown) {
  bubble.classList.add('unsent');
  const reason = appendFailure(() => failedBecause(`${t('send_error')}:`, failure));
  lastFailure().push(bubble, reason);
}
