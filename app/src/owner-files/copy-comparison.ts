/**
 * Finds the changes that only a conversation's private copy of a folder has, by comparing copy and folder with their
 * last common state.
 */
import { basename, dirname, join, sep } from 'node:path';
import { lstat, readlink } from '../foundation/exact-names.ts';
import { sha256, sha256File } from '../foundation/file-digest.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { CopyComparison, CopyState } from '../shared/records/work.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { besideJournal, filledJournals, haveSameContent, isDatabase, withScratch } from './databases.ts';
import { restoredTogether } from './file-sets.ts';
import { foldersAbove, repositoryAmong, survey } from './folder-survey.ts';
import { refuse, type WorkCopy, type WorkPlace } from './place-record.ts';
import { copyDatabase } from './point-copies.ts';
import { isDiskAway, realFolder } from './deleted-folder.ts';
import { disksAway, disksKnownInside } from './restorable.ts';
import { changesSince, type StepChanges } from './step-changes.ts';

const LINK = 'leads to ';
const EMPTY_FOLDER = 'empty folder';
const EMPTY_FILE = sha256('');

/** A digest, a large file's size and time, a link's target or `EMPTY_FOLDER`. "" if unreadable, undefined if gone. */
export type Version = string | undefined;

export interface CopyChange {
  /** The relative path, with "/" on every system. That of an empty folder also ends in "/". */
  rel: string;
  list: keyof CopyComparison;
  inCopy?: Version;
  inFolder?: Version;
  /** The last common version. */
  start?: Version;
  /**
   * The set of files to which this one belongs if it is useless alone, as a part of a database is. They are brought
   * back together or not at all.
   */
  fileSet?: string;
}

/**
 * The versions of all files. `start` is an earlier result: folders that had files then are read even if they now look
 * as if a tool had made them.
 */
export async function fingerprint(folder: string, start: Record<string, string> = {}) {
  const earlier = { files: Object.keys(start).map((name) => name.replaceAll('/', sep)) };
  const found = await survey(folder, { earlier, forCopy: true });
  if (!found.complete) refuse('too_large');
  const versions = new Map<string, string>();
  await fewAtOnce(2, [...found.files, ...found.links], async ({ rel }) => {
    if (await isDatabase(besideJournal(join(folder, rel)))) return; // a journal counts as part of its database
    versions.set(asName(rel), (await versionAt(join(folder, rel))) ?? '');
  });
  const repositoryOf = repositoryAmong(found.repositories);
  for (const rel of found.emptyFolders) if (!repositoryOf(rel)) versions.set(`${asName(rel)}/`, EMPTY_FOLDER);
  return { versions: Object.fromEntries(versions), repositories: found.repositories.map(asName) };
}

/** Whether the copy still exists. False also when a link stands in its place. */
export async function isCopyThere({ path }: WorkCopy): Promise<boolean> {
  return (await realFolder(path)) === path;
}

