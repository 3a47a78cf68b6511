// The open agent's conversations as the window knows them: read from the platform, and changed there.
import type { ConversationPatch, ConversationSummary } from '../../../../shared/records/chat.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { conversationWaitsHere } from '../../ground/notices/index.ts';
import { keptFor, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside } from '../run/index.ts';
import { patchForMove, type SectionKey } from './conversation-sections.ts';

const traffic = keptFor('agent', () => ({
  changesAnswered: 0,
  /** By conversation. They lie over the platform's records until it has answered, so a refused one goes back by itself. */
  moves: new Map<string, ConversationPatch>(),
  /** Conversations that the platform is being told the owner has read. A list that is asked for meanwhile may not know. */
  readMarks: new Set<string>(),
}));

const changed = listeners();

/** Told after every reading and every change. */
export const onConversationsChanged = changed.add;

/** Newest first, as the owner is shown them. */
export function listedConversations(): ConversationSummary[] {
  return state.openAgent.conversations.map((conv) => ({
    ...conv,
    ...traffic().moves.get(conv.id),
    // for the platform a run that waits on this computer is still at work
    ...(conversationWaitsHere(conv.id) && { live_state: 'waiting' }),
  }));
}

export const listedConversation = (id: string) => listedConversations().find((conv) => conv.id === id);

/** The open agent's newest conversations, newest first. They are kept in the window's state. */
export async function readConversations(): Promise<ConversationSummary[]> {
  const here = stillHere('agent');
  const { changesAnswered, readMarks } = traffic();
  const marked = [...readMarks];
  const conversations = (await qv2Here().listConversations(place.agentId)).conversations ?? [];
  for (const conv of conversations) if (marked.includes(conv.id)) conv.unread = false;
  if (!here()) return conversations;
  // a list from before a change would take that change off the screen again
  if (changesAnswered !== traffic().changesAnswered) return readConversations();
  state.openAgent.conversations = conversations;
  changed.tell();
  return conversations;
}

/** Whose conversations are listed. Take it before a wait: the owner may go on to another agent. */
export const listedOf = () => ({ own: qv2Here(), agentId: place.agentId, here: stillHere('agent') });

/** Shows once the platform has answered. Whether it took the change; a refusal is said on the activity line. */
export async function changeConversation(
  id: string,
  patch: ConversationPatch,
  { own, agentId, here } = listedOf(),
): Promise<boolean> {
  try {
    const answer = await own.updateConversation(agentId, id, patch);
    if (here()) takeAnswer(id, answer);
    return true;
  } catch (failure) {
    sayAside(() => friendlyError(failure));
    return false;
  } finally {
    if (traffic().moves.get(id) === patch) traffic().moves.delete(id);
    changed.tell();
  }
}

/** After a failure the next reading of the list finds it unread, and it is tried again. */
export function markRead(conv: string) {
  const { readMarks } = traffic();
  readMarks.add(conv);
  qv2Here()
    .updateConversation(place.agentId, conv, { read: true })
    .catch(() => {})
    .finally(() => readMarks.delete(conv));
}

function takeAnswer(id: string, { title, pinned, group, archived }: ConversationSummary) {
  traffic().changesAnswered++;
  state.openAgent.conversations = state.openAgent.conversations.flatMap((conv) => {
    if (conv.id !== id) return conv;
    if (archived) return [];
    return { ...conv, title: title ?? conv.title, pinned: Boolean(pinned), group: group ?? conv.group };
  });
}

/** Shows at once. */
export function moveConversationTo(id: string, target: SectionKey) {
  const conv = listedConversation(id);
  const patch = conv && patchForMove(conv, target);
  if (!patch) return;
  traffic().moves.set(id, patch);
  changed.tell();
  void changeConversation(id, patch);
}
