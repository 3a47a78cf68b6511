// Signs pages of the platform in, by a cookie with the owner's session.
import { apiBase } from '../platform/address.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import type { ShellPage } from '../shell/index.ts';

/** The session secret. Throws if nobody is signed in. */
export function requireSession(): string {
  const secret = loadSessionSecret();
  if (!secret) throw new Error('Sign in again to open this page');
  return secret;
}

/** Call it before each load of a platform page, so that the cookie has the latest session. */
export async function plantSession(page: ShellPage) {
  const base = apiBase();
  await page.setCookie(base, {
    name: SESSION_COOKIE,
    value: requireSession(),
    httpOnly: true,
    secure: base.startsWith('https'),
    sameSite: 'Lax',
  });
}
