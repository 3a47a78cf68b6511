/** Finds out how a folder differs from a restore point. Preview, restore and "Changes" all use this module. */
import { dirname, join, sep } from 'node:path';
import { lstat, lstatSync, stat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { changedAt } from '../foundation/mounts.ts';
import { numberedName } from '../foundation/numbered-name.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { fewAtOnce, mapFewAtOnce } from '../shared/few-at-once.ts';
import type { PlannedFile, RemovalBlock, RestoreRefusal, Uncovered } from '../shared/records/restore.ts';
import { otherDifferences, wasThere } from './links-and-folders.ts';
import { uncoveredPart } from './coverage.ts';
import { besideJournal, isDatabase, JOURNALS, differsInBytes, haveSameContent } from './databases.ts';
import { isDeleted, isDiskAway, isOutOfReach, realFolder } from './deleted-folder.ts';
import {
  foldersAbove,
  isAfter,
  isSameTime,
  isSince,
  repositoryAmong,
  survey,
  TIME_TOLERANCE_MS,
  underKnownNames,
  type SurveyedFile,
} from './folder-survey.ts';
import {
  lostToAgents,
  madeByAgents,
  movedFromUnsaved,
  ownersChanges,
  repositoriesOfAgents,
  versionOf,
  type OwnersChanges,
  type OwnersWork,
} from './owners-changes.ts';
import { haveMovedLines } from './moved-lines.ts';
import { isReceivedLetter } from './received-letters.ts';
import { namedAnew, type Renamed } from './renamed-files.ts';
import { isOfCommits } from './repositories.ts';
import { isOwnedSo, mayDate } from './other-owners.ts';
import { laterCopy, ownedAs, readPoint, savedCopy, type Checkpoint, type Difference } from './point-store.ts';
import { databaseBeside, fileSetOf, namesOfFileSets } from './file-sets.ts';
import { catchUp } from './step-watch.ts';

/** Sorts "page 2" before "page 10". */
const inOrder = new Intl.Collator(undefined, { numeric: true });
/** How many files are compared at once. Leaves one of Node's four file threads for everything else. */
const MOST_AT_ONCE = 3;

/** A restore point that has files, and the real path of its folder. A deleted folder keeps the path that it had. */
export interface Restorable {
  point: Checkpoint & { manifest: string[] };
  folder: string;
  /** Whether a path lies on a disk inside the folder that isn't mounted now. The `point` lists nothing there. */
  isAway(rel: string): boolean;
  /** Whether the restore point has files of such a disk. */
  lacksFiles: boolean;
}

export interface RemovalPlan {
  remove: string[];
  /** Repositories made after the restore point was taken. */
  repositories: string[];
  left_alone: number;
  lost?: Uncovered;
  remove_skipped?: RemovalBlock;
}

export async function restorable(id: string): Promise<Restorable | RestoreRefusal> {
  await catchUp(); // a running command's restore point may still be getting files
  const point = await readPoint(id);
  if (!point) return { ok: false, reason: 'no_such_point' };
  if (!point.covered || !point.manifest) return { ok: false, reason: 'not_covered', skipped: point.skipped };
  if (isDiskAway(point) || (await isOutOfReach(point.folder))) return { ok: false, reason: 'disk_away' };
  const folder = (await realFolder(point.folder)) || ((await isDeleted(point)) && point.folder);
  if (!folder) return { ok: false, reason: 'folder_gone' };
  const away = disksAway(point);
  const isAway = repositoryAmong(away);
  const there = <Item extends string | { rel: string }>(items: Item[] = []) =>
    away.length ? items.filter((item) => !isAway(typeof item === 'string' ? item : item.rel)) : items;
  const present = {
    ...point,
    manifest: there(point.manifest),
    excluded: [...there(point.excluded), ...away],
    repositories: there(point.repositories),
    history: there(point.history),
    links: there(point.links),
    empty_folders: there(point.empty_folders),
    folders: there(point.folders),
    remade: there(point.remade),
  };
  return {
    point: away.length ? present : { ...point, manifest: point.manifest },
    folder,
    isAway: (rel) => Boolean(isAway(rel)),
    lacksFiles: present.manifest.length < point.manifest.length,
  };
}

/** The paths of disks that were mounted inside the folder and are away now. */
const disksAway = ({ folder, disks = [] }: Checkpoint) =>
  disks.flatMap((disk) => {
    const [rel = ''] = disk.split('\0');
    return isDiskAway({ folder: join(folder, rel), folder_disk: join(folder, disk) }) ? rel : [];
  });

/** Whether the disk of a file in the restore point's folder is away: what is written there now isn't on that disk. */
export const isAwayFrom = (point: Checkpoint, place: string) =>
  isDiskAway(point) || disksAway(point).some((rel) => pathBelow(join(point.folder, rel), place));

/**
 * Whether the folder is still the one that was saved. A folder that was made again counts if it holds a saved file, or
 * if an agent's program has deleted one: the agent began anew. A different folder to which a link now leads doesn't.
 */
export async function isSameFolder({ point, folder }: Restorable): Promise<boolean> {
  const { birthtimeMs = point.folder_born } = (await unlessMissing(stat(folder))) ?? {};
  if (!point.folder_born || Math.abs(birthtimeMs - point.folder_born) < TIME_TOLERANCE_MS) return true;
  if (folder !== point.folder) return false;
  for (const rel of point.manifest) if (await isThere(join(folder, rel))) return true;
  return lostToAgents(point.manifest, folder, point.at_ms);
}

/**
 * Lists every file that a restore would change, and marks those that the owner may have changed. `newer` has copies of
 * work that the owner did after the restore point and an agent deleted: a restore brings this work back too. `ownModes`
 * has the permissions that the owner has given to files since the restore point, and `ownDates` the files of which the
 * owner has changed only the date: a restore keeps both. `isWanted`
 * tells whether a saved file may come back beside the one at its place, which may also be a newer one that comes back.
 */
export async function planRestore(
  target: Restorable,
  isWanted: (rel: string, comesNewer: boolean) => boolean = () => true,
) {
  const { point, folder } = target;
  const { remove, repositories, ...plan } = await planRemoval(target);
  const journals = await journalsAmong([...point.manifest, ...remove], target);
  const databases = new Set(journals.values());
  const ofNew = await journalsOfNew(remove, folder);
  const differing: Difference[] = remove.flatMap((rel) =>
    journals.has(rel) || ofNew.has(rel) ? [] : { rel, does: 'remove' },
  );
  const besides = await otherDifferences(target);
  const belongsTo = fileSetOf(point.manifest);
  let dated: Difference[] = [];
  /** Returns what the restore removes at a saved folder's path or above it, such as a link; empty if nothing. */
  const goneWithFolder = repositoryAmong(remove);
  const behindLinks: Difference[] = [];
  await fewAtOnce(MOST_AT_ONCE, point.manifest, async (rel) => {
    if (journals.has(rel)) return;
    if (goneWithFolder(dirname(rel)) && (await liesBehindLink(folder, rel)))
      return void behindLinks.push({ rel, does: 'recreate' });
    let state = await stateOf(target, rel);
    if (state === 'changed' || (state === 'same' && databases.has(rel))) {
      const isSame = await isSameDatabase(savedCopy(point.id, rel), join(folder, rel), point.id);
      if (isSame !== undefined) databases.add(rel);
      if (isSame !== undefined) state = isSame ? 'same' : 'changed';
    }
    // a wrong `chmod` may also make a file unreadable for its owner
    if (state === 'unclear' && (await isClosed(target, rel))) besides.push({ rel, does: 'replace' });
    else if (state !== 'same') differing.push({ rel, does: state === 'missing' ? 'recreate' : 'replace' });
    else {
      const [present, saved] = await Promise.all([lstat(join(folder, rel)), stat(savedCopy(point.id, rel))]);
      if (!isOwnedSo(ownedAs(point, rel, saved), present)) besides.push({ rel, does: 'replace' });
      else if (
        !isSameTime(present, saved) &&
        mayDate(join(folder, rel), present) &&
        !databases.has(rel) &&
        belongsTo(rel) === undefined
      )
        dated.push({ rel, does: 'replace' });
    }
  });
  const owners = await ownersChanges(target);
  const isSaved = new Set(point.manifest);
  const isInUnsavedSet = amongUnsavedSets(point);
  const newlyGone = new Set<string>();
  for (const place of point.only ? [] : owners.gone) {
    const rel = pathBelow(folder, place);
    if (isSaved.has(rel) || target.isAway(rel) || isInUnsavedSet(rel) || (await isThere(place))) continue;
    const { deleted } = await owners.of(place, '');
    if (deleted && (await isThere(deleted))) newlyGone.add(rel);
  }
  for (const rel of newlyGone) differing.push({ rel, does: 'recreate' });
  const ownDates = new Set<string>();
  for (const { rel } of dated)
    if ((await owners.of(join(folder, rel), savedCopy(point.id, rel))).yours === 'yes') ownDates.add(rel);
  dated = dated.filter(({ rel }) => !ownDates.has(rel));
  // Files that differ only in their date are restored too, to keep photos in order. They are listed only if nothing
  // else differs.
  if (!differing.length && !besides.length && !behindLinks.length && !repositories.length)
    differing.push(...dated);
  differing.push(...besides, ...behindLinks);
  const newer = new Map<string, string>();
  const movedAway: string[] = [];
  const displaced = new Map<string, string>();
  /** Saved files that come back although an agent deleted a newer version, as that may be the agent's work. */
  const unsure = new Set<string>();
  const incomplete = new Set<string | undefined>();
  /** Sets of which a program closed a file while an agent's ran. It may have gone on in new files that have no copies. */
  const closed = new Set<string | undefined>();
  const ownModes = new Map<string, number>();
  const marked = new Set(besides.map(({ rel }) => rel));
  const deletedByOwner = new Set(
    besides.flatMap(({ rel, isDeletedByOwner }) => (isDeletedByOwner ? rel : [])),
  );
  const begunAnew = new Set(besides.flatMap(({ rel, isBegunAnew }) => (isBegunAnew ? rel : [])));
  const isOnlyOne = await movedFromUnsaved(point.at_ms, folder);
  let files = await mapFewAtOnce(MOST_AT_ONCE, differing, async ({ rel, does }): Promise<PlannedFile> => {
    const place = join(folder, rel);
    const seen = await versionMark(place);
    const saved = does === 'remove' ? '' : savedCopy(point.id, rel);
    /** What stands in the place of a folder above the file: the file comes back only if this goes. */
    const inTheWay = does === 'recreate' && !newlyGone.has(rel) ? goneWithFolder(dirname(rel)) : '';
    const {
      yours = inTheWay ? (await owners.of(join(folder, inTheWay), '')).yours : undefined,
      deleted,
      moved = [],
      displaced: copyOfOther,
      isUnsure,
      owners: copyOfOwners = '',
      wasClosed,
    }: OwnersWork = deletedByOwner.has(rel)
      ? { yours: 'yes' }
      : begunAnew.has(rel)
        ? await owners.of(join(place, 'HEAD'), saved, { isMarked: true })
        : isOfCommits(point, rel)
          ? {}
          : await owners.of(place, saved, { isMarked: marked.has(rel), isGone: Boolean(inTheWay) });
    const isAlone = belongsTo(rel) === undefined;
    if (wasClosed) closed.add(belongsTo(rel));
    const comesBeside =
      isUnsure && isAlone && isSaved.has(rel) && deleted && !(await isDatabase(deleted)) ? deleted : '';
    movedAway.push(...moved.filter((copy) => copy !== deleted || comesBeside));
    const other = comesBeside || copyOfOther;
    if (other && isAlone) displaced.set(rel, other);
    if (comesBeside) unsure.add(rel);
    else if (deleted && (await isThere(deleted))) newer.set(rel, deleted);
    // an agent changed the file after the owner, and may have written it anew
    else if (yours && (await isThere(copyOfOwners))) newer.set(rel, copyOfOwners);
    else if (deleted !== undefined) incomplete.add(belongsTo(rel));
    const copy = isSaved.has(rel) && !marked.has(rel) && (await stat(saved).catch(() => undefined));
    const mode = copy ? await owners.ownMode(place, copy.mode) : undefined;
    if (mode !== undefined) ownModes.set(rel, mode);
    const isDoubtful = !yours && does === 'remove' && (await isOnlyOne(place));
    return { rel, does, seen, ...(isDoubtful ? { yours: 'maybe' } : yours && { yours }) };
  });
  await markDeleted(target, files, owners);
  const isSameButDated = new Set(dated.map(({ rel }) => rel));
  const listed = new Map(files.flatMap((file) => (isSameButDated.has(file.rel) ? [] : [[file.rel, file]])));
  const removes = files.some(({ does, yours }) => does === 'remove' && !yours);
  const isInRepository = repositoryAmong(point.repositories);
  /** Files that agents have put back as they were, by `git checkout` for example: the owner's later work is lost. */
  const reverted: PlannedFile[] = [];
  await fewAtOnce(MOST_AT_ONCE, owners.changed, async (place) => {
    const rel = pathBelow(folder, place);
    // a file of which only the permissions differ is listed already, maybe without the owner's later work
    const known = listed.get(rel);
    if (!isSaved.has(rel) || (known && !marked.has(rel)) || journals.has(rel) || isInRepository(rel)) return;
    const work = await owners.of(place, savedCopy(point.id, rel));
    const { moved = [], deleted, isMixed, isUnsure } = work;
    const copy = deleted || work.owners;
    // newer versions of files that an earlier restore has put back: they are still where an agent had moved them
    if (removes) movedAway.push(...moved);
    if (!copy) return;
    // the latest orders may be in a database's journal alone, so its own bytes don't tell
    const isSame = await isSameDatabase(copy, place, point.id);
    if (isSame ?? (await compareBytes(copy, place)) !== 'changed') return;
    newer.set(rel, copy);
    const file: PlannedFile = known ?? { rel, does: 'replace', seen: await versionMark(place) };
    reverted.push(isMixed || isUnsure ? { ...file, yours: 'maybe' } : file);
  });
  await keepMovedVersions(target, files, { newer, movedAway, owners });
  await keepMovedLines(target, files, newer);
  await keepNewNames(target, files, newer);
  await keepReceivedLetters(target, files, newer);
  const isReverted = new Set(reverted.map(({ rel }) => rel));
  if (reverted.length)
    files = [...files.filter(({ rel }) => !isSameButDated.has(rel) && !isReverted.has(rel)), ...reverted];
  for (const rel of displaced.keys())
    if (!unsure.has(rel) && !isWanted(rel, newer.has(rel))) displaced.delete(rel);
  await offerBeside(target, files, { newer, displaced, unsure });
  // Inseparable files all come back as the owner had them, or all as saved. For one that was only deleted while an agent's
  // program ran, that is the same.
  for (const { rel, does, yours } of files) {
    const fileSet = belongsTo(rel);
    const isAsSaved = yours === 'maybe' && does === 'recreate' && !closed.has(fileSet);
    if (yours && !newer.has(rel) && !isAsSaved) incomplete.add(fileSet);
  }
  files.push(...(await asNewRepositories(repositories, files, target)));
  files.sort((a, b) => inOrder.compare(a.rel, b.rel));
  const planned: PlannedFile[] = [];
  for (const file of asChosenTogether(files, point.manifest)) {
    const { rel, does } = file;
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined && incomplete.has(fileSet)) newer.delete(rel);
    const copy = newer.get(rel);
    if (copy && (await isDatabase(copy))) databases.add(rel);
    if (copy) planned.push({ ...file, does: does === 'remove' && !file.yours ? 'replace' : does });
    else if (!newlyGone.has(rel)) planned.push(file);
  }
  const filled = foldersAbove(newer.keys());
  /** Whether the owner's newer files come back into this new, still empty folder: then it isn't removed. */
  const isNeeded = ({ rel, does }: PlannedFile) =>
    does === 'remove' && filled.has(rel) && lstatSync(join(folder, rel))?.isDirectory();
  return { ...plan, files: planned.filter((file) => !isNeeded(file)), databases, newer, ownModes, ownDates };
}

