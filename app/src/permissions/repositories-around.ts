// Finds the repository to which a folder belongs. "git reset --hard" in a subfolder also drops the work beside it.
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';

const MARKS = ['.git', '.hg', '.svn', '.fslckout', '.bzr', '.jj'];

/**
 * The top folder of the repository around a folder. For a submodule or a second working tree, also the folder that
 * holds its commits.
 */
export function repositoriesAround(folder: string): string[] {
  const top = folderWith(MARKS, folder);
  const commits = top && !isFolder(join(top, '.git')) && commitsBeside(top);
  return top ? [top, ...(commits ? [commits] : [])] : [];
}

/**
 * The repositories on this computer to which `git push` may send commits from a folder: those that the settings name.
 * Colleagues may have commits there that are nowhere else.
 */
export function sharedFrom(folder: string): string[] {
  const top = folderWith(['.git'], folder);
  const settings = top && textOf(join(commitsBeside(top), 'config'));
  const addresses = [...settings.matchAll(/^\s*(?:push)?url\s*=\s*"?(?:file:\/\/)?([^"\n]+)/gim)];
  return addresses.map(([, address = '']) => resolve(top, address.trim())).filter(isFolder);
}

/**
 * The folder that holds the commits, branches, tags and stashes of the git repository around a folder; empty if none.
 * That is the folder itself, or one above it, if it is a repository without working files, such as `shop.git`.
 */
export function commitsAround(folder: string): string {
  const top = gitAround(folder);
  return top && (holdsCommits(top) ? top : commitsBeside(top));
}

/**
 * The nearest folder, this one or one above it, with files that git has checked out, and git's own folder for it. Both
 * are empty if there is none.
 */
export function checkoutAround(folder: string): { tree: string; data: string } {
  const tree = folderWith(['.git'], folder);
  return { tree, data: tree && dataBeside(tree) };
}

/**
 * The `.git` file of the submodule around a folder; empty if none. Without it, git can't find the submodule's commits.
 */
export function submoduleFileAround(folder: string): string {
  const top = gitAround(folder);
  const [own, data] = top ? [join(top, '.git'), dataBeside(top)] : ['', ''];
  return data !== own && isFolder(data) && !existsSync(join(data, 'commondir')) ? own : '';
}

const gitAround = (folder: string) =>
  nearest(folder, (each) => existsSync(join(each, '.git')) || holdsCommits(each));

const holdsCommits = (folder: string) =>
  existsSync(join(folder, 'HEAD')) && ['objects', 'refs'].every((name) => isFolder(join(folder, name)));

/** The nearest folder, this one or one above it, that has an entry with one of the names; empty if none has. */
const folderWith = (names: string[], folder: string) =>
  nearest(folder, (top) => names.some((name) => existsSync(join(top, name))));

function nearest(folder: string, isWanted: (folder: string) => boolean): string {
  for (let top = folder; ; top = dirname(top)) {
    if (isWanted(top)) return top;
    if (top === dirname(top)) return '';
  }
}

/** The folder with the commits to which `.git` in `top` leads; empty if there is none. */
function commitsBeside(top: string): string {
  const data = dataBeside(top);
  // a second working tree has only a few files of its own: "commondir" names the folder that it shares with the first
  const commits = resolve(data, textOf(join(data, 'commondir')).trim());
  return isFolder(commits) ? commits : '';
}

/** The folder that `.git` in `top` is, or to which it leads if it is a file. */
function dataBeside(top: string): string {
  const own = join(top, '.git');
  const elsewhere = /^gitdir: (.+)/.exec(textOf(own))?.[1];
  return elsewhere ? resolve(top, elsewhere) : own;
}

/** The text of a small file; empty if there is no such file. */
function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
