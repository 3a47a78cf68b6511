/** Writes a restore into the owner's folder. If one file fails, the others are still restored. */
import { basename, dirname, join, relative } from 'node:path';
import { atomicCopy, flushFile } from '../foundation/atomic-write.ts';
import { writeInPlace } from '../foundation/copy-file.ts';
import { chmod, entriesOf, lookAt, lstat, rmdir, stat } from '../foundation/exact-names.ts';
import {
  attributesOf,
  CAPABILITIES,
  giveAttributes,
  INHERITED_LIST,
  tagsAmong,
  type Attributes,
} from '../foundation/file-attributes.ts';
import { errorCode, isThere, unlessMissing } from '../foundation/file-errors.ts';
import { ChangedSince, replaceVersion } from '../foundation/known-replace.ts';
import { isInside } from '../foundation/real-path.ts';
import { fewAtOnce, mapFewAtOnce } from '../shared/few-at-once.ts';
import type { ConfirmedFile, RestoreResult, Uncovered } from '../shared/records/restore.ts';
import { touchedLater } from './agents-changes.ts';
import { uncoveredPart } from './coverage.ts';
import { bringBackOther, otherDifferences, wasThere } from './links-and-folders.ts';
import {
  besideJournal,
  dropJournals,
  filledJournals,
  isDatabase,
  JOURNALS,
  PARTS,
  restoreInUse,
  versionOfDatabase,
} from './databases.ts';
import { changedBeside } from './changed-elsewhere.ts';
import { discard, recycle } from './discard.ts';
import { reconnectOthers, toOpenAnew, waysBack, type WayBack } from './files-in-use.ts';
import { inOpenFolder, makeFolder, settleFolders } from './folder-permissions.ts';
import { foldersAbove, isSameTime, isSince, repositoryAmong, SIGN_OF_USE } from './folder-survey.ts';
import { takePoint } from './point-copies.ts';
import {
  changePoint,
  laterCopy,
  noted,
  ownedAs,
  readPoint,
  savedCopy,
  undoOf,
  writePoint,
  type Checkpoint,
} from './point-store.ts';
import { addCopied, endSaving, saveRest } from './late-copies.ts';
import { markAt } from './marks.ts';
import { makeRoom } from './make-room.ts';
import { oldNames } from './old-names.ts';
import { lostPart, lostSince } from './removal-plan.ts';
import { renameBack } from './renamed-folders.ts';
import { giveTo, isOwnedSo, mayDate, modeBack, type Owned } from './other-owners.ts';
import type { Restorable } from './restorable.ts';
import { planRestore } from './restore-plan.ts';
import { compareBytes, isSameDatabase, liesBehindLink, versionMark } from './saved-file-state.ts';
import {
  isSameState,
  noteChanges,
  stateNow,
  type ChangedMark,
  type FileChange,
  type Renewed,
  type Retouched,
} from './step-changes.ts';
import { hooksAndInfo, isCheckout, keepingStorage } from './repositories.ts';
import { ignoreAsSaved } from './repository-back.ts';
import { sawWrite } from './step-watch.ts';
import { restoredTogether } from './file-sets.ts';
import { lookAtStaged } from './undo-staging.ts';
import { bringBackDataOfTree } from './working-trees.ts';

/** How many files are copied at once. Leaves one of Node's four file threads for everything else. */
const MOST_AT_ONCE = 3;
/** How often the restore's changes are recorded. After a crash, unrecorded ones would count as the owner's work. */
const NOTED_MS = 1000;

export interface Course {
  /** Called before files change, except those that had to go to make room. `undo`: the point that undoes the restore. */
  begins?(folder: string, planned: FileChange[], undo: string): void;
  /** If this restore was cut off and continues: the point that undoes it. */
  undo?: string | undefined;
}

/**
 * Brings back a restore point's files. Overwrites all present ones, or with `confirmed` only those that the owner
 * agreed to lose.
 */
