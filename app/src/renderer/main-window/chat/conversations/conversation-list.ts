// The open agent's conversations: reading the list from the platform, and changing it.
import { readsInOrder } from '../../../../shared/late-answers.ts';
import type { ConversationPatch, ConversationSummary } from '../../../../shared/records/chat.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { conversationWaitsHere } from '../../ground/notices/index.ts';
import { stateOfVisit, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside } from '../run/index.ts';
import { patchForMove, type SectionKey } from './conversation-sections.ts';

const sentChanges = stateOfVisit('agent', () => ({
  changesAnswered: 0,
  beginRead: readsInOrder(),
  /**
   * Maps each conversation's id to the last change that was sent. The next change waits for the answer to this one, so
   * that the latest change wins.
   */
  last: new Map<string, Promise<unknown>>(),
  /**
   * Maps each conversation's id to the title that the owner has given it last. It shows once the platform has answered.
   */
  titles: new Map<string, string>(),
  /**
   * Maps a conversation's id to the change that moves it to another section. The move shows before the platform has
   * answered.
   */
  moves: new Map<string, ConversationPatch>(),
  /**
   * The conversations that the owner has read. A list that was requested before the platform had marked them as read
   * may still call them unread.
   */
  readMarks: [] as { id: string; isAnswered: boolean }[],
}));

const changed = listeners();

/** Adds a listener, called after every read and every change. */
export const onConversationsChanged = changed.add;

/** The open agent's conversations, newest first. Moves to other sections show before the platform has answered. */
export function listedConversations(): ConversationSummary[] {
  return state.openAgent.conversations.map((conv) => ({
    ...conv,
    ...sentChanges().moves.get(conv.id),
    // the platform doesn't know that this run waits for the owner on this computer
    ...(conversationWaitsHere(conv.id) && { live_state: 'waiting' }),
  }));
}

export const listedConversation = (id: string) => listedConversations().find((conv) => conv.id === id);

/** The title that the owner means the conversation to have, even if the platform hasn't answered yet. */
export const wantedTitle = (id: string) =>
  sentChanges().titles.get(id) ?? listedConversation(id)?.title ?? '';

export const askForConversations = (agentId = place.agentId) =>
  qv2OfOpenBusiness().listConversations(agentId);
export type ConversationList = ReturnType<typeof askForConversations>;

/**
 * Reads the open agent's newest conversations, newest first, and keeps them in the window's state. `answer` is that to a
 * request that was just sent.
 */
export async function readConversations(answer = askForConversations()): Promise<ConversationSummary[]> {
  const here = stillHere('agent');
  const { changesAnswered, beginRead, readMarks } = sentChanges();
  const isNews = beginRead();
  const known = readMarks.filter(({ isAnswered }) => isAnswered);
  const conversations = (await answer).conversations ?? [];
  const marked = readMarks.filter((mark) => !known.includes(mark));
  for (const conv of conversations) if (marked.some(({ id }) => id === conv.id)) conv.unread = false;
  if (!here()) return conversations;
  if (!isNews()) return state.openAgent.conversations;
  // the list may be older than a change made meanwhile, so read it again
  if (changesAnswered !== sentChanges().changesAnswered) return readConversations();
  state.openAgent.conversations = conversations;
  changed.tell();
  return conversations;
}

/** The agent whose conversations are listed now. Call this before a wait, as another agent may be opened meanwhile. */
export const listedOf = () => ({ own: qv2OfOpenBusiness(), agentId: place.agentId });

/** Sends a change, which shows once the platform accepts it. False if refused; the line under the chat says why. */
export async function changeConversation(
  id: string,
  patch: ConversationPatch,
  { own, agentId } = listedOf(),
): Promise<boolean> {
  const { last, titles } = sentChanges();
  if (patch.title) titles.set(id, patch.title);
  const answered = Promise.resolve(last.get(id)).then(() => own.updateConversation(agentId, id, patch));
  last.set(
    id,
    answered.catch(() => {}),
  );
  try {
    const answer = await answered;
    if (agentId === place.agentId) takeAnswer(id, answer); // also if the owner has left the agent and come back
    return true;
  } catch (failure) {
    sayAside(() => friendlyError(failure));
    return false;
  } finally {
    if (sentChanges().moves.get(id) === patch) sentChanges().moves.delete(id);
    if (titles.get(id) === patch.title) titles.delete(id);
    changed.tell();
  }
}

/** Marks a conversation as read. If that fails, the next list says "unread" and it is marked again. */
export function markRead(conv: string) {
  const { readMarks } = sentChanges();
  const mark = { id: conv, isAnswered: false };
  readMarks.push(mark);
  qv2OfOpenBusiness()
    .updateConversation(place.agentId, conv, { read: true })
    .then(
      () => (mark.isAnswered = true),
      () => readMarks.splice(readMarks.indexOf(mark), 1),
    );
}

function takeAnswer(id: string, { title, pinned, group, archived }: ConversationSummary) {
  sentChanges().changesAnswered++;
  state.openAgent.conversations = state.openAgent.conversations.flatMap((conv) => {
    if (conv.id !== id) return conv;
    if (archived) return [];
    return { ...conv, title: title ?? conv.title, pinned: Boolean(pinned), group: group ?? conv.group };
  });
}

/** Moves a conversation to another section. The move shows before the platform has answered. */
export function moveConversationTo(id: string, target: SectionKey) {
  const conv = listedConversation(id);
  const patch = conv && patchForMove(conv, target);
  if (!patch) return;
  sentChanges().moves.set(id, patch);
  changed.tell();
  void changeConversation(id, patch);
}
