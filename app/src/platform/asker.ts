/** Who a piece of work is done for: a page's document. What it has begun goes on when it is gone, but it hears no answer. */
import { AsyncLocalStorage } from 'node:async_hooks';

const scope = new AsyncLocalStorage<AbortSignal>();

/** `gone` fires when nobody is there any more. */
export const withAsker = <Result>(gone: AbortSignal, work: () => Result): Result => scope.run(gone, work);

export const askerGone = (): AbortSignal | undefined => scope.getStore();
