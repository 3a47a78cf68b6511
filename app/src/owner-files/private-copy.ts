/**
 * Private copies of a conversation's folder: several conversations can work side by side, and the owner decides which
 * changes come into the folder.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { copyWithTime, flushDisk } from '../foundation/atomic-write.ts';
import { chmod, isTextName, lstat, lstatIfThere, mkdir, rm, symlink } from '../foundation/exact-names.ts';
import { errorCode, isThere, unlessMissing } from '../foundation/file-errors.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { mountedAt } from '../foundation/mounts.ts';
import { agentsProgramsIn } from '../foundation/programs-using-files.ts';
import { protectionOf } from '../permissions/protected-places.ts';
import type { InUse } from '../shared/records/restore.ts';
import type { CopyClosed, CopyState, Discarded } from '../shared/records/work.ts';
import { asLists, compareCopy, deletedAmong, fingerprint, isCopyThere } from './copy-comparison.ts';
import { changedOutside } from './changed-elsewhere.ts';
import { copiesFolder } from './copies-folder.ts';
import { discard } from './discard.ts';
import { coverage, uncoveredPart, type UncoveredFile } from './coverage.ts';
import { CLOSED, repositoryAmong, survey, type FolderSurvey, type SurveyedFile } from './folder-survey.ts';
import { usedInCopy } from './files-in-use.ts';
import {
  addWorkingTree,
  dropUnusedBranch,
  forgetWorkingTree,
  ignoreChanges,
  reconnectWorkingTree,
} from './git.ts';
import { lostRefs } from './lost-refs.ts';
import {
  changePlaces,
  inTurn,
  placeKey,
  placeOf,
  readPlaces,
  refuse,
  type Whose,
  type WorkCopy,
} from './place-record.ts';
import { copyWrittenAgain } from './point-copies.ts';
import { realFolder } from './deleted-folder.ts';
import { disksAway, disksKnownInside } from './restorable.ts';
import { isAtWork } from './step-watch.ts';

/** Larger files, such as films, may be missing from a copy. Smaller ones may not: an agent needs them. */
const LARGE = 25 * 1024 * 1024;

/** Makes a private copy of the conversation's folder, with uncommitted changes, or returns the one already open. */
export function openCopy(whose: Whose): Promise<WorkCopy> {
  return inTurn(whose, async () => {
    const place = placeOf(whose);
    if (!place?.folder) refuse('no_folder');
    if (place.copy) return place.copy;
    const folder = (await realFolder(place.folder)) || refuse('missing');
    const root = copiesFolder();
    await mkdir(root, { recursive: true });
    const all = await survey(folder, { forCopy: true });
    const { files, uncovered } = await coverage({ ...all, history: [] }, { from: folder, into: root });
    if (!all.complete || uncovered.some(({ size }) => size <= LARGE)) refuse('too_large');

    const path = await makeCopyFolder(root, folder);
    try {
      changePlaces((record) => void (record.unfinished = { ...record.unfinished, [path]: folder }));
      const branch = (await isThere(join(folder, '.git'))) ? await checkOut(folder, path) : '';
      const found = await withinLimit({ ...all, files }, path);
      if (branch) await makeWayFor(found, uncovered, path);
      const closed = [...found.closed, ...(await copyFiles(found.files, folder, path))];
      const { redirected, leadOut } = await copyLinksAndEmptyFolders(found, folder, path);
      if (branch) await ignoreChanges(path, [...redirected, ...leadOut].map(asGitNamesIt));
      await closeFoldersAsBefore(found, path);
      const start = (await fingerprint(path)).versions;
      const disks = await disksKnownInside(folder);
      const missing = await missingIn(path, [...leadOut, ...closed, ...uncovered.map(({ rel }) => rel)]);
      const left_out = uncoveredPart([...disksAway({ folder, disks }), ...missing]);
      const folder_disk = mountedAt(folder);
      const copy = { path, branch, start, ...(left_out && { left_out }), at: Date.now(), folder_disk, disks };
      changePlaces(({ places, unfinished }) => {
        places[placeKey(whose)] = { ...place, copy };
        delete unfinished?.[path];
      });
      flushDisk(root); // after a power cut, files would be empty here, and then count as changed
      return copy;
    } catch (failure) {
      await clearUnfinished(path, folder);
      throw failure;
    }
  });
}

/** Deletes unfinished copies at the start of the app. No agent has worked in such a copy, so nothing is lost. */
export async function clearUnfinishedCopies() {
  for (const [path, folder] of Object.entries(readPlaces().unfinished ?? {}))
    await clearUnfinished(path, folder);
}

/** Connects the open copies with their repositories again, after the home folder has got another path. */
export async function reconnectCopies() {
  for (const { folder, copy } of Object.values(readPlaces().places))
    if (copy?.branch)
      await reconnectWorkingTree(folder, copy.path).catch(({ message }: Error) =>
        console.error(`git doesn't know a private copy after the move: ${message}`),
      );
}

