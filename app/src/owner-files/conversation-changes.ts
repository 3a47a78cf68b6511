/**
 * The files that a conversation changed. The activity log has what its agent wrote. What the agent's programs changed
 * is found by comparing folders.
 */
import { basename, dirname, join } from 'node:path';
import { sha256File } from '../foundation/file-digest.ts';
import { existsSync, lstat, onDisk, rmdir, symlink } from '../foundation/exact-names.ts';
import {
  ACCESS_LIST,
  attributesOf,
  giveAttributes,
  modeWithout,
  type Attributes,
} from '../foundation/file-attributes.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { ChangedSince } from '../foundation/known-replace.ts';
import { diffLines } from '../foundation/line-difference.ts';
import { numberedName } from '../foundation/numbered-name.ts';
import { ownersWriters, refuseIfOpen, refuseWhileOpen } from '../foundation/programs-using-files.ts';
import { exactPlace, pathBelow } from '../foundation/real-path.ts';
import { loadText, textBeside, type TextFile } from '../foundation/text-file.ts';
import { cut } from '../shared/cut.ts';
import type { DiffHunk } from '../shared/line-diff.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import type {
  Discarded,
  WorkChange,
  WorkChanges,
  WorkDifference,
  WorkUndone,
} from '../shared/records/work.ts';
import * as log from './activity-log.ts';
import { foldJournals, isDatabase } from './databases.ts';
import { discard } from './discard.ts';
import { fileSetOf } from './file-sets.ts';
import { bringBackFoldersAbove } from './folder-permissions.ts';
import { markAt, modeIn } from './marks.ts';
import { writeAsOwner } from './owners-write.ts';
import { giveTo, isOwnedSo, showsNoMore } from './other-owners.ts';
import { movedFromUnsaved } from './owners-changes.ts';
import { lostRefs } from './lost-refs.ts';
import { haveMovedLines } from './moved-lines.ts';
import { inTurn, placeOf, workingFolder, type Whose } from './place-record.ts';
import { isInClosedCopy } from './private-copy.ts';
import { allPoints, noted, ownedAs, pointHolding, savedAt, savedCopy } from './point-store.ts';
import { compareBytes, isAwayFrom, isSameDatabase, restorable } from './restore-plan.ts';
import * as points from './restore-points.ts';
import {
  changesSince,
  isSameState,
  isStill,
  noteChanges,
  stateNow,
  type FileState,
  type LostRefs,
  type StepChanges,
} from './step-changes.ts';
import { catchUp } from './step-watch.ts';
import { refusal } from './undoable-write.ts';
import { NOTES } from './work-brief.ts';

const MODE = 0o7777;
const MOST = { files: 300, lines: 4000, lineLength: 2000 };

interface ChangedFile {
  /** What calls name this change by: the path, unless another file has the name by now. */
  id: string;
  /** The path as the agent named it. */
  path: string;
  /** The file's real path when it was changed: one file may have been written under two names. */
  place: string;
  created: boolean;
  /** The path of a copy of the file from before the first change; empty if there is no copy. */
  before: string;
  /** The ids of the activity log's rows about writes to this file, the oldest first. */
  rowIds: string[];
  /** A program changed the file too, so undoing the log's rows isn't enough. */
  byProgram: boolean;
  /** The id of a restore point from before the first change, if it was a program's. */
  point?: string | undefined;
  /** The state after the latest change: the digest of a write, or what a comparison of the folder found. */
  left: string | FileState;
  /** What all changes left, the latest too: a restore may bring back any of these versions. */
  versions: (string | FileState)[];
  /** The state before the latest change. */
  was: string | FileState;
  /** The state before the first change. Known even when the restore point with the copy `before` has been deleted. */
  first: string | FileState;
  /** The owner may have changed the file while a program ran. */
  doubtful: boolean;
  /** A program had the file open when an agent deleted or replaced it. */
  wasOpen: boolean;
  /** The path of a copy with what the owner wrote between the conversation's changes, if there is one. */
  owners?: string;
  /** `before` is the copy `owners`, so an undo may leave earlier changes of the conversation in place. */
  isPart?: true;
  /** When the conversation last changed the file, in milliseconds since 1970. */
  at: number;
  /** The change to another file that had the same name before. */
  beneath?: ChangedFile | undefined;
  /** An agent deleted the file or moved it away, and another file has its name by now. */
  isBeneath?: true;
}

