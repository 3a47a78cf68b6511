/** The running processes that actions started. They are ended when the action service stops. */
import type { ProcessTree, TreeEnd } from '../foundation/process-tree.ts';
import { expired, type OutboxAction } from './outbox-action.ts';
import { wasStopped, watch } from './still-wanted.ts';

/** For each action, the work that continues after the action's report. */
const lasting = new WeakMap<OutboxAction, Promise<unknown>>();
const children = new Set<{ stop(reason: string): void; actionId?: string }>();

/** Adds a process to the list. `stop` must end it with all its children. The returned function removes it. */
export function trackChild(stop: (reason: string) => void, actionId?: string): () => void {
  const child = { stop, actionId };
  children.add(child);
  return () => void children.delete(child);
}

/** Ends all processes in the list, even if stopping one fails. */
export function killChildren(reason: string) {
  for (const child of [...children]) {
    try {
      child.stop(reason);
    } catch (failure) {
      console.error(`a child process was not stopped: ${(failure as Error).message}`);
    }
  }
}

/** Stops the command that an action waits for. Returns false if the action waits for none. */
export function stopChildOf(actionId: string, reason = 'the owner stopped this command'): boolean {
  const child = [...children].find((one) => one.actionId === actionId);
  child?.stop(reason);
  return Boolean(child);
}

/** Runs `work`, and ends the process it waits for if the run that asked for the action is stopped. */
export async function endingWithRun<Result>(
  action: OutboxAction,
  work: (runEnded: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const { signal, stop } = watch(action);
  signal.addEventListener('abort', () => {
    // the platform also stops wanting an action when its deadline passes, but this is no reason to end its process
    if (wasStopped(action) || !expired(action))
      stopChildOf(action.id, 'the run that asked for this was stopped');
  });
  return work(signal).finally(stop);
}

/** Waits for the end of a process tree. `stopReason` is set if the action service or the owner stopped it. */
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

/** Notes that an action's effect continues after its report, until `end` settles. */
export const lastsUntil = (action: OutboxAction, end: Promise<unknown>) => void lasting.set(action, end);

/** Whether the action's effect continues after its report, or did. */
export const continues = (action: OutboxAction) => lasting.has(action);

/** Resolves when the action's effect has ended; at once if nothing continues after the report. */
export const effectEnded = (action: OutboxAction) => Promise.allSettled([lasting.get(action)]);
