// The road of one message to the platform. It belongs to its conversation, wherever the owner is when the answer comes. The
// reply is the run feature's: only its settle ends the busy state.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { messageOf } from '../../../../shared/error-mark.ts';
import type { ChatStarted, ChatStartInput, SentMessage } from '../../../../shared/records/chat.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { failedBecause, friendlyError } from '../../../words/failure-sentences.ts';
import { lookupLanguage, t } from '../../../words/lookup.ts';
import { businesses, qv2Here } from '../../ground/businesses/index.ts';
import { hideNotice, showNotice } from '../../ground/layout/index.ts';
import {
  agentName,
  beginConversation,
  conversationKey,
  isBegun,
  isOpen,
  keptFor,
  newestSought,
  onPlace,
  openKeys,
  place,
  rename,
  stillHere,
} from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { changeRun, followStartedRun, restoreActiveRun, setActivity } from '../run/index.ts';
import { appendFailure, transcript } from '../transcript/index.ts';
import type { DraftPlace } from './draft-keeper.ts';
import { drafts } from './drafts.ts';
import { joinRun, runThatRefused } from './live-run-there.ts';
import { noteQueue } from './note-queue.ts';
import { isDelivered, isOpenRead, isOver, leaves, type Outgoing } from './on-its-way.ts';
import { notePictures, picturesSentWith } from './sent-pictures.ts';

export interface SendOptions {
  /** The message answers the open question, and may go while the run is still busy. */
  answering?: boolean;
  inputRequestId?: string;
  imageRefs?: string[];
  /** Of the message, the same for each further try: made at the press, or named for what it is about. */
  id?: string;
}

export type SendResult = { ok: true; run_id: string } | { ok: false; stale?: true; error: string };

/** Why something wasn't sent: the agent is at work there. */
export const BUSY = 'busy';

type MoreFields = (
  options: SendOptions & { agentId: string; conversation: string },
) => Promise<Partial<ChatStartInput>>;

const moreFields: MoreFields[] = [];
/** The rows of a message that wasn't sent; they go when the next one is tried. */
const lastFailure = keptFor('conversation', (): HTMLElement[] => []);
let openConversation: (agentId: string, conversation: string) => Promise<void>;

export function startSendingText(open: typeof openConversation) {
  openConversation = open;
  onPlace('entered', () => hideNotice(unsentKey(openKeys())));
}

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
  const { agentId } = place;
  if (!message || !agentId) return { ok: false, error: 'nothing to send' };
  if (state.run.busy && !options.answering) return { ok: false, error: BUSY };

  const newest = drafts.hasBegunNew() ? undefined : newestSought();
  beginConversation();
  for (const row of lastFailure().splice(0)) row.remove();
  const what = { agentId, conversation: conversationKey(), message, words: displayText || message };
  return deliver(what, qv2Here(), options, { newest });
}

interface Elsewhere extends SendOptions {
  /** Of the business that its agent belongs to. */
  calls: BusinessCalls;
  /** With its bubble, where the conversation is shown beside the open one. */
  failed?(bubble: HTMLElement | undefined, failure: unknown): void;
  /** While the agent is at work there, it isn't sent, nor said to it as a correction. */
  waitsForTurn?: boolean;
}

/** Sends in any conversation, open or not, and never throws. */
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
  const one = leaves({ ...what, id, kind: answering ? 'answer' : 'message' });
  if (isHere(one)) setActivity(() => t('thinking'));

  try {
    await joinNewest(one, newest);
    const input = await payload(one, options);
    const answer = await calls
      .sendChat(one.agentId, input)
      .catch((refusal: unknown) => runThatRefused(one, calls, refusal));
    if (typeof answer === 'string')
      return await meetRun(one, answer, calls, { business, waitsForTurn, hasPictures: !!input.image_refs });
    if (answer.error) {
      isOver(one);
      if (!intoLiveRun) endUnsent(one);
      return { ok: false, stale: true, error: answer.detail };
    }
    const runId = runOf(answer);
    hasArrived(one, { conversationId: answer.conversation?.id ?? '', runId }, answer);
    return { ok: true, run_id: runId };
  } catch (failure) {
    if (!intoLiveRun) endUnsent(one);
    isOver(one, { hasFailed: true });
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

interface Meeting {
  /** Of its agent. */
  business: string;
  hasPictures: boolean;
  waitsForTurn?: boolean;
}

/** The agent is at work there already. What its run hasn't taken waits for the next one. */
async function meetRun(
  one: Outgoing,
  runId: string,
  calls: BusinessCalls,
  { business, hasPictures, waitsForTurn }: Meeting,
): Promise<SendResult> {
  const isTaken = !waitsForTurn && (await joinRun(one, runId, calls, hasPictures));
  if (isTaken) isDelivered(one);
  else isOver(one);
  if (!isTaken) one.bubble?.remove();
  // a conversation that is still being read shows its run by itself
  if (isHere(one) && isOpenRead()) {
    endUnsent(one);
    void showWhatArrived();
  }
  if (waitsForTurn) return { ok: false, error: BUSY };
  const writtenIn = { agentId: one.agentId, conversationId: one.conversation };
  if (!isTaken && !noteQueue.takes(writtenIn, one.message, business)) throw new Error(t('steer_too_late'));
  return { ok: true, run_id: runId };
}

/** It was written while the newest conversation was still being asked for, and goes on with that one. */
async function joinNewest(one: Outgoing, asked: Promise<string> | undefined) {
  const newest = await asked;
  if (!newest) return;
  const wasHere = isHere(one);
  rename({ agentId: one.agentId, from: one.conversation, to: newest, isJoined: true });
  if (wasHere) void openConversation(one.agentId, newest);
}

/** Also for a message that a page before this one has sent. The run of an earlier start is followed by nobody yet. */
export function hasArrived(
  one: Outgoing,
  { conversationId, runId }: Omit<SentMessage, 'arrived'>,
  { isFollowed = true, isAgain = false } = {},
) {
  if (conversationId && isBegun(one.conversation))
    rename({ agentId: one.agentId, from: one.conversation, to: conversationId });
  if (isFollowed) isDelivered(one, { isAgain });
  else isOver(one);
  if (!isHere(one)) return;
  if (!isFollowed) {
    endUnsent(one);
    return void showWhatArrived();
  }
  if (one.kind === 'answer' && !one.isListed) transcript().append({ role: 'user', content: one.words });
  // opened again meanwhile, the conversation may show the run already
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

/** No turn has begun with it. */
export function endUnsent(one: Outgoing) {
  if (!isHere(one) || state.run.runId) return;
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

const unsentKey = ({ agentId, conversationId }: DraftPlace) => `unsent ${agentId} ${conversationId}`;

/** Its words are in its own box again, where the owner isn't. */
export function tellElsewhere(
  { agentId, conversation }: Pick<Outgoing, 'agentId' | 'conversation'>,
  failure: unknown,
) {
  const name = agentName(agentId);
  const key = unsentKey({ agentId, conversationId: conversation });
  showNotice(key, {
    title: () => [name, t('send_error')].filter(Boolean).join(' · '),
    body: () => friendlyError(failure),
    ...{ tone: 'bad', everywhere: true, closable: true },
    // another business has other agents
    ...(name && { action: () => openConversation(agentId, conversation) }),
  });
}

function showFailure({ bubble }: Outgoing, failure: unknown) {
  if (!bubble) return;
  bubble.classList.add('unsent');
  const reason = appendFailure(() => failedBecause(`${t('send_error')}:`, failure));
  lastFailure().push(bubble, reason);
}