interface Change extends Omit<ChangedFile, 'id' | 'rowIds' | 'byProgram' | 'first' | 'versions'> {
  /** An agent's write, by its id in the activity log; a program that an agent ran; or the owner's undo or restore. */
  by: { row: string } | 'program' | 'owner';
  /** Set if this change has undone all earlier changes of the conversation to the file. */
  undone?: boolean;
}

export async function changes(whose: Whose): Promise<WorkChanges> {
  const folder = workingFolder(placeOf(whose));
  const files: WorkChange[] = [];
  let more = false;
  for (const known of await changedFiles(whose)) {
    if (folder && known.place === join(folder, NOTES)) continue;
    const file = await asOwnerHadIt(known);
    const { status, added, removed, binary, unknown, same } = await compare(file);
    if (same || (file.created && status === 'deleted')) continue;
    more = files.length === MOST.files;
    if (more) break;
    const name = (folder && pathBelow(folder, file.place)) || file.path;
    const others = !(await isAsLeft(file)) ? 'since' : file.doubtful ? 'beside' : '';
    const { id, path } = file;
    files.push({ id, path, name, status, added, removed, binary, unknown, others });
  }
  for (const [path, lost] of await lostRefs(whose)) {
    const { removed } = linesOf(lost);
    const name = (folder && pathBelow(folder, path)) || path;
    const unknown = lost.some(({ point }) => !point);
    const plain = { status: 'changed', added: 0, binary: false, others: '' } as const;
    files.push({ id: path, path, name, removed, unknown, ...plain });
  }
  files.sort((a, b) => a.name.localeCompare(b.name));
  const sumOf = (lines: 'added' | 'removed') => files.reduce((sum, file) => sum + file[lines], 0);
  return { folder, files, more, added: sumOf('added'), removed: sumOf('removed') };
}

/** The changed lines of a file, by the id of its change or its path; null if the conversation didn't change the file. */
export async function difference(whose: Whose, id: string): Promise<WorkDifference | null> {
  const lost = (await lostRefs(whose)).get(id);
  if (lost) return { ...linesOf(lost), ...shownPart(linesOf(lost).hunks) };
  const file = await changedFile(whose, id);
  if (!file) return null;
  const compared = await compare(file);
  return { ...compared, ...shownPart(compared.hunks) };
}

/**
 * Restores the file as it was before this conversation; with `force` even if the owner may have changed it since. If
 * another file has its name by now, both stay.
 */
export function undo(whose: Whose, id: string, { force = false } = {}): Promise<WorkUndone> {
  return inTurn(whose, async () => {
    const lost = (await lostRefs(whose)).get(id);
    if (lost) return undoLost(id, lost, force);
    const file = await changedFile(whose, id);
    if (!file) return refusal('not_found');
    const point = await pointHolding(file.before);
    if (point && isAwayFrom(point, file.place)) return refusal('disk_away');
    const isTaken = await isNameTaken(file);
    if (isTaken && !force) return refusal('changed_since');
    if (file.isBeneath || isTaken) return undoBeside(file, whose);
    if (!force && (await hasMovedLines(file, whose))) return { ok: false, reason: 'changed_beside' };
    const undoing = file.byProgram ? undoAtOnce(file, whose, force) : undoRows(file, force);
    const answer = await undoing.catch((failure: unknown) => {
      if (failure instanceof ChangedSince) return refusal('changed_since');
      throw failure;
    });
    if (answer.ok) await takeBackLink(file, whose);
    if (answer.ok) await takeBackRights(file, whose);
    return answer;
  });
}