/**
 * Marks files that an agent renamed and the owner then deleted, such as blurred photos. They stay unmarked if they are
 * still in the folder, since the owner has only renamed them too.
 */
async function markDeleted({ point, folder }: Restorable, files: PlannedFile[], owners: OwnersChanges) {
  const gone = files.filter(
    ({ rel, does, yours }) => does !== 'remove' && !yours && owners.goneAfterMove.has(join(folder, rel)),
  );
  if (!gone.length) return;
  const present = new Set<string>();
  for (const { rel, does } of files) {
    const found = does === 'remove' && (await unlessMissing(lstat(join(folder, rel))));
    if (found) present.add(versionOf(found));
  }
  for (const file of gone) {
    const saved = await unlessMissing(stat(savedCopy(point.id, file.rel)));
    if (saved && !present.has(versionOf(saved))) file.yours = 'yes';
  }
}

/**
 * Marks files with the content of one that may not come back, since the owner has put another in its place or deleted
 * it. An agent moved last month's report to the archive, for example, before the owner wrote this month's, and may have
 * changed it there. `movedAway` has copies of such files that are newer than the restore point.
 */
async function keepMovedVersions(
  { point, folder }: Restorable,
  files: PlannedFile[],
  {
    newer,
    movedAway,
    owners,
  }: { newer: ReadonlyMap<string, string>; movedAway: string[]; owners: OwnersChanges },
) {
  if (!movedAway.length && !newer.size && !files.some(({ yours }) => yours)) return;
  const isSaved = new Set(point.manifest);
  const digestOf = digestsOnce();
  const back = files.filter(({ does, yours }) => does === 'recreate' && !yours);
  const comesBack = await bySize(back.map(({ rel }) => newer.get(rel) ?? savedCopy(point.id, rel)));
  const staying: string[] = [];
  async function stays(copy: string) {
    const size = await sizeOf(copy);
    // the owner may only have renamed the file before an agent moved it, as mail programs do with letters that were read
    for (const other of comesBack.get(size) ?? [])
      if ((await digestOf(other)) === (await digestOf(copy))) return;
    if (size) staying.push(copy);
  }
  for (const copy of movedAway) await stays(copy);
  for (const { rel, yours } of files) {
    const [copy, later] = [savedCopy(point.id, rel), newer.get(rel)];
    const isReplaced = later ? (await compareBytes(copy, later)) === 'changed' : yours;
    if (isReplaced && isSaved.has(rel)) await stays(copy);
  }
  const taken = staying.length ? files.filter(({ does, yours }) => does !== 'recreate' && !yours) : [];
  const present = new Map(taken.map((file) => [join(folder, file.rel), file]));
  const placesBySize = await bySize([...present.keys()]);
  // the list grows meanwhile: if letters or scans were numbered anew, each stands in the place of another one
  for (const copy of staying) {
    for (const place of placesBySize.get(await sizeOf(copy)) ?? []) {
      const file = present.get(place)!;
      if (file.yours || (await digestOf(copy)) !== (await digestOf(place))) continue;
      file.yours = 'maybe';
      if (isSaved.has(file.rel)) await stays(savedCopy(point.id, file.rel));
    }
  }
  for (const [place, file] of present)
    if (!file.yours && file.does === 'remove' && (await owners.hadContentOf(staying, place)))
      file.yours = 'maybe';
}