export async function compareCopy(copy: WorkCopy, folder: string): Promise<CopyChange[]> {
  // if the copy is gone, the comparison would find that every file was deleted
  if (!(await isCopyThere(copy))) refuse('missing');
  const now = await fingerprint(copy.path, copy.start);
  const present = new Map(Object.entries(now.versions));
  // if the folder is gone, every file of the copy is new
  const start = new Map((await realFolder(folder)) ? Object.entries(copy.start) : []);
  for (const [rel, version] of start.size ? await takenBack(copy, folder) : [])
    if (version === undefined) start.delete(rel);
    else start.set(rel, version);

  /**
   * Folders that had files when copy and folder were last equal. One that is empty by now isn't new: the owner may have
   * renamed it.
   */
  const foldersAtStart = foldersAbove(start.keys());
  const disks = [...(copy.disks ?? []), ...(await disksKnownInside(folder))];
  const isFolderAway = isDiskAway({ ...copy, folder });
  const isOnDiskAway = repositoryAmong(disksAway({ folder, disks }));
  const isAway = (rel: string) => isFolderAway || Boolean(isOnDiskAway(asPath(rel)));
  const changes: CopyChange[] = [];
  const brought = new Map(Object.entries(copy.brought ?? {}));
  /** The last common versions of the files that are at their old places neither in the copy nor in the folder. */
  const goneFromBoth: Version[] = [];
  for (const rel of new Set([...present.keys(), ...start.keys()])) {
    const inCopy = present.get(rel);
    if (isEmptyFolder(rel)) {
      const isNew = inCopy !== undefined && !start.has(rel) && !foldersAtStart.has(rel.slice(0, -1));
      if (isNew && !(await isThere(join(folder, rel))))
        changes.push({ rel, list: isAway(rel) ? 'away' : 'bring', inCopy });
      continue;
    }
    const database = besideJournal(rel);
    if (inCopy === start.get(rel) || (database && (await isDatabase(join(folder, database))))) continue;
    // a file that `fingerprint` doesn't list may still exist, as a database's journal or in another letter case
    if (inCopy === undefined && !(await isGone(join(copy.path, rel)))) continue;
    if (isAway(rel)) {
      changes.push({ rel, list: 'away', inCopy });
      continue;
    }
    const inFolder = await versionAt(join(folder, rel));
    if (inFolder === undefined && inCopy === undefined) goneFromBoth.push(start.get(rel));
    if (inFolder === inCopy && inCopy !== '') continue;
    if (await isSameInside(join(copy.path, rel), join(folder, rel))) continue;
    // a file in the place of a link isn't brought either: it would be written over the file to which the link leads
    const isLink = inCopy !== undefined && [inCopy, inFolder].some((version) => version?.startsWith(LINK));
    const list = isLink
      ? 'other'
      : inFolder !== start.get(rel) && !(inFolder && inFolder === brought.get(rel)?.inFolder)
        ? 'both'
        : inCopy === undefined
          ? 'remove'
          : 'bring';
    changes.push({ rel, list, inCopy, inFolder, start: start.get(rel) });
  }
  // if the owner has renamed or deleted a file that was moved in the copy, it would be there twice, or again
  for (const version of goneFromBoth) {
    const moved = changes.find(
      ({ list, inCopy, inFolder }) => list === 'bring' && !inFolder && inCopy === version,
    );
    if (moved && version !== EMPTY_FILE) moved.list = 'both';
  }
  // a file that was only moved in the copy takes along what the owner has changed in it
  for (const change of movedAmong(changes).keys())
    if (change.inFolder && !change.inFolder.startsWith(LINK)) change.list = 'remove';
  await joinFileSets(changes, { folder, present, start });
  // a copy of a git repository has a `.git` from the start, for a branch of its own; any other repository was made in
  // the copy
  for (const rel of now.repositories)
    if (!copy.branch || rel !== '.git') changes.push({ rel, list: 'other' });
  return changes.sort((a, b) => (a.rel < b.rel ? -1 : 1));
}

/**
 * The files that were brought to the folder, and that a restore or undo there has taken back since, with their last
 * common versions from before.
 */
async function takenBack({ brought = {} }: WorkCopy, folder: string): Promise<Map<string, Version>> {
  const versions = new Map<string, Version>();
  const times = Object.values(brought).map(({ at }) => at);
  const isOwners = ({ conversation_id }: Pick<StepChanges, 'conversation_id'>) =>
    conversation_id === undefined;
  for (const step of times.length ? await changesSince(Math.min(...times), isOwners) : [])
    for (const { rel } of step.files) {
      const name = asName(pathBelow(folder, join(step.folder, rel)));
      const known = Object.hasOwn(brought, name) ? brought[name] : undefined;
      if (known && step.at > known.at) versions.set(name, known.start);
    }
  return versions;
}

/**
 * If any of several files that are useless without each other changed in the folder, the whole set waits for the
 * owner's choice.
 */
async function joinFileSets(
  changes: CopyChange[],
  { folder, present, start }: { folder: string; present: Map<string, Version>; start: Map<string, Version> },
) {
  const names = [...present.keys(), ...start.keys()].filter((name) => !isEmptyFolder(name));
  const belongsTo = restoredTogether(names.map(asPath));
  const touched = new Set(
    changes.flatMap(({ rel, list }) => (list === 'away' ? [] : (belongsTo(asPath(rel)) ?? []))),
  );
  if (!touched.size || !(await realFolder(folder))) return;
  const { files } = await survey(folder, { earlier: { files: names.map(asPath) } });
  const members = new Map<string, Set<string>>();
  for (const rel of [...names, ...files.map((file) => asName(file.rel))]) {
    const fileSet = belongsTo(asPath(rel));
    if (fileSet === undefined || !touched.has(fileSet)) continue;
    if (await isDatabase(besideJournal(join(folder, rel)))) continue;
    members.set(fileSet, (members.get(fileSet) ?? new Set()).add(rel));
  }
  for (const [fileSet, rels] of members) {
    const versions = await Promise.all([...rels].map((rel) => versionAt(join(folder, rel))));
    const all = [...rels].map((rel, at) => ({ rel, inCopy: present.get(rel), inFolder: versions[at] }));
    const isBoth = all.some(({ rel, inFolder }) => inFolder !== start.get(rel));
    for (const { rel, inCopy, inFolder } of all) {
      const known = changes.find((change) => change.rel === rel);
      if (known) Object.assign(known, { fileSet, ...(isBoth && { list: 'both' }) });
      else if (isBoth && inCopy !== inFolder)
        changes.push({ rel, list: 'both', inCopy, inFolder, start: start.get(rel), fileSet });
    }
  }
}

