// Going on from an earlier message: in a new conversation, or in the same one by taking back what followed. Nothing asks
// first: the platform keeps what is hidden, and the notice offers to bring it back.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { messageOf } from '../../../../shared/error-mark.ts';
import { route } from '../../../../shared/platform-path.ts';
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { textOf } from '../../../shared/element.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { once } from '../../../shared/under-way.ts';
import { businesses, qv2Here } from '../../ground/businesses/index.ts';
import { orFound } from '../../../shared/unanswered.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { isolated } from '../../../words/isolated.ts';
import { t, tf } from '../../../words/lookup.ts';
import { hideNotice, showNotice, type Notice } from '../../ground/layout/index.ts';
import { isOpen, place, stillHere } from '../../ground/place/index.ts';
import { goToConversation } from '../conversations/index.ts';
import { idOf, type MessageRow, type Transcript, type TranscriptPlace } from '../transcript/index.ts';
import { requestBefore } from './turn-close.ts';

/** A conversation on screen with its own box to write in: the window's, or one beside it. */
export interface ChatView {
  transcript: Transcript;
  /** Of one beside the window's own: notices stand over that, and must say when they mean another. */
  name?(): string;
  isBusy(): boolean;
  /** Reads and paints its conversation anew. Never fails. */
  reopen(): Promise<unknown>;
  /**
   * For what the owner wrote, with its files: it goes before what is typed there already. It belongs to the conversation
   * that is shown now, wherever the owner is by then.
   */
  boxLater(): (message: string) => void;
  /** Tells its own failure. `id` is the same for each further try. */
  send(message: string, id: string): Promise<{ ok: boolean }>;
}

type Answer<Name extends 'rewindConversation' | 'restoreConversation'> = Awaited<
  ReturnType<BusinessCalls[Name]>
>;

interface TakenBack {
  agentId: string;
  conversationId: string;
  rewindId: string;
  /** The first that is hidden. */
  messageId: string;
  hidden: number;
  name?: string;
  /** Another one knows nothing of it. */
  business: string;
}

/** One at a time: the offer of a second would take the place of the first one's. */
const takingBack = new WeakSet<ChatView>();

/** Pressed again after a look elsewhere, it is still the same one. */
export const branchFrom = (row: MessageRow) => once(`branch ${idOf(row.message)}`, () => makeBranch(row));

async function makeBranch({ place: { agentId, conversationId }, message }: MessageRow) {
  const own = qv2Here();
  const hasStayed = stillHere('conversation');
  const answer = await ask(own.branchConversation(agentId, conversationId, idOf(message)));
  const branchId = answer?.conversation?.id;
  // who has gone on to something else finds it in the list
  if (!branchId || !(hasStayed() || isOpen(agentId, conversationId))) return;
  await goToConversation(agentId, branchId);
  tell({
    title: () => t('branch_done'),
    tone: 'ok',
    actionLabel: () => t('branch_back'),
    action() {
      hideTurnNotice();
      return goToConversation(agentId, conversationId);
    },
  });
  branchTold = branchId;
}

/** The new conversation that the notice speaks of; empty when it speaks of something else. */
let branchTold = '';
/** The notice is the only way to what was taken back. */
let isWayBack = false;

export function hideBranchNotice() {
  if (branchTold && place.conversationId !== branchTold) hideTurnNotice();
}

export async function rewindFrom(view: ChatView, row: MessageRow) {
  const giveBack = view.boxLater();
  const done = await rewindTo(view, row);
  if (!done) return;
  if (row.message.content) giveBack(row.message.content);
  offerRestore(view, done);
}

export async function retryAnswer(view: ChatView, answer: MessageRow) {
  const question = requestBefore(view.transcript.messages(), answer.message);
  if (!question?.content) return tell({ title: () => t('retry_nothing') });
  const done = await rewindTo(view, { place: answer.place, message: question });
  if (!done) return;
  const sent = shows(view, done) && (await view.send(question.content, `again ${done.messageId}`)).ok;
  offerRestore(view, done, sent ? { title: () => t('retry_done') } : {});
}

const hideTurnNotice = () => hideNotice('turns');

/** For another business. */
export function hidePassingNotice() {
  if (!isWayBack) hideTurnNotice();
}

