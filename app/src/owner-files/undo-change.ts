/** Undoes what a conversation has done to a file, a branch, a tag or a stash. */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { existsSync, lstat, rmdir, symlink } from '../foundation/exact-names.ts';
import {
  ACCESS_LIST,
  attributesOf,
  giveAttributes,
  holdsAttributes,
  modeWithout,
  tagsAmong,
  type Attributes,
} from '../foundation/file-attributes.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { keepingDisks } from '../foundation/kept-disks.ts';
import { ChangedSince } from '../foundation/known-replace.ts';
import { numberedName } from '../foundation/numbered-name.ts';
import {
  hasLock,
  ownersWriters,
  refuseWhileOpen,
  writersOfDeleted,
} from '../foundation/programs-using-files.ts';
import { exactPlace, pathBelow } from '../foundation/real-path.ts';
import { MOST_NAMED, type Uncovered } from '../shared/records/restore.ts';
import type { Discarded, WorkUndone } from '../shared/records/work.ts';
import * as log from './activity-log.ts';
import { movedFromUnsaved, touchedLater } from './agents-changes.ts';
import {
  type ChangedFile,
  changedFiles,
  isAsLeft,
  isState,
  undoneFiles,
  versionsOf,
} from './changed-files.ts';
import { asOwnerHadIt, changedFile, isOther } from './changed-lines.ts';
import { differenceOf } from './conversation-changes.ts';
import { isLeftInFolder } from './copy-comparison.ts';
import { foldJournals, isDatabase } from './databases.ts';
import { hasEncryptedName } from './encrypted-names.ts';
import { restoredTogether } from './file-sets.ts';
import { placesOfHeld, reconnectOthers, writersOfMoved } from './files-in-use.ts';
import { bringBackFoldersAbove } from './folder-permissions.ts';
import { lostRefs } from './lost-refs.ts';
import { isOtherHistory, markAt, modeIn } from './marks.ts';
import { otherPlaceOf } from './moved-changes.ts';
import { isNeeded } from './needed-by-undo.ts';
import { giveTo, isOwnedSo, showsNoMore } from './other-owners.ts';
import { removeAsOwner, writeAsOwner } from './owners-write.ts';
import { inTurn, placeOf, type Whose } from './place-record.ts';
import { allPoints, noted, ownedAs, pointHolding, savedAt, savedCopy } from './point-store.ts';
import { otherCheckoutMark } from './repository-marks.ts';
import { isAwayFrom, restorable, whyAway } from './restorable.ts';
import { compareBytes } from './saved-file-state.ts';
import * as points from './restore-points.ts';
import { changesSince, isSameState, noteChanges, stateNow, type LostRefs } from './step-changes.ts';
import { refusal } from './undoable-write.ts';
import { lookAtStaged, trackAgain } from './undo-staging.ts';

const MODE = 0o7777;

/**
 * What can reverse a part of an undo: a row of the activity log, which can be undone too, or files of a restore point.
 */
type WayBack = { row: string } | { point: string; files: Set<string> };
type Undone = WorkUndone & { ways?: WayBack[] };

/** Maps the ids of undos since the app's start to what can reverse them. The activity log can reverse older undos. */
const waysBack = new Map<string, WayBack[]>();

/**
 * Restores the file as it was before this conversation; with `force` even if the owner may have changed it since. If
 * another file has its name by now, both stay.
 */
export async function undo(whose: Whose, id: string, { force = false } = {}): Promise<WorkUndone> {
  const undoId = randomUUID();
  const { ways, ...undone } = await inTurn(whose, () => undoInTurn(whose, id, { force, undoId }));
  if (!undone.ok) return undone;
  const place = placeOf(whose);
  const isLeft = place && (await isLeftInFolder(place, undone.saved_path));
  const answer = { ...undone, ...(isLeft && { left_in_folder: true as const }) };
  if (!ways?.length) return answer;
  waysBack.set(undoId, ways);
  return { ...answer, undo_id: undoId };
}

