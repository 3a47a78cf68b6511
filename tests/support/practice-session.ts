import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Signs the owner in before the app starts. The token is plain text here; the app protects it when it first reads it.
 */
export function signInProfile(profile: string, token: string) {
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  writeFileSync(join(profile, 'session.bin'), `plain:${token}`, { mode: 0o600 });
}