const sizeOf = async (path: string) => (await unlessMissing(lstat(path)))?.size ?? 0;

/** Sorts paths by the sizes of their files. Leaves out empty and missing ones. */
async function bySize(paths: string[]): Promise<Map<number, string[]>> {
  const sorted = new Map<number, string[]>();
  for (const path of paths) {
    const size = await sizeOf(path);
    if (sorted.has(size)) sorted.get(size)!.push(path);
    else if (size) sorted.set(size, [path]);
  }
  return sorted;
}

/** Returns a function that gives a file's digest, and reads each file only once. */
function digestsOnce(): (path: string) => Promise<string> {
  const digests = new Map<string, Promise<string>>();
  return (path) => {
    const digest = digests.get(path) ?? sha256File(path);
    digests.set(path, digest);
    return digest;
  };
}

/** Marks files with lines that an agent has moved there from a file that may not come back: see `moved-lines.ts`. */
async function keepMovedLines(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  const isSaved = new Set(point.manifest);
  const versionsOf = (file: PlannedFile) => ({
    file,
    present: join(folder, file.rel),
    saved: isSaved.has(file.rel) ? savedCopy(point.id, file.rel) : '',
  });
  const all = files.filter(({ rel, does }) => does !== 'recreate' && !newer.has(rel)).map(versionsOf);
  const staying = all.filter(({ file, saved }) => file.yours && saved);
  const taken = all.filter(({ file }) => !file.yours);
  for (const { file } of await haveMovedLines(taken, staying)) file.yours = 'maybe';
}

