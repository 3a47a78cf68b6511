// A small repository for one test: one commit, and work that is not committed.
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fillFolder, type FolderMap } from './folders.ts';

interface GitFolder {
  committed: FolderMap;
  /** Deleted after the commit, before `uncommitted` is written. */
  deleted?: string[];
  uncommitted?: FolderMap;
}

/** Makes a repository in the folder, which may be missing so far. Returns the folder's path. */
export function fillGitFolder(
  folder: string,
  { committed, deleted = [], uncommitted = {} }: GitFolder,
): string {
  fillFolder(folder, committed);
  git(folder, 'init', '-q', '-b', 'main');
  git(folder, 'add', '--all');
  git(folder, 'commit', '-q', '-m', 'Begin');
  for (const name of deleted) rmSync(join(folder, name), { recursive: true });
  return fillFolder(folder, uncommitted);
}

/** For git commands of the owner's. The developer's own git settings are ignored. */
export const gitEnvironment = {
  PATH: process.env['PATH'],
  GIT_CONFIG_NOSYSTEM: '1',
  ...Object.fromEntries(
    ['AUTHOR', 'COMMITTER'].flatMap((who) => [
      [`GIT_${who}_NAME`, 'Dana'],
      [`GIT_${who}_EMAIL`, 'dana@bakery.example'],
    ]),
  ),
};

/** The lines that git printed. */
export function git(folder: string, ...args: string[]): string[] {
  const printed = execFileSync('git', args, { cwd: folder, env: gitEnvironment, encoding: 'utf8' });
  return printed.split('\n').filter(Boolean);
}
