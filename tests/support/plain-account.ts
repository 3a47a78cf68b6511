// Root may read and change everything, so tests that run as root don't see what an owner's account is refused.
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';

/** The account of a web server on Debian. */
const PLAIN = 33;

/**
 * Runs a module as an account without root's rights, in a folder that is its home, and returns what it prints. Its
 * imports begin at the top of the repository.
 */
export async function asPlainAccount(contents: string): Promise<string> {
  const home = mkdtempSync('/tmp/qv-plain-'); // other accounts may not enter the folder for the tests' other files
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 10 }));
  chmodSync(home, 0o777);
  // one file, since the account may not be allowed to read the repository
  const stdin = { contents, resolveDir: process.cwd(), loader: 'ts' } as const;
  const outfile = join(home, 'module.mjs');
  await build({ stdin, outfile, bundle: true, platform: 'node', format: 'esm', logLevel: 'error' });
  return execFileSync(process.execPath, [outfile], {
    cwd: home,
    encoding: 'utf8',
    env: { ...process.env, HOME: home, TMPDIR: home },
    ...(process.getuid?.() === 0 && { uid: PLAIN, gid: PLAIN }),
  });
}
