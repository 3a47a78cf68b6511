/**
 * Finds changes to links, folders and repositories by comparing marks, texts that describe them. Changes by an agent's
 * command are recorded, so that a restore can tell them from the owner's changes.
 */
import { basename, dirname, join, sep } from 'node:path';
import { entriesOf, lookAt, readFile, readlink } from '../foundation/exact-names.ts';
import { sha256File, SMALL } from '../foundation/file-digest.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import { modeOf } from './folder-permissions.ts';
import { isAfter, isSameTime, repositoryAmong, type FolderSurvey } from './folder-survey.ts';
import { makeWhole } from './git.ts';
import { ownedAs, savedCopy, type Checkpoint } from './point-store.ts';
import type { ChangedMark } from './step-changes.ts';
import { checkoutMark, isOfCheckout, isPassing, otherCheckoutMark } from './repository-marks.ts';

/** Maps paths to marks. A mark is a text that describes the link, folder or file at the path, and changes with it. */
export type Marks = Map<string, string>;

/** Folders of repositories that hold commits. Restoring these folders only adds commits, so the owner loses nothing. */
const COMMITS = /^(objects|refs|store|pristine|w?cache|tmp)$/;
const MOST_AT_ONCE = 3;
const OTHER_HISTORY = /^\.(hg|svn)$/i;
/** The files that tell what is checked out, in repositories of git, Mercurial and Subversion. */
const CHECKOUT = { git: ['HEAD', 'index'], other: ['dirstate', 'wc.db'] };
const MODE = 0o7777;

let usualMode: number | undefined;

/** The mode that new files get. Outside repositories, the account's own files with this mode need no mark. */
export const modeOfNewFiles = async () => (usualMode ??= 0o666 & ~(await umask()));

interface Permissions {
  mode: number;
  /** Missing in older restore points. */
  uid?: number;
  gid: number;
}

/** A folder as it was when it was last compared. */
interface Known {
  folder: string;
  marks: Marks;
  /** The marks of repositories' `HEAD` files, which tell what is checked out, as far as they were read. */
  checkouts: Marks;
  /** The ids of restore points from which a missing mark of a `HEAD` can be read. */
  points: string[];
  repositories: string[];
}

/**
 * The marks in a folder, without those of files with the usual permissions. Compare them only with each other: in
 * repositories, `markAt` makes other marks, which take longer.
 */
export async function marksOf(folder: string, found: FolderSurvey): Promise<Marks> {
  const marks: Marks = new Map(found.links.map(({ rel, target }) => [rel, target]));
  const isInRepository = repositoryAmong(found.repositories);
  const usualMode = await modeOfNewFiles();
  for (const each of found.folders)
    if (!isInRepository(each.rel)) marks.set(each.rel, permissionsOf(join(folder, each.rel), each));
  for (const each of found.pipes) marks.set(each.rel, permissionsOf(join(folder, each.rel), each));
  for (const each of found.files)
    if ((each.mode & MODE) !== usualMode || each.uid !== (process.getuid?.() ?? each.uid))
      marks.set(each.rel, permissionsOf(join(folder, each.rel), each));
  for (const rel of found.repositories) await markFiles(folder, rel, marks);
  return marks;
}

/** The rights that new files don't get. `process.umask` would lift that limit for a moment, for all threads. */
async function umask(): Promise<number> {
  if (process.platform === 'win32') return 0;
  if (process.platform !== 'linux') return 0o022;
  const status = String(await readFile('/proc/self/status'));
  return parseInt(/^Umask:\s*(\d+)/m.exec(status)?.[1] ?? '022', 8);
}

async function markFiles(folder: string, rel: string, marks: Marks) {
  const found = lookAt(join(folder, rel));
  if (!found) return;
  const { mode, size, mtimeMs } = found;
  if (!found.isDirectory()) return void marks.set(rel, [mode, size, mtimeMs].join(' '));
  marks.set(rel, '');
  const entries = await entriesOf(join(folder, rel)).catch(() => []);
  // commits need no marks; but a folder with the name of one that holds commits is a submodule's repository if it has a
  // "HEAD"
  if (COMMITS.test(basename(rel)) && !entries.some(({ name }) => name === 'HEAD')) return;
  for (const { name } of entries) await markFiles(folder, join(rel, name), marks);
}

/** Whether any repository's own files were written after `time`, in milliseconds since 1970. */
export const isRepositoryYounger = (marks: Marks, time: number) =>
  [...marks.values()].some((mark) => isAfter(Number(mark.split(' ')[2]), time));

/**
 * Compares a folder's earlier marks with the marks `now`. Each difference has the path by which a restore would list
 * it, and its present `markAt`. Notes the marks of changed repositories in `checkouts`: asking git about all
 * repositories in advance would take seconds.
 */
export async function marksChanged(
  { folder, marks: was, checkouts, points, repositories }: Known,
  now: Marks,
  { repositories: present }: Pick<FolderSurvey, 'repositories'>,
): Promise<ChangedMark[]> {
  const repositoryOf = repositoryAmong([...repositories, ...present]);
  const changed = [...new Set([...was.keys(), ...now.keys()])].filter((rel) => was.get(rel) !== now.get(rel));
  const listed = new Set(changed.flatMap((rel) => listedAs(rel, was.has(rel) ? was : now)));
  const found = await mapFewAtOnce(MOST_AT_ONCE, [...listed], async (rel): Promise<ChangedMark> => {
    const isInRepository = Boolean(repositoryOf(rel));
    const mark = await markAt(folder, rel, isInRepository);
    const earlier = isInRepository
      ? (checkouts.get(rel) ?? (await savedCheckout(rel, was, points)))
      : was.get(rel);
    if (earlier !== undefined) return [rel, mark, earlier];
    const copy = isInRepository ? await savedFile(rel, was, points) : undefined;
    if (copy) return [rel, mark, await markOfCopy(copy), copy];
    return isInRepository && !was.has(rel) ? [rel, mark, ''] : [rel, mark];
  });
  for (const [rel, mark] of found)
    if (basename(rel) === 'HEAD' || isOtherHistory(rel)) checkouts.set(rel, mark);
  // `git status` also rewrites a repository's files, without changing the mark
  return found.filter(([, mark, earlier]) => mark !== earlier);
}