export async function putBack(
  target: Restorable,
  confirmed?: ConfirmedFile[],
  course?: Course,
): Promise<RestoreResult> {
  const undo = { id: '' };
  try {
    const result = await putBackFiles(target, undo, confirmed, course);
    await endSaving(undo.id);
    const isUndoable = (await readPoint(undo.id))?.covered;
    return { ...result, ...(isUndoable && { undo_point: undo.id }) };
  } finally {
    await endSaving(undo.id); // does nothing if it has ended already
  }
}

/** `undo.id` is set to the restore point by which the restore can be undone, before anything in it changes. */
async function putBackFiles(
  target: Restorable,
  undo: { id: string },
  confirmed?: ConfirmedFile[],
  course: Course = {},
): Promise<RestoreResult> {
  const { point, folder } = target;
  const agreed = confirmed && new Map(confirmed.map((file) => [file.rel, file]));
  const touched: FileChange[] = [];
  const marked: string[] = [];
  let [countNoted, notedAt] = [0, Date.now()];
  const who = { owner_id: point.owner_id, restored: point.at_ms };
  async function noteTouched() {
    const fresh = touched.slice(countNoted);
    [countNoted, notedAt] = [touched.length, Date.now()];
    if (fresh.length) await noteChanges({ folder, ...who, files: fresh });
  }
  const done = { restored: 0, came_back: 0, recycled: 0 };
  const removed: string[] = [];
  const failed: string[] = [];
  const changed: string[] = [];
  const cleared = await makeRoom(target, async (rel) => {
    const file = agreed?.get(rel);
    return !agreed || (!file?.keep && file?.seen === (await versionMark(join(folder, rel))));
  });
  for (const { does, ...change } of cleared) {
    await sawWrite(join(folder, change.rel));
    touched.push(change);
    if (does === 'remove') {
      removed.push(change.rel);
      await removeEmptiedFolders(target, change.rel);
    } else done.came_back++;
  }
  const untilNow = await undoPointFor(target, confirmed && course.undo).catch(
    tell('the undo point of a restore was not taken'),
  );
  const { files, databases, newer, ownModes, ownDates, left, ...plan } = await planRestore(
    target,
    (rel, comesNewer) => agreed !== undefined && (comesNewer || agreed.get(rel)?.keep === true),
  );
  const undoPoint = untilNow && (await withBroughtBack(untilNow, newer.keys()));
  if (undoPoint) {
    undo.id = undoPoint.id;
    await saveRest(undo.id); // saves large files too, as soon as they are replaced or removed
  }
  const filled = foldersAbove(newer.keys());
  const copyOf = (rel: string) => newer.get(rel) ?? savedCopy(point.id, rel);
  if (course.begins) {
    const planned = await mapFewAtOnce(MOST_AT_ONCE, files, async ({ rel, does }) => {
      const now = does === 'remove' ? null : await stateNow(copyOf(rel));
      return { rel, was: await stateNow(join(folder, rel)), now };
    });
    course.begins(folder, planned, undo.id);
  }

  /** The files that have come back by being renamed. */
  const movedBack = new Set<string>();

  /** What `versionOfDatabase` returned for the databases before `mayTouch` judged them. */
  const judged = new Map<string, string>();

  /** Whether a file may be changed. Ask just before each change: the owner may save it during a long restore. */
  async function mayTouch(rel: string): Promise<boolean> {
    if (databases.has(rel)) judged.set(rel, versionOfDatabase(join(folder, rel)));
    const file = agreed?.get(rel);
    if (!agreed || file?.keep || movedBack.has(rel)) return !file?.keep;
    const now = await versionMark(join(folder, rel));
    // a file that is missing now can't be lost; it may have disappeared with a link or a folder that was replaced
    const mayBeLost = file !== undefined && (!now || file.seen === now || (await isHeldByUndo(rel)));
    if (!mayBeLost) changed.push(rel);
    return mayBeLost;
  }

  /**
   * Runs `work`, which restores or removes a file beside the database at `rel`; `rel` is empty for any other file. The
   * journals of an encrypted database are restored one by one, as nothing shows that it is a database. But `versionMark`
   * covers them, so the database would then count as changed since the owner's agreement.
   */
  async function keepingAgreement(rel: string, work: () => Promise<void>) {
    const file = rel ? agreed?.get(rel) : undefined;
    const isAsSeen = file && file.seen === (await versionMark(join(folder, rel)));
    await work();
    if (isAsSeen) agreed?.set(rel, { ...file, seen: await versionMark(join(folder, rel)) });
  }

  /**
   * Whether the owner has agreed to lose newer rows of a database, and this restore's undo would bring them all back. A
   * shop in use always gets orders between the preview and the restore.
   */
  async function isHeldByUndo(rel: string): Promise<boolean> {
    if (!undoPoint || !databases.has(rel) || !agreed?.get(rel)?.yours) return false;
    return (await isSameDatabase(savedCopy(undoPoint.id, rel), join(folder, rel), point.id)) === true;
  }

  async function forEachFile(rels: string[], work: (rel: string) => Promise<void>, atOnce = 1) {
    await fewAtOnce(atOnce, rels, async (rel) => {
      try {
        if (differs.has(rel) && !(await mayTouch(rel))) return;
        await refuseLinks(folder, rel);
        const fileSet = belongsTo(rel);
        if (differs.has(rel) && fileSet !== undefined && keptSets.has(fileSet))
          throw new Error('comes back only with all other files of its database');
        const was = movedBack.has(rel) ? null : await stateNow(join(folder, rel));
        await keepingAgreement(besideJournal(rel), () =>
          inOpenFolder(dirname(join(folder, rel)), () => work(rel)),
        );
        await sawWrite(join(folder, rel));
        const now = await stateNow(join(folder, rel));
        const mode = now && !ownModes.has(rel) ? (await lstat(join(folder, rel))).mode & 0o7777 : undefined;
        // a file that only gets its old date back is noted too. Otherwise the date would later count as a change by the
        // owner
        if (differs.has(rel) ? was || now : !isSameState(was, now))
          touched.push({ rel, was, now, ...(mode !== undefined && { mode }) });
        if (differs.has(rel)) marked.push(rel);
        if (Date.now() - notedAt > NOTED_MS) await noteTouched();
      } catch (failure) {
        if (failure instanceof ChangedSince) changed.push(rel);
        else failed.push(`${rel}: ${errorCode(failure) || (failure as Error).message}`);
      }
    });
  }

  const differs = new Map(files.map(({ rel, does }) => [rel, does]));
  const seen = new Map(files.map((file) => [file.rel, file.seen]));
  const belongsTo = restoredTogether([...point.manifest, ...differs.keys()]);
  /**
   * Sets of files that are useless without each other, such as a database server's. These stay as they are, because the
   * owner keeps one file of the set or hasn't seen its latest version.
   */
  const keptSets = new Set(
    files.flatMap(({ rel, seen }) => {
      const file = agreed?.get(rel);
      return agreed && (file?.keep || file?.seen !== seen) ? (belongsTo(rel) ?? []) : [];
    }),
  );
  const toRemove = files.filter(({ does }) => does === 'remove');
  const unstage = await lookAtStaged(
    files.map(({ rel }) => join(folder, rel)),
    { owner_id: point.owner_id, until: point.at_ms },
  );
  const open = await waysBack(target, toRemove);
  const missing = files.flatMap(({ rel, does }) =>
    does === 'recreate' && (!agreed || (agreed.has(rel) && !agreed.get(rel)?.keep)) ? rel : [],
  );
  const oldNameOf = await oldNames(target, missing, { known: [...differs.keys()], copyOf });
  /**
   * Gives a file that would be removed its old name back, if that is all that has changed: a photo program, for example,
   * follows a renaming, but forgets its ratings of a deleted file, and a program that has the file open can go on with it.
   * Returns whether it was renamed.
   */
  async function moveBack(rel: string): Promise<boolean> {
    const path = join(folder, rel);
    const name = await oldNameOf(rel);
    if (!name) return false;
    await refuseLinks(folder, name);
    await makeFolder(point, dirname(join(folder, name)));
    replaceVersion(path, join(folder, name), undefined);
    movedBack.add(name);
    if (open.has(rel)) await moveLocks(path, join(folder, name)).catch(tell(`a lock stays where ${rel} was`));
    return true;
  }
  const onlyCopies = new Set(newer.values());
  // New files are removed first: one may stand where a saved folder was, or fill a folder where a saved file was.
  await forEachFile(
    toRemove.map(({ rel }) => rel),
    async (rel) => {
      const path = join(folder, rel);
      const way = open.get(rel);
      const mayRename = typeof way !== 'object' || way.knowsOldName;
      const isBack = mayRename && (await moveBack(rel).catch(() => false));
      if (!isBack && onlyCopies.has(path)) throw new Error('there is no other copy of it');
      if (!isBack) refuseClosable(way);
      const journals = !isBack && (await isDatabase(path)) ? PARTS.slice(1) : [];
      if (!isBack && (await discard(path)) === 'recycled') done.recycled++;
      for (const part of journals) if (await isThere(path + part)) await discard(path + part);
      removed.push(rel);
      await removeEmptiedFolders(target, rel, filled);
    },
    MOST_AT_ONCE,
  );
  const ways = await waysBack(
    target,
    files.filter(({ rel, does }) => does !== 'remove' && !movedBack.has(rel)),
  );
  const places = ['', ...(point.folders ?? []).map(({ rel }) => rel)].map((rel) => join(folder, rel));
  const mayBeTagged = await touchedLater(point.at_ms);
  const replaced = files.flatMap(({ rel, does }) => (does === 'replace' ? join(folder, rel) : []));
  const retagged = replaced.filter(mayBeTagged);
  const tagged = retagged.length ? await attributesOf(retagged) : new Map<string, Attributes>();
  const inheritsList = [...(await attributesOf(places)).values()].some((own) => INHERITED_LIST in own);
  async function bringBackFile(rel: string) {
    const undoCopy = undoPoint && savedCopy(undoPoint.id, rel);
    const way = ways.get(rel);
    refuseClosable(way);
    const isListed = differs.has(rel);
    const tags = tagsAmong(tagged.get(join(folder, rel)));
    const how = { copy: copyOf(rel), undoCopy, mode: ownModes.get(rel), tags, inheritsList, isListed };
    const version = way === 'database' && (judged.get(rel) ?? versionOfDatabase(join(folder, rel)));
    if (way) await restoreOpenFile(target, rel, { ...how, version });
    else if (movedBack.has(rel)) await restoreRights(target, rel, how);
    const hasComeBack = way || movedBack.has(rel) || (await restoreFile(target, rel, how));
    if (hasComeBack || isListed) done.came_back++;
    done.restored++;
  }
  async function bringBackDatabase(rel: string) {
    if (!differs.has(rel)) return void done.restored++; // the database has the same content, maybe in other bytes
    const [path, copy] = [join(folder, rel), copyOf(rel)];
    if (!ways.has(rel)) {
      for (const part of undoPoint ? JOURNALS : [])
        await recycleUnlessHeld(path + part, savedCopy(undoPoint!.id, rel) + part);
      await dropJournals(path);
    }
    await bringBackFile(rel);
    // the journals get the rights of the database: whoever may write to it has to write to them, too
    const owned = ownedWith(ownedAs(point, rel, await stat(copy)), ownModes.get(rel));
    for (const journal of ways.has(rel) ? [] : await filledJournals(copy)) {
      const place = path + journal.slice(copy.length);
      await atomicCopy(journal, place);
      await giveTo(place, owned, noted(point.attributes, rel));
    }
  }
  const ofDatabases = new Set([...databases].flatMap((rel) => PARTS.map((part) => rel + part)));
  /** Settings and hooks of repositories. They are restored together with their repositories. */
  const settings = new Set(point.history?.filter((rel) => !isCheckout(point, rel)));
  const needed: string[] = [];
  for (const rel of new Set([...point.manifest, ...newer.keys()])) {
    if (ofDatabases.has(rel) || settings.has(rel)) continue;
    if (differs.has(rel) || !(ownDates.has(rel) || (await isAsSaved(target, rel)))) needed.push(rel);
    else done.restored++;
  }
  await forEachFile(needed, bringBackFile, MOST_AT_ONCE);
  await forEachFile([...databases], bringBackDatabase);

  // leaves out folders that were just made, because `settleFolders` sets their permissions
  const besides = (await otherDifferences(target)).filter(
    ({ rel, does }) => does === 'recreate' || (does === 'replace' && differs.get(rel) === 'replace'),
  );
  const newRepositories = toRemove.flatMap(({ rel }) => (basename(rel) === '.git' ? join(folder, rel) : []));
  for (const { rel } of besides.filter((other) => settings.has(other.rel)))
    await forEachFile([rel], async () => {
      await keepingStorage(target, rel, () => bringBackFile(rel));
      const own = basename(rel) === '.git' && (await bringBackDataOfTree(target, rel, newRepositories));
      if (own) marked.push(relative(folder, join(own, 'HEAD')));
    });
  const repositoryOf = repositoryAmong(point.repositories);
  /** Repositories that were missing as a whole. */
  const whole: string[] = [];
  for (const difference of besides) {
    const { rel } = difference;
    if (settings.has(rel)) continue;
    await forEachFile([rel], async () => {
      const isWhole = repositoryOf(rel) === rel && !(await isThere(join(folder, rel)));
      await bringBackOther(target, difference, !agreed);
      if (isWhole) whole.push(rel);
      done.came_back++;
      done.restored++;
    });
  }
  for (const rel of (await renameBack(target, left).catch(tell('a renamed folder stays'))) ?? [])
    await removeEmptiedFolders(target, rel);
  // the owner may have kept something in these folders
  const lost = left.size ? lostPart(target, await lostSince(target), newer) : {};
  const names = touched.map(({ rel }) => rel);
  await unstage({
    hasFile: (place) => names.includes(relative(folder, place)),
    hasList: (data) => marked.includes(relative(folder, join(data, 'HEAD'))),
  }).catch(({ message }: Error) => void failed.push(`.git: ${message}`));
  const ignored = await ignoreAsSaved(target, names).catch(({ message }: Error): ChangedMark[] => {
    failed.push(`.git: ${message}`);
    return [];
  });
  await fewAtOnce(MOST_AT_ONCE, touched, async ({ rel, now }) => {
    if (now) await flushFile(join(folder, rel)).catch(tell(`${rel} may not outlast a power cut`));
  });
  failed.push(...(await settleFolders(target, (rel) => agreed?.get(rel)?.keep === true)));

  const restored_at = new Date().toISOString();
  await changePoint(point.id, (saved) => ({ ...saved, restored_at })).catch(tell('a restore was not noted'));
  await noteTouched();
  const namesIn = async (rel: string) => ['HEAD', 'config', ...(await hooksAndInfo(join(folder, rel)))];
  const inWhole = await mapFewAtOnce(MOST_AT_ONCE, whole, async (rel) =>
    (await namesIn(rel)).map((name) => join(rel, name)),
  );
  // records the marks of restored links, folders and permissions. Otherwise these would later count as the owner's
  // changes
  const ofOthers = marked.filter(
    (rel) =>
      !ownModes.has(rel) &&
      (repositoryOf(rel) ||
        besides.some((other) => other.rel === rel) ||
        // a link may have been where the file is now
        !touched.some(
          ({ was, now, ...file }) =>
            file.rel === rel && was?.size !== now?.size && (was !== null || !seen.get(rel)),
        )),
  );
  const marks = await mapFewAtOnce(
    MOST_AT_ONCE,
    [...ofOthers, ...inWhole.flat()],
    async (rel): Promise<[string, string]> => [rel, await markAt(folder, rel, Boolean(repositoryOf(rel)))],
  );
  // these can be removed again when the owner undoes this restore; a `.git` file only leads to commits elsewhere
  const repositories = [...marked.filter((rel) => settings.has(rel) && repositoryOf(rel) === rel), ...whole];
  const retouched: Retouched[] = [];
  for (const { rel, was, now } of touched)
    if (now && isSameState(was, now)) {
      const found = await lstat(join(folder, rel)).catch(() => undefined);
      if (found) retouched.push([rel, found.ctimeMs]);
    }
  if (marks.length) await noteChanges({ folder, ...who, files: [], marks, repositories, retouched });
  // only the change time shows whether a file was changed of which the restore point has no copy
  const renewed: Renewed[] = [];
  for (const rel of movedBack) {
    const copy = newer.get(rel);
    const found = copy && !(await isThere(copy)) ? lookAt(join(folder, rel)) : undefined;
    if (found) renewed.push([rel, found.mtimeMs, found.ctimeMs]);
  }
  if (renewed.length) await noteChanges({ folder, owner_id: '', conversation_id: '', renewed, files: [] });
  // noted like an agent's changes: in a checkout that the restore hasn't changed otherwise, the owner's work still counts
  // as the owner's
  const kept = ignored.filter(([rel]) => !marked.includes(rel));
  if (kept.length)
    await noteChanges({ folder, owner_id: point.owner_id, conversation_id: '', files: [], marks: kept });
  const cameBack = touched.flatMap(({ rel, now }) => (now && differs.has(rel) ? rel : []));
  await reconnectOthers(cameBack.map((rel) => join(folder, rel)));
  const open_anew = await toOpenAnew(
    folder,
    cameBack.filter((rel) => !movedBack.has(rel)),
  );
  const lack_rights = await withoutRights(target, cameBack);
  const elsewhere = await changedBeside(
    target,
    touched.flatMap(({ rel }) => (differs.has(rel) ? rel : [])),
  ).catch(tell('files changed in other folders may not be named'));
  const removed_files = uncoveredPart(removed.sort());
  return {
    ok: failed.length === 0,
    id: point.id,
    folder,
    ...done,
    removed: removed.length,
    ...(removed_files && { removed_files }),
    ...plan,
    ...lost,
    failed: failed.slice(0, 10),
    failed_count: failed.length,
    changed: changed.slice(0, 10),
    changed_count: changed.length,
    ...(open_anew && { open_anew }),
    ...(lack_rights && { lack_rights }),
    ...(elsewhere && { changed_elsewhere: elsewhere }),
  };
}

