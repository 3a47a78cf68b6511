/**
 * Lists the files in an owner's folder, except those that tools can make again. Saving, copying, comparing and
 * restoring all use this list. Links aren't followed.
 */
import type { Stats } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, sep } from 'node:path';
import { entriesOf, lstatSync, readlink, type Entry } from '../foundation/exact-names.ts';
import { errorCode } from '../foundation/file-errors.ts';
import { idOfFile } from '../foundation/file-facts.ts';
import { inItsTurn } from '../foundation/in-turns.ts';
import { realPath } from '../foundation/real-path.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { appDataFolder } from '../permissions/protected-places.ts';
import { ignoredFolders } from './git.ts';
import { madeByTools } from './made-by-tools.ts';

/** A folder with more files is probably a whole disk. */
const MOST_FILES = 50_000;
const HISTORY = ['.git', '.hg', '.svn'];
/** Errors for files and folders that can't be read: locked by a program, another user's, or with too long a path. */
export const CLOSED = ['EACCES', 'EPERM', 'EBUSY', 'ENAMETOOLONG'];
const RECYCLE_BIN = /^(\.Trash(es|-\d+)?|Trash)$/;
/** The system's own folder at the top of a disk. */
const SYSTEMS_OWN = 'lost+found';
/**
 * Lock files, which show that somebody has the file open whose name they contain. If they were restored, the owner
 * couldn't open that file.
 */