/**
 * The mark that a repository's checkout had at the last comparison, made from the copy in a restore point. `rel` is
 * git's `HEAD`, or the folder of a Mercurial or Subversion repository. Undefined if there is no such copy.
 */
async function savedCheckout(rel: string, was: Marks, points: string[]): Promise<string | undefined> {
  const repository = isOtherHistory(rel) ? rel : dirname(rel);
  if (!isOtherHistory(rel) && (basename(rel) !== 'HEAD' || !isRepository(repository, was))) return undefined;
  for (const saved of points.map((id) => savedCopy(id, repository))) {
    const names = CHECKOUT[isOtherHistory(rel) ? 'other' : 'git'];
    const isAsWas = (name: string) => isAsMarked(join(saved, name), was.get(join(repository, name)));
    if ((await Promise.all(names.map(isAsWas))).includes(false)) continue;
    if (isOtherHistory(rel)) return otherCheckoutMark(saved);
    await makeWhole(saved);
    return checkoutMark(saved);
  }
  return undefined;
}

/**
 * The path of a restore point's copy of a repository's file, such as its settings. Only a copy of the version that the
 * file had at the last comparison will do.
 */
async function savedFile(rel: string, was: Marks, points: string[]): Promise<string | undefined> {
  const mark = basename(rel) === 'HEAD' || isOtherHistory(rel) ? '' : was.get(rel);
  for (const copy of mark ? points.map((id) => savedCopy(id, rel)) : [])
    if (await isAsMarked(copy, mark)) return copy;
  return undefined;
}

/** Whether a copy has the size and time in the mark of a repository's file; true if there is neither copy nor mark. */
async function isAsMarked(copy: string, mark = ''): Promise<boolean> {
  const [, size, time = NaN] = mark.split(' ').map(Number);
  const found = lookAt(copy); // the path of a copy may be too long to exist
  return found?.size === size && (!found || isSameTime(found, { mtimeMs: time }));
}

const markOfCopy = (copy: string) => markAt(dirname(copy), basename(copy), true);

/** Whether this is the folder of a Mercurial or Subversion repository. */
export const isOtherHistory = (rel: string) => OTHER_HISTORY.test(basename(rel));
/** Whether this is a repository's folder (`.git`), or the one in which git keeps a second working tree's state. */
const isRepository = (place: string, marks: Marks) =>
  marks.has(join(place, 'HEAD')) && ['config', 'gitdir'].some((name) => marks.has(join(place, name)));

/** The paths by which a restore lists a changed file. A commit, merge or checkout is a change to `HEAD`. */
function listedAs(rel: string, marks: Marks): string[] {
  let repository = dirname(rel);
  while (repository !== '.' && !isRepository(repository, marks)) {
    if (OTHER_HISTORY.test(basename(repository))) return [repository];
    repository = dirname(repository);
  }
  if (repository === '.') return [rel];
  const file = rel.slice(repository.length + 1).replaceAll(sep, '/');
  if (isOfCheckout(file)) return [join(repository, 'HEAD')];
  return isPassing(file) ? [] : [rel];
}

/**
 * The mark of a link, folder or file: a text that describes it as it is now; empty if nothing is at the path. The
 * content of a file only counts if the file is small and in a repository, since other files are compared by their
 * content anyway.
 */
export async function markAt(folder: string, rel: string, isInRepository: boolean): Promise<string> {
  const path = join(folder, rel);
  const found = lookAt(path);
  if (!found) return '';
  if (found.isSymbolicLink()) return readlink(path);
  if (found.isDirectory()) return isOtherHistory(rel) ? otherCheckoutMark(path) : permissionsOf(path, found);
  if (!isInRepository) return permissionsOf(path, found);
  if (basename(rel) === 'HEAD') return checkoutMark(dirname(path));
  return `${permissionsOf(path, found)} ${found.size > SMALL ? '' : await sha256File(path)}`;
}

/** The mark that a link, folder or file had when the restore point was taken. */
export async function savedMark(point: Checkpoint, rel: string, isInRepository: boolean): Promise<string> {
  const link = point.links?.find((each) => each.rel === rel);
  if (link) return link.target;
  const folderOrPipe = [...(point.folders ?? []), ...(point.pipes ?? [])].find((each) => each.rel === rel);
  if (folderOrPipe && !isOtherHistory(rel)) return textOf(folderOrPipe);
  const copy = savedCopy(point.id, rel);
  if (isInRepository) return markOfCopy(copy);
  const found = lookAt(copy); // the path of a copy may be too long to exist
  if (!found) return '';
  const { mode, uid = found.uid, gid = found.gid } = ownedAs(point, rel, found);
  return textOf({ mode, uid, gid });
}

/** The mode in a file's or folder's mark; undefined for a link, and if nothing was there. */
export function modeIn(mark: string): number | undefined {
  const mode = /^(\d+) \d+ \d+( |$)/.exec(mark)?.[1];
  return mode === undefined ? undefined : Number(mode);
}

const permissionsOf = (path: string, { uid, gid, mode }: Permissions) =>
  textOf({ mode: modeOf(path, { mode }), uid, gid });
const textOf = ({ mode, uid, gid }: Permissions) => [mode & MODE, uid, gid].join(' ');
