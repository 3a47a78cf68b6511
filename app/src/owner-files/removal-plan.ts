/** Finds the files, folders and repositories that are newer than a restore point and that a restore removes. */
import { basename, dirname, join } from 'node:path';
import { entriesOf, lookAt, lstat, lstatIfThere, stat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere } from '../foundation/file-errors.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { MOST_LISTED, type RemovalBlock, type Uncovered } from '../shared/records/restore.ts';
import { uncoveredPart } from './coverage.ts';
import { besideJournal } from './databases.ts';
import { databaseBeside, fileSetOf, namesOfFileSets } from './file-sets.ts';
import {
  isAfter,
  isSameTime,
  isSince,
  repositoryAmong,
  survey,
  underKnownNames,
  type SurveyedFile,
} from './folder-survey.ts';
import { wasThere } from './links-and-folders.ts';
import { refFolders } from './git-history.ts';
import { holdsPackages, mayHoldOwnFiles } from './made-by-tools.ts';
import { madeByAgents } from './agents-changes.ts';
import { savedCopy, type Checkpoint } from './point-store.ts';
import type { Restorable } from './restorable.ts';
import { MOST_AT_ONCE, stateOf } from './saved-file-state.ts';
import { changeTimesSince, statesOf } from './step-changes.ts';

/** In a tool's folder with more files and folders, it isn't checked whether one of the further ones has changed. */
const MOST_CHECKED = 50_000;

export interface RemovalPlan {
  remove: string[];
  /** The names of files that are hard links to files which were there already. */
  furtherNames: Set<string>;
  /** Repositories made after the restore point was taken. */
  repositories: string[];
  left_alone: number;
  /** What the restore point doesn't hold and has changed or disappeared since: see `lostPart`. */
  lost: string[];
  remove_skipped?: RemovalBlock;
}

/** Which new files a restore removes. In doubt a file stays: one moved in with an old time is probably the owner's. */
export async function planRemoval(target: Restorable): Promise<RemovalPlan> {
  const { point, folder } = target;
  const { manifest, excluded = [], links = [], remade = [], repositories = [] } = point;
  const earlier = { files: [...manifest, ...excluded], remade, repositories };
  const now = await survey(folder, { earlier, only: point.only });
  const saved = new Set([...manifest, ...links.map(({ rel }) => rel)]);
  const present = underKnownNames([...now.files, ...now.links], [...saved, ...excluded], folder);
  const unsaved = present.filter(({ rel }) => !saved.has(rel));
  const lost = await lostSince(target);
  if (!now.complete || !point.excluded_complete) {
    const remove_skipped = now.complete ? 'excluded_list_truncated' : 'folder_too_large_to_list';
    const none = { remove: [], furtherNames: new Set<string>(), repositories: [] };
    return { ...none, left_alone: unsaved.length, remove_skipped, lost };
  }
  const broughtBack = new Set(point.brought_back);
  // files that didn't fit into the point, and folders that couldn't be read then, whose files may be the owner's
  const unseen = new Set(excluded);
  const wasUnseen = (rel: string): boolean =>
    dirname(rel) !== '.' && (unseen.has(dirname(rel)) || wasUnseen(dirname(rel)));
  const isInUnsavedSet = amongUnsavedSets(point);
  const candidates = unsaved.filter(({ rel }) => !unseen.has(rel) && !wasUnseen(rel) && !isInUnsavedSet(rel));
  const isAgents = await madeByAgents(folder, point.at_ms);
  const states = await statesOf(folder, now.files);
  /** A database's journals are recorded as a part of it. */
  function asRecorded(file: SurveyedFile) {
    const rel = states.has(file.rel) ? file.rel : besideJournal(file.rel);
    return { ...file, ...states.get(rel), ...(states.has(rel) && { rel }) };
  }
  const isNew = (file: SurveyedFile) =>
    isSince(point, file.mtimeMs) || broughtBack.has(file.rel) || isAgents(asRecorded(file));
  const renamed = await renamedAmong(
    candidates.filter((file) => !isNew(file)),
    target,
  );
  const folders = new Set(point.folders?.map(({ rel }) => rel));
  /**
   * Includes what is in the place of a saved folder, whatever its date: otherwise nothing in that folder could come
   * back.
   */
  const goes = (file: SurveyedFile) => isNew(file) || renamed.has(file) || folders.has(file.rel);
  const remove = candidates.filter(goes).map(({ rel }) => rel);
  const inodes = new Set(now.files.map(({ rel, inode }) => (saved.has(rel) ? inode : undefined)));
  const isFurther = ({ inode }: SurveyedFile) => inode !== undefined && inodes.has(inode);
  const furtherNames = new Set(now.files.filter(isFurther).map(({ rel }) => rel));
  const left_alone = unsaved.length - remove.length;
  const isInRepository = repositoryAmong(now.repositories);
  const empty = now.emptyFolders.filter((rel) => !isInRepository(rel) && !wasUnseen(rel));
  remove.push(...(await newFolders(point, empty)));
  const come = await newFolders(point, now.repositories);
  const made = come.filter((rel) => !repositories.includes(rel));
  return { remove, furtherNames, repositories: made, left_alone, lost };
}

/**
 * Returns a test: whether a file belongs to a set of files that are useless without each other, such as a database
 * server's, and that the restore point couldn't hold. Also true for the journal of a database that the restore point
 * couldn't hold: the database's latest data would be lost with the journal.
 */
export function amongUnsavedSets({ manifest = [], excluded = [] }: Checkpoint) {
  const belongsTo = fileSetOf([...manifest, ...excluded]);
  const unsaved = new Set(excluded.map(belongsTo));
  const unseen = new Set(excluded);
  return (rel: string) =>
    unseen.has(databaseBeside(rel)) || (belongsTo(rel) !== undefined && unsaved.has(belongsTo(rel)));
}