export const SIGN_OF_USE = /^(?:\.~lock\.(.+)#|~\$(.+)|\.#(.+)|(.+)\.(?:lck|laccdb))$/i;
/** The names that some disks give to a deleted file until all programs have closed it. */
const DELETED = /^\.(fuse_hidden|nfs)[\da-f]+$/;

export interface SurveyedFile extends FileFacts {
  /** The relative path, with the system's separator, like every path in this module. */
  rel: string;
}

export interface FileFacts {
  size: number;
  mtimeMs: number;
  /** When the content or the permissions last changed. Programs can't set this time. */
  ctimeMs: number;
  mode: number;
  gid: number;
  uid: number;
  /** The file's number on its disk, if it has several names (hard links). */
  inode?: number;
  /** See `idOfFile`. */
  id: string;
}

export interface SurveyedLink extends SurveyedFile {
  /** The target as it is written in the link, maybe relative. */
  target: string;
}

/** The facts about a folder itself, without its content, or about a pipe. */
export interface SurveyedFolder {
  /** The relative path; empty for the surveyed folder. */
  rel: string;
  mode: number;
  gid: number;
  /** Older restore points have neither this nor `inode`, the folder's number on its disk. */
  uid?: number;
  inode?: number;
  mtimeMs: number;
}

export interface FolderSurvey {
  /** False when there are more files than the limit. In that case, only the files nearest to the top are listed. */
  complete: boolean;
  /** Sorted by their paths. */
  files: SurveyedFile[];
  /** The folders of repositories: `.git` and the like, and bare repositories, which may have any name. */
  repositories: string[];
  /** The files inside the repositories. */
  history: SurveyedFile[];
  links: SurveyedLink[];
  /** Named pipes, except those in repositories. */
  pipes: SurveyedFolder[];
  /** All folders that the survey has looked into, including empty ones and those of repositories. */
  folders: SurveyedFolder[];
  emptyFolders: string[];
  /** Folders that the app may not read, such as those of a database server with a system account of its own. */
  closed: string[];
  /** Documents that somebody has open, according to the lock files beside them. Some of these files may be missing. */
  locked: string[];
  /** Folders that a tool can make again. Nothing in them is listed. */
  remade: string[];
}

/** The folders of a Python environment, beside its settings. */
const PYTHONS = /(^|[\\/])(bin|lib|Scripts)$/i;

/**
 * What an earlier survey listed or skipped. The new survey skips the same folders, even if the files beside them, by
 * which it would recognise a tool's folder, have changed.
 */
export interface EarlierSurvey {
  files: Iterable<string>;
  remade?: Iterable<string>;
  repositories?: Iterable<string>;
}

interface Walk {
  folder: string;
  entersHistory: boolean;
  forCopy: boolean;
  found: FolderSurvey;
  mostFiles: number;
  only: string | undefined;
  wasRemade: Set<string>;
  wasRepository: Set<string>;
  /** All folders above the files that the earlier survey listed. */
  wasListed: Set<string>;
}

interface Place {
  rel: string;
  isHistory: boolean;
  /** The nearest folder with a repository: this folder itself, or one above it. */
  repository?: string | undefined;
}

/**
 * Whether two times are the same millisecond. With a coarser comparison, two changes that quickly follow each other
 * would seem to be one.
 */
export function isSameTime(a: { mtimeMs: number }, b: { mtimeMs: number }): boolean {
  return Math.abs(a.mtimeMs - b.mtimeMs) < 1;
}

/**
 * Whether a file's time is later than a moment of `Date.now()`. Such a moment has whole milliseconds only, so a plain
 * comparison would count a file as later that was written just before the moment.
 */
export const isAfter = (time: number, moment: number) => Math.floor(time) > moment;

/** How far a file's time may be off: some disks keep times in steps of two seconds. */
export const TIME_TOLERANCE_MS = 2000;

/** Whether a time is after a restore point was taken, or too close to that moment to tell. */
export function isSince({ at_ms }: { at_ms: number }, time: number): boolean {
  return time > at_ms - TIME_TOLERANCE_MS;
}

export function factsOf(found: Stats): FileFacts {
  const { size, mtimeMs, ctimeMs, mode, gid, uid, nlink, ino } = found;
  const inode = nlink > 1 && { inode: ino };
  return { size, mtimeMs, ctimeMs, mode, gid, uid, ...inode, id: idOfFile(found) };
}

/** Returns a function that finds the one of `repositories` that contains a path; "" for an ordinary file. */
export function repositoryAmong(repositories: Iterable<string> = []): (rel: string) => string {
  const all = new Set(repositories);
  return (rel) => {
    let place = rel;
    while (all.size && place !== '.' && !all.has(place)) place = dirname(place);
    return all.has(place) ? place : '';
  };
}

/**
 * Lists what is in `folder`, a real path. Unreadable folders are listed in `closed`; files that vanish meanwhile are
 * skipped. If `only` is the name of a repository directly in the folder, nothing else is listed. `forCopy` leaves out
 * the programs in Python's environments: these name the folder by its full path, so in a copy they would change the
 * owner's own.
 */
export async function survey(
  folder: string,
  {
    earlier,
    mostFiles = MOST_FILES,
    entersHistory = true,
    forCopy = false,
    only,
  }: {
    earlier?: EarlierSurvey;
    mostFiles?: number;
    entersHistory?: boolean;
    forCopy?: boolean;
    only?: string | undefined;
  } = {},
): Promise<FolderSurvey> {
  const found: FolderSurvey = {
    complete: true,
    files: [],
    repositories: [],
    history: [],
    links: [],
    pipes: [],
    folders: [],
    emptyFolders: [],
    closed: [],
    locked: [],
    remade: [],
  };
  const walk = {
    folder,
    found,
    entersHistory,
    forCopy,
    mostFiles,
    only,
    wasRemade: new Set(earlier?.remade),
    wasRepository: new Set(earlier?.repositories),
    wasListed: foldersAbove(earlier?.files ?? []),
  };
  let level: Place[] = [{ rel: '', isHistory: false }];
  while (level.length && found.complete) {
    const below: Place[] = [];
    await fewAtOnce(4, level, async (place) => {
      if (found.complete) below.push(...(await lookInto(walk, place)));
    });
    level = below;
  }
  found.complete &&= found.files.length + found.history.length <= mostFiles;
  found.files.sort((a, b) => (a.rel < b.rel ? -1 : 1));
  return found;
}

/**
 * Gives the files the names by which they are `known`. On a disk that ignores letter case, "Notes" may be called
 * "notes" now and is still the same file; elsewhere these are two files.
 */
export function underKnownNames<File extends SurveyedFile>(
  files: File[],
  known: Iterable<string>,
  folder: string,
): File[] {
  const folded = (rel: string) => rel.normalize().toLowerCase();
  const listed = new Set(files.map(({ rel }) => rel));
  const respelled = new Map<string, { rel: string; found: Stats }>();
  for (const rel of known) {
    const found = listed.has(rel) ? undefined : fileAt(join(folder, rel));
    if (found && found !== 'closed') respelled.set(folded(rel), { rel, found });
  }
  return files.map((file) => {
    const other = respelled.size ? respelled.get(folded(file.rel)) : undefined;
    const isSame = other && other.found.size === file.size && isSameTime(other.found, file);
    return isSame ? { ...file, rel: other.rel } : file;
  });
}

function fileAt(path: string): Stats | 'closed' | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (failure) {
    return CLOSED.includes(errorCode(failure)) ? 'closed' : undefined;
  }
}