/** Marks files that an agent has renamed if a file that stays calls them by their new names: see `renamed-files.ts`. */
async function keepNewNames(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  // an agent's new file that only may be the owner's names nothing for the owner
  const isOwners = ({ does, yours }: PlannedFile) => yours === 'yes' || (yours && does === 'replace');
  const staying = files.filter((file) => isOwners(file) && file.does !== 'recreate' && !newer.has(file.rel));
  const gone = files.filter(({ does, yours }) => does === 'recreate' && !yours);
  const made =
    staying.length && gone.length ? files.filter(({ does, yours }) => does === 'remove' && !yours) : [];
  if (!made.length) return;
  const copies = new Map(gone.map((file) => [newer.get(file.rel) ?? savedCopy(point.id, file.rel), file]));
  const copiesBySize = await bySize([...copies.keys()]);
  const digestOf = digestsOnce();
  const renamed: (Renamed & { files: PlannedFile[] })[] = [];
  for (const file of made) {
    const place = join(folder, file.rel);
    for (const copy of copiesBySize.get(await sizeOf(place)) ?? []) {
      const old = copies.get(copy)!;
      if ((await digestOf(copy)) === (await digestOf(place)))
        renamed.push({ from: old.rel, to: file.rel, files: [old, file] });
    }
  }
  const isSaved = new Set(point.manifest);
  for (const { rel } of renamed.length ? staying : []) {
    const versions = { present: join(folder, rel), saved: isSaved.has(rel) ? savedCopy(point.id, rel) : '' };
    for (const { files } of await namedAnew(renamed, versions))
      for (const file of files) file.yours = 'maybe';
  }
}

