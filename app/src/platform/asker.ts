/** Who a piece of work is done for: a page's document. What it has begun goes on when it is gone, but it hears no answer. */
import { AsyncLocalStorage } from 'node:async_hooks';

interface Asker {
  /** Fires when nobody is there any more. */
  gone: AbortSignal;
  /** The one opening of a screen, or a part of it, within that document. */
  visit?: string;
}

const scope = new AsyncLocalStorage<Asker>();

export const withAsker = <Result>(gone: AbortSignal, work: () => Result, visit?: string): Result =>
  scope.run({ gone, visit }, work);

export const askerGone = (): AbortSignal | undefined => scope.getStore()?.gone;
export const askersVisit = (): string | undefined => scope.getStore()?.visit;

/** Nothing that is under way is older. */
const MOST_LEFT = 1000;
const left = new Set<string>();

/**
 * The owner has left that screen. Opened again, it doesn't know what it has begun: a change that it asks for once more
 * isn't sent again while the first is under way, and gets the answer of that.
 */
export function leaveVisit(visit: string) {
  left.add(visit);
  const [oldest = ''] = left;
  if (left.size > MOST_LEFT) left.delete(oldest);
}

export const isLeft = (visit: string | undefined) => visit !== undefined && left.has(visit);
