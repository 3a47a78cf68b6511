/** Puts together which files a conversation has changed, from the activity log and from what its programs did. */
import { join } from 'node:path';
import { existsSync } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import * as log from './activity-log.ts';
import { inClosedCopies } from './copies-folder.ts';
import { broughtFrom, noPlace, placeOf, type Whose } from './place-record.ts';
import { changedSettings } from './repository-settings.ts';
import {
  changesSince,
  isSameState,
  isStill,
  stateNow,
  type FileState,
  type StepChanges,
} from './step-changes.ts';
import { catchUp } from './step-watch.ts';

export interface ChangedFile {
  /** Identifies the file in calls: its path, followed by a time if another file has this path by now. */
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
  /** The id of a restore point from before the first change, if a program made that change. */
  point?: string | undefined;
  /**
   * The file's state after the latest change: a digest if the activity log has the change, otherwise the size and time
   * that a comparison of the folder found. Null if the file was deleted.
   */
  left: string | FileState;
  /** The file's state after each change, including the latest. A restore may bring back any of these versions. */
  versions: (string | FileState)[];
  /** The state before the latest change. */
  was: string | FileState;
  /** The state before the first change. Known even when the restore point with the copy `before` has been deleted. */
  first: string | FileState;
  /** The owner may have changed the file while an agent's program ran. */
  doubtful: boolean;
  /** A program had the file open when an agent deleted or replaced it. */
  wasOpen: boolean;
  /** The path of a copy with what the owner wrote between the conversation's changes, if there is one. */
  owners?: string;
  /** `before` is the copy `owners`, so an undo may leave earlier changes of the conversation in place. */
  isPart?: true;
  /** When the conversation first and last changed the file, in milliseconds since 1970. */
  began: number;
  at: number;
  /** The change to another file that had the same name before. */
  beneath?: ChangedFile | undefined;
  /** An agent deleted the file or moved it away, and another file has its name by now. */
  isBeneath?: true;
}

interface Change extends Omit<ChangedFile, 'id' | 'rowIds' | 'byProgram' | 'first' | 'versions' | 'began'> {
  /**
   * Who made the change: an agent, with the id of the write's row in the activity log; a program that an agent ran; or
   * the owner, by an undo or a restore.
   */
  by: { row: string } | 'program' | 'owner';
  /** Set if this change has undone all earlier changes of the conversation to the file. */
  undone?: boolean;
  /** `before` also has what a program wrote to the file after the agent had deleted or replaced it. */
  wentOn?: boolean;
  /** The path of a copy of what an undo has replaced: the agent's version, perhaps with later work of the owner. */
  replaced?: string | undefined;
}

/** Whether the file is still as the agent left it. */
export async function isAsLeft({
  place,
  left,
  isBeneath,
}: Pick<ChangedFile, 'place' | 'left' | 'isBeneath'>): Promise<boolean> {
  if (isBeneath) return true;
  if (typeof left === 'string') return (await sha256File(place)) === left;
  return isStill(place, left);
}

export const changedFiles = async (whose: Whose): Promise<ChangedFile[]> => (await allChanged(whose)).changed;

/** The files whose changes the owner has taken back, by an undo or a restore. */
export const undoneFiles = async (whose: Whose): Promise<ChangedFile[]> => (await allChanged(whose)).undone;

