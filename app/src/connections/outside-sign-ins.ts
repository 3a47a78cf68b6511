/** Sign-ins at outside services. They open in the owner's browser, since some services refuse to work inside an app. */
import { AsyncResource } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { tellWindow } from '../foundation/event-hub.ts';
import { asFields, textOrJson } from '../foundation/outside-values.ts';
import { api, type CallOptions } from '../platform/client.ts';
import { messageOf } from '../shared/error-mark.ts';
import { route } from '../shared/platform-path.ts';
import type { OAuthAttempt, OAuthStart, UnknownAttempt } from '../shared/records/connection.ts';
import { shell } from '../shell/index.ts';
import { GMAIL, providerName, slugOf } from './providers.ts';
import { asInstances } from './saved-accounts.ts';

const TIMES = {
  betweenChecks: 3_000,
  /** A check that takes longer counts as failed. */
  forOneCheck: 30_000,
  untilDeadline: 6 * 60_000,
  /** How long a sign-in's result is kept, so that the page can still ask for it after a reload. */
  heldAfterwards: 10 * 60_000,
};

interface Attempt {
  view: OAuthAttempt;
  /** When the sign-in began, by `performance.now()`, which doesn't depend on the clock. */
  since: number;
  /** Aborted when the attempt has ended. After that the attempt never changes. */
  over: AbortController;
  readProof(): Promise<Proof | undefined>;
  forgetting?: NodeJS.Timeout;
}

type Proof = Pick<OAuthAttempt, 'instance_id' | 'label'>;
type Accounts = Awaited<ReturnType<typeof instancesFor>>;

export const outsideSignIns = makeOutsideSignIns((view) => tellWindow('oauth:state', view));

export function makeOutsideSignIns(send: (view: OAuthAttempt) => void, times = TIMES) {
  const attempts = new Map<string, Attempt>();
  /** Aborted by `clearAll`, so that sign-ins that are just being prepared end too. Renewed by `open`. */
  let session = new AbortController();

  /** Starts a sign-in. Resolves when the browser was opened. `send` reports the result later. */
  async function startOAuth(request: Partial<OAuthStart> = {}): Promise<OAuthAttempt> {
    const provider = providerName(textOrJson(request.provider));
    if (!provider) throw new Error('provider is required');

    const { signal } = session;
    const prepared = await prepare(provider, request.input, signal).catch((failure: unknown) => {
      if (!signal.aborted) throw failure;
    });
    const view = newView(provider, request, times.untilDeadline);
    if (!prepared || signal.aborted) return { ...view, status: 'cancelled' };

    const attempt = hold(view, prepared.before);
    try {
      await shell.desktop.openAddress(prepared.address);
      change(attempt, { status: 'waiting' });
      void poll(attempt);
    } catch (failure) {
      change(attempt, { status: 'open_failed', error: messageOf(failure) });
    }
    return attempt.view;
  }

  function hold(view: OAuthAttempt, before: Accounts): Attempt {
    const over = new AbortController();
    const limits = { signal: over.signal, timeoutMs: times.forOneCheck };
    // always reads in the business in which the sign-in began; in another business all accounts would look new
    const readProof = AsyncResource.bind(async () =>
      proofIn(await instancesFor(view.provider, limits), before, view.provider),
    );
    const attempt = { view, since: performance.now(), over, readProof };
    attempts.set(view.attempt_id, attempt);
    return attempt;
  }

  async function poll(attempt: Attempt) {
    const { signal } = attempt.over;
    while (!signal.aborted) {
      try {
        await pause(times.betweenChecks, undefined, { signal, ref: false });
        await check(attempt);
        if (performance.now() - attempt.since > times.untilDeadline) change(attempt, { status: 'timeout' });
      } catch {
        // a failed check doesn't tell whether the account was added, so the checks go on, even past the deadline
      }
    }
  }

  async function check(attempt: Attempt) {
    const proof = await attempt.readProof();
    if (proof) change(attempt, { status: 'connected', ...proof });
  }

  /** Checks a sign-in at once, when the owner says that they have signed in. */
  async function checkOAuth(attemptId: string): Promise<OAuthAttempt | UnknownAttempt> {
    const attempt = attempts.get(attemptId);
    if (!attempt) return { status: 'unknown' };
    try {
      if (attempt.view.status === 'waiting') await check(attempt);
    } catch (failure) {
      if (attempt.view.status === 'waiting') return { ...attempt.view, check_error: messageOf(failure) };
    }
    return attempt.view;
  }

  /** Cancels a sign-in. If the sign-in has ended already, its result stays and is sent again. */
  function cancelOAuth(attemptId: string): OAuthAttempt | UnknownAttempt {
    const attempt = attempts.get(attemptId);
    if (!attempt) return { status: 'unknown' };
    if (attempt.over.signal.aborted) emit(attempt);
    else change(attempt, { status: 'cancelled' });
    return attempt.view;
  }

  /** Changes the attempt and tells the page. Does nothing once the attempt has ended. */
  function change(attempt: Attempt, changes: Partial<OAuthAttempt>) {
    if (attempt.over.signal.aborted) return;
    attempt.view = { ...attempt.view, ...changes };
    if (attempt.view.status !== 'waiting') attempt.over.abort();
    emit(attempt);
  }

  function emit(attempt: Attempt) {
    send(attempt.view);
    if (!attempt.over.signal.aborted) return;
    clearTimeout(attempt.forgetting);
    attempt.forgetting = setTimeout(
      () => attempts.delete(attempt.view.attempt_id),
      times.heldAfterwards,
    ).unref();
  }

  /** At the sign-out, ends and forgets all attempts to connect accounts. New ones are possible only after `open`. */
  function clearAll() {
    session.abort();
    for (const attempt of attempts.values()) {
      attempt.view = { ...attempt.view, status: 'cancelled' };
      attempt.over.abort();
      clearTimeout(attempt.forgetting);
    }
    attempts.clear();
  }

  function open() {
    if (session.signal.aborted) session = new AbortController();
  }

  const listOAuth = () => [...attempts.values()].map(({ view }) => view);

  return { startOAuth, checkOAuth, cancelOAuth, listOAuth, clearAll, open };
}

