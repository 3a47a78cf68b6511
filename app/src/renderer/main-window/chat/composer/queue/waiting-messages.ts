// The messages that wait for the end of a turn, oldest first. They belong to one conversation and outlive the page.
import { forgetChoices, storeChoice, storedChoice } from '../../../../shared/stored-choices.ts';
import type { DraftPlace } from '../draft-keeper.ts';

export const mostWaiting = 20;

const prefix = 'qv.composer.queue.';

export const queueKey = ({ agentId, conversationId }: DraftPlace) =>
  `${prefix}${agentId}.${conversationId || 'new'}`;

export function readQueue(place: DraftPlace): string[] {
  try {
    const stored: unknown = JSON.parse(storedChoice(queueKey(place)) ?? '[]');
    return Array.isArray(stored) ? stored.filter((text) => typeof text === 'string') : [];
  } catch {
    return [];
  }
}

/** Unless it answers "queued", the text is still the caller's. */
export function enqueue(place: DraftPlace, text: string): 'queued' | 'full' | 'not-stored' {
  const queue = readQueue(place);
  if (queue.length >= mostWaiting) return 'full';
  return write(place, [...queue, text.trim()]) ? 'queued' : 'not-stored';
}

export function takeOut(place: DraftPlace, index: number): string | undefined {
  const queue = readQueue(place);
  const [taken] = queue.splice(index, 1);
  return write(place, queue) ? taken : undefined;
}

const stoppedKey = (place: DraftPlace) => `${queueKey(place)}.stopped`;

/** The owner has stopped the agent: what waits then leaves only when they say so, also after a restart. */
export const isStopped = (place: DraftPlace) => storedChoice(stoppedKey(place)) !== null;
export const setStopped = (place: DraftPlace, is: boolean) =>
  storeChoice(stoppedKey(place), is && readQueue(place).length ? 'true' : null);

/** A new conversation has received its id. */
export function moveQueue(agentId: string, conversationId: string) {
  const unnamed = { agentId, conversationId: '' };
  const named = { agentId, conversationId };
  const wasStopped = isStopped(unnamed);
  if (write(named, [...readQueue(named), ...readQueue(unnamed)])) write(unnamed, []);
  if (wasStopped) setStopped(named, true);
}

export const forgetQueues = () => forgetChoices(prefix);

/** Whether the storage took it. */
function write(place: DraftPlace, queue: string[]) {
  const value = queue.length ? JSON.stringify(queue) : null;
  storeChoice(queueKey(place), value);
  if (!value) storeChoice(stoppedKey(place), null);
  return storedChoice(queueKey(place)) === value;
}