/** Takes an undo back, so that the agent's change is there again. What somebody has changed since stays. */
export function takeBackUndo(whose: Whose, undoId: string, { force = false } = {}): Promise<WorkUndone> {
  return inTurn(whose, async () => {
    const ways = waysBack.get(undoId);
    if (!force && (await mayLoseLast(undoId))) return { ok: false, reason: 'needed' };
    const undo_id = randomUUID();
    while (ways?.length) {
      const way = ways.at(-1)!;
      const { ways: _, ...answer }: Undone =
        'row' in way
          ? await log.undo(way.row, { undo_id })
          : await undoFromPoint('', { id: way.point, isWanted: (rel) => way.files.has(rel) }, false);
      if (!answer.ok) return answer;
      ways.pop();
      if (!ways.length) return { ...answer, ...(await undoneTogether(whose)) };
    }
    return refusal('already_undone');
  });
}

interface How {
  /** The owner insists, although something may be lost. */
  force: boolean;
  /** See `ActivityEntry`. */
  undoId: string;
  /** The other place of a moved file that only has to be renamed. */
  other?: string;
}

async function undoInTurn(whose: Whose, id: string, how: How): Promise<Undone> {
  const lost = (await lostRefs(whose)).get(id);
  if (lost) return undoLost(id, lost, how.force);
  const file = await changedFile(whose, id);
  if (!file) return refusal('not_found');
  const found = await otherPlaceOf(file, await changedFiles(whose));
  const other = found && (await asOwnerHadIt(found));
  const answer = other ? await undoMove(file, other, whose, how) : await undoOne(file, whose, how);
  if (!answer.ok) return answer;
  const others = await changedTogether(file, whose);
  if (!others.changed_together) await forgetStaged(file, whose);
  return { ...answer, ...others };
}

/**
 * Undoes a move, at whichever of its two places the owner wants to undo it. The file comes back to its old place first,
 * so that it is always somewhere. If the owner only wants it back there, it also stays at its new place if it has
 * changed since, is needed there, or a program has it open there.
 */
async function undoMove(file: ChangedFile, other: ChangedFile, whose: Whose, how: How): Promise<Undone> {
  const [from, to] = file.left === null ? [file, other] : [other, file];
  const isSure = how.force && to === file;
  const objection = isSure ? undefined : await objectionTo(to, from, whose, how);
  if (objection && to === file) return objection;
  const writers = await ownersWriters([to.place]);
  const isNew = !objection && to.created && to.byProgram && !(await isDatabase(to.place));
  // a program can go on with a file that only gets its old name back, if it had opened it by that name
  const knowsOldName = async () =>
    hasLock(to.place, from.at) || (await writersOfMoved(0)).some(({ place }) => place === to.place);
  const isOnlyRenamed =
    isNew &&
    (await compareBytes(from.before, to.place)) === 'same' &&
    (!writers.size || (await knowsOldName()));
  if (to === file && !isOnlyRenamed) refuseWhileOpen(to.place, writers);
  const goes = isOnlyRenamed || (!objection && !writers.size);
  const otherOf = ({ place }: ChangedFile) => (isOnlyRenamed ? { other: place } : {});
  const back = await undoOne(from, whose, { ...how, ...otherOf(to) });
  if (!back.ok || !goes) return back;
  const gone = await undoOne(to, whose, { ...how, force: true, ...otherOf(from) });
  if (!gone.ok) return to === file ? gone : back;
  const ways = [...(back.ways ?? []), ...(gone.ways ?? [])];
  return {
    ...gone,
    ...back,
    ...(to === file && { moved_back: true }),
    ...(isOnlyRenamed && { only_renamed: true }),
    ways,
  };
}

/** Why a moved file can't just be taken away from its new place. */
async function objectionTo(
  to: ChangedFile,
  from: ChangedFile,
  whose: Whose,
  { force }: How,
): Promise<Undone | undefined> {
  // what a program still wrote into the file, such as a till into its list, may come back with it
  const isSame = !(await isDatabase(to.place)) && (await compareBytes(from.before, to.place)) === 'same';
  if (!isSame && !(await isAsLeft(to))) return refusal('changed_since');
  if (await isNeeded(to, whose, from)) return { ok: false, reason: 'needed' };
  return isSame || force || !to.doubtful ? undefined : { ok: false, reason: 'changed_beside' };
}