/**
 * Takes a new restore point, to undo this restore. Needed even for an undo: the owner may have worked since. But a
 * restore that was cut off continues with its `earlier` one: in the half restored folder, moved files may be at neither
 * place. Undefined if the folder couldn't be saved.
 */
async function undoPointFor({ point, folder }: Restorable, earlier = ''): Promise<Checkpoint | undefined> {
  await addCopied(earlier);
  const taken =
    (await readPoint(earlier)) ??
    (await takePoint({
      folder,
      reason: undoOf(point.id),
      runId: `restore_${point.id}`,
      ownerId: point.owner_id,
      ...(point.only && { only: point.only }),
    }));
  if (!taken.covered && !taken.rest?.length) return undefined;
  return withBroughtBack(taken, allOf(point));
}

const allOf = ({ manifest = [], links = [] }: Checkpoint) => [...manifest, ...links.map(({ rel }) => rel)];

async function withBroughtBack(undoPoint: Checkpoint, rels: Iterable<string>): Promise<Checkpoint> {
  // includes links, because a link may now stand in a file's place
  const known = new Set([...allOf(undoPoint), ...(undoPoint.brought_back ?? [])]);
  const more = [...rels].filter((rel) => !known.has(rel));
  if (!more.length) return undoPoint;
  return writePoint({ ...undoPoint, brought_back: [...(undoPoint.brought_back ?? []), ...more] });
}

