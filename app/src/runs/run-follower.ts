// Follows one run of a conversation. That its event stream ends doesn't mean that the run has ended: only a final event
// says so, or the conversation itself, which is read as a check ("canonical").
import { setTimeout as sleep } from 'node:timers/promises';
import { api, PlatformError } from '../platform/client.ts';
import { streamSSE } from '../platform/event-stream.ts';
import { cut } from '../shared/cut.ts';
import { marked } from '../shared/error-mark.ts';
import { route } from '../shared/platform-path.ts';
import type { ConversationMessages } from '../shared/records/chat.ts';
import {
  PAUSED,
  TERMINAL,
  type Followed,
  type FollowPhase,
  type FollowReason,
  type FollowView,
  type RunEvent,
  type RunPhase,
} from '../shared/run-events.ts';
import { bounded, type ReplayMarks } from './replay-marks.ts';
import type { RunMessage } from './run-news.ts';

const STREAM_SECONDS = 90;
const CLOSING_SECONDS = 5;
/** A stream that the platform hasn't closed this long after its time limit counts as dead. */
const OVERDUE_SECONDS = 15;
const CANONICAL_SECONDS = 30;
const MAX_BACKOFF_SECONDS = 30;
const MAX_ATTEMPTS = 40;
const CONTINUATION_GRACE_SECONDS = 20;
const CONTINUATION_POLL_SECONDS = 2.5;

interface Follow extends Followed {
  reason: FollowReason;
  /** Whether the platform may continue this run by another one after its end. */
  expectsContinuation: boolean;
}

export interface Surroundings {
  send(...message: RunMessage): void;
  marks: ReplayMarks;
  /** Follows the next run of the conversation instead of this one. */
  continueWith(runId: string): void;
  /** The length of a second in milliseconds. Shorter in tests. */
  second: number;
}

export type Follower = ReturnType<typeof makeFollower>;

export const keyOf = (agentId: string, conversationId: string) => `${agentId}|${conversationId}`;