/** Whether the file has lines from others that the owner has changed since: without it, the lines would be in neither. */
async function hasMovedLines(file: ChangedFile, whose: Whose): Promise<boolean> {
  const staying: ChangedFile[] = [];
  for (const other of await changedFiles(whose))
    if (other.place !== file.place && other.before && !(await isAsLeft(other))) staying.push(other);
  const versionsOf = ({ place, before }: ChangedFile) => ({ present: place, saved: before });
  return (await haveMovedLines([versionsOf(file)], staying.map(versionsOf))).length > 0;
}

/** Whether a folder or link has the name of a deleted file by now. An empty folder is removed to make room. */
async function isNameTaken({ place, created, isBeneath }: ChangedFile): Promise<boolean> {
  return !created && !isBeneath && (await isOther(place)) && !(await isDone(rmdir(place)));
}

/** Whether something else than a file is at the path. */
async function isOther(place: string): Promise<boolean> {
  const found = await unlessMissing(lstat(place));
  return found !== undefined && !found.isFile();
}

/** The branches, tags and stashes that a repository lost, as if each were a deleted line of a file. */
function linesOf(lost: LostRefs[]): Omit<WorkDifference, 'cut'> {
  const all = new Set(lost.flatMap(({ lines }) => lines));
  const plain = { status: 'changed', unknown: false, binary: false, same: false } as const;
  return { ...plain, ...diffLines([...all, ''].join('\n'), '') };
}

/** Brings back branches, tags and stashes; all that the repository has got since stays. */
async function undoLost(path: string, lost: LostRefs[], force: boolean): Promise<WorkUndone> {
  let answer: WorkUndone = refusal('backup_gone');
  for (const id of new Set(lost.map(({ point }) => point))) {
    const target = id ? await restorable(id) : undefined;
    if (!target || 'reason' in target) continue;
    const repository = pathBelow(target.folder, path);
    answer = await undoFromPoint(path, { id, isWanted: (rel) => rel === repository }, force);
    if (!answer.ok) break;
  }
  return answer;
}

/** Puts back the link that stood in the place of a new file: `sed -i`, for example, replaces a link by a file. */
async function takeBackLink({ place, created }: ChangedFile, { owner, conversation }: Whose) {
  if (!created || (await isThere(place))) return;
  const steps = await changesSince(0, (step) => step.conversation_id === conversation);
  const [target] = steps.flatMap(({ folder, marks = [] }) =>
    marks.flatMap(([rel, , was]) => (join(folder, rel) === place ? (was ?? '') : [])),
  );
  if (!target || modeIn(target) !== undefined) return; // a folder or a file
  await symlink(target, place);
  await noteChanges({
    folder: dirname(place),
    owner_id: owner,
    files: [],
    marks: [[basename(place), target]],
  });
}

/**
 * Gives a file its former mode, unless the owner has closed the file to others or made it executable since. If an agent
 * has put a new file in the place of a colleague's, as `mv` does, that gets the former account and group too.
 */
async function takeBackRights({ place, before }: ChangedFile, { owner, conversation }: Whose) {
  const earlier = before ? await unlessMissing(lstat(before)) : undefined;
  const present = await unlessMissing(lstat(place));
  if (!earlier || !present?.isFile()) return;
  const steps = await changesSince(0, (step) => step.conversation_id === conversation);
  const given = steps.flatMap(({ folder, marks = [] }) =>
    marks.flatMap(([rel, mark]) => (join(folder, rel) === place ? mark : [])),
  );
  const last = given.at(-1);
  const isAgents = last !== undefined && modeIn(last) === (present.mode & MODE);
  const staysSo = !isAgents && showsNoMore(present.mode, earlier.mode);
  const mode = staysSo ? present.mode : earlier.mode;
  const isAgentsFile = last === '' || last?.endsWith(` ${present.uid} ${present.gid}`);
  const point = isAgentsFile ? await pointHolding(before) : undefined;
  const saved = point && pathBelow(point.folder, place);
  const owned = saved ? { ...ownedAs(point, saved, earlier), mode } : { mode };
  if (isOwnedSo(owned, present)) return;
  const { [ACCESS_LIST]: shared } = (await attributesOf([place])).get(place) ?? {};
  // the agent's edit has put the colleague whose file it was on an access list, and this mode would close it to them
  if (!saved && shared && isOwnedSo(owned, { ...present, mode: modeWithout(shared, present.mode) })) return;
  const attributes = saved ? noted(point?.attributes, saved) : undefined;
  const list = isAgents && attributes?.[ACCESS_LIST];
  // without the list, the mode would give the file's group what only the accounts on the list could do
  if (list) await giveAttributes(place, { ...(await attributesOf([place])).get(place), [ACCESS_LIST]: list });
  await giveTo(place, owned, attributes);
  const [folder, rel] = [dirname(place), basename(place)];
  await noteChanges({ folder, owner_id: owner, files: [], marks: [[rel, await markAt(folder, rel, false)]] });
}