/** Gets the sign-in's address, and the accounts that exist before it, to recognise the new one afterwards. */
async function prepare(provider: string, input: string | undefined, signal: AbortSignal) {
  const before = await instancesFor(provider, { signal });
  const address = textOrJson(await signInAddress(provider, input, { signal }));
  if (!/^https:\/\//i.test(address)) throw new Error('the server returned no https auth_url');
  return { before, address };
}

async function signInAddress(provider: string, input: string | undefined, limits: CallOptions) {
  const slug = slugOf(provider);
  const hosted = async (path: string) => asFields(await api('ASK', path, {}, limits))['redirect_url'];
  if (provider === GMAIL) return hosted(route`/api/connections/gmail/connect`);
  if (slug !== undefined) return hosted(route`/api/connections/apps/${slug}/connect`);
  const path = route`/api/connections/oauth/${provider}/start?input=${input || undefined}`;
  return asFields(await api('GET', path, undefined, limits))['auth_url'];
}

async function instancesFor(provider: string, limits: CallOptions) {
  const path = route`/api/connections/instances?provider=${provider}`;
  const { instances, providers } = asFields(await api('GET', path, undefined, limits));
  return {
    items: asInstances(instances).filter((instance) => instance.provider.toLowerCase() === provider),
    /** some providers have no list of accounts; only this flag tells whether they are connected */
    isConnected: asFields(asFields(providers)[provider])['connected'] === true,
  };
}

function proofIn(now: Accounts, before: Accounts, provider: string): Proof | undefined {
  const added = now.items.find(({ id }) => !before.items.some((known) => known.id === id));
  if (added) return { instance_id: added.id, label: textOrJson(added.label) };
  return now.isConnected && !before.isConnected ? { instance_id: '', label: provider } : undefined;
}

function newView(provider: string, request: Partial<OAuthStart>, untilDeadline: number): OAuthAttempt {
  const now = Date.now();
  return {
    attempt_id: `oa_${randomUUID().slice(0, 12)}`,
    provider,
    request_id: textOrJson(request.requestId),
    agent_id: textOrJson(request.agentId),
    conversation_id: textOrJson(request.conversationId),
    status: 'opening',
    instance_id: '',
    label: '',
    error: '',
    started_at: now,
    deadline: now + untilDeadline,
  };
}
