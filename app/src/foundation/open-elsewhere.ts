// Finds files that any program may be writing, even one of another account. Linux doesn't list those, but refuses a
// lease on a file that is open for writing. Node can't ask for a lease, so Perl does, which nearly every Linux has.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { inHex, systemsPerl } from './file-attributes.ts';

/** Linux never gives a lease on another account's file, so such a file counts as open. */
const SCRIPT = `
$SIG{IO} = 'IGNORE';
while (my $name = <STDIN>) {
  chomp $name;
  open my $file, '<', pack 'H*', $name or next;
  print $name, "\\n" if !fcntl($file, 1024, 0) and $! == 11 || $! == 13;
}`;

/** Those of `files` into which some program may be writing. Empty on other systems than Linux. */
export async function openForWriting(files: string[]): Promise<Set<string>> {
  const perl = files.length && process.platform === 'linux' ? systemsPerl() : undefined;
  if (!perl) return new Set();
  const child = spawn(perl, ['-e', SCRIPT], { env: {}, stdio: ['pipe', 'pipe', 'ignore'] });
  let said = '';
  child.on('error', () => {});
  child.stdin.on('error', () => {});
  child.stdout.on('data', (text) => (said += text));
  child.stdin.end(files.map((path) => `${inHex(path)}\n`).join(''));
  await once(child, 'close').catch(() => {});
  const names = new Set(said.split('\n'));
  return new Set(files.filter((path) => names.has(inHex(path))));
}
