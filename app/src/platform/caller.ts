/** Remembers which page has started a piece of work. The work goes on without the page if the page is closed. */
import { AsyncLocalStorage } from 'node:async_hooks';

interface Caller {
  /** Fires when the page is closed or reloaded. */
  gone: AbortSignal;
  /** The id of one visit: one opening of a screen, or of a part of it, within the page. */
  visit?: string;
}

const scope = new AsyncLocalStorage<Caller>();

export const withCaller = <Result>(gone: AbortSignal, work: () => Result, visit?: string): Result =>
  scope.run({ gone, visit }, work);

export const callerGone = (): AbortSignal | undefined => scope.getStore()?.gone;
export const callersVisit = (): string | undefined => scope.getStore()?.visit;

/** The number of visits that are remembered after the owner has left them. The work of older visits has ended. */
const MOST_LEFT = 1000;
const left = new Set<string>();

/**
 * Call this when the owner has left a screen. If the screen is opened again, that is a new visit, which doesn't know
 * the old visit's changes. If the new visit requests a change that is still being sent, it gets the answer to that
 * change.
 */
export function leaveVisit(visit: string) {
  left.add(visit);
  const [oldest = ''] = left;
  if (left.size > MOST_LEFT) left.delete(oldest);
}

export const isLeft = (visit: string | undefined) => visit !== undefined && left.has(visit);
