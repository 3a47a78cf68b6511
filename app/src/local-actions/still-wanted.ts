/** Asks the platform whether a run still waits for its action. Only a clear "no" or the owner's Stop ends an action. */
import { setTimeout as pause } from 'node:timers/promises';
import { news } from '../foundation/event-hub.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { actionRoute, type OutboxAction } from './outbox-action.ts';

const POLL_MS = 4000;
const QUESTION_LIMIT = 8000;

/** Runs that the owner stopped here. For a moment, the platform still calls their actions wanted. */
const stoppedRuns = new Set<string>();
const stops = news<[]>();

/** Tells the run's actions to end. Call when the platform has accepted the owner's Stop. */
export function noteRunStopped(runId: string) {
  if (runId) stoppedRuns.add(runId);
  stops.tell();
}

export const wasStopped = ({ run_id }: OutboxAction) => stoppedRuns.has(run_id);

export function forgetStoppedRuns() {
  stoppedRuns.clear();
}

export async function stillWanted(action: OutboxAction, signal?: AbortSignal): Promise<boolean> {
  return !wasStopped(action) && (await ask(action, signal)) !== 'withdrawn';
}

/** Asks the platform repeatedly, until `stop()`, whether the action is still wanted. If not, aborts `signal`. */
export function watch(action: OutboxAction, { pollMs = POLL_MS } = {}) {
  const withdrawn = new AbortController();
  const stopped = new AbortController();

  async function keepAsking() {
    const { signal } = stopped;
    for (;;) {
      // the pause rejects only when it is stopped
      await pause(pollMs, undefined, { signal, ref: false }).catch(() => {});
      const answer = await ask(action, signal);
      if (signal.aborted || answer === 'older_platform') return;
      if (answer === 'withdrawn') return withdrawn.abort();
    }
  }

  const stopListening = stops.listen(() => wasStopped(action) && withdrawn.abort());
  stopped.signal.addEventListener('abort', stopListening);
  void keepAsking();
  return { signal: withdrawn.signal, stop: () => stopped.abort() };
}

async function ask({ id }: OutboxAction, signal?: AbortSignal) {
  try {
    const limits = { signal, timeoutMs: QUESTION_LIMIT };
    const { live } = await api<{ live?: boolean }>('GET', actionRoute(id, 'state'), undefined, limits);
    return live === false ? 'withdrawn' : 'wanted';
  } catch (failure) {
    return (failure as PlatformError).refusal === 404 ? 'older_platform' : 'unanswered';
  }
}
