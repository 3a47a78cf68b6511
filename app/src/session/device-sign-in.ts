/** Signs in with a code that the owner confirms in the browser. */
import { setTimeout as pause } from 'node:timers/promises';
import { platformAddress } from '../platform/address.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { shell } from '../shell/index.ts';
import { ANSWER_LIMIT, deviceName } from './device-registration.ts';

export interface SignInCode {
  /** The app's secret for polling. The owner only sees `user_code`. */
  device_code: string;
  user_code: string;
  verification_uri: string;
  /** The same page with the code already in it. */
  verification_uri_complete?: string;
  /** How long the code is valid, in seconds. `interval` is in seconds too. */
  expires_in: number;
  interval?: number;
}

/** The owner's decision, with the new session's token if approved. */
type Decision = { ok: true; token: string; api_base?: string } | { ok: false; reason: 'denied' | 'expired' };

interface StatusAnswer {
  status?: string;
  token?: string;
  token_type?: string;
  api_base?: string;
}

/** Opens the page where the owner confirms the code. With `signup`, the sign-up comes first. */
export async function startConnect({ signal, signup = false }: { signal: AbortSignal; signup?: boolean }) {
  const body = { client_kind: 'desktop', client_name: `Zevovozo Desktop · ${deviceName()}` };
  const limits = { signal, timeoutMs: ANSWER_LIMIT };
  const code = await api<SignInCode>('ASK', '/api/agent-connect/start', body, limits);
  signal.throwIfAborted();
  const page = code.verification_uri_complete || code.verification_uri;
  platformAddress(page); // throws for a page that isn't safe to open
  await shell.desktop.openAddress(signup ? signupUrl(page) : page);
  return code;
}

function signupUrl(verification: string): string {
  const { origin, pathname, search } = new URL(verification);
  return `${origin}/register?next=${encodeURIComponent(pathname + search)}`;
}

/** Polls until the owner has decided or the code has expired. Fails only when aborted; failed requests are repeated. */
export async function pollConnect(code: SignInCode, { signal }: { signal: AbortSignal }): Promise<Decision> {
  const interval = Math.max(1.5, code.interval ?? 2) * 1000;
  const deadline = performance.now() + Math.min(code.expires_in ?? 600, 1800) * 1000;
  const route = `/api/agent-connect/status?device_code=${encodeURIComponent(code.device_code)}`;
  while (performance.now() <= deadline) {
    await pause(interval, undefined, { signal });
    let answer: StatusAnswer;
    try {
      answer = await api<StatusAnswer>('GET', route, undefined, { signal, timeoutMs: ANSWER_LIMIT });
    } catch (failure) {
      signal.throwIfAborted();
      if ((failure as PlatformError).refusal === 404) break;
      continue;
    }
    signal.throwIfAborted();
    const { status, token, token_type, api_base } = answer;
    if (token && token_type === 'platform_session') return { ok: true, token, api_base };
    if (status === 'denied' || status === 'expired') return { ok: false, reason: status };
  }
  return { ok: false, reason: 'expired' };
}
