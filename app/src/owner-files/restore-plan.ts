/** Finds out how a folder differs from a restore point. Preview, restore and "Changes" all use this module. */
import { basename, dirname, join, sep } from 'node:path';
import { lookAt, lstat, stat } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { fewAtOnce, mapFewAtOnce } from '../shared/few-at-once.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { besideJournal, isDatabase } from './databases.ts';
import { restoredTogether } from './file-sets.ts';
import { foldersAbove, isSameTime, repositoryAmong } from './folder-survey.ts';
import { otherDifferences, wasThere } from './links-and-folders.ts';
import { markDeleted, bringBeside, unmarkRenamed, type Displaced } from './moved-files.ts';
import { hasShrunk } from './only-copies.ts';
import { neededFiles } from './needed-files.ts';
import { isOwnedSo, mayDate } from './other-owners.ts';
import { formerPlaces, movedFromUnsaved, repositoriesOfAgents } from './agents-changes.ts';
import { ownersChanges, type OwnersChanges, type OwnersWork } from './owners-changes.ts';
import { isOfUndo, ownedAs, savedCopy, type Difference } from './point-store.ts';
import { planRemoval, amongUnsavedSets, lostPart } from './removal-plan.ts';
import { leftInRenamed } from './renamed-folders.ts';
import { isOfCommits } from './repositories.ts';
import type { Restorable } from './restorable.ts';
import {
  MOST_AT_ONCE,
  findsLinksAbove,
  stateOf,
  isSameDatabase,
  whyUnreadable,
  withOtherTags,
  versionMark,
  compareBytes,
} from './saved-file-state.ts';
import { isSynchronizedList } from './synchronized.ts';
import { uncommittedWork } from './uncommitted-work.ts';

/** Sorts "page 2" before "page 10". */
const inOrder = new Intl.Collator(undefined, { numeric: true });

/**
 * Lists every file that a restore would change, and marks those that the owner may have changed. `newer` has copies of
 * work that the owner did after the restore point and an agent deleted: a restore brings this work back too. `ownModes`
 * has the permissions that the owner has given to files since the restore point, and `ownDates` the files of which the
 * owner has changed only the date: a restore keeps both. `isWanted` tells whether a saved file may come back under
 * another name if its own name is taken, perhaps by a newer version that comes back too. `kept`: the files that the owner
 * has deselected. What these need is marked too: a letter that an agent has moved is at neither place otherwise.
 */
