/** Some routes need a short-lived token instead of the session cookie. The token is used only in this file. */
import { api, apiBase, PlatformError } from '../platform/client.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import type { HeaderValues } from '../shared/records/screen.ts';

const KEPT_FOR = 240_000;
const ANSWER_LIMIT = 20_000;

interface Bearer {
  /** The platform and the session that the token belongs to. */
  key: string;
  /** The token; empty if the platform gave none. Calls at the same time share this promise. */
  token: Promise<string>;
  until: number;
}

let kept: Bearer | undefined;

/** Runs `call`, and after a status 401 again with the token. Fails with the first error if there is no token. */
export async function retriedWithBearer<Answer>(call: (headers: HeaderValues) => Promise<Answer>) {
  const key = sessionKey();
  try {
    return await call({});
  } catch (failure) {
    // never repeats a request after another owner has signed in
    if (!isUnauthorized(failure) || key !== sessionKey()) throw failure;
    const bearer = sessionBearer(key);
    const token = await bearer.token;
    if (!token || key !== sessionKey()) throw failure;
    return call({ Authorization: `Bearer ${token}` }).catch((second: unknown) => {
      if (isUnauthorized(second) && kept === bearer) kept = undefined;
      throw second;
    });
  }
}

export function forgetBearer() {
  kept = undefined;
}

function sessionBearer(key: string): Bearer {
  if (kept?.key === key && kept.until > Date.now()) return kept;
  const bearer: Bearer = {
    key,
    until: Infinity,
    token: askForToken().then((token) => {
      bearer.until = token ? Date.now() + KEPT_FOR : 0;
      return token;
    }),
  };
  return (kept = bearer);
}

function askForToken(): Promise<string> {
  return api<{ token?: unknown } | null>('GET', '/api/auth/session-token', undefined, {
    timeoutMs: ANSWER_LIMIT,
  }).then(
    (answer) => String(answer?.token || ''),
    () => '',
  );
}

const sessionKey = () => `${apiBase()}|${loadSessionSecret() ?? ''}`;

const isUnauthorized = (failure: unknown) => failure instanceof PlatformError && failure.status === 401;