/** Surveys one folder. Returns the folders inside it that are surveyed next. */
async function lookInto(walk: Walk, place: Place): Promise<Place[]> {
  const { rel, repository } = place;
  const { folder, found } = walk;
  const itself = fileAt(join(folder, rel));
  const isBeside = !rel && walk.only !== undefined;
  if (itself && itself !== 'closed' && !itself.isDirectory()) {
    await addOther(walk, rel, itself, place.isHistory); // a program has replaced the folder since its parent was listed
    return [];
  }
  if (itself && itself !== 'closed' && !isBeside) found.folders.push(asFolder(rel, itself));
  const all = await entriesOf(join(folder, rel)).catch((failure: unknown) => {
    if (CLOSED.includes(errorCode(failure)) && basename(rel) !== SYSTEMS_OWN) found.closed.push(rel);
  });
  if (!all) return [];
  const entries = isBeside ? all.filter(({ name }) => name === walk.only) : all;
  const isTop = !place.isHistory && Boolean(rel) && (walk.wasRepository.has(rel) || isShared(entries));
  if (isTop) found.repositories.push(rel);
  if (isTop && !walk.entersHistory) return [];
  const isHistory = place.isHistory || isTop;
  const isHistoryToo = (name: string) => isHistory || isRepository(name);
  if (!isHistory)
    for (const { name } of entries) if (isRepository(name)) found.repositories.push(join(rel, name));
  const names = (wanted: 'folders' | 'others') =>
    entries.filter(({ isFolder }) => isFolder === (wanted === 'folders')).map(({ name }) => name);

  let kept = entries.length;
  for (const name of names('others')) {
    const [isLock, ...locks] = (!isHistory && SIGN_OF_USE.exec(name)) || [];
    if (isLock) found.locked.push(join(rel, locks.join('')));
    if (isLock || DELETED.test(name)) continue;
    found.complete &&= found.files.length + found.history.length <= walk.mostFiles;
    if (!found.complete) return [];
    const path = join(rel, name);
    // a blocking call, which is three times as fast as an asynchronous one
    const file = await inItsTurn(() => fileAt(join(folder, path)));
    if (file === 'closed') {
      found.closed.push(rel); // the folder's names can be read, but not its files
      return [];
    }
    if (file) await addOther(walk, path, file, isHistoryToo(name));
    // a folder that has only pipes and sockets is listed as empty too, since the program that uses them may need the
    // folder
    if (file?.isFIFO() || file?.isSocket()) kept--;
  }
  if (!kept && rel) found.emptyFolders.push(rel);

  const below = names('folders').map((name) => ({
    rel: join(rel, name),
    isHistory: isHistoryToo(name),
    repository: entries.some((entry) => entry.name === '.git') ? rel : repository,
  }));
  const remade = await remadeAmong(walk, below, names('others'));
  for (const place of remade) found.remade.push(place.rel);
  const isWanted = (place: Place) =>
    !remade.has(place) && (walk.entersHistory || !place.isHistory) && !isRecycleBin(join(folder, place.rel));
  return below.filter((place) => isWanted(place) && join(folder, place.rel) !== appDataFolder());
}