/**
 * Marks letters that have come in while an agent's program ran, perhaps because it has fetched the mail: once they are
 * gone here, mail programs delete them on the server too. Leaves out those that agents have only moved.
 */
async function keepReceivedLetters(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  const ofRestore = new Set(point.brought_back);
  const letters: PlannedFile[] = [];
  for (const file of files) {
    const isNew = file.does === 'remove' && !file.yours && !ofRestore.has(file.rel);
    if (isNew && (await isReceivedLetter(join(folder, file.rel)))) letters.push(file);
  }
  const back = letters.length ? files.filter(({ does }) => does !== 'remove') : [];
  const copies = await bySize(back.map(({ rel }) => newer.get(rel) ?? savedCopy(point.id, rel)));
  const digestOf = digestsOnce();
  for (const file of letters) {
    const place = join(folder, file.rel);
    const alike = copies.get(await sizeOf(place)) ?? [];
    const isSame = async (copy: string) => (await digestOf(copy)) === (await digestOf(place));
    if (!(await anyOf(alike, isSame))) file.yours = 'maybe';
  }
}

/**
 * Offers to bring back files whose names are taken by others since an agent deleted them: a scanner, for example, numbers
 * its files anew. They would come back as "scan (2).pdf". The owner is asked, since the other file may also be the same
 * one made again, such as a page of a website. Those in `unsure` come back unasked, since they may be the owner's
 * latest. Leaves out files whose content stays under another name.
 */
