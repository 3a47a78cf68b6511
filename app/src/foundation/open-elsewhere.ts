// Finds files that any program may be writing, even a program of another account. Linux doesn't list which files other
// accounts' programs have open, but refuses a lease on a file that is open for writing. Node can't ask for a lease, so
// Perl does, which nearly every Linux has.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { inHex, systemsPerl } from './file-attributes.ts';

/**
 * Linux never gives a lease on another account's file. So such a file counts as open while any program of that account
 * runs, or one that serves folders to other computers.
 */
const SCRIPT = `
$SIG{IO} = 'IGNORE';
my %at_work;
sub is_at_work {
  for my $status (%at_work ? () : glob '/proc/[0-9]*/status') {
    open my $facts, '<', $status or next;
    my $text = join '', <$facts>;
    $at_work{$1} = 1 if $text =~ /^Uid:\\s+\\d+\\s+(\\d+)/m;
    $at_work{all} = 1 if $text =~ /^Name:\\s+(smbd|nfsd)$/m;
  }
  return $at_work{all} || $at_work{$_[0]};
}
while (my $name = <STDIN>) {
  chomp $name;
  open my $file, '<', pack 'H*', $name or next;
  my $is_refused = !fcntl $file, 1024, 0;
  print $name, "\\n" if $is_refused and $! == 11 || $! == 13 && is_at_work((stat $file)[4]);
}`;

/** The `files` into which some program may be writing. Empty on other systems than Linux. */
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