export function asLists(changes: CopyChange[]): CopyComparison {
  const lists: CopyComparison = { bring: [], remove: [], both: [], away: [], other: [] };
  for (const { rel, list } of changes) lists[list].push(rel);
  return lists;
}

/** Of the files that changed in both places, those that are gone in one of them. Undefined if there are none. */
export function deletedAmong(changes: CopyChange[]): CopyState['deleted'] {
  const without = (side: 'inCopy' | 'inFolder') =>
    changes.flatMap(({ list, rel, ...change }) => (list === 'both' && change[side] === undefined ? rel : []));
  const [inCopy, inFolder] = [without('inCopy'), without('inFolder')];
  return inCopy.length + inFolder.length ? { inCopy, inFolder } : undefined;
}

/**
 * The files that were only renamed in the copy: maps the changes with their old names to those with the new ones. Leaves
 * out empty files, and those that have changed in the folder if there are several alike.
 */
export function movedAmong(changes: CopyChange[]): Map<CopyChange, CopyChange> {
  const [gone, come] = [new Map<Version, CopyChange[]>(), new Map<Version, CopyChange[]>()];
  for (const change of changes) {
    const [list, version] = change.inCopy === undefined ? [gone, change.start] : [come, change.inCopy];
    const alike = list.get(version);
    if (alike) alike.push(change);
    else if (version && version !== EMPTY_FILE) list.set(version, [change]);
  }
  const moved = new Map<CopyChange, CopyChange>();
  for (const [version, alike] of gone) {
    const others = come.get(version) ?? [];
    const isSingle = alike.length === 1 && others.length === 1;
    for (const [index, change] of alike.entries()) {
      const to = others[index];
      const isFree = to?.list === 'bring' && to.inFolder === undefined;
      if (isFree && change.inFolder !== undefined && (isSingle || change.inFolder === version))
        moved.set(change, to);
    }
  }
  return moved;
}

/** Whether the owner has brought a change of this file of the copy to the folder, which now differs from the copy. */
export async function isLeftInFolder({ folder, copy }: WorkPlace, place: string): Promise<boolean> {
  const rel = copy ? pathBelow(copy.path, place) : '';
  if (copy?.brought?.[asName(rel)] === undefined) return false;
  return (await versionAt(place)) !== (await versionAt(join(folder, rel)));
}

export const versionAt = (path: string): Promise<Version> =>
  unlessMissing(versionOfPresent(path)).catch(() => '');

async function versionOfPresent(path: string): Promise<string> {
  const found = await lstat(path);
  if (found.isSymbolicLink()) return LINK + (await readlink(path));
  const journals = await filledJournals(path);
  if (!journals.length || !(await isDatabase(path))) return versionOfOne(path);
  // a program may move the journal's rows into the database's file at any time, and this changes none of them
  const isSmall = found.size <= LARGEST_BACKUP;
  const whole = isSmall && (await withScratch((copy) => wholeVersion(path, copy)).catch(() => ''));
  return whole || sha256((await Promise.all([path, ...journals].map(versionOfOne))).join());
}

/** The digest that a database's file has as soon as it contains all that is in its journals now. */
async function wholeVersion(path: string, copy: string): Promise<string> {
  return (await copyDatabase(dirname(path), basename(path), copy)) ? sha256File(copy) : '';
}

/** The digest of one file, or the size and time of a large one. A link has the digest of the file that it leads to. */
export async function versionOfOne(path: string): Promise<string> {
  const { size, mtimeMs } = await lstat(path);
  return size > LARGEST_BACKUP ? `${size} bytes of ${Math.round(mtimeMs / 100)}` : sha256File(path);
}

/**
 * Whether two databases have the same content, even if their files differ: a program that only reads may rewrite them.
 * False for databases that are too large to compare, and for other files.
 */
async function isSameInside(copy: string, place: string): Promise<boolean> {
  const { size = Infinity } = (await unlessMissing(lstat(copy)).catch(() => undefined)) ?? {};
  if (size > LARGEST_BACKUP || !(await isDatabase(copy)) || !(await isDatabase(place))) return false;
  return withScratch((scratch) => haveSameContent(copy, place, scratch));
}

/** Whether a file is missing. False also when a folder above it can't be read. */
function isGone(path: string): Promise<boolean> {
  return unlessMissing(lstat(path)).then(
    (found) => !found,
    () => false,
  );
}

/** Whether a name stands for an empty folder. */
export const isEmptyFolder = (name: string) => name.endsWith('/');

const asName = (rel: string) => rel.replaceAll(sep, '/');
const asPath = (name: string) => name.replaceAll('/', sep);