const undoOne = (file: ChangedFile, whose: Whose, how: How) =>
  keepingDisks(file.place, () => undoUnlessAway(file, whose, how));

async function undoUnlessAway(file: ChangedFile, whose: Whose, how: How): Promise<Undone> {
  const { force } = how;
  const point = await pointHolding(file.before);
  const away = point && (isAwayFrom(point, file.place) ? 'disk_away' : await whyAway(point));
  if (away) return refusal(away);
  const isTaken = await isNameTaken(file);
  if (isTaken && !force) return refusal('changed_since');
  if (isTaken || (await isUsedAgain(file, whose))) {
    if (!hasEncryptedName(file.place)) return undoBeside(file, whose, how);
    if (!force) return refusal('changed_since');
  }
  if (!force && (await isNeeded(file, whose))) return { ok: false, reason: 'needed' };
  const unstage = await lookAtStaged([file.place], { owner_id: whose.owner, until: file.began });
  const undoing = file.byProgram ? undoAtOnce(file, whose, how) : undoRows(file, how);
  const answer = await undoing.catch((failure: unknown): Undone => {
    if (failure instanceof ChangedSince) return refusal('changed_since');
    throw failure;
  });
  if (!answer.ok) return answer;
  const ways = (await takeBackLink(file, whose)) ? [] : (answer.ways ?? []);
  await takeBackRights(file, whose);
  await unstage().catch(({ message }: Error) =>
    console.error(`${file.place} is undone, but may still be staged: ${message}`),
  );
  await reconnectOthers([file.place]);
  return { ...answer, ways };
}

/** With the last of its changes, what an agent has only staged is undone too, such as `git rm --cached`. */
async function forgetStaged({ place }: ChangedFile, { owner, conversation }: Whose) {
  const [first] = await changesSince(0, (step) => step.conversation_id === conversation);
  if (first)
    await trackAgain(place, { owner_id: owner, until: first.at }).catch(({ message }: Error) =>
      console.error(`files beside ${place} may still be missing in the next commit: ${message}`),
    );
}

/**
 * Names the other files that the same agent has changed and that stay so. It may have moved lines between two files, for
 * example, and these are in neither if only one is undone. The folder of a Mercurial or Subversion repository counts too:
 * the owner's next commit may still delete what an undo has brought back.
 */
async function changedTogether(file: Pick<ChangedFile, 'place' | 'at'>, whose: Whose) {
  const marks = new Map((await marksGiven(whose)).map(({ place, mark }) => [place, mark]));
  const repositories = [...marks].flatMap(([place, mark]) =>
    isOtherHistory(place) ? { place, mark, at: file.at } : [],
  );
  return nameOthers(file, [...repositories, ...(await changedFiles(whose))], async (other) =>
    'mark' in other
      ? (await otherCheckoutMark(other.place)) === other.mark
      : (await differenceOf(other)) !== undefined,
  );
}

/** The marks (`marks.ts`) that a conversation's programs have given to links, folders and files, the oldest first. */
async function marksGiven({ conversation }: Whose) {
  const steps = await changesSince(0, (step) => step.conversation_id === conversation);
  return steps.flatMap(({ folder, marks = [] }) =>
    marks.map(([rel, mark, was = '']) => ({ place: join(folder, rel), mark, was })),
  );
}

/** Names those files first that were changed at nearly the same time. */
async function nameOthers<File extends Pick<ChangedFile, 'place' | 'at'>>(
  { place, at }: Pick<ChangedFile, 'place' | 'at'>,
  files: File[],
  isWanted: (file: File) => Promise<boolean>,
): Promise<{ changed_together?: Uncovered }> {
  const names: string[] = [];
  for (const other of files.toSorted((a, b) => Math.abs(a.at - at) - Math.abs(b.at - at))) {
    if (other.place === place || !(await isWanted(other))) continue;
    const count = names.length;
    if (count === MOST_NAMED) return { changed_together: { names, count, more: true } };
    names.push(basename(other.place));
  }
  return names.length ? { changed_together: { names, count: names.length } } : {};
}

