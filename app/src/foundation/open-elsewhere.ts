// What programs of other accounts have open, such as a web server's or a container's, the system tells nobody. But it grants
// no lease on a file into which somebody may be writing. Node has no call for that, but Perl, which nearly every Linux has.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { inHex, systemsPerl } from './file-attributes.ts';

/** On a file of another account nobody gets a lease, so there is no telling, and it counts as open. */
const SCRIPT = `
$SIG{IO} = 'IGNORE';
while (my $name = <STDIN>) {
  chomp $name;
  open my $file, '<', pack 'H*', $name or next;
  print $name, "\\n" if !fcntl($file, 1024, 0) and $! == 11 || $! == 13;
}`;

/** Those of the files into which any program may be writing. None where the system doesn't tell. */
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