/** Undoes the writes to a file, the newest first: a write can't be undone while a later one is in place. */
async function undoRows({ rowIds }: ChangedFile, force: boolean) {
  let answer = refusal('nothing_to_undo');
  for (const id of rowIds.toReversed()) {
    answer = await log.undo(id, { force });
    if (!answer.ok) break;
  }
  return answer;
}

/** Restores the version from before the first change. The replaced version stays in the backups or the recycle bin. */
async function undoAtOnce(file: ChangedFile, whose: Whose, force: boolean): Promise<WorkUndone> {
  const { owner, conversation } = whose;
  const { place, created, before } = file;
  if (exactPlace(place) !== place) return refusal('changed_since');
  const replaces = await sha256File(place);
  if (!force && !(await isAsLeft(file))) return refusal('changed_since');
  if (!force && file.doubtful) return { ok: false, reason: 'changed_beside' };
  const saved = savedAt(before);
  if (saved && (await isDatabase(before)))
    return undoFromPoint(place, { id: saved.id, isWanted: (rel) => rel === saved.rel }, true);
  const fileSet = (await isDatabase(before)) ? undefined : await savedFileSet(file, whose);
  if (fileSet) return undoFromPoint(place, fileSet, force);
  const was = await stateNow(place);
  let discarded: Discarded | undefined;
  if (created) {
    // the file may be one of the owner's that the agent only moved
    if (await (await movedFromUnsaved(0))(place)) return refusal('nothing_to_undo');
    await refuseIfOpen(place);
    discarded = await discard(place);
  } else if (!before) return refusal('nothing_to_undo');
  else if (!existsSync(before)) return refusal('backup_gone');
  else {
    // a program may still be writing to the deleted or replaced file, and its text would be lost; when the program has
    // closed the file, `before` has all of the text
    if (!was || file.wasOpen) refuseWhileOpen(place, await ownersWriters([place], { isDeleted: true }));
    const point = await pointHolding(before);
    const rel = point && pathBelow(point.folder, place);
    if (rel) await bringBackFoldersAbove({ point, folder: point.folder }, rel);
    await foldJournals(before);
    const row = { owner_id: owner, answer: 'undo' };
    // a database's file changes once more, as its backup also needs what its journals hold
    await foldJournals(place);
    const known = (await isDatabase(place)) ? await sha256File(place) : replaces;
    await writeAsOwner({ source: before, target: place, replaces: known, keepsTime: true, row });
    const attributes = (rel && noted(point?.attributes, rel)) || {};
    // a new file gets an access list from its folder, which may let others in
    if (!was) await giveAttributes(place, attributes);
    else await giveLostTags(place, attributes);
  }
  const now = await stateNow(place);
  const change = { rel: basename(place), was, now, ...(!file.isPart && { undone: conversation }) };
  await noteChanges({ folder: dirname(place), owner_id: owner, files: [change] });
  return { ok: true, saved_path: place, ...(discarded && { discarded }) };
}

const isDone = (work: Promise<void>) =>
  work.then(
    () => true,
    () => false,
  );

