// Finds the repository to which a folder belongs. "git reset --hard" in a subfolder also drops the work beside it.
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';

const MARKS = ['.git', '.hg', '.svn', '.fslckout', '.bzr', '.jj'];
/** The end of the path at which a repository keeps the data of a second working tree. */
const OF_TREE = /[\\/]worktrees[\\/][^\\/]+[\\/]?$/;

/**
 * The top folder of the repository around a folder. For a submodule or a second working tree, also the folder that
 * holds its commits.
 */
export function repositoriesAround(folder: string): string[] {
  let top = folder;
  while (!MARKS.some((name) => existsSync(join(top, name)))) {
    if (top === dirname(top)) return [];
    top = dirname(top);
  }
  const elsewhere = /^gitdir: (.+)/.exec(textOf(join(top, '.git')))?.[1];
  const commits = elsewhere && resolve(top, elsewhere).replace(OF_TREE, '');
  return [top, ...(commits && isFolder(commits) ? [commits] : [])];
}

/** The text of a small file; empty if there is no such file. */
function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
