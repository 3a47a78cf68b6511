// Going on from an earlier message: in a new conversation, or in the same one by hiding what followed. The owner
// isn't asked first, as the platform keeps the hidden messages and a notice offers to restore them.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { messageOf } from '../../../../shared/error-mark.ts';
import { route } from '../../../../shared/platform-path.ts';
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { textOf } from '../../../shared/element.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { once } from '../../../shared/under-way.ts';
import { businesses, qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { orFound } from '../../../shared/unanswered.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { hideNotice, isChatShown, showNotice, type Notice } from '../../ground/layout/index.ts';
import { isOpen, place, stillHere } from '../../ground/place/index.ts';
import { drafts } from '../composer/index.ts';
import { goToConversation, loadIntoChat } from '../conversations/index.ts';
import { idOf, type MessageRow, type Transcript, type TranscriptPlace } from '../transcript/index.ts';
import { requestBefore } from './turn-close.ts';

/** A conversation on screen with its text box: the window's main conversation, or the second one beside it. */
export interface ChatView {
  transcript: Transcript;
  /** The name of the second conversation, with which notices about it begin. The main conversation has none. */
  name?(): string;
  isBusy(): boolean;
  /** Reads and paints the conversation again. A failure is shown in the view, never thrown. */
  reopen(): Promise<unknown>;
  /**
   * Returns a function that puts the owner's message and its files back into the box, before what is typed. They go to
   * the conversation that is open now, even if another one is open when the function is called.
   */
  boxLater(): (message: string) => void;
  /** Sends a message and reports a failure by itself. `id` is the same for every retry. */
  send(message: string, id: string): Promise<{ ok: boolean }>;
}

type Answer<Name extends 'rewindConversation' | 'restoreConversation'> = Awaited<
  ReturnType<BusinessCalls[Name]>
>;

interface TakenBack {
  agentId: string;
  conversationId: string;
  rewindId: string;
  /** The id of the first message that was taken back. `hidden` is the number of these messages. */
  messageId: string;
  hidden: number;
  name?: string;
  /** The business of the conversation. The messages can be restored only while this business is open. */
  business: string;
  /** Whether the agent has changed files in this conversation. They stay so, and the next answer may change them again. */
  hasFiles: Promise<boolean>;
}

/** Views in which messages are being hidden now. Another view has to wait, as only one notice can offer a restore. */
const takingBack = new WeakSet<ChatView>();

/** Begins a new conversation with the messages up to this one. A second press meanwhile is ignored. */
export const branchFrom = (row: MessageRow) => once(`branch ${idOf(row.message)}`, () => makeBranch(row));

async function makeBranch({ place: { agentId, conversationId }, message }: MessageRow) {
  const own = qv2OfOpenBusiness();
  const hasStayed = stillHere('conversation');
  const answer = await ask(own.branchConversation(agentId, conversationId, idOf(message)));
  const branchId = answer?.conversation?.id;
  // if the owner has moved on, the new conversation isn't opened, and appears only in the list
  if (!branchId || !(hasStayed() || isOpen(agentId, conversationId))) return;
  // a panel that the owner has opened over the chat meanwhile stays open, and what they have typed moves along
  const open = () => (isChatShown() ? goToConversation : loadIntoChat)(agentId, branchId);
  await (isOpen(agentId, conversationId) ? drafts.moveWithTypedText(open) : open());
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

/** The new conversation that the notice is about. Empty if the notice is about something else. */
let branchTold = '';
/** True if the notice offers to restore messages, which is possible nowhere else. */
let isWayBack = false;

export function hideBranchNotice() {
  if (branchTold && place.conversationId !== branchTold) hideTurnNotice();
}

export async function rewindFrom(view: ChatView, row: MessageRow) {
  const giveBack = view.boxLater();
  const done = await rewindTo(view, row);
  if (!done) return;
  if (row.message.content) giveBack(row.message.content);
  void offerRestore(view, done);
}

export async function retryAnswer(view: ChatView, answer: MessageRow) {
  const question = requestBefore(view.transcript.messages(), answer.message);
  if (!question?.content) return tell({ title: () => t('retry_nothing') });
  const done = await rewindTo(view, { place: answer.place, message: question });
  if (!done) return;
  const sent = shows(view, done) && (await view.send(question.content, `again ${done.messageId}`)).ok;
  await offerRestore(view, done, sent ? { title: () => t('retry_done') } : {});
}

const hideTurnNotice = () => hideNotice('turns');

/** Called when another business is opened. Keeps a notice that offers to restore messages. */
export function hidePassingNotice() {
  if (!isWayBack) hideTurnNotice();
}

/** Hides the message and everything after it. Undefined if the view is busy or the platform refused. */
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
    hasFiles: hasChangedFiles(agentId, conversationId),
  };
  if (shows(view, done)) await view.reopen();
  return done;
}

/**
 * Asks the platform to hide the message and all later ones. If its answer is lost, checks whether it has hidden them.
 * Messages hidden without an answer leave the screen, but can't be restored.
 */
function takeBack({ agentId, conversationId }: TranscriptPlace, message: ChatMessage) {
  const own = qv2OfOpenBusiness();
  const writtenAt = serverMs(message.created_at);
  return orFound<Answer<'rewindConversation'>>(
    route`/api/agents/${agentId}/conversations/${conversationId}/rewind`,
    () => own.rewindConversation(agentId, conversationId, idOf(message)),
    async () => {
      const { messages = [] } = await own.listMessages(agentId, conversationId);
      // the message may be too old for this list, so times are compared: if it is hidden, only older messages are left
      const isHidden = writtenAt > 0 && messages.every((other) => serverMs(other.created_at) < writtenAt);
      return isHidden ? {} : undefined;
    },
  );
}

async function hasChangedFiles(agentId: string, conversationId: string): Promise<boolean> {
  const changes = await qv2.workChanges(agentId, conversationId).catch(() => null);
  return !!changes && 'files' in changes && changes.files.length > 0;
}

/** Offers to restore the hidden messages whenever their conversation is open: they can't be restored elsewhere. */
async function offerRestore(view: ChatView, done: TakenBack, instead: Notice = {}) {
  if (!done.rewindId) return;
  const { hidden, name } = done;
  const hasFiles = await done.hasFiles;
  const { title = () => (hidden === 1 ? t('rewind_done_one') : tf('rewind_done', { n: hidden })) } = instead;
  tell({
    body: () => t('rewind_done_hint'),
    tone: 'info',
    actionLabel: () => t('restore'),
    action: () => restore(view, done),
    // a notice about the second conversation contains that conversation's name, so it may show over any conversation
    isHere: () =>
      businesses.selected === done.business && (!!name || place.conversationId === done.conversationId),
    ...instead,
    title: () =>
      [name && `${inOwnDirection(name)}:`, textOf(title), hasFiles && t('rewind_files_stay')]
        .filter(Boolean)
        .join(' '),
  });
  isWayBack = true;
}

async function restore(view: ChatView, done: TakenBack) {
  const own = qv2OfOpenBusiness();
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

/** The platform's answer. If the platform refuses or is too old, the owner is told and the result is undefined. */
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