/** Undoes a write by its row in the activity log; with `force` even if the owner's work may be lost with it. */
export async function undoRow(id: string, { force = false } = {}): Promise<WorkUndone> {
  const [row] = await log.newestRows(1, (other) => other.id === id);
  if (!row?.saved_path || row.undone_at) return log.undo(id, { force });
  const { owner_id = '', undoes, undo_id } = row;
  const { agent_id = '', conversation_id = '', run_id } = undoes ?? row;
  const whose = { owner: owner_id, agent: agent_id, conversation: conversation_id, run: run_id };
  if (undo_id) return takeBackRows(whose, undo_id, force);
  if (row.answer === log.BROUGHT && run_id) {
    // only what was brought together: while the copy is open, the conversation's changes are those in the copy
    const together = { ...whose, conversation: '' };
    const answer = await undo(together, row.resolved_path || row.saved_path, { force });
    if (answer.ok && !('restored' in answer)) await log.noteUndone(id, row.saved_path);
    return answer;
  }
  const write = versionsOf(row);
  const file = force ? undefined : await changedFile(whose, write.place);
  if (file && (await isNeeded(file, whose))) return { ok: false, reason: 'needed' };
  const answer = await log.undo(id, { force, undo_id: randomUUID() });
  return answer.ok ? { ...answer, ...(await changedTogether(write, whose)) } : answer;
}

/** Takes back all rows of one undo, the newest first: a moved file would otherwise be at neither of its places. */
async function takeBackRows(whose: Whose, undoId: string, force: boolean): Promise<WorkUndone> {
  if (!force && (await mayLoseLast(undoId))) return { ok: false, reason: 'needed' };
  const undo_id = randomUUID();
  let answer = refusal('already_undone');
  for (const { id, undone_at } of await rowsOf(undoId)) {
    if (undone_at) continue;
    answer = await log.undo(id, { force, undo_id });
    if (!answer.ok) return answer;
  }
  return answer.ok ? { ...answer, ...(await undoneTogether(whose)) } : answer;
}

const rowsOf = (undoId: string) => log.newestRows(Infinity, (row) => row.undo_id === undoId);

/** Names the files in which the owner has undone the agent's changes, after another undo was taken back. */
const undoneTogether = async (whose: Whose) =>
  nameOthers({ place: '', at: Date.now() }, await undoneFiles(whose), async () => true);

/**
 * Whether taking an undo back would delete a file that isn't back at another place then. An agent may have packed it,
 * for example, and the packed file may be gone by now.
 */
async function mayLoseLast(undoId: string): Promise<boolean> {
  const rows = (await rowsOf(undoId)).filter(({ undone_at }) => !undone_at);
  const last = rows.find(({ created_new }) => created_new);
  const isMove = rows.some((row) => !row.created_new && row.resolved_path !== last?.resolved_path);
  return last !== undefined && !isMove;
}

/** Whether an agent deleted the file and the owner has made another one under its name since. */
async function isUsedAgain(file: ChangedFile, whose: Whose): Promise<boolean> {
  const { place, left, before, isBeneath = false } = file;
  if (isBeneath || left !== null || !before || !(await isThere(place))) return isBeneath;
  if ((await isDatabase(before)) || (await savedFileSet(file, whose))) return false;
  return (await compareBytes(before, place)) === 'changed';
}

/** Whether a folder or link has the name of a deleted file by now. An empty folder is removed to make room. */
async function isNameTaken({ place, created, isBeneath }: ChangedFile): Promise<boolean> {
  return !created && !isBeneath && (await isOther(place)) && !(await isDone(rmdir(place)));
}

/** Brings back branches, tags and stashes; all that the repository has got since stays. */
async function undoLost(path: string, lost: LostRefs[], force: boolean): Promise<Undone> {
  let answer: Undone = refusal('backup_gone');
  const ways: WayBack[] = [];
  for (const id of new Set(lost.map(({ point }) => point))) {
    const target = id ? await restorable(id) : undefined;
    if (!target || 'reason' in target) continue;
    const repository = pathBelow(target.folder, path);
    answer = await undoFromPoint(path, { id, isWanted: (rel) => rel === repository }, force);
    if (!answer.ok) break;
    ways.push(...(answer.ways ?? []));
  }
  return { ...answer, ways };
}