function refuseClosable(way: WayBack | undefined): asserts way is Exclude<WayBack, object> | undefined {
  if (typeof way === 'object') throw new Error(`open in ${way.closeFirst.join(', ')}`);
}

async function refuseLinks(folder: string, rel: string) {
  if (!(await liesBehindLink(folder, rel))) return;
  throw new Error(isInside(dirname(join(folder, rel)), folder) ? 'behind a link' : 'outside the folder');
}

/**
 * Whether a file's time, mode and group are as saved, as far as this account can set them: of another account's file, it
 * can't set any. Only for files whose content isn't to change. False also if the file can't be looked at: its restore then
 * tells why.
 */
async function isAsSaved({ point, folder }: Restorable, rel: string): Promise<boolean> {
  const [present, saved] = [lookAt(join(folder, rel)), await stat(savedCopy(point.id, rel))];
  if (!present?.isFile()) return false;
  const isSame = isOwnedSo(ownedAs(point, rel, saved), present) && isSameTime(present, saved);
  return (isSame || !mayDate(join(folder, rel), present)) && !(await liesBehindLink(folder, rel));
}

interface HowBack {
  copy: string;
  undoCopy: string | undefined;
  /** The mode that the file gets instead of the saved one. */
  mode: number | undefined;
  /**
   * The present file's tags, if the owner may have given them to it since the latest change by an agent: they stay although
   * its content is replaced. Otherwise an agent may have put another photo in its place.
   */
  tags: Attributes;
  /** True if new files may inherit an access list from their folder, although the saved file may have had none. */
  inheritsList: boolean;
  /**
   * Whether the owner was told that the file is restored. If it is the same as the saved one, it was listed because a
   * program had replaced it with a hard link to an equal file, or had changed its tags.
   */
  isListed: boolean;
}