/** Saves the earlier version under a free name, such as "prices (2).csv", since another file has its own by now. */
async function undoBeside({ place, before, at }: ChangedFile, { owner }: Whose): Promise<WorkUndone> {
  if (!existsSync(before)) return refusal('backup_gone');
  let count = 2;
  while (existsSync(numberedName(place, count))) count++;
  const target = numberedName(place, count);
  await foldJournals(before);
  await writeAsOwner({ source: before, target, keepsTime: true, row: { owner_id: owner, answer: 'undo' } });
  await noteChanges({
    folder: dirname(place),
    owner_id: owner,
    saved_beside: [basename(place), at, basename(target)],
    files: [],
  });
  return { ok: true, saved_path: target };
}

/** Programs such as `sed -i` put a new file in the old one's place, without its tags. The owner's newer tags stay. */
async function giveLostTags(place: string, saved: Attributes) {
  const tags = Object.entries(saved).filter(([name]) => name.startsWith('user.'));
  if (!tags.length) return;
  const present = (await attributesOf([place])).get(place);
  await giveAttributes(place, { ...Object.fromEntries(tags), ...present });
}

interface PartOfPoint {
  id: string;
  isWanted(rel: string): boolean;
}

/** Finds the set of inseparable files, such as a database's, to which a file belongs, and a restore point with it. */
async function savedFileSet(file: ChangedFile, whose: Whose): Promise<PartOfPoint | undefined> {
  const { place, was } = file;
  const ids: string[] = [];
  // `before` is in no restore point if a program has gone on writing to the deleted file
  if (was && isState(was) && !savedAt(file.before))
    for (const { id, folder } of await allPoints())
      if (isSameState(await stateNow(savedCopy(id, pathBelow(folder, place))), was)) ids.push(id);
  // a new file of the set is in no restore point either, but others of the set may be
  const changed = await changedFiles(whose);
  ids.push(...[file, ...changed].flatMap(({ before }) => savedAt(before)?.id ?? []), file.point ?? '');
  for (const id of new Set(ids)) {
    const target = await restorable(id);
    const rel = 'reason' in target ? '' : pathBelow(target.folder, place);
    if (!rel || 'reason' in target) continue;
    const present = changed.flatMap((other) => pathBelow(target.folder, other.place) || []);
    const belongsTo = fileSetOf([...target.point.manifest, ...present]);
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined) return { id, isWanted: (other) => belongsTo(other) === fileSet };
  }
  return undefined;
}

/**
 * Undoes changes by restoring a part of a restore point. Without `force`, nothing that the owner has changed since is
 * replaced. A database that programs have open is restored in place, or the owner is told which program to close.
 */
async function undoFromPoint(
  place: string,
  { id, isWanted }: PartOfPoint,
  force: boolean,
): Promise<WorkUndone> {
  const preview = await points.preview(id);
  if (!preview.ok) return refusal('backup_gone');
  const owners = preview.files.filter(({ rel, yours }) => yours && isWanted(rel));
  if (owners.some(({ yours }) => yours === 'yes') && !force) return refusal('changed_since');
  if (owners.length && !force) return { ok: false, reason: 'changed_beside' };
  const files = preview.files.map((file) => (isWanted(file.rel) ? file : { ...file, keep: true as const }));
  const result = await points.restore(id, files);
  if ('reason' in result) {
    if (result.reason !== 'in_use') return refusal('backup_gone');
    const programs = result.in_use.programs.join(', ');
    throw new Error(`${programs} has ${place} open. Close the file there, then try again.`);
  }
  if (result.changed_count) return refusal('changed_since');
  return result.ok ? { ok: true, saved_path: place } : refusal('io_error', result.failed[0]);
}

/** Whether the file is still as the agent left it. */
async function isAsLeft({ place, left, isBeneath }: ChangedFile): Promise<boolean> {
  if (isBeneath) return true;
  if (typeof left === 'string') return (await sha256File(place)) === left;
  return isStill(place, left);
}

async function changedFile(whose: Whose, id: string) {
  const files = await changedFiles(whose);
  const known = files.find((file) => file.id === id) ?? files.find((file) => file.place === id);
  return known && asOwnerHadIt(known);
}

