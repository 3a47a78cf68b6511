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

/** The lines that git printed. The developer's own git settings are ignored. */
export function git(folder: string, ...args: string[]): string[] {
  const author = ['-c', 'user.name=Dana', '-c', 'user.email=dana@bakery.example'];
  const env = { PATH: process.env['PATH'], GIT_CONFIG_NOSYSTEM: '1' };
  const printed = execFileSync('git', [...author, ...args], { cwd: folder, env, encoding: 'utf8' });
  return printed.split('\n').filter(Boolean);
}