/**
 * Puts back the link that stood in the place of a new file: `sed -i`, for example, replaces a link by a file. Returns
 * whether there was one.
 */
async function takeBackLink({ place, created }: ChangedFile, whose: Whose): Promise<boolean> {
  if (!created || (await isThere(place))) return false;
  const target = (await marksGiven(whose)).find((each) => each.place === place)?.was;
  if (!target || modeIn(target) !== undefined) return false; // a folder or a file
  await symlink(target, place);
  await noteChanges({
    folder: dirname(place),
    owner_id: whose.owner,
    files: [],
    marks: [[basename(place), target]],
  });
  return true;
}

/**
 * Gives a file its former mode, unless the owner has closed the file to others or made it executable since. If an agent
 * has put a new file in the place of a colleague's, as `mv` does, the new file gets the former account and group too.
 */
async function takeBackRights({ place, before }: ChangedFile, whose: Whose) {
  const earlier = before ? await unlessMissing(lstat(before)) : undefined;
  const present = await unlessMissing(lstat(place));
  if (!earlier || !present?.isFile()) return;
  const last = (await marksGiven(whose)).findLast((each) => each.place === place)?.mark;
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
  const mark = await markAt(folder, rel, false);
  await noteChanges({ folder, owner_id: whose.owner, files: [], marks: [[rel, mark]] });
}

/** Undoes the writes to a file, the newest first: a write can't be undone while a later one is in place. */
async function undoRows({ rowIds }: ChangedFile, { force, undoId }: How): Promise<Undone> {
  let answer = refusal('nothing_to_undo');
  const ways: WayBack[] = [];
  for (const id of rowIds.toReversed()) {
    answer = await log.undo(id, { force, undo_id: undoId });
    if (!answer.ok) break;
    if (answer.undo_row) ways.push({ row: answer.undo_row });
  }
  return { ...answer, ways };
}

/**
 * Restores the version from before the conversation's first change. The replaced version stays in the backups or the
 * recycle bin.
 */
async function undoAtOnce(file: ChangedFile, whose: Whose, { force, undoId, other }: How): Promise<Undone> {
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
  // a moved file may be back at its old place already
  const content = created && other && !(await isThere(place)) ? other : place;
  const was = await stateNow(content);
  const row = { owner_id: owner, answer: 'undo', undo_id: undoId, undoes: originOf(whose) };
  let discarded: Discarded | undefined;
  let undoRow: string;
  if (created) {
    // the file may be one of the owner's that the agent only moved
    if (await (await movedFromUnsaved(0))(place)) return refusal('nothing_to_undo');
    ({ discarded, id: undoRow } = await removeAsOwner(place, row, content));
  } else if (!before) return refusal('nothing_to_undo');
  else if (!existsSync(before)) return refusal('backup_gone');
  else {
    // a program may still be writing to the deleted or replaced file, and its text would be lost; when the program has
    // closed the file, `before` has all of the text
    const formerPlaces = await placesOfHeld(0);
    if (!was || file.wasOpen || [...formerPlaces.values()].flat().includes(place))
      refuseWhileOpen(place, await writersOfDeleted([place], { formerPlaces }));
    const moved = was || other ? [] : await writersOfMoved(0);
    refuseWhileOpen(place, new Map(moved.map(({ formerPlace, programs }) => [formerPlace, programs])));
    const point = await pointHolding(before);
    const rel = point && pathBelow(point.folder, place);
    if (rel) await bringBackFoldersAbove({ point, folder: point.folder }, rel);
    await foldJournals(before);
    // The replaced version is backed up. If it is a database, the backup needs what its journals hold, so this is moved
    // into the database's file, which gets another digest.
    await foldJournals(place);
    const known = (await isDatabase(place)) ? await sha256File(place) : replaces;
    const mayBeTagged = (await touchedLater(file.at))(place);
    undoRow = await writeAsOwner({
      source: before,
      target: place,
      replaces: known,
      keepsTime: true,
      former: other,
      row,
    });
    const attributes = (rel && noted(point?.attributes, rel)) || {};
    if (was) await giveLostTags(place, attributes, mayBeTagged);
    else {
      // a new file gets an access list from its folder, which may let others in. A renamed one mostly has all it had
      const own = (await attributesOf([place])).get(place);
      if (!holdsAttributes(own, attributes)) await giveAttributes(place, attributes);
      if (rel) await giveTo(place, ownedAs(point, rel, await lstat(before)), attributes);
    }
  }
  const now = await stateNow(place);
  const change = { rel: basename(place), was, now, ...(!file.isPart && { undone: conversation }) };
  await noteChanges({ folder: dirname(place), owner_id: owner, files: [change] });
  return { ok: true, saved_path: place, ...(discarded && { discarded }), ways: [{ row: undoRow }] };
}