/** Lists a file, link or pipe. */
async function addOther({ folder, found }: Walk, rel: string, file: Stats, isHistory: boolean) {
  const seen = { rel, ...factsOf(file) };
  if (file.isFile()) found[isHistory ? 'history' : 'files'].push(seen);
  else if (file.isSymbolicLink()) {
    const target = await readlink(join(folder, rel)).catch(() => '');
    if (target) found.links.push({ ...seen, target });
  } else if (file.isFIFO() && !isHistory) found.pipes.push(asFolder(rel, file));
}

const asFolder = (rel: string, { mode, gid, uid, ino, mtimeMs }: Stats): SurveyedFolder => ({
  rel,
  mode,
  gid,
  uid,
  inode: ino,
  mtimeMs,
});

/** Which of these neighbouring folders a tool can make again; `beside` are the files next to them. */
async function remadeAmong(
  { folder, forCopy, wasRemade, wasListed }: Walk,
  places: Place[],
  beside: string[],
) {
  const remade = new Set<Place>();
  const doubtful: Place[] = [];
  for (const place of places) {
    const judged = madeByTools(basename(place.rel), beside);
    if (wasRemade.has(place.rel)) remade.add(place);
    else if (place.isHistory || wasListed.has(place.rel)) continue;
    else if (forCopy && beside.includes('pyvenv.cfg') && PYTHONS.test(place.rel)) remade.add(place);
    else if (judged === 'no') continue;
    // a folder with a `.git` of its own, such as one from which a website is published, holds commits of the owner, and
    // no tool can make these again
    else if (fileAt(join(folder, place.rel, '.git'))) continue;
    else if (judged === 'yes') remade.add(place);
    else if (judged === 'if ignored') doubtful.push(place);
  }
  const repository = doubtful[0]?.repository;
  if (repository === undefined) return remade;
  const nameOf = ({ rel }: Place) => relative(repository, rel).replaceAll(sep, '/');
  const ignored = await ignoredFolders(join(folder, repository), doubtful.map(nameOf));
  for (const place of doubtful) if (ignored.includes(nameOf(place))) remade.add(place);
  return remade;
}

/** A recycle bin is in the owner's home or at the top of a disk. Elsewhere `.Trash` may be a mail program's folder. */
function isRecycleBin(path: string): boolean {
  if (!RECYCLE_BIN.test(basename(path))) return false;
  const parent = dirname(path);
  if (basename(path) === 'Trash')
    return parent === realPath(process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share'));
  const diskOf = (folder: string) => lstatSync(folder)?.dev;
  const isTop = parent === dirname(parent) || diskOf(parent) !== diskOf(dirname(parent));
  return isTop || parent === realPath(homedir());
}

const isRepository = (name: string) => HISTORY.includes(name.toLowerCase());

/** Whether a folder is a bare git repository, that is one without working files. */
function isShared(entries: Entry[]): boolean {
  const has = (wanted: string, isFolder: boolean) =>
    entries.some((entry) => entry.name === wanted && entry.isFolder === isFolder);
  return has('HEAD', false) && has('objects', true) && has('refs', true);
}

export function foldersAbove(files: Iterable<string>): Set<string> {
  const folders = new Set<string>();
  for (const file of files) {
    let parent = dirname(file);
    for (; parent !== '.' && !folders.has(parent); parent = dirname(parent)) folders.add(parent);
  }
  return folders;
}