async function changedFiles(whose: Whose): Promise<ChangedFile[]> {
  if (!whose.conversation) return []; // otherwise all of the log's rows without a conversation would be found
  await catchUp(whose.conversation);
  const all = [...(await writes(whose)), ...(await changesByPrograms(whose))].sort((a, b) => a.at - b.at);
  const filed = new Map<string, ChangedFile>();
  /** Files that the owner restored. If that restore is undone, the agent's changes are there again. */
  const takenBack = new Map<string, { file: ChangedFile; replaced: Change['was'] }>();
  for (const { by, was, ...change } of all) {
    const { place, left, at, doubtful, wasOpen } = change;
    const known = filed.get(place);
    if (by === 'owner') {
      const earlier = takenBack.get(place);
      let back = known;
      while (back && !change.undone && !(await isBack(back, left))) back = back.beneath;
      if (known && back) {
        if (back.beneath) filed.set(place, back.beneath);
        else filed.delete(place);
        known.versions.push(...(earlier?.file.versions ?? []));
        takenBack.set(place, { file: known, replaced: was });
      } else if (known) {
        // if another conversation's change was undone, the file may have what the owner wrote before that change
        if (await isVersion({ was, before: change.before }, known.left)) known.left = left;
      } else if (earlier && (isSameWas(earlier.replaced, left) || (await wasLeftSo(earlier.file, left))))
        // the activity log can't undo its rows a second time
        filed.set(place, Object.assign(earlier.file, { left, byProgram: true }));
      continue;
    }
    // if one work folder lies inside another, both record the same change
    const isAgain =
      known &&
      isState(left) &&
      isState(known.left) &&
      isSameState(left, known.left) &&
      isSameWas(was, known.was);
    const isOn = !known || isAgain || (await isVersion({ was, before: change.before }, known.left));
    // the owner may have made a new file under the name of one that the agent had moved away
    const isAnother = known?.left === null && was && !isSameWas(known.was, was);
    const owners = isOn ? known?.owners : change.before;
    // an agent had made or moved the file here, and has now deleted or replaced what the owner wrote into it since
    const hadOwnersWork = known?.created && (left === null ? owners || !isOn : change.before && !isOn);
    const isFirst = !known || isAnother || hadOwnersWork;
    const file: ChangedFile = isFirst
      ? { ...change, id: change.path, was, first: was, versions: [], rowIds: [], byProgram: false }
      : Object.assign(known, { owners });
    if (isAnother) file.beneath = known;
    if (hadOwnersWork) Object.assign(file, { created: false, before: owners });
    if (by === 'program') file.byProgram = true;
    else file.rowIds.push(by.row);
    file.versions.push(left);
    const isDoubtful = file.doubtful || doubtful || !(isOn || isFirst);
    const latest = { left, was, at, doubtful: isDoubtful, wasOpen: file.wasOpen || wasOpen };
    filed.set(place, Object.assign(file, latest));
  }
  const isSaved = await savedBeside(whose);
  return [...filed.values()]
    .flatMap((file) => [file, ...allBeneath(file)])
    .filter((file) => !isInClosedCopy(file.place) && !isSaved(file));
}

/** The changes to files that had this name before. Those that the agent itself had made aren't worth a row. */
function allBeneath({ beneath }: ChangedFile): ChangedFile[] {
  if (!beneath) return [];
  const id = `${beneath.path}//${beneath.at}`;
  const own = beneath.created && !beneath.owners ? [] : [{ ...beneath, id, isBeneath: true as const }];
  return [...own, ...allBeneath(beneath)];
}

/**
 * Returns a test: whether the owner has saved a file under another name because its own was taken, and hasn't undone
 * that.
 */