const isDone = (work: Promise<void>) =>
  work.then(
    () => true,
    () => false,
  );

const originOf = ({ agent, conversation, run = '' }: Whose) => ({
  agent_id: agent,
  conversation_id: conversation,
  run_id: run,
});

/**
 * Saves the earlier version under a free name, such as "prices (2).csv", since another file has the old name by now.
 */
async function undoBeside(
  { place, before, at }: ChangedFile,
  whose: Whose,
  { undoId }: How,
): Promise<Undone> {
  if (!existsSync(before)) return refusal('backup_gone');
  let count = 2;
  while (existsSync(numberedName(place, count))) count++;
  const target = numberedName(place, count);
  await foldJournals(before);
  const { owner } = whose;
  const row = { owner_id: owner, answer: 'undo', undo_id: undoId, undoes: originOf(whose) };
  const undoRow = await writeAsOwner({ source: before, target, keepsTime: true, row });
  await noteChanges({
    folder: dirname(place),
    owner_id: owner,
    saved_beside: [basename(place), at, basename(target)],
    files: [],
  });
  return { ok: true, saved_path: target, ways: [{ row: undoRow }] };
}

/**
 * Gives a file its saved tags (extended attributes) again: programs such as `sed -i` put a new file without them in the
 * old one's place, and an agent may have put another photo there. Newer tags stay if they may be the owner's.
 */
async function giveLostTags(place: string, saved: Attributes, mayBeTagged: boolean) {
  const tags = tagsAmong(saved);
  if (!Object.keys(tags).length) return;
  const present = (await attributesOf([place])).get(place);
  await giveAttributes(place, mayBeTagged ? { ...tags, ...present } : { ...present, ...tags });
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
    const belongsTo = restoredTogether([...target.point.manifest, ...present]);
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined) return { id, isWanted: (other) => belongsTo(other) === fileSet };
  }
  return undefined;
}

/**
 * Undoes changes by restoring a part of a restore point. Without `force`, nothing that the owner has changed since is
 * replaced. A database that programs have open is restored in place, or the owner is told which program to close.
 */
async function undoFromPoint(place: string, { id, isWanted }: PartOfPoint, force: boolean): Promise<Undone> {
  const preview = await points.preview(id);
  if (!preview.ok) return refusal('backup_gone');
  const owners = preview.files.filter(({ rel, yours }) => yours && isWanted(rel));
  if (owners.some(({ yours }) => yours === 'yes') && !force) return refusal('changed_since');
  if (owners.length && !force)
    return { ok: false, reason: owners.every((file) => file.isNeeded) ? 'needed' : 'changed_beside' };
  const files = preview.files.map((file) => (isWanted(file.rel) ? file : { ...file, keep: true as const }));
  const result = await points.restore(id, files);
  if ('reason' in result) {
    if (result.reason !== 'in_use') return refusal('backup_gone');
    const programs = result.in_use.programs.join(', ');
    throw new Error(`${programs} has ${place} open. Close the file there, then try again.`);
  }
  if (result.changed_count) return refusal('changed_since');
  if (!result.ok) return refusal('io_error', result.failed[0]);
  const { undo_point: point } = result;
  const touched = preview.files.flatMap(({ rel }) => (isWanted(rel) ? rel : []));
  return { ok: true, saved_path: place, ...(point && { ways: [{ point, files: new Set(touched) }] }) };
}
