/**
 * Runs git for private copies and restores. Agents may write a repository's hooks and settings, and the owner's click
 * must not run programs named there: everything that would start another program is switched off.
 */
import { execFile } from 'node:child_process';
import { copyFile, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { isThere } from '../foundation/file-errors.ts';
import { findProgram } from '../foundation/find-program.ts';
import { cut } from '../shared/cut.ts';

const LIMITS = { timeout: 60_000, maxBuffer: 64 * 1024 * 1024 };

/** The two ways to let git ignore changes to a tracked file, each with the flag by which `LISTED` shows it. */
const IGNORED = [
  ['skip-worktree', /s/i],
  ['assume-unchanged', /[a-z]/],
] as const;

/** The git command that lists all tracked files, each with its flag and with what is committed or staged of it. */
const LISTED = ['ls-files', '--stage', '-v', '-z'];

/** Tells an agent that tidies up the repository why git doesn't remove a private copy. */
const LOCKED =
  'an open separate copy, perhaps with unfinished work of another agent; only the owner closes it';

/**
 * Fills the empty folder `tree` with the present commit of `folder`, on a new branch. The tree is locked, so that not
 * even `git worktree remove --force` deletes it.
 */
export async function addWorkingTree(folder: string, tree: string, branch: string) {
  // the files are written in a second step, without filters. Git lists all filters only once the branch exists, since
  // settings may apply to a single branch
  await git(folder, ['worktree', 'add', '-q', '--no-checkout', '-b', branch, tree, 'HEAD']);
  await git(folder, ['worktree', 'lock', '--reason', LOCKED, tree]);
  const onlyHere = [`--git-dir=${join(tree, '.git')}`, `--work-tree=${tree}`];
  const settings = await git(tree, [...onlyHere, 'config', '--list', '--name-only', '-z']);
  await git(tree, [
    ...onlyHere,
    ...withoutFilters(settings),
    'reset',
    '-q',
    '--hard',
    '--no-recurse-submodules',
  ]);
  const ignored = ordersFor(await git(folder, LISTED), await git(tree, LISTED));
  for (const [args, names] of ignored) await git(tree, args, names);
}

/** Lets git ignore changes to those of the files that it tracks. Paths have "/" on every system. */
export async function ignoreChanges(tree: string, names: string[]) {
  const tracked = names.length ? new Set((await git(tree, ['ls-files', '-z'])).split('\0')) : undefined;
  const ignored = names.filter((name) => tracked?.has(name));
  if (ignored.length)
    await git(tree, ['update-index', '--skip-worktree', '-z', '--stdin'], ignored.join('\0'));
}

/** A git command and what it reads. */
export type Order = [args: string[], input: string];

/**
 * Decides about a file for which git ignores changes in one of two states and not in the other. `isIgnored` tells what
 * it would do then, and `isSame` whether the same version is committed or staged in both.
 */
type Decides = (name: string, isIgnored: boolean, isSame: boolean) => boolean;

/**
 * The commands that let git ignore changes to the same files as in a saved state of the repository, and notice all
 * others: the files may hold passwords for this computer alone.
 */
export async function ignoredBack(
  { saved, present }: { saved: string; present: string },
  isWanted?: Decides,
): Promise<Order[]> {
  return ordersFor(await gitIn(saved, LISTED).catch(() => ''), await gitIn(present, LISTED), isWanted);
}

/** See `ignoredBack`. Both texts are what `LISTED` has printed. */
function ordersFor(saved: string, present: string, isWanted: Decides = () => true): Order[] {
  const entriesIn = (printed: string) =>
    printed.split('\0').map((line): [string, string] => {
      const name = line.indexOf('\t') + 1;
      return [line.slice(name), line.slice(0, name)];
    });
  const now = new Map(entriesIn(present));
  const orders = IGNORED.flatMap(([option, isSet]) =>
    [true, false].map((isIgnored): Order => {
      const names = entriesIn(saved).flatMap(([name, entry]) => {
        const other = now.get(name);
        const differs = other && isSet.test(entry[0]!) === isIgnored && isSet.test(other[0]!) !== isIgnored;
        return differs && isWanted(name, isIgnored, entry.slice(1) === other.slice(1)) ? name : [];
      });
      return [['update-index', `--${isIgnored ? '' : 'no-'}${option}`, '-z', '--stdin'], names.join('\0')];
    }),
  );
  return orders.filter(([, names]) => names);
}

/** Connects a working tree with its repository again, after both have moved to new paths. */
export const reconnectWorkingTree = (folder: string, tree: string) =>
  git(folder, ['worktree', 'repair', tree]);

/**
 * Makes the repository forget a working tree that is gone; its branch stays. `git worktree prune` would also forget the
 * owner's trees on a drive that isn't plugged in.
 */
export async function forgetWorkingTree(folder: string, tree: string) {
  // forced twice, git forgets locked trees too
  if (!(await isThere(tree))) await git(folder, ['worktree', 'remove', '-f', '-f', tree]);
}

/** Deletes the branch of a private copy. Git refuses if the branch has a commit that the folder's own branch lacks. */
export async function dropUnusedBranch(folder: string, branch: string) {
  await git(folder, ['branch', '-q', '-d', branch]);
}

/**
 * Runs a git command in a `.git` folder or a saved copy of one. The files beside it aren't touched. `input` is what the
 * command reads. With `index`, the path of another index, git uses a copy of that in place of the repository's own.
 * Commits are seen as they are, even if `git replace` has put others in their places.
 */
export function gitIn(repository: string, args: string[], input?: string, index?: string): Promise<string> {
  const place = [`--git-dir=${repository}`, `--work-tree=${repository}`, '--no-replace-objects'];
  return git(repository, [...place, ...args], input, index);
}

/**
 * Writes a file as it was committed into the empty folder `place`, with the line ends that git gives it in the owner's
 * folder. Returns its path there; undefined if the commit hasn't got the file. `repository` is a `.git` folder.
 */
export async function committedFile(
  repository: string,
  { commit, name }: { commit: string; name: string },
  place: string,
): Promise<string | undefined> {
  const here = [`--work-tree=${place}`, '--literal-pathspecs'];
  if (!(await gitIn(repository, [...here, 'ls-tree', '--name-only', commit, '--', name]))) return undefined;
  const settings = await gitIn(repository, ['config', '--list', '--name-only', '-z']);
  const checkout = [...withoutFilters(settings), ...here, 'checkout', commit, '--', name];
  await gitIn(repository, checkout, '', join(repository, 'index'));
  return join(place, name);
}

/** A folder with files that git has checked out, and git's own folder for it. */
export interface Checkout {
  tree: string;
  data: string;
}

async function inCheckout({ tree, data }: Checkout, args: string[], input?: string): Promise<string> {
  const settings = await gitIn(data, ['config', '--list', '--name-only', '-z']);
  const here = [`--git-dir=${data}`, `--work-tree=${tree}`, '--literal-pathspecs', '--no-replace-objects'];
  return git(tree, [...withoutFilters(settings), ...here, ...args], input);
}

/** The names of the files that differ, by `git diff` and its arguments `how`. Paths have "/" on every system. */
async function differing(checkout: Checkout, ...how: string[]): Promise<string[]> {
  const compared = [
    '--no-ext-diff',
    '--no-textconv',
    '--no-renames',
    '--ignore-submodules=dirty',
    '--name-only',
    '-z',
  ];
  return (await inCheckout(checkout, ['diff', ...compared, ...how, '--'])).split('\0').filter(Boolean);
}

/** The files whose present version, or deletion, is staged but not committed. */
export async function stagedAsTheyAre(checkout: Checkout): Promise<string[]> {
  const staged = await differing(checkout, '--cached', 'HEAD');
  const others = new Set(staged.length ? await differing(checkout) : []);
  return staged.filter((name) => !others.has(name));
}

/** The files that the next commit would remove although they are there, as after `git rm --cached`. */
export async function noLongerTracked(checkout: Checkout): Promise<string[]> {
  const removed = await differing(checkout, '--cached', '--diff-filter=D', 'HEAD');
  const there = await Promise.all(removed.map((name) => isThere(join(checkout.tree, name))));
  return removed.filter((_, index) => there[index]);
}

/** Those of the files that git neither tracks nor ignores. */
export async function untrackedAmong(checkout: Checkout, names: string[]): Promise<string[]> {
  if (!names.length) return [];
  const others = await inCheckout(checkout, ['ls-files', '--others', '--exclude-standard', '-z']);
  const untracked = new Set(others.split('\0'));
  return names.filter((name) => untracked.has(name));
}

/** Whether the files are as in a stash, as after `git stash pop`. */
export async function isApplied(checkout: Checkout, stash: string): Promise<boolean> {
  const others = new Set(await differing(checkout, stash));
  return !(await differing(checkout, `${stash}^1`, stash)).some((name) => others.has(name));
}

/** Takes changes to files out of the list for the next commit. The files themselves stay as they are. */
export async function unstage(checkout: Checkout, names: string[]) {
  await inCheckout(
    checkout,
    ['reset', '-q', '--pathspec-from-file=-', '--pathspec-file-nul'],
    names.join('\0'),
  );
}

/** Stages what was staged of these files in a saved state of the repository, and lets conflicts be open again. */
export async function stageAsSaved({ saved, present }: { saved: string; present: string }, names: string[]) {
  const wanted = new Set(names);
  const entries = (await gitIn(saved, ['ls-files', '--stage', '-z'])).split('\0');
  const { length } = (await gitIn(present, ['rev-parse', 'HEAD'])).trim(); // SHA-256 has longer names
  const none = '0'.repeat(length);
  const lines = [
    ...names.map((name) => `0 ${none}\t${name}`),
    ...entries.filter((line) => wanted.has(line.slice(line.indexOf('\t') + 1))),
  ];
  await gitIn(present, ['update-index', '-z', '--index-info'], lines.map((line) => `${line}\0`).join(''));
}

/** What git can be in the middle of: its note of the other commit, and the changes that come from there. */
const BEGUN = {
  merge: ['MERGE_HEAD', 'HEAD...MERGE_HEAD'],
  'cherry-pick': ['CHERRY_PICK_HEAD', 'CHERRY_PICK_HEAD^!'],
  revert: ['REVERT_HEAD', 'REVERT_HEAD^!'],
} as const;

/**
 * Ends a merge and the like that wasn't under way in a saved state, if nothing of it is staged any more. Otherwise the
 * owner's next commit would be the merge, and git would never merge the other branch again.
 */
export async function endEmptied(saved: string, checkout: Checkout) {
  const { data } = checkout;
  for (const [command, [note, range]] of Object.entries(BEGUN)) {
    if (!(await isThere(join(data, note))) || (await isThere(join(saved, note)))) continue;
    const come = new Set(await differing(checkout, range));
    if (!(await differing(checkout, '--cached', 'HEAD')).some((name) => come.has(name)))
      await gitIn(data, [command, '--quit']);
  }
}

/** Adds the two folders without which git sees no repository: restore points don't keep empty folders. */
export async function makeWhole(saved: string) {
  for (const name of ['objects', 'refs']) await mkdir(join(saved, name), { recursive: true });
}

/** Which of the folders the repository ignores; none if git can't tell. Paths have "/" on every system. */
export async function ignoredFolders(repository: string, folders: string[]): Promise<string[]> {
  const others = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z', '--'];
  const printed = await git(repository, ['--literal-pathspecs', ...others, ...folders]).catch(() => '');
  const ignored = new Set(printed.split('\0'));
  return folders.filter((folder) => ignored.has(`${folder}/`));
}

function withoutFilters(settingNames: string): string[] {
  const filters = new Set(settingNames.split('\0').flatMap((name) => /^filter\..*\./s.exec(name) ?? []));
  return [...filters].flatMap((filter) => {
    // git would misread a filter's name with these characters on its command line
    if (/[=\uFFFD]/.test(filter)) throw new Error('a filter of this repository cannot be switched off');
    return ['clean=', 'smudge=', 'process=', 'required=false'].flatMap((off) => ['-c', filter + off]);
  });
}

async function git(folder: string, args: string[], input = '', index = ''): Promise<string> {
  const program = findProgram('git');
  if (!program) throw new Error('git is not installed');
  const noHooks = await mkdtemp(join(tmpdir(), 'zevovozo-'));
  const quiet = ['-c', `core.hooksPath=${noHooks}`, '-c', 'core.fsmonitor=false'];
  const ownIndex = join(noHooks, 'index');
  const env = { ...environmentFor(folder), ...(index && { GIT_INDEX_FILE: ownIndex }) };
  const options = { cwd: folder, env, windowsHide: true, ...LIMITS };
  try {
    if (index) await copyFile(index, ownIndex);
    return await new Promise((resolve, reject) => {
      const child = execFile(program, [...quiet, ...args], options, (failure, printed, complaint) => {
        if (failure) reject(new Error(cut(complaint.trim() || failure.message, 300)));
        else resolve(printed);
      });
      child.stdin?.on('error', () => {}); // git may end before it has read everything
      child.stdin?.end(input);
    });
  } finally {
    await rm(noHooks, { recursive: true, force: true });
  }
}

/**
 * The environment for git. It uses only the folder's own repository, and fetches no missing files: that would run a
 * program named in the repository's settings.
 */
function environmentFor(folder: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  return {
    ...Object.fromEntries(inherited),
    GIT_CEILING_DIRECTORIES: dirname(folder),
    GIT_ALLOW_PROTOCOL: 'none',
  };
}
