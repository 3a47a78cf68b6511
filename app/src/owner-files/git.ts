/**
 * Second working trees for private copies. Agents may write a repository's hooks and settings, and the owner's click
 * must not run what they name: git is started with everything switched off that would start another program.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { isThere } from '../foundation/file-errors.ts';
import { findProgram } from '../foundation/find-program.ts';
import { cut } from '../shared/cut.ts';

const LIMITS = { timeout: 60_000, maxBuffer: 64 * 1024 * 1024 };

/** Fills the empty folder `tree` with the present commit of `folder`, on a new branch. */
export async function addWorkingTree(folder: string, tree: string, branch: string) {
  // In two steps, because a setting can hold for one branch only: just the new tree knows all its filters.
  await git(folder, ['worktree', 'add', '-q', '--no-checkout', '-b', branch, tree, 'HEAD']);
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
}

/**
 * Makes the repository forget a working tree that is gone; its branch stays. Pruning would also cut off the owner's
 * own trees on a drive that is not plugged in.
 */
export async function forgetWorkingTree(folder: string, tree: string) {
  if (!(await isThere(tree))) await git(folder, ['worktree', 'remove', tree]);
}

/** Git refuses when the branch holds a commit that the folder's own lacks. */
export async function dropUnusedBranch(folder: string, branch: string) {
  await git(folder, ['branch', '-q', '-d', branch]);
}

/** `repository` is a `.git` or its like, also a saved copy of one. No files beside it are touched. */
export function gitIn(repository: string, args: string[]): Promise<string> {
  return git(repository, [`--git-dir=${repository}`, `--work-tree=${repository}`, ...args]);
}

/** Those of the folders, given with "/", of which the repository keeps nothing. None where git can't tell. */
export async function ignoredFolders(repository: string, folders: string[]): Promise<string[]> {
  const others = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z', '--'];
  const printed = await git(repository, ['--literal-pathspecs', ...others, ...folders]).catch(() => '');
  const ignored = new Set(printed.split('\0'));
  return folders.filter((folder) => ignored.has(`${folder}/`));
}

function withoutFilters(settingNames: string): string[] {
  const filters = new Set(settingNames.split('\0').flatMap((name) => /^filter\..*\./s.exec(name) ?? []));
  return [...filters].flatMap((filter) => {
    // such a name would not arrive as it is written
    if (/[=\uFFFD]/.test(filter)) throw new Error('a filter of this repository cannot be switched off');
    return ['clean=', 'smudge=', 'process=', 'required=false'].flatMap((off) => ['-c', filter + off]);
  });
}

async function git(folder: string, args: string[]): Promise<string> {
  const program = findProgram('git');
  if (!program) throw new Error('git is not installed');
  const noHooks = await mkdtemp(join(tmpdir(), 'zevovozo-'));
  const quiet = ['-c', `core.hooksPath=${noHooks}`, '-c', 'core.fsmonitor=false'];
  const options = { cwd: folder, env: environmentFor(folder), windowsHide: true, ...LIMITS };
  try {
    return await new Promise((resolve, reject) => {
      execFile(program, [...quiet, ...args], options, (failure, printed, complaint) => {
        if (failure) reject(new Error(cut(complaint.trim() || failure.message, 300)));
        else resolve(printed);
      });
    });
  } finally {
    await rm(noHooks, { recursive: true, force: true });
  }
}

/** No other repository than the folder's own, and no fetching of missing files, which runs a program of the settings. */
function environmentFor(folder: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  return {
    ...Object.fromEntries(inherited),
    GIT_CEILING_DIRECTORIES: dirname(folder),
    GIT_ALLOW_PROTOCOL: 'none',
  };
}