export function copyState(whose: Whose): Promise<CopyState | null> {
  return inTurn(whose, async () => {
    const place = placeOf(whose);
    if (!place?.copy) return null;
    const { folder, copy } = place;
    const { path, left_out } = copy;
    const changes = await compareCopy(copy, folder);
    const deleted = deletedAmong(changes);
    return {
      path,
      folder,
      ...asLists(changes),
      ...(deleted && { deleted }),
      ...(left_out && { left_out }),
    };
  });
}

/**
 * Closes a private copy, but not while programs have files of it open, nor with changes that the folder lacks, unless
 * `discard` is set.
 */
export function closeCopy(whose: Whose, { discard: givesUp = false } = {}): Promise<CopyClosed> {
  return inTurn(whose, async (): Promise<CopyClosed> => {
    const place = placeOf(whose);
    if (!place?.copy) return { ok: true };
    const { folder, copy } = place;
    const changed_elsewhere = await lostRefs(whose)
      .then((lost) => changedOutside(copy, folder, whose, lost.keys()))
      .catch((failure: Error) =>
        console.error(`files changed outside a private copy may not be named: ${failure.message}`),
      );
    const outside = changed_elsewhere && { changed_elsewhere };
    let discarded: Discarded | undefined;
    if (await isCopyThere(copy)) {
      const in_use = (await usedInCopy(copy)) ?? (await agentsAtWorkIn(copy.path));
      if (in_use) return { ok: false, reason: 'in_use', in_use };
      // a copy to be discarded isn't compared, because it may have grown too large for a comparison
      const left = givesUp ? [] : await compareCopy(copy, folder);
      if (left.length) return { ok: false, reason: 'not_brought', ...asLists(left), ...outside };
      discarded = await discard(copy.path);
    }
    // if this fails, git only goes on listing the working tree
    if (copy.branch) await forgetWorkingTree(folder, copy.path).catch(() => {});
    changePlaces(({ places }) => void delete places[placeKey(whose)]?.copy);
    return { ok: true, ...(discarded && { discarded }), ...(givesUp && outside) };
  });
}

/** An agent's command that still runs in a private copy: a shop's server there may still take orders, for example. */
async function agentsAtWorkIn(path: string): Promise<InUse | undefined> {
  const programs = isAtWork(path, { countsServers: true }) ? await agentsProgramsIn(path) : [];
  return programs.length ? { programs, names: [basename(path)], count: 1 } : undefined;
}

