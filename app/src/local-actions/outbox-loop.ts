/** Asks the platform for new actions, one long poll after the other. After a failure the loop waits first. */
import { setMaxListeners } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { asList } from '../foundation/outside-values.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import { MINUTE_MS } from '../shared/durations.ts';
import { raise } from './action-events.ts';
import { reconcileSessionsOnBoot } from './control/live-sessions.ts';
import { entries, flushResults, reconcileOnBoot, unansweredClaims } from './journal.ts';
import { readAction, type Handling, type OutboxAction, type Reclaimed } from './outbox-action.ts';
import { currentState, noteFacts, setPhase } from './service-state.ts';

/** `register` adds this computer to the platform's devices; `announce` says that it is running. Neither rejects. */
export interface DeviceCalls {
  register(options?: { signal?: AbortSignal }): Promise<{ id: string } | null>;
  announce(options: { signal: AbortSignal }): Promise<{ id: string } | 'gone' | 'unanswered'>;
}

interface LoopParts {
  device: DeviceCalls;
  /** `signal` is aborted when the action service stops. */
  handle(action: OutboxAction | Reclaimed, signal: AbortSignal): Handling;
  /** Waits. Resolves early when the signal is aborted. */
  sleep?(ms: number, signal: AbortSignal): Promise<void>;
}

export type OutboxLoop = ReturnType<typeof startOutboxLoop>;

const HOLD_SECONDS = 25;
/** A claim without an answer is repeated this many times without delay, and from then on only after each long poll. */
const HURRIED_CLAIMS = 5;
const POLL_LIMIT = 35_000;
/** The platform holds a poll back until there is an action. An answer within this time wasn't held back. */
const AT_ONCE = 1000;

const plainSleep = (ms: number, signal: AbortSignal) => pause(ms, undefined, { signal }).catch(() => {});

