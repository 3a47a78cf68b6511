// The messages that wait for the end of a turn, oldest first. They belong to one conversation and outlive the page.
import { choicesWith, forgetChoices, storeChoice, storedChoice } from '../../../../shared/stored-choices.ts';
import type { DraftPlace } from '../draft-keeper.ts';

export const mostWaiting = 20;

/** Why a message doesn't leave by itself: the turn before it was stopped, broke off, asks the owner something or never began. */
export type Hold = 'stopped' | 'failed' | 'asked' | 'old' | 'unsent';
const HOLDS: readonly unknown[] = ['stopped', 'failed', 'asked', 'old', 'unsent'] satisfies Hold[];

export interface WaitingMessage {
  text: string;
  /** Of its agent. */
  business: string;
  /** When it was queued. */
  at: number;
  /** Of its change, from its first try on. It waits until it is answered, so that nothing but the owner ever drops it. */
  id?: string;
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

/** For a try to send it: the same id each time, so that it arrives once. */
export function nameWaiting(place: DraftPlace, index: number): (WaitingMessage & { id: string }) | undefined {
  const queue = readQueue(place);
  const message = queue[index];
  if (!message) return undefined;
  const named = { ...message, id: message.id ?? crypto.randomUUID() };
  return write(place, queue.with(index, named)) ? named : undefined;
}

/** It has arrived, whatever its conversation is called by now. */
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
