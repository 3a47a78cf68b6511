// Guesses which files another account, such as a web server's, has written. Linux doesn't list the open files of other
// accounts, but tells who owns a file, who may write it, and which programs were active.
import { lookAt } from './exact-names.ts';
import { knowsOwners } from './mounts.ts';
import { openForWriting } from './open-elsewhere.ts';
import { activeSince, factsOfProgram, holdersOf, type WrittenSoFar } from './programs-using-files.ts';

const GROUP_WRITES = 0o020;
const ANYBODY_WRITES = 0o002;

interface Written {
  path: string;
  isNew: boolean;
}

/** Whether other accounts' programs may write a file. Its `mode` shows the rights of an access list as the group's. */
export const isShared = ({ uid, mode }: { uid: number; mode: number }) =>
  uid !== process.getuid?.() || (mode & (GROUP_WRITES | ANYBODY_WRITES)) > 0;

/** The `files` that programs of other accounts may have open for writing. Empty on other systems than Linux. */
export async function openToOthers(files: string[]): Promise<string[]> {
  const open = await openForWriting(files);
  const own = open.size ? await holdersOf(open) : new Map();
  return [...open].filter((path) => !own.has(path));
}

/** The files that another account's program may have written since `before`. Empty on other systems than Linux. */
export async function writtenByOthers(files: Written[], before: WrittenSoFar): Promise<Set<string>> {
  const own = process.getuid?.();
  if (process.platform !== 'linux') return new Set();
  const theirs = new Set<string>();
  const open: { path: string; gid: number; isAnybodys: boolean }[] = [];
  for (const { path, isNew } of files) {
    const found = knowsOwners(path) ? lookAt(path) : undefined;
    if (!found) continue;
    const { uid, gid, mode } = found;
    if (uid !== own) theirs.add(path);
    else if (!isNew && mode & (GROUP_WRITES | ANYBODY_WRITES))
      open.push({ path, gid: mode & GROUP_WRITES ? gid : -1, isAnybodys: (mode & ANYBODY_WRITES) > 0 });
  }
  const groups = open.length ? await groupsAtWork(before, own) : new Set();
  for (const { path, gid, isAnybodys } of open)
    if (groups.has(gid) || (isAnybodys && groups.size)) theirs.add(path);
  return theirs;
}

/** The groups of other accounts whose programs were active. Leaves out root, whose programs are always active. */
async function groupsAtWork(before: WrittenSoFar, own: number | undefined): Promise<Set<number>> {
  const groups = new Set<number>();
  for (const pid of await activeSince(before)) {
    const numbers = (name: string) =>
      (new RegExp(`^${name}:(.*)`, 'm').exec(factsOfProgram(pid))?.[1] ?? '').match(/\d+/g)?.map(Number) ??
      [];
    const [, account = 0] = numbers('Uid');
    if (account && account !== own)
      for (const group of [...numbers('Gid'), ...numbers('Groups')]) groups.add(group);
  }
  return groups;
}