async function offerBeside(
  { point, folder }: Restorable,
  files: PlannedFile[],
  {
    newer,
    displaced,
    unsure,
  }: { newer: Map<string, string>; displaced: ReadonlyMap<string, string>; unsure: ReadonlySet<string> },
) {
  const isSaved = new Set(point.manifest);
  const staying = displaced.size ? files.filter(({ does, yours }) => does === 'remove' && yours) : [];
  const sizes = new Map(staying.map(({ rel }) => [rel, lstatSync(join(folder, rel))?.size]));
  const digestOf = digestsOnce();
  for (const [rel, copy] of displaced) {
    const { size = 0 } = (await unlessMissing(stat(copy))) ?? {};
    const hasContent = async (other: string) =>
      lstatSync(join(folder, other))?.size === size &&
      (await digestOf(copy)) === (await digestOf(join(folder, other)));
    const alike = [...sizes].flatMap(([other, otherSize]) => (otherSize === size ? other : []));
    if (!size) continue;
    let beside = '';
    for (let count = 2; !beside; count++) {
      const path = numberedName(rel, count);
      const isTaken = isSaved.has(path) || newer.has(path) || (await isThere(join(folder, path)));
      if (!isTaken || (await hasContent(path))) beside = path;
    }
    const known = files.findIndex((file) => file.rel === beside && file.does === 'remove');
    if (known >= 0) files.splice(known, 1); // an earlier restore has brought it back already
    if ((await isThere(join(folder, beside))) || (await anyOf(alike, hasContent))) continue;
    newer.set(beside, copy);
    files.push({ rel: beside, does: 'recreate', seen: '', ...(!unsure.has(rel) && { yours: 'maybe' }) });
  }
}

