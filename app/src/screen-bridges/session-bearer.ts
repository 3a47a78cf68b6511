/** Some routes don't take the session cookie, only a short-lived token made of it. The token stays in this file. */
import { api, apiBase, PlatformError } from '../platform/client.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import type { HeaderValues } from '../shared/records/screen.ts';

const KEPT_FOR = 240_000;
const ANSWER_LIMIT = 20_000;

interface Bearer {
  /** Platform and session: another sign-in asks again. */
  key: string;
  /** Empty when none could be obtained. Everybody who needs it meanwhile waits for the same request. */
  token: Promise<string>;
  until: number;
}

let kept: Bearer | undefined;

/** Makes `call`, and after a 401 once more with the token among its headers. Without a token the first failure stands. */
export async function retriedWithBearer<Answer>(call: (headers: HeaderValues) => Promise<Answer>) {
  const key = sessionKey();
  try {
    return await call({});
  } catch (failure) {
    // what one account asked for is never repeated in the name of the next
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
