// How a new list of messages from the platform changes the rows on screen.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { inOneLine } from '../../../../shared/short-text.ts';

/** How many of the newest messages the platform sends. */
export const newestCount = 120;

/** The id of a message; empty if the platform hasn't listed the message yet. */
export const idOf = (message: ChatMessage) => String(message.id ?? '');

export const isOwners = (message: ChatMessage) => message.role === 'user';

export const isNote = (message: ChatMessage) =>
  !isOwners(message) && message.metadata?.not_completion === true;

/** Leaves out the notes that the agent wrote while working, once an answer follows these notes. */
export function withoutSupersededNotes(list: ChatMessage[]): ChatMessage[] {
  const lastAnswer = list.findLastIndex((message) => message.role === 'assistant' && !isNote(message));
  return list.filter((message, at) => at > lastAnswer || message.role !== 'assistant' || !isNote(message));
}

/** What a row shows of its message, as one text. The row is rebuilt only if this text changes. */
export function messageSignature(message: ChatMessage): string {
  const { role, content, status, delivery_acceptance, execution_routing, metadata } = message;
  const media = [metadata?.media, metadata?.images, metadata?.image];
  return JSON.stringify([role, content, status, delivery_acceptance, execution_routing, ...media]);
}

/**
 * The platform has just sent `list`. Returns how many of the messages known before are older than this list: they stay
 * above it. Returns 0 if the list contains no known message, because messages may be missing between the known ones and
 * the list.
 */
export function olderThanList(drawnIds: string[], list: ChatMessage[]): number {
  const listed = new Set(list.map(idOf));
  return Math.max(
    drawnIds.findIndex((id) => listed.has(id)),
    0,
  );
}

export const sameWords = (one: string, other: string) => inOneLine(one) === inOneLine(other);

/**
 * Of the replies that this window received during a run (`streamed`), returns those that the platform didn't store.
 * `list` has the stored messages. If it ends with a message of the agent, that is the last streamed reply, even if the
 * text differs. Another reply counts as stored if a stored message begins with it: this window may have missed the end
 * of the reply.
 */
export function unstoredReplies<Reply extends { text: string }>(streamed: Reply[], list: ChatMessage[]) {
  const last = list.at(-1);
  const answered = last !== undefined && !isOwners(last);
  const candidates = answered ? streamed.slice(0, -1) : streamed;
  const stored = candidates.length ? list.filter((message) => !isOwners(message)) : [];
  const known = stored.map(({ content }) => inOneLine(content ?? ''));
  const isStored = (text: string) => !text || known.some((words) => words.startsWith(text));
  return { answered, replies: candidates.filter(({ text }) => !isStored(inOneLine(text))) };
}