async function allChanged(whose: Whose): Promise<{ changed: ChangedFile[]; undone: ChangedFile[] }> {
  if (!whose.conversation && !whose.run) return { changed: [], undone: [] };
  await catchUp(whose.conversation);
  const all = [...(await writes(whose)), ...(await changesByPrograms(whose))].sort((a, b) => a.at - b.at);
  const filed = new Map<string, ChangedFile>();
  /**
   * The agent's changes that the owner has taken back, by the files' paths. If the owner undoes that, these changes are
   * there again.
   */
  const takenBack = new Map<string, { file: ChangedFile; replaced: Change['was']; isAgents: boolean }>();
  for (const { by, was, wentOn, replaced: copy = '', ...change } of all) {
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
        const isAgents = isState(known.left) && (await isVersion({ was, before: change.before }, known.left));
        takenBack.set(place, { file: known, replaced: (await stateNow(copy)) ?? was, isAgents });
      } else if (known) {
        // the owner's version is back, with the agent's earlier changes: an undo of these would take both away
        const owners = known.owners && { created: false, before: known.owners, first: null };
        const isOwners = owners && (await isBack(owners, left));
        // The new state counts as this conversation's only if it replaced what the conversation had left. If another
        // conversation's change was undone, the file may have what the owner wrote before that change. And a restore may
        // have brought back a version that is older than this conversation's changes.
        const isIts = isOwners || (await wasLeftSo(known, left));
        if (isIts && (await isVersion({ was, before: change.before }, known.left))) known.left = left;
        if (isOwners) Object.assign(known, { owners: undefined, doubtful: true });
      } else if (earlier) {
        const { file, replaced, isAgents } = earlier;
        const isSame = isSameWas(replaced, left);
        if (!isSame && !(await wasLeftSo(file, left))) continue;
        // counts as a program's change, because the activity log can't undo the same rows a second time. If what the
        // owner wrote after the agent is back too, the file isn't as the agent left it
        filed.set(place, Object.assign(file, { byProgram: true, ...((isAgents || !isSame) && { left }) }));
      }
      continue;
    }
    // if one work folder lies inside another, the same change is recorded for both, and counts only once
    const isAgain =
      known &&
      isState(left) &&
      isState(known.left) &&
      isSameState(left, known.left) &&
      isSameWas(was, known.was);
    const isOn = !known || isAgain || (await isVersion({ was, before: change.before }, known.left));
    // a new file that the owner has made under the name of one that the agent had moved away counts as another file
    const isAnother = known?.left === null && was && !isSameWas(known.was, was);
    const owners = isAgain || (isOn && !wentOn) ? known?.owners : change.before;
    // an agent had made or moved the file here, and has now deleted or replaced what the owner wrote into it since
    const hadOwnersWork = known?.created && (left === null ? owners || !isOn : change.before && !isOn);
    const isFirst = !known || isAnother || hadOwnersWork;
    const file: ChangedFile = isFirst
      ? { ...change, id: change.path, was, first: was, began: at, versions: [], rowIds: [], byProgram: false }
      : Object.assign(known, { owners });
    if (isAnother) file.beneath = known;
    if (hadOwnersWork) Object.assign(file, { created: false, before: owners });
    if (by === 'program') file.byProgram = true;
    else file.rowIds.push(by.row);
    file.versions.push(left);
    // what the owner wrote before an agent deleted the file comes back with it
    const comesBack = left === null && !isOn && Boolean(owners);
    const isDoubtful = doubtful || (!comesBack && (file.doubtful || !(isOn || isFirst)));
    const latest = { left, was, at, doubtful: isDoubtful, wasOpen: file.wasOpen || wasOpen };
    filed.set(place, Object.assign(file, latest));
  }
  const isSaved = await savedBeside(whose);
  const isInClosedCopy = inClosedCopies();
  const isInOpenCopyToo = broughtFrom((whose.conversation && placeOf(whose)) || noPlace());
  const changed = [...filed.values()]
    .flatMap((file) => [file, ...allBeneath(file)])
    .filter((file) => !isInClosedCopy(file.place) && !isInOpenCopyToo(file) && !isSaved(file));
  const undone = [...takenBack].flatMap(([place, { file }]) => (filed.has(place) ? [] : file));
  return { changed, undone };
}

/** The changes to files that had this name before. Files that the agent itself had made aren't listed. */
function allBeneath({ beneath }: ChangedFile): ChangedFile[] {
  if (!beneath) return [];
  const id = `${beneath.path}//${beneath.at}`;
  const own = beneath.created && !beneath.owners ? [] : [{ ...beneath, id, isBeneath: true as const }];
  return [...own, ...allBeneath(beneath)];
}

/**
 * Returns a test: whether the owner has saved a file under another name because its own name was taken, and hasn't
 * undone that.
 */
async function savedBeside({ owner }: Whose): Promise<(file: ChangedFile) => boolean> {
  const isOwners = (step: Pick<StepChanges, 'owner_id' | 'conversation_id'>) =>
    step.owner_id === owner && step.conversation_id === undefined;
  const [first] = await changesSince(0, (step) => isOwners(step) && step.saved_beside !== undefined);
  /** Maps the new path of each saved file to its old path and the time of the agent's change. */
  const saved = new Map<string, string>();
  for (const { folder, saved_beside, files } of first ? await changesSince(first.at, isOwners) : []) {
    const [name = '', at = 0, copy = `${name} ${at}`] = saved_beside ?? [];
    if (saved_beside) saved.set(join(folder, copy), `${join(folder, name)} ${at}`);
    for (const { rel, now } of files) if (!now) saved.delete(join(folder, rel));
  }
  const all = new Set(saved.values());
  return ({ place, at }) => all.has(`${place} ${at}`);
}

/** Whether a conversation's agent has done something, or a certain run if no conversation is given. */
export const isOf = (
  { conversation, run }: Whose,
  doer: { conversation_id?: string; run_id?: string | undefined },
) => (conversation ? doer.conversation_id === conversation : doer.run_id === run);

