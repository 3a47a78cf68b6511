// Where a path really leads, and whether that lies inside a folder.
import { existsSync, lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { isTextName, nameOf, onDisk } from './exact-names.ts';
import { errorCode } from './file-errors.ts';
import { namesAcrossMounts } from './mounts.ts';
import { isUnseenPlace, spelledUsually } from './network-path.ts';

/** More than any system follows: a path that needs more can't be opened either. */
const MOST_LINKS = 64;
const LONGEST_NAME = 255;
/** Stands for bytes of a name that are no text. The system can follow such a name; we can't. */
const UNREADABLE = '\uFFFD';
const UNTRACEABLE = 'there is no telling where this path leads';
const separators = sep === '/' ? '/' : /[\\/]/;

/** Only while `rememberingPaths` runs. */
let remembered: Map<string, string> | undefined;

/**
 * The place that opening or creating `path` would touch. Every link is followed, also one whose target doesn't exist
 * yet. ".." in `path` itself is read as text, so open this answer or `resolve(path)`, never the text as it was given.
 * Fails only where the system could follow a way that we can't. A place on another computer that the owner hasn't opened
 * is not looked at: its spelling counts.
 */
export function realPath(path: string): string {
  const real = remembered?.get(path) ?? followLinks(path);
  remembered?.set(path, real);
  return real;
}

/** `realPath` for what we named ourselves: only here do bytes that are no text lead to their file. */
export function exactPlace(path: string): string {
  if (isTextName(path)) return realPath(path);
  const parent = dirname(path);
  try {
    return join(nameOf(realpathSync.native(onDisk(parent), 'buffer')), basename(path));
  } catch {
    return join(exactPlace(parent), basename(path));
  }
}

/** For many questions in one breath: until `work` returns each path is followed once, and those known as `real` never. */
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
 * Whether `path` is `folder` or lies below it, once the links of both are followed, by any name that the place has where
 * its disk is mounted twice. Letter case makes no difference, so this is for rules that forbid or ask.
 */
export function isInside(path: string, folder: string): boolean {
  const folderForm = comparedForm(folder);
  return comparedForms(path).some((form) => formIsInside(form, folderForm));
}

/** As `isInside`, for rules that allow: "Work" is "work" only where the file system takes it so. */
export function isReallyInside(path: string, folder: string): boolean {
  return formIsInside(exactForm(path), exactForm(folder));
}

/** Whether the file system finds the nearest existing part of a real path in the opposite letter case too. */
export function ignoresCase(real: string): boolean {
  if (isUnseenPlace(real)) return true;
  let existing = real;
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  const opposite = existing.replace(/[a-z]/gi, (letter) =>
    letter < 'a' ? letter.toLowerCase() : letter.toUpperCase(),
  );
  return opposite !== existing && ownSpelling(opposite) === existing;
}

/**
 * `path` counted from `folder`; empty unless it lies below it. For two real paths, and for deciding where to read or
 * write: letter case counts wherever the system tells it apart.
 */
export function pathBelow(folder: string, path: string): string {
  const way = relative(folder, path);
  return isAbsolute(way) || way.split(sep)[0] === '..' ? '' : way;
}

/** What two names of one place have in common. Letter case is gone on every system: never open this. */
export function comparedForm(path: string): string {
  return writtenForm(realPath(path));
}

/** More than one where the disk is mounted twice. What closes looks for each of them. */
export function comparedForms(path: string): string[] {
  return namesAcrossMounts(realPath(path)).map(writtenForm);
}

/** As `comparedForm`, without following links. */
export function writtenForm(path: string): string {
  return slashed(resolve(spelledUsually(path))).toLowerCase();
}

/** Where a path really leads, in the letter case that the file system itself gives the place. */
export function exactForm(path: string): string {
  return slashed(realPath(path));
}

/** Only the system's own separator: elsewhere a backslash is a letter of a name. */
const slashed = (path: string) => path.replaceAll(sep, '/').replace(/\/$/, '');

/** `isInside` for forms that were worked out before. */
export function formIsInside(form: string, folderForm: string): boolean {
  return form === folderForm || form.startsWith(`${folderForm}/`);
}

function followLinks(path: string): string {
  // half a character, which stands for a byte only in `exact-names.ts`, is to the system what it is here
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
      // Not joined: a ".." in a link's target counts from where the links before it lead.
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
    // Through links the system still reaches what lies this deep, and what it finds there may be another link.
    const tooDeep = errorCode(failure) === 'ENAMETOOLONG' && Buffer.byteLength(name) <= LONGEST_NAME;
    if (tooDeep) throw new Error(UNTRACEABLE, { cause: failure });
    return undefined;
  }
}

/** Some systems know one place by short names, other letter case or another drive letter. */
function ownSpelling(existing: string): string {
  try {
    return realpathSync.native(existing);
  } catch {
    return existing;
  }
}