const ownedWith = (owned: Owned, mode = owned.mode): Owned => ({ ...owned, mode });

/**
 * Restores a file. Returns whether more than its time was restored. A file that is as saved isn't touched: programs
 * that have it open notice nothing, and hard links stay, except those that an agent's program has made.
 */
async function restoreFile(
  { point, folder }: Restorable,
  rel: string,
  { copy, undoCopy, mode, tags, inheritsList, isListed }: HowBack,
) {
  const path = join(folder, rel);
  const saved = await stat(copy);
  const present = await unlessMissing(lstat(path));
  const hasSameBytes =
    present?.isFile() && present.size === saved.size && (await compareBytes(path, copy)) === 'same';
  // somebody has saved it since the restore was planned: only its date or permissions were to change
  if (!isListed && !hasSameBytes) throw new ChangedSince(path);
  const owned = ownedWith(ownedAs(point, rel, saved), mode);
  const hasSamePermissions = present !== undefined && isOwnedSo(owned, present);
  if (hasSameBytes && hasSamePermissions && isSameTime(present, saved) && !isListed) return false;
  // a new repository may stand where a submodule's `.git` file was; any other folder must be empty
  if (present?.isDirectory()) await (point.history?.includes(rel) ? discard(path) : rmdir(path));
  await makeFolder(point, dirname(path));
  const whenReady = hasSameBytes ? undefined : () => recycleUnlessHeld(path, undoCopy);
  await atomicCopy(copy, path, whenReady, { flushes: false });
  const attributes = { ...noted(point.attributes, rel), ...(!hasSameBytes && tags) };
  if (Object.keys(attributes).length || inheritsList) await giveAttributes(path, attributes);
  await giveTo(path, owned, attributes);
  return !hasSameBytes || !hasSamePermissions;
}