async function writes(whose: Whose): Promise<Change[]> {
  const rows = await log.newestRows(
    Infinity,
    (row) =>
      isOf(whose, row) &&
      (!row.owner_id || row.owner_id === whose.owner) &&
      log.mayHaveWritten(row) &&
      Boolean(row.saved_path),
  );
  const done = await Promise.all(rows.map(hasWritten));
  return rows.flatMap((row, index) => {
    if (!done[index]) return [];
    const write = { ...versionsOf(row), by: { row: row.id }, doubtful: false, wasOpen: false };
    if (!row.undone_at) return write;
    const { was: left, left: was } = write;
    const undo = { at: Date.parse(row.undone_at), by: 'owner' as const, replaced: row.replaced };
    return [write, { ...write, ...undo, before: '', was, left }];
  });
}

/** What an agent's write has changed, by its row in the activity log. */
export const versionsOf = ({ at, saved_path = '', resolved_path, created_new, ...row }: ActivityRow) => ({
  at: Date.parse(at),
  path: saved_path,
  place: resolved_path || saved_path,
  created: created_new === true,
  before: row.backup_path ?? '',
  was: created_new ? null : (row.sha256_before ?? ''),
  left: row.sha256_after ?? '',
});

/** Whether an action has written its file. If the app was killed during the action, the file may still be as it was. */
const hasWritten = async ({ outcome_unknown, resolved_path = '', sha256_before = '' }: ActivityRow) =>
  !outcome_unknown || (await sha256File(resolved_path)) !== sha256_before;

async function changesByPrograms(whose: Whose): Promise<Change[]> {
  const all = await changesSince(
    0,
    (step) => step.owner_id === whose.owner && (step.conversation_id === undefined || isOf(whose, step)),
  );
  const inRepositories = await mapFewAtOnce(4, all, ofSettings);
  const ofFiles: Change[] = all.flatMap(({ at, folder, conversation_id, point, beside = false, files }) =>
    files.map(
      ({ rel, was, now, earlier = '', held, rest, undone, wasOpen: wentOn = false, wasSaved = false }) => ({
        at,
        point,
        by: conversation_id === undefined ? 'owner' : 'program',
        path: join(folder, rel),
        place: join(folder, rel),
        created: !was,
        before: earlier,
        was,
        left: now,
        doubtful: beside || wasSaved || rest !== undefined,
        wasOpen: Boolean(held),
        wentOn,
        undone: undone === true || undone === whose.conversation,
      }),
    ),
  );
  return [...ofFiles, ...inRepositories.flat()];
}

/** What an agent's program has changed in the settings, hooks and keys of git repositories. */
async function ofSettings(step: StepChanges): Promise<Change[]> {
  const { at, conversation_id, point, beside = false } = step;
  const digestIn = (mark: string) => (mark ? (mark.split(' ').at(-1) ?? '') : null);
  return (conversation_id === undefined ? [] : await changedSettings(step)).map(
    ({ place, mark, was, before }) => ({
      ...{ at, point, by: 'program', path: place, place, before },
      ...{ created: !before, was: digestIn(was), left: digestIn(mark) },
      ...{ doubtful: beside, wasOpen: false },
    }),
  );
}

export const isState = (left: ChangedFile['left']): left is FileState => typeof left !== 'string';

/** Whether two states are the same. False if one is a digest and the other a size and time. */
export const isSameWas = (a: ChangedFile['was'], b: ChangedFile['was']) =>
  isState(a) && isState(b) ? isSameState(a, b) : a === b;

/** Whether the file is again as it was before the conversation. Later changes are then the owner's. */
async function isBack(
  { created, before, first }: Pick<ChangedFile, 'created' | 'before' | 'first'>,
  now: string | FileState,
): Promise<boolean> {
  if (created) return !now;
  // compares the content if possible, since another file may have the same size and date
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
  if (typeof was !== 'string' && typeof left !== 'string')
    return isSameState(was, left) && (await isUntouched(was, left, before));
  if (!before || !existsSync(before)) return true;
  return typeof left === 'string'
    ? (await sha256File(before)) === left
    : isSameState(await stateNow(before), left);
}

/** Whether two versions of the same size and date are equal. `copy` is the path of a copy of the later one, if any. */
async function isUntouched(
  { ctimeMs }: NonNullable<FileState>,
  { digest, ctimeMs: changed }: NonNullable<FileState>,
  copy: string,
): Promise<boolean> {
  if (ctimeMs && ctimeMs === changed) return true;
  const later = digest && copy ? await sha256File(copy) : '';
  return later ? later === digest : !ctimeMs || !changed;
}

/**
 * Whether an agent once left the file in the state `now`. An agent's own writes are compared with the present file
 * instead, since only their digests are known.
 */
async function wasLeftSo({ versions, place }: ChangedFile, now: string | FileState): Promise<boolean> {
  const digest = versions.some((left) => typeof left === 'string') && (await sha256File(place));
  return versions.some((left) =>
    isState(left) ? isState(now) && isSameState(left, now) : digest && left === digest,
  );
}