async function savedBeside({ owner }: Whose): Promise<(file: ChangedFile) => boolean> {
  const isOwners = (step: Pick<StepChanges, 'owner_id' | 'conversation_id'>) =>
    step.owner_id === owner && step.conversation_id === undefined;
  const [first] = await changesSince(0, (step) => isOwners(step) && step.saved_beside !== undefined);
  /** The files that were saved, by their new places. */
  const saved = new Map<string, string>();
  for (const { folder, saved_beside, files } of first ? await changesSince(first.at, isOwners) : []) {
    const [name = '', at = 0, copy = `${name} ${at}`] = saved_beside ?? [];
    if (saved_beside) saved.set(join(folder, copy), `${join(folder, name)} ${at}`);
    for (const { rel, now } of files) if (!now) saved.delete(join(folder, rel));
  }
  const all = new Set(saved.values());
  return ({ place, at }) => all.has(`${place} ${at}`);
}

/**
 * If the owner wrote between the conversation's changes, the file is compared with the owner's version, and an undo
 * restores that one. The owner isn't asked if an agent has put the file back as it was before, by `git checkout` for
 * example: then the present version has nothing of the owner's later work.
 */
async function asOwnerHadIt(file: ChangedFile): Promise<ChangedFile> {
  const { owners, created } = file;
  if (!owners || created || !existsSync(owners)) return file;
  const later = { ...file, before: owners, byProgram: true, isPart: true as const };
  if ((await compare(later)).same) return file; // the owner has brought that version back
  const isAsBefore = (await isAsLeft(file)) && (await compare(file)).same;
  return isAsBefore ? { ...later, doubtful: false } : later;
}

async function writes({ owner, conversation }: Whose): Promise<Change[]> {
  const rows = await log.newestRows(
    Infinity,
    ({ conversation_id, owner_id, saved_path, ...row }) =>
      conversation_id === conversation &&
      (!owner_id || owner_id === owner) &&
      log.mayHaveWritten(row) &&
      Boolean(saved_path),
  );
  const done = await Promise.all(rows.map(hasWritten));
  return rows.flatMap((row, index) => {
    const {
      saved_path: path = '',
      resolved_path,
      created_new,
      backup_path,
      sha256_before,
      sha256_after,
    } = row;
    if (!done[index]) return [];
    const write = {
      at: Date.parse(row.at),
      by: { row: row.id },
      path,
      place: resolved_path || path,
      created: created_new === true,
      before: backup_path ?? '',
      was: created_new ? null : (sha256_before ?? ''),
      left: sha256_after ?? '',
      doubtful: false,
      wasOpen: false,
    };
    if (!row.undone_at) return write;
    const { was: left, left: was } = write;
    return [write, { ...write, at: Date.parse(row.undone_at), by: 'owner' as const, before: '', was, left }];
  });
}

/** Whether an action has written its file. If the app was killed meanwhile, the file may still be as it was. */
const hasWritten = async ({ outcome_unknown, resolved_path = '', sha256_before = '' }: ActivityRow) =>
  !outcome_unknown || (await sha256File(resolved_path)) !== sha256_before;

async function changesByPrograms({ owner, conversation }: Whose): Promise<Change[]> {
  const all = await changesSince(
    0,
    ({ owner_id, conversation_id = conversation }) => owner_id === owner && conversation_id === conversation,
  );
  return all.flatMap(({ at, folder, conversation_id, point, beside = false, files }) =>
    files.map(({ rel, was, now, earlier = '', held, undone }) => ({
      at,
      point,
      by: conversation_id ? 'program' : 'owner',
      path: join(folder, rel),
      place: join(folder, rel),
      created: !was,
      before: earlier,
      was,
      left: now,
      doubtful: beside,
      wasOpen: Boolean(held),
      undone: undone === true || undone === conversation,
    })),
  );
}

const isState = (left: ChangedFile['left']): left is FileState => typeof left !== 'string';
const isSameWas = (a: ChangedFile['was'], b: ChangedFile['was']) =>
  isState(a) && isState(b) ? isSameState(a, b) : a === b;

