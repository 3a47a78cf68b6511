/** The processes that actions started and that still live. They end when the action service stops. */
import type { ProcessTree, TreeEnd } from '../foundation/process-tree.ts';
import { expired, type OutboxAction } from './outbox-action.ts';
import { wasStopped, watch } from './still-wanted.ts';

/** What an action started and didn't wait for. */
const lasting = new WeakMap<OutboxAction, Promise<unknown>>();
const children = new Set<{ stop(reason: string): void; actionId?: string }>();

/** `stop` ends the process with all that it started. Call the answer once the process has ended. */
export function trackChild(stop: (reason: string) => void, actionId?: string): () => void {
  const child = { stop, actionId };
  children.add(child);
  return () => void children.delete(child);
}

/** One that can't be stopped doesn't keep the others alive. */
export function killChildren(reason: string) {
  for (const child of [...children]) {
    try {
      child.stop(reason);
    } catch (failure) {
      console.error(`a child process was not stopped: ${(failure as Error).message}`);
    }
  }
}

/** The owner stops the command that an action waits for. False when there is none. */
export function stopChildOf(actionId: string, reason = 'the owner stopped this command'): boolean {
  const child = [...children].find((one) => one.actionId === actionId);
  child?.stop(reason);
  return Boolean(child);
}

/** While `work` lasts, the end of the action's run ends the process that the action waits for. */
export async function endingWithRun<Result>(
  action: OutboxAction,
  work: (runEnded: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const { signal, stop } = watch(action);
  signal.addEventListener('abort', () => {
    // past its deadline nobody waits for an action either, but nobody has stopped it
    if (wasStopped(action) || !expired(action))
      stopChildOf(action.id, 'the run that asked for this was stopped');
  });
  return work(signal).finally(stop);
}

/** Waits for a tree's end. `stopReason` is there when the service or the owner stopped it. */
export async function endOf(
  tree: ProcessTree,
  actionId?: string,
): Promise<TreeEnd & { stopReason?: string }> {
  let stopReason: string | undefined;
  const untrack = trackChild((reason) => {
    stopReason = reason;
    tree.killTree();
  }, actionId);
  const end = await tree.ended;
  untrack();
  return { ...end, stopReason };
}

/** The action's effect goes on after its report, until `end` settles. */
export const lastsUntil = (action: OutboxAction, end: Promise<unknown>) => void lasting.set(action, end);

/** Resolves at once for all others. */
export const effectEnded = (action: OutboxAction) => Promise.allSettled([lasting.get(action)]);
