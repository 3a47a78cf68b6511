// Moves a finished file to its place without losing what somebody saves there at the same moment: only a free place is
// taken, or one that still holds the expected version.
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { lstatSync as lookAt, renameSync } from 'node:fs';
import { link, lstat, onDisk, open, rename, rm } from './exact-names.ts';
import { sha256File } from './file-digest.ts';
import { ATTRIBUTES, inHex, setAttributeCall, systemsPerl } from './file-attributes.ts';
import { errorCode, unlessMissing } from './file-errors.ts';
import { leftovers } from './leftovers.ts';
import { OpenElsewhere, writersOf } from './programs-using-files.ts';

/** The errors of disks without hard links. EIO is that of some cloud drives. */
const NO_HARD_LINKS = ['ENOTSUP', 'EOPNOTSUPP', 'EPERM', 'ENOSYS', 'EXDEV', 'EIO'];
/** The random ending of a temporary name. */
const RANDOM_ENDING = /[0-9a-f]{16}$/;

/** Thrown if the file is no longer the expected version. Nothing was written then. */
export class ChangedSince extends Error {
  constructor(path: string) {
    super(`${path} has changed since it was read, so nothing was written. Read it again.`);
  }
}

/** The number of the system call `renameat2`, which can exchange the names of two files. */
const EXCHANGE: Partial<Record<NodeJS.Architecture, number>> = {
  x64: 316,
  arm64: 276,
  arm: 382,
  ia32: 353,
  riscv64: 276,
  loong64: 276,
  ppc64: 357,
  s390x: 347,
};

/**
 * An editor could save between a check and a `rename`. So the new file and the old one exchange names in one step, and
 * then the old one is checked. If it isn't the expected version, the names are exchanged back, again and again while
 * somebody saves a newer version. A file lease tells whether a program is still writing. Node can do neither, so Perl
 * does, which nearly every Linux has.
 */
const SCRIPT = `${ATTRIBUTES}
my ($call, $set, $new, $place, $kept) = (@ARGV[0, 1], map { pack 'H*', $_ } @ARGV[2 .. 4]);
$SIG{IO} = 'IGNORE';
sub look { open my $file, '<', $_[0]; local $/; join ' ', (lstat $_[0])[0, 1], <$file> }
# in this order, the system reports last that a file has come to $place, and not that it has gone: programs that watch it,
# such as "sass --watch", would miss the new version
sub swap { syscall($call + 0, -100, $place, -100, $new, 2) == 0 }
sub same {
  return 0 if -l $_[0] or !-f _ or !open(my $one, '<', $_[0]) or !open(my $two, '<', $kept);
  while (1) {
    my $count = sysread $one, my $here, 1048576;
    sysread $two, my $there, 1048576;
    return 0 if !defined $count or $here ne $there;
    return 1 if !$count;
  }
}
sub idle {
  open my $file, '<', $_[0] or return 1;
  for (1 .. 100) {
    return 1 if fcntl $file, 1024, 0 or $! != 11;
    select undef, undef, undef, .02;
  }
  return 0;
}
my $out = look($new);
exit 4 if !idle($place);
exit 3 if !same($place);
equip($set, $new, attributes($set, $place));
swap() or exit 5;
my $idle = idle($new);
exit 0 if $idle and same($new);
while (1) {
  my $in = look($new);
  swap() or exit(link($new, $place) ? 3 : 6);
  last if look($new) eq $out;
  $out = $in;
}
exit($idle ? 3 : 4);
`;

/** Moves the temporary file to `place`. Fails with EEXIST if something is there. */
export async function placeAsNew(temporary: string, place: string) {
  try {
    await link(temporary, place);
  } catch (failure) {
    if (!NO_HARD_LINKS.includes(errorCode(failure))) throw failure;
    // `open` fails if the name is taken
    await (await open(place, 'wx')).close();
    await rename(temporary, place).catch(async (problem: unknown) => {
      await rm(place, { force: true });
      throw problem;
    });
  }
}

/**
 * Puts `temporary` in place of the file at `place`, but only if that file still has the content of `kept`. The caller
 * then deletes what is left at the path `temporary`, such as the replaced version.
 */
