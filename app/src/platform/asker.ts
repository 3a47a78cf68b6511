/** Remembers which page has started a piece of work. When the page is closed the work goes on, but its answer isn't used. */
import { AsyncLocalStorage } from 'node:async_hooks';

interface Asker {
  /** Fires when the page is closed or reloaded. */
  gone: AbortSignal;
  /** An id for one opening of a screen, or of a part of it, within the page. */
  visit?: string;
}

const scope = new AsyncLocalStorage<Asker>();

export const withAsker = <Result>(gone: AbortSignal, work: () => Result, visit?: string): Result =>
  scope.run({ gone, visit }, work);

export const askerGone = (): AbortSignal | undefined => scope.getStore()?.gone;
export const askersVisit = (): string | undefined => scope.getStore()?.visit;

/** More than can still have work running. */
const MOST_LEFT = 1000;
const left = new Set<string>();

/**
 * The owner has left that screen. Opened again it is a new visit, which doesn't know what the old one has started. If
 * it requests the same change while the first is still being sent, it gets the first one's answer.
 */
export function leaveVisit(visit: string) {
  left.add(visit);
  const [oldest = ''] = left;
  if (left.size > MOST_LEFT) left.delete(oldest);
}

export const isLeft = (visit: string | undefined) => visit !== undefined && left.has(visit);