export function makeFollower(follow: Follow, { send, marks, continueWith, second }: Surroundings) {
  const { agentId, conversationId, reason, expectsContinuation } = follow;
  const startedAt = Date.now();
  let { runId } = follow;
  let prior = marks.of(runId);
  let seen = new Set<string>();
  let cursor = '';
  let phase: FollowPhase = 'connecting';
  let attempt = 0;
  let events = 0;
  let lastEventAt = 0;
  /** The last event that ended or paused the run. */
  let noted: { kind: 'terminal' | 'paused'; type: string } | undefined;
  /** False as soon as the run has ended, even while the end is still being reported. */
  let isLive = true;
  /** Aborted when the follower is stopped. Then every wait fails, so that nothing more happens. */
  const stopped = new AbortController();
  /** Ends the current read or pause. */
  let interruption: AbortController | undefined;

  const followed = (): Followed => ({ agentId, conversationId, runId });

  async function run() {
    if (!runId) {
      const answer = await canonical().catch(unlessStopped);
      runId = liveRunOf(answer);
      if (!runId) return settle('terminal', answer);
      prior = marks.of(runId);
    }
    for (;;) {
      setPhase(attempt ? 'reconnecting' : 'connecting', { attempt });
      const before = { cursor, time: performance.now() };
      const failure = await readStream(STREAM_SECONDS, () => setPhase('streaming'));
      if (noted) break;
      if (failure) {
        if (await recoverFrom(failure)) return;
        continue;
      }
      attempt = 0;
      const wasInVain = cursor === before.cursor && performance.now() - before.time < second;
      if (await checkCanonical()) return;
      if (wasInVain) await pause(1);
    }
    await settle(noted.kind);
    if (noted.kind === 'terminal' && expectsContinuation) await watchContinuation();
  }

  /** Waits after a failed read. Returns true if there is nothing more to follow. */
  async function recoverFrom(failure: Error): Promise<boolean> {
    attempt++;
    setPhase('reconnecting', { attempt, error: cut(failure.message, 160) });
    const isUnknownRun = failure instanceof PlatformError && failure.status === 404;
    if ((isUnknownRun || attempt % 3 === 0) && (await checkCanonical())) return true;
    if (attempt === MAX_ATTEMPTS) throw new Error(`unreachable after ${attempt} attempts`);
    await pause(Math.min(MAX_BACKOFF_SECONDS, 2 ** attempt));
    return false;
  }

  /** Reads the run's events. Returns the error, if any: a read that was interrupted or took too long isn't one. */
  async function readStream(seconds: number, onStreaming = () => {}): Promise<Error | undefined> {
    const path = route`/api/agents/${agentId}/runs/${runId}/events/stream?after_id=${cursor}&timeout_seconds=${seconds}`;
    const read = (interruption = new AbortController());
    const overdue = setTimeout(() => read.abort(), (seconds + OVERDUE_SECONDS) * second);
    let isStreaming = false;
    const take = (_name: string, data: unknown) => {
      stopped.signal.throwIfAborted();
      if (!isStreaming) onStreaming();
      isStreaming = true;
      if (data && typeof data === 'object') onEvent(data as RunEvent);
    };
    try {
      await streamSSE(path, take, { signal: read.signal });
      stopped.signal.throwIfAborted();
      if (!isStreaming) onStreaming();
      return undefined;
    } catch (failure) {
      stopped.signal.throwIfAborted();
      return read.signal.aborted ? undefined : asError(failure);
    } finally {
      clearTimeout(overdue);
    }
  }

  function onEvent(event: RunEvent) {
    const id = String(event.id ?? '');
    if (id) {
      if (seen.has(id)) return;
      seen = bounded(seen.add(id));
      cursor = id;
    }
    if (event.run_id && String(event.run_id) !== runId) return;
    events++;
    lastEventAt = Date.now();
    const replay = prior.has(id);
    send('run:event', { ...followed(), event, ...(replay && { replay }) });

    const type = event.event_type;
    if (TERMINAL.some((one) => one === type)) noted = { kind: 'terminal', type };
    // a pause that an earlier follower has already reported is over, since the run has gone on
    else if (!replay && PAUSED.some((one) => one === type)) noted = { kind: 'paused', type };
  }

  /** Reads the conversation. Returns true if the run has ended, or if a newer run is followed from now on. */
  async function checkCanonical(): Promise<boolean> {
    const answer = await canonical().catch(unlessStopped);
    const liveRun = liveRunOf(answer);
    if (!answer || liveRun === runId) return false;
    if (liveRun) {
      setPhase('continuing', { next_run_id: liveRun, previous_run_id: runId });
      handOver(liveRun);
    } else {
      await readStream(CLOSING_SECONDS); // the event that ended the run is normally still on the stream
      await settle(noted?.kind ?? 'terminal', answer);
    }
    return true;
  }

  async function settle(kind: 'terminal' | 'paused', known?: ConversationMessages) {
    end();
    const answer = known ?? (await canonical().catch((failure) => ({ error: marked(failure).message })));
    stopped.signal.throwIfAborted();
    const type = noted?.type ?? '';
    setPhase(kind === 'paused' ? 'waiting' : 'terminal', { type });
    send('run:settled', { ...followed(), kind, terminal_type: type, ...answer });
  }

  async function watchContinuation() {
    const deadline = performance.now() + CONTINUATION_GRACE_SECONDS * second;
    for (let waited = 0; waited < CONTINUATION_GRACE_SECONDS; waited += CONTINUATION_POLL_SECONDS) {
      await pause(CONTINUATION_POLL_SECONDS);
      const liveRun = liveRunOf(await canonical().catch(unlessStopped));
      if (liveRun && liveRun !== runId) return handOver(liveRun);
      if (performance.now() >= deadline) return;
    }
  }

  function handOver(nextRunId: string) {
    isLive = false;
    send('run:continued', { agentId, conversationId, previousRunId: runId, runId: nextRunId });
    continueWith(nextRunId);
  }

  function giveUp(failure: unknown) {
    if (stopped.signal.aborted) return;
    isLive = false;
    const { message } = asError(failure);
    setPhase('lost', { error: cut(message, 200) });
    send('run:settled', { ...followed(), kind: 'lost', error: message });
  }

  function end() {
    if (isLive) marks.remember(runId, seen);
    isLive = false;
  }

  function setPhase(next: FollowPhase, detail: Partial<RunPhase> = {}) {
    phase = next;
    send('run:phase', { ...followed(), phase, ...detail });
  }

  async function canonical(): Promise<ConversationMessages> {
    const path = route`/api/agents/${agentId}/conversations/${conversationId}/messages?limit=120`;
    const limits = { timeoutMs: CANONICAL_SECONDS * second, signal: stopped.signal };
    const answer: ConversationMessages = Object(await api('GET', path, undefined, limits));
    stopped.signal.throwIfAborted();
    // text that isn't JSON, such as a hotel network's sign-in page, must not count as "no active run"
    if ('raw' in answer) throw new Error('The answer did not come from the platform');
    return answer;
  }

  /** Turns a failed request into undefined, unless the follower was stopped. */
  function unlessStopped(): undefined {
    stopped.signal.throwIfAborted();
  }

  async function pause(seconds: number) {
    stopped.signal.throwIfAborted();
    interruption = new AbortController();
    await sleep(seconds * second, undefined, { signal: interruption.signal }).catch(unlessStopped);
  }

  return {
    expectsContinuation,
    isLive: () => isLive,
    runId: () => runId,

    /** Follows the run to its end. Starts a moment later, so that the page first gets the answer that names the run. */
    async start() {
      await new Promise(setImmediate);
      if (!stopped.signal.aborted) await run().catch(giveUp);
    },
    /** Stops following, without reporting anything more. */
    stop() {
      end();
      stopped.abort();
      interruption?.abort();
    },
    /** Connects again. Call it when the computer wakes, since connections don't survive its sleep. */
    reconnectNow() {
      if (isLive) interruption?.abort();
    },
    view: (): FollowView => ({
      key: keyOf(agentId, conversationId),
      agent_id: agentId,
      conversation_id: conversationId,
      run_id: runId,
      phase,
      attempt,
      cursor,
      events,
      started_at: startedAt,
      last_event_at: lastEventAt,
      reason,
    }),
  };
}

const liveRunOf = (answer?: ConversationMessages) => String(answer?.active_run?.id ?? '');

const asError = (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure)));