export async function replaceKnown(temporary: string, place: string, kept: string) {
  const outcome = await exchangeKnown([temporary, place, kept]);
  if (outcome === 'changed') throw new ChangedSince(place);
  if (outcome === 'in use')
    throw new OpenElsewhere((await writersOf([place])).get(place) ?? ['another program'], place);
  if (outcome === 'unsupported') await replaceByStepping(temporary, place, kept);
}

type Outcome = 'done' | 'changed' | 'in use' | 'unsupported';
const OUTCOMES: Partial<Record<number, Outcome>> = { 0: 'done', 3: 'changed', 4: 'in use', 5: 'unsupported' };

function exchangeKnown(files: string[]): Promise<Outcome> {
  const call = process.platform === 'linux' ? EXCHANGE[process.arch] : undefined;
  const perl = call && systemsPerl();
  if (!perl) return Promise.resolve('unsupported');
  return new Promise((resolve, reject) => {
    // an empty environment: a variable such as PERL5OPT could load code
    const child = execFile(
      perl,
      ['-e', SCRIPT, String(call), String(setAttributeCall), ...files.map(inHex)],
      { env: {} },
      (failure) => {
        const outcome = OUTCOMES[child.exitCode ?? -1];
        if (outcome) resolve(outcome);
        else reject(failure ?? new Error('the file could not be replaced'));
      },
    );
  });
}

/** Files that `replaceByStepping` had moved aside when the app was killed. The next start puts these files back. */
export const filesAside = leftovers<{ aside: string; place: string }>(
  'file-aside',
  async ({ aside, place }) => {
    if (!RANDOM_ENDING.test(aside) || !(await unlessMissing(lstat(aside)))) return;
    await unlessTaken(placeAsNew(aside, place));
    await rm(aside, { force: true });
  },
);

/** Replaces the file on systems that can't exchange two names. The file is missing for a moment. */
async function replaceByStepping(temporary: string, place: string, kept: string) {
  const before = versionOf(place);
  if (!before || (await sha256File(place)) !== (await sha256File(kept))) throw new ChangedSince(place);
  const aside = temporary.replace(RANDOM_ENDING, randomBytes(8).toString('hex'));
  if (!(await takesHardLinks(temporary, aside))) {
    // without hard links, a newer file that somebody saves at this very moment is lost. Moving the old file away first
    // would be worse: a program that finds no file at that moment would save an empty one
    return replaceVersion(temporary, place, before);
  }
  const note = filesAside.note({ aside, place });
  await rename(place, aside);
  // some encrypted folders round a file's time when it is renamed, so the content decides then
  const isKnown = versionOf(aside) === before || (await sha256File(aside)) === (await sha256File(kept));
  const isPlaced = await unlessTaken(placeAsNew(isKnown ? temporary : aside, place));
  await rm(aside, { force: true });
  note.drop();
  if (!isKnown || !isPlaced) throw new ChangedSince(place);
}

/** Whether the disk has hard links. Memory sticks don't. */
async function takesHardLinks(file: string, name: string): Promise<boolean> {
  try {
    await link(file, name);
  } catch (failure) {
    if (NO_HARD_LINKS.includes(errorCode(failure))) return false;
    throw failure;
  }
  await rm(name);
  return true;
}

/** Puts `temporary` in place of what is at `place`, if that still is the version that `versionOf` returned. */
export function replaceVersion(temporary: string, place: string, version: string | undefined) {
  if (versionOf(place) !== version) throw new ChangedSince(place);
  renameSync(onDisk(temporary), onDisk(place));
}

/** A text that differs between two versions of a file. Undefined if nothing is at the path. */
export function versionOf(path: string): string | undefined {
  const found = lookAt(onDisk(path), { bigint: true, throwIfNoEntry: false });
  return found && [found.dev, found.ino, found.size, found.mtimeNs].join(' ');
}

/** Whether the file could be placed. False if somebody has saved a newer file there meanwhile. */
function unlessTaken(placing: Promise<void>): Promise<boolean> {
  return placing.then(
    () => true,
    (failure: unknown) => {
      if (errorCode(failure) !== 'EEXIST') throw failure;
      return false;
    },
  );
}
