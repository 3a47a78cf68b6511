// The messages that wait for the end of a turn, oldest first. They belong to one conversation and outlive the page.
import { choicesWith, forgetChoices, storeChoice, storedChoice } from '../../../../shared/stored-choices.ts';
import type { DraftPlace } from '../draft-keeper.ts';

export const mostWaiting = 20;

/** Why a message doesn't leave by itself: the turn before it was stopped, broke off or asks the owner something. */
export type Hold = 'stopped' | 'failed' | 'asked' | 'old';
const HOLDS: readonly unknown[] = ['stopped', 'failed', 'asked', 'old'] satisfies Hold[];

export interface WaitingMessage {
  text: string;
  /** Of its agent. */
  business: string;
  /** When it was queued. */
  at: number;
  held?: Hold;
}

const prefix = 'qv.composer.queue.';

const queueKey = ({ agentId, conversationId }: DraftPlace) =>
  `${prefix}${agentId}.${conversationId || 'new'}`;

/** Where messages wait, in every business. */
export const queuePlaces = (): DraftPlace[] =>
  choicesWith(prefix).map((key) => {
    const [agentId = '', ...conversation] = key.slice(prefix.length).split('.');
    const conversationId = conversation.join('.');
    return { agentId, conversationId: conversationId === 'new' ? '' : conversationId };
  });

export function readQueue(place: DraftPlace): WaitingMessage[] {
  try {
    const stored: unknown = JSON.parse(storedChoice(queueKey(place)) ?? '[]');
    return Array.isArray(stored) ? stored.flatMap(messageIn) : [];
  } catch {
    return [];
  }
}

function messageIn(stored: unknown): WaitingMessage[] {
  const { text, business, at, held } = Object(typeof stored === 'string' ? { text: stored } : stored);
  if (typeof text !== 'string') return [];
  return [
    { text, business: String(business ?? ''), at: Number(at) || 0, ...(HOLDS.includes(held) && { held }) },
  ];
}

/** Unless it answers "queued", the text is still the caller's. */
export function enqueue(
  place: DraftPlace,
  message: Omit<WaitingMessage, 'at'>,
): 'queued' | 'full' | 'not-stored' {
  const queue = readQueue(place);
  if (queue.length >= mostWaiting) return 'full';
  const text = message.text.trim();
  return write(place, [...queue, { ...message, text, at: Date.now() }]) ? 'queued' : 'not-stored';
}

/** Not sent after all, it is the next one again. */
export const putBack = (place: DraftPlace, message: WaitingMessage) =>
  write(place, [message, ...readQueue(place)]);

export function takeOut(place: DraftPlace, index: number): WaitingMessage | undefined {
  const queue = readQueue(place);
  const [taken] = queue.splice(index, 1);
  return write(place, queue) ? taken : undefined;
}

/** `why` answers the hold that each message has from now on. */
export function holdMessages(place: DraftPlace, why: (message: WaitingMessage) => Hold | undefined) {
  const queue = readQueue(place);
  if (queue.length)
    write(
      place,
      queue.map((one) => ({ ...one, held: why(one) })),
    );
}

/** The conversation is called otherwise. */
export function moveQueue(before: DraftPlace, after: DraftPlace) {
  const moving = readQueue(before);
  if (moving.length && write(after, [...readQueue(after), ...moving])) write(before, []);
}

export const forgetQueues = () => forgetChoices(prefix);

/** Whether the storage took it. */
function write(place: DraftPlace, queue: WaitingMessage[]) {
  const value = queue.length ? JSON.stringify(queue) : null;
  storeChoice(queueKey(place), value);
  return storedChoice(queueKey(place)) === value;
}