async function anyOf<Item>(items: Item[], test: (item: Item) => Promise<boolean>): Promise<boolean> {
  for (const item of items) if (await test(item)) return true;
  return false;
}

/**
 * Repositories made since the restore point, which the restore removes. Agents' commits look like the owner's, so a
 * repository that lies beside the owner's own work is only removed if the owner agrees.
 */
async function asNewRepositories(rels: string[], files: PlannedFile[], { point, folder }: Restorable) {
  const isAgents = rels.length ? await repositoriesOfAgents(folder, point.at_ms) : undefined;
  return mapFewAtOnce(MOST_AT_ONCE, rels, async (rel): Promise<PlannedFile> => {
    const beside = join(dirname(rel), sep).replace(/^\.?[/\\]/, '');
    const isOwners =
      !(await isAgents?.(rel)) || files.some((file) => file.yours && file.rel.startsWith(beside));
    const seen = await versionMark(join(folder, rel));
    return { rel, does: 'remove', seen, ...(isOwners && { yours: 'maybe' }) };
  });
}

/** Marks inseparable files alike: if one may have the owner's work, its whole set is marked like it. */
function asChosenTogether(files: PlannedFile[], saved: string[]): PlannedFile[] {
  const belongsTo = fileSetOf([...saved, ...files.map(({ rel }) => rel)]);
  const yours = new Map<string, PlannedFile['yours']>();
  for (const file of files) {
    const fileSet = belongsTo(file.rel);
    if (fileSet !== undefined && file.yours && yours.get(fileSet) !== 'yes') yours.set(fileSet, file.yours);
  }
  return files.map((file) => {
    const shared = yours.get(belongsTo(file.rel) ?? '\0');
    return shared ? { ...file, yours: shared } : file;
  });
}

/** Maps journals to the saved databases that they belong to. */
async function journalsAmong(rels: string[], { point }: Restorable): Promise<Map<string, string>> {
  const saved = new Set(point.manifest);
  const found = new Map<string, string>();
  for (const rel of rels) {
    const database = besideJournal(rel);
    if (saved.has(database) && (await isDatabase(savedCopy(point.id, database)))) found.set(rel, database);
  }
  return found;
}

/** The journals of new databases, which are removed together with their databases. */
async function journalsOfNew(remove: string[], folder: string): Promise<Set<string>> {
  const all = new Set(remove);
  const found = new Set<string>();
  for (const rel of remove) {
    const database = besideJournal(rel);
    if (all.has(database) && (await isDatabase(join(folder, database)))) found.add(rel);
  }
  return found;
}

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
  const journals = await Promise.all(JOURNALS.map((ending) => lstat(path + ending).catch(() => undefined)));
  return [found, ...journals].flatMap((file) => (file ? [file.mode, file.size, file.mtimeMs] : [])).join(' ');
}