/** Which of the folders are new. The restore point's lists tell, because a renamed folder keeps its old time. */
async function newFolders(point: Checkpoint, rels: string[]): Promise<string[]> {
  const found: string[] = [];
  for (const rel of rels) if (!(await wasThere(point, rel))) found.push(rel);
  return found;
}

/**
 * What the restore point doesn't hold and has changed or disappeared since: files that didn't fit, and folders that a
 * tool can make again. Such a folder only counts as changed if it may hold the owner's files, or if packages were
 * installed or removed: a website would go on with an agent's packages.
 */
export async function lostSince({ point, folder }: Restorable): Promise<string[]> {
  const lost: string[] = [];
  const timeOf = await changeTimesSince(point.at_ms);
  for (const rel of point.excluded ?? []) {
    const place = join(folder, rel);
    const present = await lstat(place).catch(() => undefined);
    const changedAt = present?.isFile() ? timeOf(place, present.ctimeMs) : await lastChangeOfRefs(place);
    if (!present || isAfter(changedAt, point.at_ms)) lost.push(rel);
  }
  const hasChanged = (place: string, ctimeMs: number) => isAfter(timeOf(place, ctimeMs), point.at_ms);
  for (const rel of point.remade ?? []) {
    const place = join(folder, rel);
    const isLost = mayHoldOwnFiles(basename(rel))
      ? await mayDiffer(place, hasChanged)
      : !(await isThere(place)) ||
        (holdsPackages(basename(rel)) && (await hasNewPackages(place, hasChanged)));
    if (isLost) lost.push(rel);
  }
  return lost;
}

/**
 * Whether packages were installed or removed. Node's package managers note that in a file directly in the folder; in a
 * Python environment, the folder with the packages has changed.
 */
async function hasNewPackages(folder: string, hasChanged: (place: string, ctimeMs: number) => boolean) {
  const [own, versions] = await Promise.all(
    [folder, join(folder, 'lib')].map((place) => entriesOf(place).catch(() => [])),
  );
  const files = own!.flatMap(({ name, isFolder }) => (isFolder ? [] : name));
  for (const name of [...files, ...versions!.map(({ name }) => join('lib', name, 'site-packages'))]) {
    const found = await lstatIfThere(join(folder, name)).catch(() => undefined);
    if (found && hasChanged(join(folder, name), found.ctimeMs)) return true;
  }
  return false;
}

/**
 * Whether anything in a folder may have changed, been added or been deleted. Ends at the first change. True also if that
 * can't be told, because the folder can't be read or has too many files.
 */
async function mayDiffer(
  folder: string,
  hasChanged: (place: string, ctimeMs: number) => boolean,
): Promise<boolean> {
  const places = [folder];
  for (const place of places) {
    const found = await lstatIfThere(place).catch(() => undefined);
    if (!found || hasChanged(place, found.ctimeMs)) return true;
    const entries = found.isDirectory() ? await entriesOf(place).catch(() => undefined) : [];
    if (!entries || places.length + entries.length > MOST_CHECKED) return true;
    for (const { name } of entries) places.push(join(place, name));
  }
  return false;
}

/**
 * When a repository last got or lost a commit, branch, tag or stash; 0 for other folders, and for those that only
 * another account may open, such as a database server's.
 */
async function lastChangeOfRefs(repository: string): Promise<number> {
  const places = ['packed-refs', 'reftable', ...(await refFolders(repository))];
  const found = await Promise.all(
    places.map((place) => lstatIfThere(join(repository, place)).catch(() => undefined)),
  );
  return Math.max(0, ...found.map((each) => each?.ctimeMs ?? 0));
}

/** What the owner is told of `lost`. `newer` has the files that come back although the restore point lacks them. */
export function lostPart(
  { point }: Restorable,
  lost: string[],
  newer: ReadonlyMap<string, string>,
): { lost?: Uncovered } {
  const left = lost.filter((rel) => !newer.has(rel) && !newer.has(databaseBeside(rel)));
  const names = namesOfFileSets(left, point.excluded);
  const uncovered = uncoveredPart(names, point.excluded_complete, MOST_LISTED);
  return uncovered ? { lost: uncovered } : {};
}

/** Finds files that were only renamed: they have the time and content of a saved file that is gone. */
async function renamedAmong(files: SurveyedFile[], target: Restorable): Promise<Set<SurveyedFile>> {
  const { point, folder } = target;
  const renamed = new Set<SurveyedFile>();
  const bySize = new Map<number, SurveyedFile[]>();
  for (const file of files) {
    const others = bySize.get(file.size);
    if (others) others.push(file);
    else bySize.set(file.size, [file]);
  }
  const digests = new Map<SurveyedFile, Promise<string>>();
  await fewAtOnce(MOST_AT_ONCE, files.length ? point.manifest : [], async (rel) => {
    const copy = savedCopy(point.id, rel);
    const saved = await stat(copy).catch(() => undefined);
    const alike = saved && bySize.get(saved.size)?.filter((file) => isSameTime(file, saved));
    if (!alike?.length) return;
    const state = await stateOf(target, rel);
    // a file that can't be looked at may still be in its place
    const isReplaced = state === 'unclear' && lookAt(join(folder, rel))?.isFile() === false;
    if (state !== 'missing' && state !== 'changed' && !isReplaced) return;
    const digest = await sha256File(copy);
    for (const file of digest ? alike : []) {
      if (!digests.has(file)) digests.set(file, sha256File(join(folder, file.rel)));
      if ((await digests.get(file)) === digest) renamed.add(file);
    }
  });
  return renamed;
}