/** Moves the locks of a renamed file after it: a program deletes them beside the name by which it knows the file. */
async function moveLocks(from: string, to: string) {
  for (const { name } of dirname(from) === dirname(to) ? [] : await entriesOf(dirname(from)))
    if (SIGN_OF_USE.test(name) && name.includes(basename(to)))
      replaceVersion(join(dirname(from), name), join(dirname(to), name), undefined);
}

async function restoreRights(
  { point, folder }: Restorable,
  rel: string,
  { copy, mode }: Pick<HowBack, 'copy' | 'mode'>,
) {
  const saved = await unlessMissing(stat(copy));
  if (!saved) return; // the restore point lacks the file, which now has its old name and still has its rights
  await giveTo(join(folder, rel), ownedWith(ownedAs(point, rel, saved), mode), noted(point.attributes, rel));
}

/** Overwrites a file that a program has open; the program goes on with the saved content. */
async function restoreOpenFile(
  { point, folder }: Restorable,
  rel: string,
  { copy, version, undoCopy, mode }: HowBack & { version: string | false },
) {
  const path = join(folder, rel);
  if (!undoCopy || !(await isThere(undoCopy))) throw new Error('its present version could not be kept');
  if (version) await restoreInUse(copy, path, laterCopy(point.id), version);
  else await writeInPlace(copy, path);
  const [present, saved] = [await lstat(path), await stat(copy)];
  const owned = ownedWith(ownedAs(point, rel, saved), mode);
  // not called without need, since only the file's owner may change the mode
  if (!isOwnedSo(owned, present)) await chmod(path, modeBack(owned, present));
}

