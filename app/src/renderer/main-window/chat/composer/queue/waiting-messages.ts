// The stored queue of each conversation, oldest message first. Queues survive a reload.
import {
  choicesWith,
  forgetChoices,
  storeChoice,
  storedChoice,
  storedList,
} from '../../../../shared/stored-choices.ts';
import type { DraftPlace } from '../draft-keeper.ts';

export const mostWaiting = 20;

/**
 * Why a message waits for the owner: the agent's last turn was stopped, has failed or asks something; the message is
 * old; or an earlier message couldn't be sent.
 */
export type Hold = 'stopped' | 'failed' | 'asked' | 'old' | 'unsent';
const HOLDS: readonly unknown[] = ['stopped', 'failed', 'asked', 'old', 'unsent'] satisfies Hold[];

export interface WaitingMessage {
  text: string;
  /** The business that the agent belongs to. */
  business: string;
  /** When the message was queued. */
  at: number;
  /** The message's id, set on the first try to send it. The message stays queued until the platform has answered. */
  id?: string;
  held?: Hold;
}

const prefix = 'qv.composer.queue.';

const queueKey = ({ agentId, conversationId }: DraftPlace) =>
  `${prefix}${agentId}.${conversationId || 'new'}`;

/** All conversations with queued messages, in every business. */
export const queuePlaces = (): DraftPlace[] =>
  choicesWith(prefix).map((key) => {
    const [agentId = '', ...conversation] = key.slice(prefix.length).split('.');
    const conversationId = conversation.join('.');
    return { agentId, conversationId: conversationId === 'new' ? '' : conversationId };
  });

export const readQueue = (place: DraftPlace): WaitingMessage[] =>
  storedList(queueKey(place)).flatMap(messageIn);

function messageIn(stored: unknown): WaitingMessage[] {
  const { text, business, at, id, held } = Object(typeof stored === 'string' ? { text: stored } : stored);
  if (typeof text !== 'string') return [];
  return [
    {
      ...{ text, business: String(business ?? ''), at: Number(at) || 0 },
      ...(id && { id: String(id) }),
      ...(HOLDS.includes(held) && { held }),
    },
  ];
}

/** Adds a message to the queue. If the result isn't "queued", the caller still has to keep the text. */
export function enqueue(
  place: DraftPlace,
  message: Omit<WaitingMessage, 'at'>,
): 'queued' | 'full' | 'not-stored' {
  const queue = readQueue(place);
  if (queue.length >= mostWaiting) return 'full';
  const text = message.text.trim();
  return write(place, [...queue, { ...message, text, at: Date.now() }]) ? 'queued' : 'not-stored';
}

/** Gives the message an id before it is sent. Retries use the same id, so that the message arrives only once. */
export function nameWaiting(place: DraftPlace, index: number): (WaitingMessage & { id: string }) | undefined {
  const queue = readQueue(place);
  const message = queue[index];
  if (!message) return undefined;
  const named = { ...message, id: message.id ?? crypto.randomUUID() };
  return write(place, queue.with(index, named)) ? named : undefined;
}

/** Removes a message that has arrived, even if the platform has given its conversation an id meanwhile. */
export function dropWaiting(id: string) {
  for (const place of queuePlaces()) {
    const index = readQueue(place).findIndex((one) => one.id === id);
    if (index >= 0) takeOut(place, index);
  }
}

export function takeOut(place: DraftPlace, index: number): WaitingMessage | undefined {
  const queue = readQueue(place);
  const [taken] = queue.splice(index, 1);
  return write(place, queue) ? taken : undefined;
}

/** Sets why each queued message waits for the owner. If `why` returns undefined, the message is sent in its turn. */
export function holdMessages(place: DraftPlace, why: (message: WaitingMessage) => Hold | undefined) {
  const queue = readQueue(place);
  if (queue.length)
    write(
      place,
      queue.map((one) => ({ ...one, held: why(one) })),
    );
}

/** Moves the queue of a conversation whose key has changed, because the platform has given it an id. */
export function moveQueue(before: DraftPlace, after: DraftPlace) {
  const moving = readQueue(before);
  if (moving.length && write(after, [...readQueue(after), ...moving])) write(before, []);
}

export const forgetQueues = () => forgetChoices(prefix);

/** Stores the queue. True if the storage accepted the change. */
function write(place: DraftPlace, queue: WaitingMessage[]) {
  const value = queue.length ? JSON.stringify(queue) : null;
  storeChoice(queueKey(place), value);
  return storedChoice(queueKey(place)) === value;
}