export async function planRestore(
  target: Restorable,
  isWanted: (rel: string, comesNewer: boolean) => boolean = () => true,
  kept: readonly string[] = [],
) {
  const { point, folder } = target;
  const { remove, furtherNames, repositories, lost, ...plan } = await planRemoval(target);
  const journals = await journalsAmong([...point.manifest, ...remove], target);
  const databases = new Set(journals.values());
  const ofNew = await journalsOfNew(remove, folder);
  const differing: Difference[] = remove.flatMap((rel) =>
    journals.has(rel) || ofNew.has(rel) ? [] : { rel, does: 'remove' },
  );
  const besides = await otherDifferences(target);
  const belongsTo = restoredTogether(point.manifest);
  let dated: Difference[] = [];
  /** Returns what the restore removes at a saved folder's path or above it, such as a link; empty if nothing. */
  const goneWithFolder = repositoryAmong(remove);
  const behindLinks: Difference[] = [];
  const isBehindLink = findsLinksAbove(folder);
  await fewAtOnce(MOST_AT_ONCE, point.manifest, async (rel) => {
    if (journals.has(rel)) return;
    if (goneWithFolder(dirname(rel)) && (await isBehindLink(rel)))
      return void behindLinks.push({ rel, does: 'recreate' });
    let state = await stateOf(target, rel, isBehindLink);
    if (state === 'changed' || (state === 'same' && databases.has(rel))) {
      const isSame = await isSameDatabase(savedCopy(point.id, rel), join(folder, rel), point.id);
      if (isSame !== undefined) databases.add(rel);
      if (isSame !== undefined) state = isSame ? 'same' : 'changed';
    }
    const reason = state === 'unclear' ? await whyUnreadable(target, rel) : undefined;
    if (reason === 'given away') return;
    // a file that only became unreadable, by a wrong `chmod` for example, is restored too
    if (reason === 'closed') besides.push({ rel, does: 'replace' });
    else if (state !== 'same') differing.push({ rel, does: state === 'missing' ? 'recreate' : 'replace' });
    else {
      const [present, saved] = [lookAt(join(folder, rel)), await stat(savedCopy(point.id, rel))];
      if (!present)
        differing.push({ rel, does: 'recreate' }); // a program has just deleted it
      else if (!isOwnedSo(ownedAs(point, rel, saved), present)) besides.push({ rel, does: 'replace' });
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
    if (isSaved.has(rel) || target.isAway(rel) || (await isThere(place))) continue;
    const { deleted } = await owners.of(place, '');
    // a database's copy has its journal beside it; of a set of other files that are useless without each other
    // (`file-sets.ts`), some may have no copy
    if (!deleted || (isInUnsavedSet(rel) && !(await isDatabase(deleted)))) continue;
    if (await isThere(deleted)) newlyGone.add(rel);
  }
  for (const rel of newlyGone) differing.push({ rel, does: 'recreate' });
  const ownDates = new Set<string>();
  for (const { rel } of dated)
    if ((await owners.of(join(folder, rel), savedCopy(point.id, rel))).yours === 'yes') ownDates.add(rel);
  dated = dated.filter(({ rel }) => !ownDates.has(rel));
  /**
   * Files that are as saved, but have other tags, or have become hard links to others, which change with them. They
   * become separate files again.
   */
  const alike = new Set<string>();
  const isListed = new Set([...differing, ...dated, ...besides].map(({ rel }) => rel));
  const retagged = await withOtherTags(target, owners.retouched);
  for (const place of [...owners.joined, ...retagged]) {
    const rel = pathBelow(folder, place);
    const isAsSaved = isSaved.has(rel) && !isListed.has(rel) && !journals.has(rel);
    const found = isAsSaved ? await lstat(place).catch(() => undefined) : undefined;
    if (found?.isFile() && (found.nlink > 1 || retagged.has(place))) alike.add(rel);
  }
  for (const rel of alike) differing.push({ rel, does: 'replace' });
  differing.push(...besides, ...behindLinks);
  const newer = new Map<string, string>();
  /** Those of `newer` that agents have only changed, not deleted. */
  const overwritten = new Set<string>();
  const movedAway: string[] = [];
  const displaced: Displaced[] = [];
  const incomplete = new Set<string | undefined>();
  /**
   * Sets of files that are useless without each other (`file-sets.ts`), if a program closed one of the set while an
   * agent's program ran. The program that closed the file may have gone on in new files, of which there are no copies.
   */
  const closed = new Set<string | undefined>();
  const ownModes = new Map<string, number>();
  const marked = new Set(besides.map(({ rel }) => rel));
  const deletedByOwner = new Set(
    besides.flatMap(({ rel, isDeletedByOwner }) => (isDeletedByOwner ? rel : [])),
  );
  const begunAnew = new Set(besides.flatMap(({ rel, isBegunAnew }) => (isBegunAnew ? rel : [])));
  const isOnlyOne = await movedFromUnsaved(point.at_ms, folder);
  const missing = new Set(lost.filter((rel) => !lookAt(join(folder, rel))).map((rel) => join(folder, rel)));
  const formerPlace = await formerPlaces(missing.size ? point.at_ms : Infinity);
  /** Files that the restore point doesn't hold, but that are still in the folder under other names. */
  const renamed: PlannedFile[] = [];
  async function compare(copy: string, place: string) {
    // a database's newest rows may be only in its journal, so comparing the bytes of its own file isn't enough
    const isSame = await isSameDatabase(copy, place, point.id);
    return isSame === undefined ? compareBytes(copy, place) : isSame ? 'same' : 'changed';
  }
  let files = await mapFewAtOnce(MOST_AT_ONCE, differing, async ({ rel, does }): Promise<PlannedFile> => {
    const place = join(folder, rel);
    const seen = await versionMark(place);
    const saved = does === 'remove' ? '' : savedCopy(point.id, rel);
    /** What stands in the place of a folder above the file: the file comes back only if this is removed. */
    const inTheWay = does === 'recreate' && !newlyGone.has(rel) ? goneWithFolder(dirname(rel)) : '';
    const isMaybeRetagged = retagged.has(place) && owners.retouched.get(place)?.beside;
    const {
      yours = inTheWay
        ? (await owners.of(join(folder, inTheWay), '')).yours
        : isMaybeRetagged
          ? 'maybe'
          : undefined,
      deleted,
      moved = [],
      displaced: deletedBefore = [],
      rests = [],
      earlier,
      isUnsure,
      isMixed,
      owners: copyOfOwners = '',
      wasClosed,
    }: OwnersWork = deletedByOwner.has(rel)
      ? { yours: 'yes' }
      : begunAnew.has(rel)
        ? await owners.inRepository(place)
        : isOfCommits(point, rel)
          ? {}
          : await owners.of(place, saved, { isMarked: marked.has(rel), isGone: Boolean(inTheWay) });
    const isAlone = belongsTo(rel) === undefined;
    if (wasClosed) closed.add(belongsTo(rel));
    const newest = isSaved.has(rel) ? deleted : '';
    // the owner's program may have gone on with a list that an agent had shortened
    const isShortened = newest && isMixed && (await hasShrunk({ present: newest, saved }));
    const isOnlyMaybe = newest && isUnsure && isAlone && !(await isDatabase(newest));
    const comesBeside = isShortened || isOnlyMaybe ? newest : '';
    movedAway.push(...moved.filter((copy) => copy !== deleted || comesBeside));
    for (const copy of isAlone ? deletedBefore : []) displaced.push({ rel, copy });
    for (const copy of rests) displaced.push({ rel, copy });
    // a database's copy has its journal beside it
    const isWhole = earlier && (isAlone || (await isDatabase(earlier)));
    if (isWhole && !comesBeside && !deletedBefore.length)
      displaced.push({ rel, copy: earlier, isOptional: true });
    // the saved version gets the name, because the newer one that was deleted may be the agent's work
    if (comesBeside) displaced.push({ rel, copy: comesBeside });
    else if (deleted && (await isThere(deleted))) newer.set(rel, deleted);
    // an agent has changed or replaced the file after the owner's work on it: a copy with that work comes back, unless
    // the file still has it
    else if (yours && (await isThere(copyOfOwners)) && (await compare(copyOfOwners, place)) !== 'same') {
      newer.set(rel, copyOfOwners);
      overwritten.add(rel);
    } else if (deleted !== undefined) incomplete.add(belongsTo(rel));
    const mode = isSaved.has(rel) && !marked.has(rel) ? await owners.ownMode(place, saved) : undefined;
    if (mode !== undefined) ownModes.set(rel, mode);
    const isNew = !yours && does === 'remove' && !furtherNames.has(rel);
    const was = (isNew && formerPlace(place)) || '';
    const isRenamed = isAlone && missing.has(was) && !(await isDatabase(place));
    if (isRenamed) {
      newer.set(pathBelow(folder, was), place);
      renamed.push({ rel: pathBelow(folder, was), does: 'recreate', seen: '' });
    }
    const isDoubtful = isNew && !isRenamed && (await isOnlyOne(place));
    return { rel, does, seen, ...(isDoubtful ? { yours: 'maybe', isNeeded: true } : yours && { yours }) };
  });
  await markDeleted(target, files, owners);
  await unmarkRenamed(folder, files, owners);
  files.push(...renamed);
  const listed = new Map(files.map((file) => [file.rel, file]));
  const removes = files.some(({ does, yours }) => does === 'remove' && !yours);
  const isInRepository = repositoryAmong(point.repositories);
  /** Files that agents have put back as they were, by `git checkout` for example: the owner's later work is lost. */
  const reverted: PlannedFile[] = [];
  await fewAtOnce(MOST_AT_ONCE, owners.changed, async (place) => {
    const rel = pathBelow(folder, place);
    // a file may already be listed because its permissions differ, but without the owner's later work
    const known = listed.get(rel);
    const isAsSaved = !known || marked.has(rel) || alike.has(rel);
    if (!(isSaved.has(rel) || removes) || !isAsSaved || journals.has(rel) || isInRepository(rel)) return;
    const work = await owners.of(place, isSaved.has(rel) ? savedCopy(point.id, rel) : '');
    const { moved = [], deleted, isMixed, isUnsure } = work;
    const copy = isSaved.has(rel) && (deleted || work.owners);
    // If an earlier restore has brought back the saved file, the owner's newer one is still where an agent had moved it. Or
    // an agent has kept a copy of a new letter before it changed that, and the owner has renamed the letter since.
    if (removes) movedAway.push(...moved);
    if (!copy) return;
    if ((await compare(copy, place)) !== 'changed') return;
    newer.set(rel, copy);
    const file: PlannedFile = known ?? { rel, does: 'replace', seen: await versionMark(place) };
    reverted.push(isMixed || isUnsure ? { ...file, yours: 'maybe' } : file);
  });
  /** Files that come back with the owner's uncommitted work as well as with what others have committed since. */
  const joined = new Set<string>();
  const versionsOf = (file: PlannedFile) => ({
    file,
    does: file.does,
    present: join(folder, file.rel),
    saved: newer.get(file.rel) ?? (file.does === 'remove' ? '' : savedCopy(point.id, file.rel)),
    hasFetched: joined.has(file.rel),
  });
  const mayJoin = files.filter(({ rel, yours }) => !yours && belongsTo(rel) === undefined);
  const uncommitted = await uncommittedWork(isOfUndo(point) ? [] : mayJoin.map(versionsOf), target);
  for (const [{ file }, copy] of uncommitted.joined) {
    joined.add(file.rel);
    newer.set(file.rel, copy);
  }
  for (const { file, saved } of uncommitted.apart) displaced.push({ rel: file.rel, copy: saved });
  const isKept = new Set(kept);
  const stays = ({ rel, yours }: PlannedFile) => yours !== undefined || isKept.has(rel);
  const staying = files.filter(stays);
  /** Files of which a newer version would come back. What they have lost since the restore point counts too. */
  const renewed = staying.filter(({ rel }) => newer.has(rel) && isSaved.has(rel));
  const needed = await neededFiles(
    files.filter((file) => !stays(file)).map(versionsOf),
    [
      ...staying.map(versionsOf),
      ...renewed.map((file) => ({ ...versionsOf(file), saved: savedCopy(point.id, file.rel) })),
    ],
    {
      point,
      folder,
      away: [...movedAway, ...[...newer.keys()].map((rel) => savedCopy(point.id, rel))],
      hadContentOf: owners.hadContentOf,
    },
  );
  for (const { file } of needed) Object.assign(file, { yours: 'maybe', isNeeded: true });
  const isReverted = new Set(reverted.map(({ rel }) => rel));
  files = [...files.filter(({ rel }) => !isReverted.has(rel)), ...reverted];
  // the next synchronization would delete the restored files on both sides if its list went back too
  const lists = new Set<string>();
  for (const { rel, does } of files)
    if (does === 'replace' && (await isSynchronizedList(join(folder, rel)))) lists.add(rel);
  files = files.filter(({ rel }) => !lists.has(rel));
  for (const rel of lists) ownDates.add(rel);
  const besideOthers = displaced.filter(
    ({ rel, copy, isOptional }) =>
      isWanted(rel, newer.has(rel)) || (!isOptional && copy !== savedCopy(point.id, rel)),
  );
  await bringBeside(target, files, besideOthers, { newer, owners });
  // Files that are useless without each other (`file-sets.ts`) all come back as the owner had them, or all as saved.
  // For a file that was only deleted while an agent's program ran, both versions are the same.
  for (const { rel, does, yours } of files) {
    const fileSet = belongsTo(rel);
    const isAsSaved = yours === 'maybe' && does === 'recreate' && !closed.has(fileSet);
    if (yours && !newer.has(rel) && !isAsSaved) incomplete.add(fileSet);
  }
  const newRepositories = await asNewRepositories(repositories, files, target, owners);
  // what the owner has committed in a project that an agent has cloned or moved needs the project's other files
  const projects = await mapFewAtOnce(MOST_AT_ONCE, newRepositories, async ({ rel, yours }) => {
    const isNew = yours && !isOfUndo(point) && !(await wasThere(point, dirname(rel)));
    return isNew && (await owners.inRepository(join(folder, rel))).hasCommits ? dirname(rel) : [];
  });
  const projectOf = repositoryAmong(projects.flat());
  for (const file of files)
    if (file.does === 'remove' && !file.yours && projectOf(file.rel))
      Object.assign(file, { yours: 'maybe', isNeeded: true });
  files.push(...newRepositories);
  // a project's repository stays away together with its files, if the owner has moved or deleted these
  for (const file of files) {
    const isGone = file.does === 'recreate' && !file.yours && basename(file.rel) === '.git';
    const beside = isGone
      ? files.filter(({ rel, does }) => does === 'recreate' && pathBelow(dirname(file.rel), rel))
      : [];
    if (beside.length > 1 && beside.every((other) => other === file || other.yours === 'yes'))
      file.yours = 'yes';
  }
  // where a file or link was, there may now be a folder in which the owner has worked; all of it stays or all of it goes
  const withOwners = foldersAbove(files.flatMap(({ rel, yours }) => (yours ? rel : [])));
  const inTheirPlace = repositoryAmong(
    [...point.manifest, ...(point.links ?? []).map(({ rel }) => rel)].filter((rel) => withOwners.has(rel)),
  );
  for (const file of files)
    if (!file.yours && inTheirPlace(file.rel)) Object.assign(file, { yours: 'maybe', isNeeded: true });
  const byPlace = new Map(files.map((file) => [join(folder, file.rel), file]));
  for (const file of renamed) {
    const both = [file, byPlace.get(newer.get(file.rel) ?? '') ?? file];
    if (both.some(({ yours }) => yours))
      for (const each of both) Object.assign(each, { yours: 'maybe', isNeeded: true });
  }
  // Files that differ only in their date are restored too, to keep photos in order. They are listed only if there is
  // nothing else to restore unasked.
  if (files.every(({ yours }) => yours))
    for (const { rel, does } of dated)
      if (!newer.has(rel)) files.push({ rel, does, seen: await versionMark(join(folder, rel)) });
  files.sort((a, b) => inOrder.compare(a.rel, b.rel));
  const planned: PlannedFile[] = [];
  for (const file of asChosenTogether(files, point.manifest)) {
    const { rel, does } = file;
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined && incomplete.has(fileSet)) newer.delete(rel);
    const copy = newer.get(rel);
    if (copy && (await isDatabase(copy))) databases.add(rel);
    const isOverwritten = file.yours === 'yes' && overwritten.has(rel);
    if (copy)
      planned.push({
        ...file,
        does: does === 'remove' && !file.yours ? 'replace' : does,
        ...(isOverwritten && { isOverwritten }),
      });
    else if (!newlyGone.has(rel)) planned.push(file);
  }
  const left = new Map(
    [...leftInRenamed(target, lost, remove)].filter(
      ([rel, present]) => !newer.has(rel) && !withOwners.has(present),
    ),
  );
  const filled = foldersAbove(newer.keys());
  /** Whether the owner's newer files come back into this new, still empty folder: then it isn't removed. */
  const isNeeded = ({ rel, does }: PlannedFile) =>
    does === 'remove' && filled.has(rel) && lookAt(join(folder, rel))?.isDirectory();
  return {
    ...plan,
    ...lostPart(
      target,
      lost.filter((rel) => !left.has(rel)),
      newer,
    ),
    ...(target.away.length && { away: target.away }),
    files: planned.filter((file) => !isNeeded(file)),
    databases,
    newer,
    ownModes,
    ownDates,
    left,
  };
}

/**
 * Repositories made since the restore point, which the restore removes. Agents' commits look like the owner's, so a
 * repository that lies beside the owner's own work is only removed if the owner agrees.
 */
async function asNewRepositories(
  rels: string[],
  files: PlannedFile[],
  { point, folder }: Restorable,
  owners: OwnersChanges,
) {
  const isAgents = rels.length ? await repositoriesOfAgents(folder, point.at_ms) : undefined;
  return mapFewAtOnce(MOST_AT_ONCE, rels, async (rel): Promise<PlannedFile> => {
    const beside = join(dirname(rel), sep).replace(/^\.?[/\\]/, '');
    const isOwners =
      !(await isAgents?.(rel)) ||
      files.some((file) => file.yours && file.rel.startsWith(beside)) ||
      (await owners.inRepository(join(folder, rel))).yours !== undefined;
    const seen = await versionMark(join(folder, rel));
    return { rel, does: 'remove', seen, ...(isOwners && { yours: 'maybe' }) };
  });
}

/**
 * Notes which files are useless without each other (`file-sets.ts`), and marks them alike: if one may have the owner's
 * work, its whole set is marked like it.
 */
function asChosenTogether(files: PlannedFile[], saved: string[]): PlannedFile[] {
  const belongsTo = restoredTogether([...saved, ...files.map(({ rel }) => rel)]);
  const marks = new Map<string, Pick<PlannedFile, 'yours' | 'isNeeded'>>();
  for (const { rel, yours, isNeeded } of files) {
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined && yours && marks.get(fileSet)?.yours !== 'yes')
      marks.set(fileSet, { yours, ...(isNeeded && { isNeeded }) });
  }
  return files.map((file) => {
    const { rel, does, seen } = file;
    const fileSet = belongsTo(rel);
    return fileSet === undefined ? file : { rel, does, seen, fileSet, ...marks.get(fileSet) };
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