/** Makes a new folder for a private copy, closed to other users. Nothing was in it before, so it can be deleted. */
async function makeCopyFolder(root: string, folder: string): Promise<string> {
  const name = basename(folder).replace(/[<>:"/\\|?*]/g, '_') || 'folder';
  const path = join(root, `${name}-${randomUUID().slice(0, 6)}`);
  await mkdir(path, { mode: 0o700 });
  return path;
}

/** Moves to `closed` what can't be copied because its path in the copy would be too long for the system. */
async function withinLimit(found: FolderSurvey, path: string): Promise<FolderSurvey> {
  const tooLong = new Set<string>();
  for (const { rel } of [...found.folders, ...found.files, ...found.links])
    await lstatIfThere(join(path, rel)).catch((failure: unknown) => {
      if (errorCode(failure) === 'ENAMETOOLONG') tooLong.add(rel);
    });
  const fits = ({ rel }: { rel: string }) => !tooLong.has(rel);
  return {
    ...found,
    files: found.files.filter(fits),
    links: found.links.filter(fits),
    folders: found.folders.filter(fits),
    emptyFolders: found.emptyFolders.filter((rel) => !tooLong.has(rel)),
    closed: [...found.closed, ...tooLong],
  };
}

/** Deletes an unfinished copy. If it can't be deleted now, the next start tries again. */
async function clearUnfinished(path: string, folder: string) {
  try {
    await removeWithBranch(path, folder);
    changePlaces(({ unfinished }) => void delete unfinished?.[path]);
  } catch (failure) {
    console.error(`an unfinished private copy stays for now: ${(failure as Error).message}`);
  }
}

async function removeWithBranch(path: string, folder: string) {
  await rm(path, { recursive: true, force: true });
  // git may have made the working tree, the branch, both or neither, so failures are ignored
  await forgetWorkingTree(folder, path).catch(() => {});
  await dropUnusedBranch(folder, branchOf(path)).catch(() => {});
}

/** The name of a copy's branch, without characters that git forbids in branch names. */
const branchOf = (path: string) => `work/${basename(path).replace(/[\s~^[]|^\.|\.\.|@\{/g, '_')}`;

/** Makes the copy a working tree of git. Returns its branch; empty without git or commits. */
async function checkOut(folder: string, path: string): Promise<string> {
  const branch = branchOf(path);
  try {
    await addWorkingTree(folder, path, branch);
    return branch;
  } catch (failure) {
    console.error(`a private copy is made without git: ${(failure as Error).message}`);
    await removeWithBranch(path, folder);
    await mkdir(path, { mode: 0o700 });
    return '';
  }
}

/**
 * Deletes those files and links of git's checkout that are copied from the folder afterwards. Build folders and files
 * too large to copy stay.
 */
async function makeWayFor({ files, folders }: FolderSurvey, uncovered: UncoveredFile[], path: string) {
  const written = await survey(path, { forCopy: true });
  const stillLarge = new Set(uncovered.map(({ rel }) => rel));
  for (const { rel } of written.files) if (!stillLarge.has(rel)) await rm(join(path, rel));
  const repositoryOf = repositoryAmong(written.repositories);
  for (const { rel } of written.links) if (!repositoryOf(rel)) await rm(join(path, rel));

  // a committed link may stand where the owner now has a folder. What is copied through it, or deleted to make way,
  // would be outside the copy
  for (const { rel } of folders) {
    const present = rel ? await unlessMissing(lstat(join(path, rel))) : undefined;
    if (present?.isSymbolicLink()) await rm(join(path, rel));
  }
  for (const { rel } of files) await rm(join(path, rel), { recursive: true, force: true });
}

/** Which of the files that weren't copied are really missing: git may have checked out a large one. */
async function missingIn(path: string, uncovered: string[]) {
  const missing: string[] = [];
  for (const rel of uncovered) if (!(await isThere(join(path, rel)))) missing.push(rel);
  return missing;
}

/**
 * Copies the files, except those in protected places such as keys and browser profiles, which nothing would guard in
 * the copy. Returns those that this account can't read, or that programs never stopped writing.
 */
async function copyFiles(files: SurveyedFile[], folder: string, path: string): Promise<string[]> {
  const closed: string[] = [];
  const copied: SurveyedFile[] = [];
  const isOpen = new Map<string, boolean>();
  for (const file of files) {
    const { rel } = file;
    const parent = dirname(rel);
    if (!isOpen.has(parent)) {
      isOpen.set(parent, !protectionOf(join(folder, parent)));
      if (isOpen.get(parent)) await mkdir(join(path, parent), { recursive: true });
    }
    if (!isOpen.get(parent)) continue;
    try {
      await copyWithTime(join(folder, rel), join(path, rel), file);
      copied.push(file);
    } catch (failure) {
      if (CLOSED.includes(errorCode(failure))) closed.push(rel);
      // a temporary file, such as a database's journal, may have vanished since the folder was listed
      else if (errorCode(failure) !== 'ENOENT' || (await isThere(join(folder, rel)))) throw failure;
    }
  }
  const whole = await copyWrittenAgain(folder, (rel) => join(path, rel), copied, closed);
  const isWhole = new Set(whole.map(({ rel }) => rel));
  for (const { rel } of copied) if (!isWhole.has(rel)) await rm(join(path, rel), { force: true });
  return closed;
}

/**
 * Copies empty folders, and links, except those that `leadOut` of the folder: through them, an agent would change the
 * owner's own files. A link that names a place in the folder by its full path is `redirected` to the same place in the
 * copy.
 */
async function copyLinksAndEmptyFolders(found: FolderSurvey, folder: string, path: string) {
  const { links, emptyFolders } = found;
  const repositoryOf = repositoryAmong(found.repositories);
  for (const rel of emptyFolders.filter((each) => !repositoryOf(each))) {
    if (!protectionOf(join(folder, rel))) await mkdir(join(path, rel), { recursive: true });
  }
  const redirected: string[] = [];
  const leadOut: string[] = [];
  for (const { rel, target } of links) {
    if (repositoryOf(rel)) continue;
    if (!staysInside(folder, rel, target)) {
      leadOut.push(rel);
      continue;
    }
    const isFull = isAbsolute(target);
    const place = join(folder, rel);
    await mkdir(dirname(join(path, rel)), { recursive: true });
    await rm(join(path, rel), { recursive: true, force: true }); // maybe a folder that git has checked out
    await symlink(isFull ? relative(dirname(place), realPath(place)) || '.' : target, join(path, rel));
    if (isFull) redirected.push(rel);
  }
  return { redirected, leadOut };
}

const asGitNamesIt = (rel: string) => rel.replaceAll(sep, '/');

/** Gives the copy's folders the modes of the owner's: a folder that an agent renames there stays closed to others. */
async function closeFoldersAsBefore({ folders }: FolderSurvey, path: string) {
  for (const { rel, mode } of folders) {
    const present = rel ? await unlessMissing(lstat(join(path, rel))) : undefined;
    if (present?.isDirectory()) await chmod(join(path, rel), (mode & 0o7777) | 0o700);
  }
}

function staysInside(folder: string, rel: string, target: string): boolean {
  if (!isTextName(rel + target)) return !isAbsolute(target) && !target.split(sep).includes('..');
  const place = realPath(join(folder, rel));
  return place === folder || Boolean(pathBelow(folder, place));
}
