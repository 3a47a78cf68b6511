/** Signs the owner in, by browser or password. There is one attempt at a time: a new one cancels the one before. */
import { tellWindow } from '../foundation/event-hub.ts';
import { readAccount } from '../platform/account-cards.ts';
import { defaultPlatform, platformAddress } from '../platform/address.ts';
import { apiBase } from '../platform/client.ts';
import { abortable, requestOutside, SESSION_COOKIE } from '../platform/request.ts';
import { saveSessionSecret, wasSignedInElsewhere } from '../settings/session-secret.ts';
import { saveConfig, type Settings } from '../settings/settings-record.ts';
import type { Account, ConnectOutcome, ConnectStarted, PasswordOutcome } from '../shared/records/basics.ts';
import { ANSWER_LIMIT, leaveLastPlatform, settleDevice } from './device-registration.ts';
import { pollConnect, startConnect, type SignInCode } from './device-sign-in.ts';
import { changeSession, startServices, stopServices } from './session-services.ts';

let attempt = new AbortController();

/** Cancels a running attempt. The attempt no longer stores or reports anything. */
export function cancelSignIn() {
  attempt.abort();
}

function newAttempt(): AbortSignal {
  cancelSignIn();
  attempt = new AbortController();
  return attempt.signal;
}

/** Signs in by the browser. Resolves when the browser shows the code; the event "connect:done" has the result. */
export async function signInByBrowser({ signup }: { signup: boolean }): Promise<ConnectStarted> {
  const signal = newAttempt();
  const code = await startConnect({ signal, signup });
  void reportDecision(code, signal);
  const { user_code, verification_uri, expires_in } = code;
  return { user_code, verification_uri, expires_in };
}

async function reportDecision(code: SignInCode, signal: AbortSignal) {
  const outcome = await awaitDecision(code, signal).catch((failure: Error): ConnectOutcome => ({
    ok: false,
    reason: 'connection_failed',
    error: failure.message,
  }));
  if (!signal.aborted) tellWindow('connect:done', outcome);
}

async function awaitDecision(code: SignInCode, signal: AbortSignal): Promise<ConnectOutcome> {
  const decision = await pollConnect(code, { signal });
  if (!decision.ok) return decision;
  // without an address in the answer, `api_base` is reset to the default platform
  const api_base = decision.api_base ? platformAddress(decision.api_base) : undefined;
  const api_base_from = api_base && defaultPlatform();
  return replaceSession(signal, () => enter(decision.token, { api_base, api_base_from }, signal));
}

/**
 * Signs in by password. If the platform refuses, the services of the earlier session stay stopped until `sessionState`
 * confirms that session, or another sign-in succeeds.
 */
export function signInByPassword(email: string, password: string): Promise<PasswordOutcome> {
  const signal = newAttempt();
  return replaceSession(signal, async () => {
    const { ok, status, data, secret } = await logIn({ email: email.trim(), password }, signal);
    signal.throwIfAborted();
    if (!ok) return refusal(status, data);
    if (!secret) return { ok: false, reason: 'two_step', status, error: 'two-step sign-in' };
    return enter(secret, { device_revoked: false }, signal);
  });
}

/** Sends the password. Doesn't use `api`, which would send the old session. */
function logIn(credentials: { email: string; password: string }, signal: AbortSignal) {
  return abortable({ signal, timeoutMs: ANSWER_LIMIT }, async (signal) => {
    const options = { method: 'POST', json: credentials, signal };
    const answer = await requestOutside(`${apiBase()}/api/auth/login`, options);
    const data: unknown = await answer.json().catch(() => ({}));
    const start = `${SESSION_COOKIE}=`;
    const cookie = answer.headers.getSetCookie().find((cookie) => cookie.startsWith(start));
    return { ok: answer.ok, status: answer.status, data, secret: cookie?.slice(start.length).split(';')[0] };
  });
}

function refusal(status: number, data: unknown): PasswordOutcome {
  const { detail } = Object(data) as { detail?: unknown };
  const { code, message } = Object(detail) as { code?: unknown; message?: unknown };
  const error = String((typeof detail === 'string' ? detail : message) || `login failed (${status})`);
  if (status === 401) return { ok: false, reason: 'wrong_credentials', status, error };
  if (code === 'EMAIL_NOT_VERIFIED') return { ok: false, reason: 'email_not_verified', status, error };
  return { ok: false, reason: status === 429 ? 'too_many_attempts' : 'failed', status, error };
}

/** Runs `open` after the old session's services have stopped. */
function replaceSession<Result>(signal: AbortSignal, open: () => Promise<Result>): Promise<Result> {
  return changeSession(async () => {
    signal.throwIfAborted();
    await stopServices('signing_in');
    signal.throwIfAborted();
    return open();
  });
}

async function enter(
  secret: string,
  settings: Settings,
  signal: AbortSignal,
): Promise<{ ok: true; user: Account }> {
  saveConfig({ ...settings, connected_at: new Date().toISOString() });
  const hasMoved = wasSignedInElsewhere();
  saveSessionSecret(secret);
  if (hasMoved) await leaveLastPlatform();
  const user = await readAccount({ signal, timeoutMs: ANSWER_LIMIT });
  signal.throwIfAborted();
  await settleDevice(user, { signal });
  signal.throwIfAborted();
  startServices();
  return { ok: true, user };
}
