// How a platform page inside the app comes to be signed in.
import { apiBase } from '../platform/address.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import type { ShellPage } from '../shell/index.ts';

/** Throws when nobody is signed in. */
export function requireSession(): string {
  const secret = loadSessionSecret();
  if (!secret) throw new Error('Sign in again to open this page');
  return secret;
}

/** For a page of the platform's partition, before each load: a newer secret then replaces the older one. */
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
