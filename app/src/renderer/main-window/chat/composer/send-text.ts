// Sends one message to the platform. The result goes to the message's conversation, even if another one is open by
// then. `run/` shows the reply, and ends the busy state once the run has ended.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { messageOf } from '../../../../shared/error-mark.ts';
import type { ChatStarted, ChatStartInput, SentMessage } from '../../../../shared/records/chat.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { failedBecause, friendlyError } from '../../../words/failure-sentences.ts';
import { joined } from '../../../words/figures.ts';
import { lookupLanguage, t } from '../../../words/lookup.ts';
import { businesses, qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { hideNotice, showNotice } from '../../ground/layout/index.ts';
import {
  agentName,
  beginConversation,
  conversationKey,
  isBegun,
  isOpen,
  stateOfVisit,
  newestSought,
  onPlace,
  openPlaceKeys,
  place,
  rename,
  stillHere,
} from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { changeRun, followStartedRun, restoreActiveRun, setActivity } from '../run/index.ts';
import { appendFailure, transcript } from '../transcript/index.ts';
import type { DraftPlace } from './draft-keeper.ts';
import { drafts } from './drafts.ts';
import { joinRun, runThatRefused } from './join-live-run.ts';
import { noteQueue } from './note-queue.ts';
import { markDelivered, isOpenRead, endSending, trackSending, type Outgoing } from './messages-being-sent.ts';
import { notePictures, picturesSentWith } from './sent-pictures.ts';

export interface SendOptions {
  /** True if the message answers the open question, so that it may be sent during a run. */
  answering?: boolean;
  inputRequestId?: string;
  imageRefs?: string[];
  /** The message's id, the same for every retry. The id is random, or names what the message is about. */
  id?: string;
}

export type SendResult = { ok: true; run_id: string } | { ok: false; stale?: true; error: string };

/** The `error` of the result if the agent is already running in the conversation. */
export const BUSY = 'busy';

type MoreFields = (
  options: SendOptions & { agentId: string; conversation: string },
) => Promise<Partial<ChatStartInput>>;

const moreFields: MoreFields[] = [];
/** The rows that report a message that wasn't sent, removed when the next message is sent. */
const lastFailure = stateOfVisit('conversation', (): HTMLElement[] => []);
type Open = (agentId: string, conversation: string) => Promise<void>;
let openConversation: Open;
/** Like `openConversation`, but a panel that the owner has opened over the chat stays open. */
let loadIntoChat: Open;

export function startSendingText(given: { selectAgent: Open; loadIntoChat: Open }) {
  openConversation = given.selectAgent;
  loadIntoChat = given.loadIntoChat;
  onPlace('entered', () => hideNotice(unsentKey(openPlaceKeys())));
}

/** Registers `fields`, which returns more fields to send with each message. The message waits until they are there. */
export function addToSend(fields: MoreFields) {
  moreFields.push(fields);
}

/** Sends a message in the open conversation. Never throws. `displayText` is shown in the owner's bubble. */
export async function sendText(
  message: string,
  displayText = '',
  options: SendOptions = {},
): Promise<SendResult> {
  const { agentId } = place;
  if (!message || !agentId) return { ok: false, error: 'nothing to send' };
  if (state.run.busy && !options.answering) return { ok: false, error: BUSY };

  const newest = drafts.hasBegunNew() ? undefined : newestSought();
  beginConversation();
  for (const row of lastFailure().splice(0)) row.remove();
  const what = { agentId, conversation: conversationKey(), message, words: displayText || message };
  return deliver(what, qv2OfOpenBusiness(), options, { newest });
}

interface Elsewhere extends SendOptions {
  /** The calls to the main process for the business that the agent belongs to. */
  calls: BusinessCalls;
  /** Called when sending fails, instead of a notice. Gets the message's bubble if one is shown. */
  failed?(bubble: HTMLElement | undefined, failure: unknown): void;
  /** True if the message must not be sent while the agent is running in the conversation, not even as a correction. */
  waitsForTurn?: boolean;
}

/** Sends a message in any conversation, open or not. Never throws. */
export const sendInto = (
  { agentId, conversationId }: DraftPlace,
  message: string,
  { calls, failed, waitsForTurn, ...options }: Elsewhere,
) => {
  const what = { agentId, conversation: conversationId, message, words: message };
  return deliver(what, calls, options, { failed, waitsForTurn });
};

async function deliver(
  what: Pick<Outgoing, 'agentId' | 'conversation' | 'message' | 'words'>,
  calls: BusinessCalls,
  options: SendOptions,
  { newest, failed, waitsForTurn }: Pick<Elsewhere, 'failed' | 'waitsForTurn'> & { newest?: Promise<string> },
): Promise<SendResult> {
  const { answering, id = crypto.randomUUID() } = options;
  const business = businesses.selected;
  const intoLiveRun = isHere(what) && state.run.busy;
  if (isHere(what) && !intoLiveRun) changeRun({ busy: true, runId: '' });
  const one = trackSending({ ...what, id, kind: answering ? 'answer' : 'message' });
  if (isHere(one)) setActivity(() => t('thinking'));

  try {
    await joinNewest(one, newest);
    const input = await payload(one, options);
    const answer = await calls
      .sendChat(one.agentId, input)
      .catch((refusal: unknown) => runThatRefused(one, calls, refusal));
    if (typeof answer === 'string')
      return await joinOrQueue(one, answer, calls, {
        business,
        waitsForTurn,
        hasPictures: !!input.image_refs,
      });
    if (answer.error) {
      endSending(one);
      if (!intoLiveRun) endUnsent(one);
      return { ok: false, stale: true, error: answer.detail };
    }
    const runId = runOf(answer);
    hasArrived(one, { conversationId: answer.conversation?.id ?? '', runId }, answer);
    return { ok: true, run_id: runId };
  } catch (failure) {
    if (!intoLiveRun) endUnsent(one);
    endSending(one, { hasFailed: true });
    if (isHere(one)) {
      showFailure(one, failure);
      if (!isBegun(one.conversation) && isUnsure(failure)) void showWhatArrived();
    } else if (failed) failed(one.bubble, failure);
    else tellElsewhere(one, failure);
    return { ok: false, error: messageOf(failure) };
  }
}

const isHere = ({ agentId, conversation }: Pick<Outgoing, 'agentId' | 'conversation'>) =>
  isOpen(agentId, conversation);

interface JoinOptions {
  /** The business that the agent belongs to. */
  business: string;
  hasPictures: boolean;
  waitsForTurn?: boolean;
}

/** Sends a message to an agent that is running: it joins the run, or is queued if the run doesn't take it. */
async function joinOrQueue(
  one: Outgoing,
  runId: string,
  calls: BusinessCalls,
  { business, hasPictures, waitsForTurn }: JoinOptions,
): Promise<SendResult> {
  const isTaken = !waitsForTurn && (await joinRun(one, runId, calls, hasPictures));
  // the conversation may be open beside the chat: that view shows what the agent does only if the run is followed
  if (isTaken && !isHere(one))
    void calls.followRun(one.agentId, one.conversation, runId, 'split').catch(() => {});
  if (isTaken) markDelivered(one);
  else endSending(one);
  if (!isTaken) one.bubble?.remove();
  // shows the run; not needed while the conversation is still being read, since the run is shown after that anyway
  if (isHere(one) && isOpenRead()) {
    endUnsent(one);
    void showWhatArrived();
  }
  if (waitsForTurn) return { ok: false, error: BUSY };
  const writtenIn = { agentId: one.agentId, conversationId: one.conversation };
  if (!isTaken && !noteQueue.takes(writtenIn, one.message, business)) throw new Error(t('steer_too_late'));
  return { ok: true, run_id: runId };
}

/** Moves a message into the agent's newest conversation, which wasn't known yet when the message was written. */
async function joinNewest(one: Outgoing, asked: Promise<string> | undefined) {
  const newest = await asked;
  if (!newest) return;
  const wasHere = isHere(one);
  rename({ agentId: one.agentId, from: one.conversation, to: newest, isJoined: true });
  if (wasHere) void loadIntoChat(one.agentId, newest);
}

/** Call this when the platform has accepted a message. `isFollowed`: the main process already follows the run. */
export function hasArrived(
  one: Outgoing,
  { conversationId, runId }: Omit<SentMessage, 'arrived'>,
  { isFollowed = true, isAgain = false } = {},
) {
  if (conversationId && isBegun(one.conversation))
    rename({ agentId: one.agentId, from: one.conversation, to: conversationId });
  if (isFollowed) markDelivered(one, { isAgain });
  else endSending(one);
  if (!isHere(one)) return;
  if (!isFollowed) {
    endUnsent(one);
    return void showWhatArrived();
  }
  if (one.kind === 'answer' && !one.isListed) transcript().append({ role: 'user', content: one.words });
  // if the conversation was reopened while the message was being sent, it may already follow the run
  if (!state.run.busy || state.run.runId !== runId) followStartedRun(runId);
  setActivity(() => t('thinking'));
}

async function payload(one: Outgoing, options: SendOptions): Promise<ChatStartInput> {
  const { inputRequestId, imageRefs = picturesSentWith(one.message) } = options;
  const { agentId } = one;
  notePictures(one.message, imageRefs);
  const where = { agentId, conversation: one.conversation };
  const more = await Promise.all(moreFields.map((fields) => fields({ ...options, ...where })));
  const { id, conversation, message } = one;
  const fields: ChatStartInput = {
    message,
    id,
    ...(isBegun(conversation) ? { begun: conversation } : { conversation_id: conversation }),
    ui_language: lookupLanguage(),
    team_mission_input_request_id: inputRequestId || undefined,
    image_refs: imageRefs?.length ? imageRefs : undefined,
  };
  return Object.assign(fields, ...more);
}

const runOf = (started: ChatStarted) =>
  started.followed_run_id || started.followup_run_id || started.run_id || '';

/** Ends the busy state if the message has begun no run. */
export function endUnsent(one: Outgoing) {
  if (!isHere(one) || state.run.runId) return;
  changeRun({ busy: false });
  setActivity('');
}

/** Reads the conversation again to show whether the message arrived. */
async function showWhatArrived(): Promise<void> {
  const here = stillHere('conversation');
  const shown = transcript().messages();
  const answer = await qv2OfOpenBusiness()
    .listMessages(place.agentId, place.conversationId)
    .catch(() => undefined);
  if (!answer || !here() || state.run.busy) return;
  // a run has ended meanwhile, whose reply this list may lack
  if (transcript().messages() !== shown) return showWhatArrived();
  transcript().paint(answer.messages ?? []);
  restoreActiveRun(answer.active_run);
}

const unsentKey = ({ agentId, conversationId }: DraftPlace) => `unsent ${agentId} ${conversationId}`;

/** Reports a failure in a conversation that isn't open. The message's text is back in that conversation's draft. */
export function tellElsewhere(
  { agentId, conversation }: Pick<Outgoing, 'agentId' | 'conversation'>,
  failure: unknown,
) {
  const name = agentName(agentId);
  const key = unsentKey({ agentId, conversationId: conversation });
  showNotice(key, {
    title: () => joined(name, t('send_error')),
    body: () => friendlyError(failure),
    ...{ tone: 'bad', everywhere: true, closable: true },
    // an agent whose name this window doesn't know belongs to another business, so it can't be opened
    ...(name && { action: () => openConversation(agentId, conversation) }),
  });
}

function showFailure({ bubble }: Outgoing, failure: unknown) {
  if (!bubble) return;
  bubble.classList.add('unsent');
  const reason = appendFailure(() => failedBecause(`${t('send_error')}:`, failure));
  lastFailure().push(bubble, reason);
}