/** Starts the loop. A stopped loop can't be started again. */
export function startOutboxLoop({ device, handle, sleep = plainSleep }: LoopParts) {
  const life = new AbortController();
  const { signal } = life;
  setMaxListeners(0, signal); // every running action adds a listener, and Node would warn of too many
  const inflight = new Map<string, Promise<void>>();
  /** Aborting this controller ends the present poll or pause. */
  let round = new AbortController();
  let endRevokedWait = () => {};
  let flushing: Promise<unknown> | undefined;
  let failedPolls = 0;

  const ended = keepRunning();

  /**
   * Restarts the loop after a crash: a full disk may have room later, and no owner would think of restarting the app.
   */
  async function keepRunning() {
    while (!signal.aborted) {
      await run().catch((failure: Error) => {
        if (signal.aborted) return;
        console.error('action service crashed:', failure);
        setPhase('crashed', { last_error: failure.message });
      });
      if (signal.aborted) return;
      round = new AbortController();
      await plainSleep(MINUTE_MS, round.signal);
      // running actions must end first, because `boot` would take them for interrupted ones
      await Promise.all(inflight.values());
    }
  }

  async function run() {
    await boot();
    while (!signal.aborted) {
      round = new AbortController();
      const { device_id, device_revoked } = loadConfig();
      if (device_revoked) await awaitReauthorization();
      else if (!device_id) await register();
      else await poll(device_id).catch((failure: PlatformError) => recover(failure, device_id));
      round.abort();
    }
  }

  async function boot() {
    setPhase('booting');
    reconcileOnBoot();
    if (loadConfig().device_id) {
      const announced = await device.announce({ signal });
      if (announced === 'gone' && !signal.aborted) revoke('the server no longer knows this device');
    }
    await reconcileSessionsOnBoot(signal).catch((failure: Error) =>
      console.error(`session reconcile failed: ${failure.message}`),
    );
  }

  /** Stops polling until the owner connects this computer again. */
  function awaitReauthorization() {
    setPhase('revoked', { revoked: true });
    return new Promise<void>((resolve) => (endRevokedWait = resolve));
  }

  async function register() {
    if ((await device.register({ signal })) || signal.aborted) return;
    setPhase('waiting_register');
    await sleep(5 * MINUTE_MS, round.signal);
  }

  async function poll(device_id: string) {
    setPhase('polling', { device_id, revoked: false });
    sendWaitingReports();
    const askedAt = performance.now();
    const isHurried = unansweredClaims().some(
      ({ id, attempts }) => !inflight.has(id) && attempts < HURRIED_CLAIMS,
    );
    const listed = await listPending(device_id, isHurried ? 1 : HOLD_SECONDS, round.signal);
    if (signal.aborted) return;
    noteAnswer();

    // actions whose claim had no answer are added, as the platform no longer lists them
    const fresh = unseenOf([...listed, ...unansweredClaims()]);
    if (fresh.length) await startAll(fresh);
    else if (performance.now() - askedAt < AT_ONCE) {
      // The platform may list an action until it is reported. Wait for that report, or a moment, before the next poll.
      await Promise.race([breathe(), ...listed.flatMap(({ id }) => inflight.get(id) ?? [])]);
    }
  }

  /** Sends waiting reports while the poll runs, so that they needn't wait for the poll's answer. */
  function sendWaitingReports() {
    flushing ??= flushResults(signal, [...inflight.keys()])
      .catch((failure: Error) => console.error(`waiting reports were not sent: ${failure.message}`))
      .finally(() => (flushing = undefined));
  }

  function noteAnswer() {
    const wasExpired = currentState().session_expired;
    failedPolls = 0;
    noteFacts({ last_poll_at: Date.now(), session_expired: false });
    if (wasExpired) raise('session:restored', {});
  }

  /** Leaves out actions that run, or that the journal lists as claimed: another claim could repeat their effect. */
  function unseenOf(listed: (OutboxAction | Reclaimed)[]) {
    const begun = entries().filter(({ state }) => state !== 'claiming');
    const seen = new Set([...inflight.keys(), ...begun.map(({ id }) => id)]);
    return listed.filter(({ id }) => id && !seen.has(id) && seen.add(id));
  }

  /** Starts the actions and waits a moment for their claims, or the next poll would list them again. */
  async function startAll(actions: (OutboxAction | Reclaimed)[]) {
    const claims = Promise.all(actions.map(start));
    const won = await Promise.race([claims, plainSleep(AT_ONCE, round.signal)]);
    if (won?.includes(false)) await breathe();
  }

  function start(action: OutboxAction | Reclaimed) {
    const { claimed, done } = handle(action, signal);
    const task = done
      .catch((failure: unknown) => console.error('action failed:', failure))
      .finally(() => inflight.delete(action.id));
    inflight.set(action.id, task);
    return claimed;
  }

  function breathe() {
    return sleep(1000 + Math.random() * 1000, round.signal);
  }

  async function recover({ name, status, refusal, message }: PlatformError, polledId: string) {
    const isForgotten = refusal === 404 && (await device.announce({ signal: round.signal })) === 'gone';
    if (round.signal.aborted || loadConfig().device_id !== polledId) return;
    if (isForgotten) revoke('the server answered 404 for this device');
    else if (refusal === 503) {
      setPhase('feature_dark');
      await sleep(5 * MINUTE_MS, round.signal);
    } else if (status === 401) {
      setPhase('session_expired', { session_expired: true, last_error: 'session rejected (401)' });
      raise('session:expired', {});
      await sleep(MINUTE_MS, round.signal);
    } else {
      const last_error = name === 'TimeoutError' ? 'the server did not answer in time' : cut(message, 200);
      setPhase('backoff', { last_error });
      await sleep(backOff(++failedPolls), round.signal);
    }
  }

  return {
    inflight: () => [...inflight.keys()],
    /** Polls again at once, unless this computer's registration was revoked. */
    wake: () => round.abort(),
    /** Continues the polling when this computer has been registered again. */
    reauthorized() {
      round.abort();
      endRevokedWait();
    },
    /** Resolves when every running action has been reported. */
    async stop() {
      life.abort();
      round.abort();
      endRevokedWait();
      await Promise.all([ended, flushing, ...inflight.values()]);
    },
  };
}

async function listPending(
  device_id: string,
  holdSeconds: number,
  signal: AbortSignal,
): Promise<OutboxAction[]> {
  const route = `/api/desktop/actions/pending?device_id=${encodeURIComponent(device_id)}&wait_seconds=${holdSeconds}`;
  const { pending } = await api<{ pending?: unknown }>('GET', route, undefined, {
    signal,
    timeoutMs: POLL_LIMIT,
  });
  return asList(pending).map(readAction);
}

function revoke(reason: string) {
  const { device_id = '' } = saveConfig({ device_revoked: true });
  setPhase('revoked', { revoked: true, last_error: reason });
  raise('device:revoked', { device_id, reason });
}

/** The wait after failed polls: about 2, 4, 8, 16, then 30 seconds, spread so that computers don't all come at once. */
function backOff(failures: number): number {
  return Math.min(30_000, 1000 * 2 ** failures) + Math.floor(Math.random() * 500);
}
