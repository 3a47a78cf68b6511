// What a new list from the platform means for the rows on screen.
import type { ChatMessage } from '../../../../shared/records/chat.ts';

/** The platform answers with this many of the newest messages. */
export const newestCount = 120;

/** Empty for a message that only this window knows. */
export const idOf = (message: ChatMessage) => String(message.id ?? '');

export const isOwners = (message: ChatMessage) => message.role === 'user';

export const isNote = (message: ChatMessage) =>
  !isOwners(message) && message.metadata?.not_completion === true;

/** Notes written while working say nothing once an answer stands after them. */
export function withoutSupersededNotes(list: ChatMessage[]): ChatMessage[] {
  const lastAnswer = list.findLastIndex((message) => message.role === 'assistant' && !isNote(message));
  return list.filter((message, at) => at > lastAnswer || message.role !== 'assistant' || !isNote(message));
}

/** A row is built again only when this changes. */
export function messageSignature(message: ChatMessage): string {
  const { role, content, status, delivery_acceptance, execution_routing, metadata } = message;
  const media = [metadata?.media, metadata?.images, metadata?.image];
  return JSON.stringify([role, content, status, delivery_acceptance, execution_routing, ...media]);
}

/**
 * How many of the drawn rows are older than the list and stay above it: earlier pages, and rows that slid out of the
 * newest. None when the two share no row, since nobody knows what lies between them.
 */
export function olderThanList(drawnIds: string[], list: ChatMessage[]): number {
  const listed = new Set(list.map(idOf));
  return Math.max(
    drawnIds.findIndex((id) => listed.has(id)),
    0,
  );
}

export const sameWords = (one: string, other: string) => squash(one) === squash(other);

const squash = (text: string) => text.replace(/\s+/g, ' ').trim();

/**
 * The replies that streamed during a run and that the platform did not store. When the list ends with the agent, the
 * last reply is taken to be that message, however it is worded there. One that another run cut short is stored whole.
 */
export function unstoredReplies<Reply extends { text: string }>(streamed: Reply[], list: ChatMessage[]) {
  const last = list.at(-1);
  const answered = last !== undefined && !isOwners(last);
  const candidates = answered ? streamed.slice(0, -1) : streamed;
  const stored = candidates.length ? list.filter((message) => !isOwners(message)) : [];
  const known = stored.map(({ content }) => squash(content ?? ''));
  const isStored = (text: string) => !text || known.some((words) => words.startsWith(text));
  return { answered, replies: candidates.filter(({ text }) => !isStored(squash(text))) };
}
