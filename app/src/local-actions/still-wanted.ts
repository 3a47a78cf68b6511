/** Whether the run that asked for an action still waits for it. Only the owner's Stop and the platform's plain "no" count. */
import { setTimeout as pause } from 'node:timers/promises';
import { news } from '../foundation/event-hub.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { actionRoute, type OutboxAction } from './outbox-action.ts';

const POLL_MS = 4000;
const QUESTION_LIMIT = 8000;

/** A platform takes a moment to end a run, and calls its actions wanted until then. */
const stoppedRuns = new Set<string>();
const stops = news<[]>();

/** The platform has taken the owner's Stop. */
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

/** Asks again and again until `stop()`; `signal` is aborted when nobody waits for the action any more. */
export function watch(action: OutboxAction, { pollMs = POLL_MS } = {}) {
  const withdrawn = new AbortController();
  const stopped = new AbortController();

  async function keepAsking() {
    const { signal } = stopped;
    for (;;) {
      await pause(pollMs, undefined, { signal, ref: false }).catch(() => {}); // fails only when stopped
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