/** Hides the message and all after it. Answers nothing when that was refused. */
async function rewindTo(
  view: ChatView,
  { place, message }: Pick<MessageRow, 'place' | 'message'>,
): Promise<TakenBack | undefined> {
  if (view.isBusy()) return void tell({ title: () => t('rewind_busy'), tone: 'bad' });
  if (takingBack.has(view)) return undefined;
  const { agentId, conversationId } = place;
  const business = businesses.selected;
  const name = view.name?.();
  takingBack.add(view);
  const answer = await ask(takeBack(place, message));
  takingBack.delete(view);
  if (!answer) return undefined;
  const done = {
    agentId,
    conversationId,
    rewindId: answer.rewind_id ?? '',
    messageId: idOf(message),
    hidden: Number(answer.hidden) || 0,
    name,
    business,
  };
  if (shows(view, done)) await view.reopen();
  return done;
}

/** With a lost answer the way back is lost too, but what is hidden doesn't stay in sight as if nothing had happened. */
function takeBack({ agentId, conversationId }: TranscriptPlace, message: ChatMessage) {
  const own = qv2Here();
  const writtenAt = serverMs(message.created_at);
  return orFound<Answer<'rewindConversation'>>(
    route`/api/agents/${agentId}/conversations/${conversationId}/rewind`,
    () => own.rewindConversation(agentId, conversationId, idOf(message)),
    async () => {
      const { messages = [] } = await own.listMessages(agentId, conversationId);
      // it may have stood on an earlier page: only what came after it tells
      const isHidden = writtenAt > 0 && messages.every((other) => serverMs(other.created_at) < writtenAt);
      return isHidden ? {} : undefined;
    },
  );
}

/** It stands in its own conversation, whenever the owner comes back there: there is no other way to what is hidden. */
function offerRestore(view: ChatView, done: TakenBack, instead: Notice = {}) {
  if (!done.rewindId) return;
  const { hidden, name } = done;
  const { title = () => (hidden === 1 ? t('rewind_done_one') : tf('rewind_done', { n: hidden })) } = instead;
  tell({
    body: () => t('rewind_done_hint'),
    tone: 'info',
    actionLabel: () => t('rewind_restore'),
    action: () => restore(view, done),
    // one beside the window's own conversation says of which it speaks
    isHere: () =>
      businesses.selected === done.business && (!!name || place.conversationId === done.conversationId),
    ...instead,
    title: () => [name && isolated(name), textOf(title)].filter(Boolean).join(': '),
  });
  isWayBack = true;
}

async function restore(view: ChatView, done: TakenBack) {
  const own = qv2Here();
  const { agentId, conversationId, rewindId, messageId } = done;
  try {
    const answer = await orFound<Answer<'restoreConversation'>>(
      route`/api/agents/${agentId}/conversations/${conversationId}/rewind/restore`,
      () => own.restoreConversation(agentId, conversationId, rewindId),
      async () => {
        const { messages = [] } = await own.listMessages(agentId, conversationId);
        return messages.some((message) => idOf(message) === messageId) ? {} : undefined;
      },
    );
    if (answer.unsupported) return tell({ title: () => t('turns_unsupported') });
  } catch (failure) {
    return offerRestore(view, done, refusal(failure));
  }
  hideTurnNotice();
  if (shows(view, done)) void view.reopen();
}

function shows({ transcript: { place } }: ChatView, { agentId, conversationId }: TakenBack) {
  return place.agentId === agentId && place.conversationId === conversationId;
}

/** Answers nothing when the platform refuses or is too old, which the owner is told. */
async function ask<Answer extends { unsupported?: boolean }>(
  request: Promise<Answer>,
): Promise<Answer | undefined> {
  try {
    const answer = await request;
    if (!answer.unsupported) return answer;
    tell({ title: () => t('turns_unsupported') });
  } catch (failure) {
    tell(refusal(failure));
  }
  return undefined;
}

function refusal(failure: unknown): Notice {
  const isBusy = messageOf(failure).includes('run_in_progress');
  return { title: () => (isBusy ? t('rewind_busy') : friendlyError(failure)), tone: 'bad' };
}

function tell(notice: Notice) {
  branchTold = '';
  isWayBack = false;
  showNotice('turns', { compact: true, closable: true, ...notice });
}