/**
 * Moves a file's present version to the recycle bin if the undo's restore point lacks it, because the file was too
 * large or has only just been saved.
 */
async function recycleUnlessHeld(path: string, undoCopy: string | undefined) {
  const present = await unlessMissing(lstat(path));
  if (!present?.isFile()) return;
  const held = undoCopy ? await unlessMissing(stat(undoCopy)) : undefined;
  if (held?.size === present.size && isSameTime(held, present)) return;
  if (!(await recycle(path))) throw new Error('its present version could not be kept');
}

/** Removes the folders that came with a new file, if they are empty, except those in `kept`. */
async function removeEmptiedFolders({ point, folder }: Restorable, rel: string, kept = new Set<string>()) {
  for (let parent = dirname(rel); parent !== dirname(parent) && !kept.has(parent); parent = dirname(parent)) {
    try {
      const { birthtimeMs } = await stat(join(folder, parent));
      // older restore points don't list folders. Then the birth time decides, although a renamed folder keeps its own
      if (point.folders ? await wasThere(point, parent) : !isSince(point, birthtimeMs)) return;
      const path = join(folder, parent);
      await inOpenFolder(dirname(path), () => rmdir(path));
    } catch {
      return;
    }
  }
}

/** The restored files that had `CAPABILITIES` when they were saved, and haven't got them back. */
async function withoutRights({ point, folder }: Restorable, rels: string[]): Promise<Uncovered | undefined> {
  const saved = (rel: string) => noted(point.attributes, rel)?.[CAPABILITIES];
  const had = rels.filter(saved);
  const present = had.length ? await attributesOf(had.map((rel) => join(folder, rel))) : new Map();
  return uncoveredPart(had.filter((rel) => present.get(join(folder, rel))?.[CAPABILITIES] !== saved(rel)));
}

function tell(what: string) {
  return (failure: Error): undefined => void console.error(`${what}: ${failure.message}`);
}
