/** Compares present files with their saved copies. */
import { dirname, join } from 'node:path';
import { lookAt, lstat, lstatIfThere, lstatSync, stat } from '../foundation/exact-names.ts';
import { attributesOf, tagsAmong, type Attributes } from '../foundation/file-attributes.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import { inItsTurn } from '../foundation/in-turns.ts';
import { changedAt } from '../foundation/mounts.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { isDatabase, hasWholePages, JOURNALS, differsInBytes, haveSameContent } from './databases.ts';
import { isSameTime, isSince } from './folder-survey.ts';
import { mayDate } from './other-owners.ts';
import { laterCopy, noted, savedCopy, type Checkpoint } from './point-store.ts';
import type { Restorable } from './restorable.ts';
import { changeTimesSince } from './step-changes.ts';

/** How many files are compared at once. Leaves one of Node's four file threads for everything else. */
export const MOST_AT_ONCE = 3;

/** Whether two databases have the same content, even in different bytes. Undefined unless both are databases. */
export async function isSameDatabase(copy: string, path: string, pointId: string) {
  if (!(await isDatabase(copy)) || !(await isDatabase(path))) return undefined;
  if (!(await differsInBytes(copy, path))) return true;
  return haveSameContent(copy, path, laterCopy(pointId));
}

/** A text that differs between two versions of a file, made without reading it. Empty if no file is found. */
export async function versionMark(path: string): Promise<string> {
  const found = await lstat(path).catch(() => undefined);
  // a folder's time isn't used, because it changes with every file in the folder
  if (found?.isDirectory()) return String(found.mode);
  if (!found) return '';
  const endings = hasWholePages(found.size) ? JOURNALS : [];
  const journals = await Promise.all(
    endings.map((ending) => lstatIfThere(path + ending).catch(() => undefined)),
  );
  return [found, ...journals].flatMap((file) => (file ? [file.mode, file.size, file.mtimeMs] : [])).join(' ');
}

/**
 * Why a file can no longer be read although its size and time are as saved. "closed": by its mode. "given away": the
 * owner has given it to another account, such as a web server's; agents can't do that.
 */
export async function whyUnreadable(
  { point, folder }: Restorable,
  rel: string,
): Promise<'closed' | 'given away' | undefined> {
  const path = join(folder, rel);
  const present = await lstat(path).catch(() => undefined);
  const saved = await stat(savedCopy(point.id, rel));
  if (!present?.isFile() || present.size !== saved.size || !isSameTime(present, saved)) return undefined;
  if (!(present.mode & 0o400)) return 'closed';
  return mayDate(path, present) ? undefined : 'given away';
}

/**
 * Those of the files `retouched` (see `OwnersChanges`) that have other tags than their saved copies. If somebody has
 * changed a file since, its tags may be the owner's.
 */
export async function withOtherTags(
  { point, folder }: Restorable,
  retouched: ReadonlyMap<string, { ctimeMs: number }>,
) {
  const places: string[] = [];
  const timeOf = await changeTimesSince(point.at_ms);
  for (const [place, { ctimeMs }] of point.attributes ? retouched : []) {
    const found = await lstat(place).catch(() => undefined);
    if (found?.isFile() && timeOf(place, found.ctimeMs) === ctimeMs) places.push(place);
  }
  const present = places.length ? await attributesOf(places) : new Map<string, Attributes>();
  const tagsIn = (attributes?: Attributes) => JSON.stringify(tagsAmong(attributes));
  return new Set(
    places.filter(
      (place) => tagsIn(present.get(place)) !== tagsIn(noted(point.attributes, pathBelow(folder, place))),
    ),
  );
}

/** `unclear` is the state of what can't be compared: a link, a folder, a file that can't be read. */
export type SavedFileState = 'same' | 'changed' | 'missing' | 'unclear';

/**
 * Compares a file with its saved copy. Reads it only if its size is as saved and it was written since. The file's own
 * time proves nothing: photo programs keep it when they change a file.
 */
export async function stateOf(
  { point, folder }: Restorable,
  rel: string,
  isBehindLink = findsLinksAbove(folder),
): Promise<SavedFileState> {
  const [path, copy] = [join(folder, rel), savedCopy(point.id, rel)];
  try {
    const present = await unlessMissing(lstat(path));
    if (!present) return 'missing';
    if (!present.isFile()) return 'unclear';
    const saved = await stat(copy);
    const isUntouched = isSameTime(present, saved) && !isSince(point, changedAt(path, present));
    if (present.size === saved.size && isUntouched && !isInOtherFolder({ point, folder }, rel)) return 'same';
    if (await isBehindLink(rel)) return 'unclear';
    return present.size === saved.size ? await compareBytes(path, copy) : 'changed';
  } catch {
    return 'unclear';
  }
}

/** Maps the paths of the saved folders to the inode numbers that they had. */
const savedInodes = new WeakMap<Checkpoint, Map<string, number | undefined>>();

/** Whether another folder was moved to where a file's folder was. The files in a moved folder keep all their times. */
function isInOtherFolder({ point, folder }: Pick<Restorable, 'point' | 'folder'>, rel: string): boolean {
  const inodes = savedInodes.get(point) ?? new Map(point.folders?.map((each) => [each.rel, each.inode]));
  savedInodes.set(point, inodes);
  for (let parent = dirname(rel); parent !== '.'; parent = dirname(parent)) {
    const inode = inodes.get(parent);
    if (inode && lstatSync(join(folder, parent))?.ino !== inode) return true;
  }
  return false;
}

export async function compareBytes(a: string, b: string): Promise<SavedFileState> {
  const [first, second] = await Promise.all([sha256File(a), sha256File(b)]);
  if (!first || !second) return 'unclear';
  return first === second ? 'same' : 'changed';
}

/** Whether a link stands where one of the folders above the file was. */
export const liesBehindLink = (folder: string, rel: string) => findsLinksAbove(folder)(rel);

/** Returns `liesBehindLink` for many files of a folder. Looks only once at each folder above them. */
export function findsLinksAbove(folder: string): (rel: string) => Promise<boolean> {
  const known = new Map<string, Promise<boolean>>();
  const isLinked = async (place: string) =>
    (await inItsTurn(() => lookAt(join(folder, place))))?.isSymbolicLink() || isBelowLink(place);
  function isBelowLink(rel: string): Promise<boolean> {
    const parent = dirname(rel);
    if (parent === dirname(parent)) return Promise.resolve(false);
    if (!known.has(parent)) known.set(parent, isLinked(parent));
    return known.get(parent)!;
  }
  return isBelowLink;
}