/** Whether a file is as saved, except that it can no longer be read. */
async function isClosed({ point, folder }: Restorable, rel: string): Promise<boolean> {
  const present = await lstat(join(folder, rel)).catch(() => undefined);
  const saved = await stat(savedCopy(point.id, rel));
  if (!present?.isFile() || present.mode & 0o400) return false;
  return present.size === saved.size && isSameTime(present, saved);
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
    return { remove: [], repositories: [], left_alone: unsaved.length, remove_skipped, ...lost };
  }
  const broughtBack = new Set(point.brought_back);
  // files that didn't fit into the point, and folders that couldn't be read then, whose files may be the owner's
  const unseen = new Set(excluded);
  const wasUnseen = (rel: string): boolean =>
    dirname(rel) !== '.' && (unseen.has(dirname(rel)) || wasUnseen(dirname(rel)));
  const isInUnsavedSet = amongUnsavedSets(point);
  const candidates = unsaved.filter(({ rel }) => !unseen.has(rel) && !wasUnseen(rel) && !isInUnsavedSet(rel));
  const isAgents = await madeByAgents(folder, point.at_ms);
  const isNew = (file: SurveyedFile) =>
    isSince(point, file.mtimeMs) || broughtBack.has(file.rel) || isAgents(file);
  const renamed = await renamedAmong(
    candidates.filter((file) => !isNew(file)),
    target,
  );
  const folders = new Set(point.folders?.map(({ rel }) => rel));
  /** Includes files in the place of a saved folder, whatever their date: nothing in that folder could come back. */
  const goes = (file: SurveyedFile) =>
    isNew(file) || renamed.has(file) || (folders.has(file.rel) && !('target' in file));
  const remove = candidates.filter(goes).map(({ rel }) => rel);
  const left_alone = unsaved.length - remove.length;
  const isInRepository = repositoryAmong(now.repositories);
  const empty = now.emptyFolders.filter((rel) => !isInRepository(rel) && !wasUnseen(rel));
  remove.push(...(await newFolders(point, empty)));
  const come = await newFolders(point, now.repositories);
  return { remove, repositories: come.filter((rel) => !repositories.includes(rel)), left_alone, ...lost };
}

/**
 * Returns a test: whether a file belongs to a set of inseparable files that the restore point couldn't hold. This may be
 * a journal that a database has got since: its latest data would be lost with it.
 */
function amongUnsavedSets({ manifest = [], excluded = [] }: Checkpoint) {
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
 * Files that the restore point couldn't hold and that have changed or disappeared since, and folders such as
 * `node_modules` that have disappeared: a tool can make them again, but a restore can't.
 */
async function lostSince({ point, folder }: Restorable): Promise<{ lost?: Uncovered }> {
  const lost: string[] = [];
  for (const rel of point.excluded ?? []) {
    const present = await lstat(join(folder, rel)).catch(() => undefined);
    if (!present || (present.isFile() && isAfter(present.ctimeMs, point.at_ms))) lost.push(rel);
  }
  const names = namesOfFileSets(lost, point.excluded);
  for (const rel of point.remade ?? []) if (!(await isThere(join(folder, rel)))) names.push(rel);
  const uncovered = uncoveredPart(names, point.excluded_complete);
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
    const present = alike?.length ? await unlessMissing(lstat(join(folder, rel))) : undefined;
    if (!alike?.length || (present?.isFile() && (await stateOf(target, rel)) !== 'changed')) return;
    const digest = await sha256File(copy);
    for (const file of digest ? alike : []) {
      if (!digests.has(file)) digests.set(file, sha256File(join(folder, file.rel)));
      if ((await digests.get(file)) === digest) renamed.add(file);
    }
  });
  return renamed;
}

/** `unclear` is the state of what can't be compared: a link, a folder, a file that can't be read. */
export type SavedFileState = 'same' | 'changed' | 'missing' | 'unclear';

/**
 * Compares a file with its saved copy. Reads it only if its size is as saved and it was written since. The file's own
 * time proves nothing: photo programs keep it when they change a file.
 */
export async function stateOf({ point, folder }: Restorable, rel: string): Promise<SavedFileState> {
  const [path, copy] = [join(folder, rel), savedCopy(point.id, rel)];
  try {
    const present = await unlessMissing(lstat(path));
    if (!present) return 'missing';
    if (!present.isFile()) return 'unclear';
    const saved = await stat(copy);
    const isUntouched = isSameTime(present, saved) && !isSince(point, changedAt(path, present));
    if (present.size === saved.size && isUntouched && !isInOtherFolder({ point, folder }, rel)) return 'same';
    if (await liesBehindLink(folder, rel)) return 'unclear';
    return present.size === saved.size ? await compareBytes(path, copy) : 'changed';
  } catch {
    return 'unclear';
  }
}

/** The inode numbers that the saved folders had, by path. */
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
export async function liesBehindLink(folder: string, rel: string): Promise<boolean> {
  for (let parent = dirname(rel); parent !== dirname(parent); parent = dirname(parent)) {
    if ((await unlessMissing(lstat(join(folder, parent))))?.isSymbolicLink()) return true;
  }
  return false;
}
