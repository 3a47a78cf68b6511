// Where a path really leads, and whether that lies inside a folder.
import { existsSync, lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { isTextName, nameOf, onDisk } from './exact-names.ts';
import { errorCode } from './file-errors.ts';
import { namesAcrossMounts } from './mounts.ts';
import { isUnseenPlace, spelledUsually } from './network-path.ts';

/** More links than any system follows, so a path with more of them can't be opened either. */
const MOST_LINKS = 64;
const LONGEST_NAME = 255;
/** Node's replacement for bytes that aren't UTF-8. We can't follow such a name, but the operating system can. */
const UNREADABLE = '\uFFFD';
const UNTRACEABLE = 'there is no telling where this path leads';
const separators = sep === '/' ? '/' : /[\\/]/;

/** Real paths that are known already. Only set while `rememberingPaths` runs. */
let remembered: Map<string, string> | undefined;

/**
 * The place that opening or creating `path` would touch. Follows every link, also one whose target doesn't exist yet.
 * Resolves ".." before the links, so open the result or `resolve(path)`, never the given text. Throws for a path that
 * only the system can follow, since Node can't read a link's target or a very long path. On another computer, links are
 * followed only in folders that the owner has opened to agents.
 */
export function realPath(path: string): string {
  const real = remembered?.get(path) ?? followLinks(path);
  remembered?.set(path, real);
  return real;
}

/** `realPath` for paths with names from `exact-names.ts`, which may not be UTF-8. */
export function exactPlace(path: string): string {
  if (isTextName(path)) return realPath(path);
  const parent = dirname(path);
  try {
    return join(nameOf(realpathSync.native(onDisk(parent), 'buffer')), basename(path));
  } catch {
    return join(exactPlace(parent), basename(path));
  }
}

/** Until `work` returns, `realPath` remembers its results, and returns paths in `real` unchanged. Speeds checks up. */
export function rememberingPaths<Result>(real: readonly string[], work: () => Result): Result {
  const before = remembered;
  remembered = new Map(real.map((path) => [path, path]));
  try {
    return work();
  } finally {
    remembered = before;
  }
}

/** Whether `path` exists, is spelled as the system spells it, and leads through no link. */
export function isRealPath(path: string): boolean {
  try {
    return realpathSync.native(path) === path;
  } catch {
    return false;
  }
}

/**
 * Whether `path` is `folder` or lies below it, after following links. For rules that forbid or ask: ignores letter case
 * and recognises folders that are mounted twice, so that no such path is missed.
 */
export function isInside(path: string, folder: string): boolean {
  const folderForm = comparedForm(folder);
  return comparedForms(path).some((form) => formIsInside(form, folderForm));
}

/** Like `isInside`, but for rules that allow: "Work" and "work" must be the same folder in the file system. */
export function isReallyInside(path: string, folder: string): boolean {
  return formIsInside(exactForm(path), exactForm(folder));
}

/**
 * Whether the file system ignores letter case at this path, tested on its nearest existing part. Assumed for folders on
 * other computers that the owner hasn't opened to agents.
 */
export function ignoresCase(real: string): boolean {
  if (isUnseenPlace(real)) return true;
  let existing = real;
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  const opposite = existing.replace(/[a-z]/gi, (letter) =>
    letter < 'a' ? letter.toLowerCase() : letter.toUpperCase(),
  );
  return opposite !== existing && ownSpelling(opposite) === existing;
}

/** `path` relative to `folder`; empty unless it lies below. Both must be real, spelled as on the disk. */
export function pathBelow(folder: string, path: string): string {
  const way = relative(folder, path);
  return isAbsolute(way) || way.split(sep)[0] === '..' ? '' : way;
}

/** A form in which two paths of one place are equal. All lower-case, so only to compare, never to open. */
export function comparedForm(path: string): string {
  return writtenForm(realPath(path));
}

/** Like `comparedForm`, but all forms if a disk is mounted twice. A rule that forbids is compared with each of them. */
export function comparedForms(path: string): string[] {
  return namesAcrossMounts(realPath(path)).map(writtenForm);
}

/** Like `comparedForm`, but without following links. */
export function writtenForm(path: string): string {
  return slashed(resolve(spelledUsually(path))).toLowerCase();
}

/** The real path with "/", in the file system's own letter case. */
export function exactForm(path: string): string {
  return slashed(realPath(path));
}

/** The path with "/" between names, none at its end. Outside Windows "\" stays, since it can be part of a name. */
function slashed(path: string): string {
  const form = sep === '/' ? path : path.replaceAll(sep, '/');
  return form.endsWith('/') ? form.slice(0, -1) : form;
}

/** `isInside` for two paths in the same form: both from `comparedForm`, `writtenForm` or `exactForm`. */
export function formIsInside(form: string, folderForm: string): boolean {
  return form === folderForm || form.startsWith(`${folderForm}/`);
}

function followLinks(path: string): string {
  // a lone surrogate is replaced, as Node's own functions do; only `exact-names.ts` reads a lone surrogate as a byte
  const absolute = resolve(spelledUsually(path.toWellFormed()));
  if (isUnseenPlace(absolute)) return absolute;
  let ahead = absolute;
  for (let links = 0; links <= MOST_LINKS; links++) {
    const step = walkToFirstLink(ahead);
    if ('arrived' in step) return step.arrived;
    ahead = step.ahead;
  }
  return absolute;
}

function walkToFirstLink(path: string): { arrived: string } | { ahead: string } {
  const { root } = parse(path);
  const names = path.slice(root.length).split(separators);
  let here = root;
  for (const [index, name] of names.entries()) {
    const next = join(here, name);
    const entry = entryAt(next, name);
    if (entry && !entry.isSymbolicLink()) {
      here = next;
      continue;
    }
    const rest = names.slice(index + 1);
    if (entry) {
      const target = readlinkSync(next);
      if (target.includes(UNREADABLE)) throw new Error(UNTRACEABLE);
      // Not `join`, which would resolve a ".." of the target before the links in front of it are followed.
      return { ahead: [isAbsolute(target) ? target : here + sep + target, ...rest].join(sep) };
    }
    const missing = resolve(join(ownSpelling(here), name, rest.join(sep)));
    return rest.includes('..') ? { ahead: missing } : { arrived: missing };
  }
  return { arrived: ownSpelling(here) };
}

function entryAt(path: string, name: string) {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (failure) {
    // the path is too long for Node, but the system may reach the place by links, and find another link there
    const tooDeep = errorCode(failure) === 'ENAMETOOLONG' && Buffer.byteLength(name) <= LONGEST_NAME;
    if (tooDeep) throw new Error(UNTRACEABLE, { cause: failure });
    return undefined;
  }
}

/** The path as the file system itself spells it: many also accept a short name or another letter case. */
function ownSpelling(existing: string): string {
  try {
    return realpathSync.native(existing);
  } catch {
    return existing;
  }
}