/** Whether the file is again as it was before the conversation. Later changes are then the owner's. */
async function isBack({ created, before, first }: ChangedFile, now: string | FileState): Promise<boolean> {
  if (created) return !now;
  // another file may have the same size and date
  const digest = isState(now) && now?.digest && (await sha256File(before));
  if (digest) return digest === (now as FileState)?.digest;
  if (isSameWas(first, now)) return true;
  if (!before) return false;
  return isState(now) ? isSameState(await stateNow(before), now) : (await sha256File(before)) === now;
}

/** Whether a change replaced what the agent's last change had `left`. If not, the owner edited the file in between. */
async function isVersion({ was, before }: Pick<Change, 'was' | 'before'>, left: ChangedFile['left']) {
  if (!was || !left) return true; // the file was made anew, or its version wasn't recorded
  if (typeof was === 'string' && typeof left === 'string') return was === left;
  if (typeof was !== 'string' && typeof left !== 'string') return isSameState(was, left);
  if (!before || !existsSync(before)) return true;
  return typeof left === 'string'
    ? (await sha256File(before)) === left
    : isSameState(await stateNow(before), left);
}

/** Whether an agent had left the file as it is `now`, or for the agent's own writes as it is at present. */
async function wasLeftSo({ versions, place }: ChangedFile, now: string | FileState): Promise<boolean> {
  const digest = versions.some((left) => typeof left === 'string') && (await sha256File(place));
  return versions.some((left) =>
    isState(left) ? isState(now) && isSameState(left, now) : digest && left === digest,
  );
}

async function compare(file: ChangedFile): Promise<Omit<WorkDifference, 'cut'>> {
  const { created, before } = file;
  if (await isClosed(file.place)) {
    const status = created ? 'added' : 'changed';
    return { status, unknown: true, binary: false, same: false, added: 0, removed: 0, hunks: [] };
  }
  const place = file.isBeneath || (await isOther(file.place)) ? '' : file.place;
  const status = place && existsSync(place) ? (created ? 'added' : 'changed') : 'deleted';
  const plain = { status, unknown: false, binary: false, same: false, added: 0, removed: 0 } as const;
  if (!created && !existsSync(before)) return { ...plain, unknown: true, hunks: [] };

  const texts = await textsOf(created ? '' : before, place).catch(() => undefined);
  if (!texts && status === 'deleted') return { ...plain, binary: true, hunks: [] };
  if (!texts) {
    const point = await pointHolding(before);
    const isSame =
      (point && (await isSameDatabase(before, place, point.id))) ??
      (await compareBytes(before, place)) === 'same';
    const same = status === 'changed' && isSame;
    return { ...plain, binary: true, same, hunks: [] };
  }
  const lines = diffLines(...texts);
  // with other line ends no line differs, and yet a program on another system may not read the file any more
  const isSame = !lines.hunks.length && (await compareBytes(before, place)) !== 'changed';
  return { ...plain, ...lines, same: status === 'changed' && isSame };
}

/** Whether this account can't even see if a file is there, as in a folder that an agent's container has made for itself. */
const isClosed = (place: string) =>
  unlessMissing(lstat(place)).then(
    () => false,
    () => true,
  );

/** The texts of both versions. A missing file counts as an empty text. */
async function textsOf(...paths: [before: string, now: string]): Promise<[string, string]> {
  const load = async (path: string) => (path ? unlessMissing(loadText(onDisk(path))) : undefined);
  const [before, now] = await Promise.all([load(paths[0]), load(paths[1])]);
  const beside = (file: TextFile | undefined, other = file) =>
    file && other ? textBeside(file, other.encoding) : '';
  return [beside(before, now), beside(now, before)];
}

function shownPart(all: DiffHunk[]): Pick<WorkDifference, 'hunks' | 'cut'> {
  const hunks: DiffHunk[] = [];
  let left = MOST.lines;
  for (const hunk of all) {
    if (!left) break;
    const lines = hunk.lines
      .slice(0, left)
      .map((line) => ({ ...line, text: cut(line.text, MOST.lineLength) }));
    hunks.push({ ...hunk, lines });
    left -= lines.length;
  }
  return { hunks, cut: !left };
}
