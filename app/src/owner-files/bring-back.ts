/**
 * Brings the changes made in a conversation's private copy of a folder into the folder itself. If one file fails, the
 * others are still brought.
 */
import { dirname, join, sep } from 'node:path';
import { chmod, mkdir, rmdir, stat, utimes, writeFile } from '../foundation/exact-names.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import { sha256 } from '../foundation/file-digest.ts';
import { keepingDisks } from '../foundation/kept-disks.ts';
import { isBinaryFile } from '../foundation/text-file.ts';
import { exactPlace, pathBelow } from '../foundation/real-path.ts';
import {
  openAmong,
  OpenElsewhere,
  ownersWriters,
  refuseWhileOpen,
  writersBelow,
} from '../foundation/programs-using-files.ts';
import { makeTurns } from '../foundation/turns.ts';
import { protectionOf } from '../permissions/protected-places.ts';
import type { BroughtBack, Discarded } from '../shared/records/work.ts';
import * as log from './activity-log.ts';
import { LARGEST_BACKUP } from './backups.ts';
import {
  compareCopy,
  isEmptyFolder,
  movedAmong,
  versionAt,
  versionOfOne,
  type CopyChange,
  type Version,
} from './copy-comparison.ts';
import { uncoveredPart } from './coverage.ts';
import { foldJournals, isDatabase, withScratch } from './databases.ts';
import { discard } from './discard.ts';
import { isSameTime, survey } from './folder-survey.ts';
import { sharedAsBefore } from './other-owners.ts';
import { withOwnPath } from './own-path.ts';
import { CHANGED_MEANWHILE, writeAsOwner } from './owners-write.ts';
import {
  changePlaces,
  inTurn,
  placeKey,
  placeOf,
  refuse,
  type Whose,
  type WorkCopy,
} from './place-record.ts';
import { isDiskAway, realFolder } from './deleted-folder.ts';
import { summed, toOpenAnew, usedInCopy } from './files-in-use.ts';
import { anyOf } from './moved-files.ts';
import { neededFiles, type Change } from './needed-files.ts';
import { allPoints, BRINGING, savedCopy } from './point-store.ts';
import { before } from './restore-points.ts';
import { noteChanges, stateNow, type FileChange } from './step-changes.ts';
import { sawWrite } from './step-watch.ts';
import { unbroughtFolders } from './unbrought-folders.ts';

/** The setgid bit of a folder's mode. */
const PASSES_GROUP_ON = 0o2000;

/**
 * Brings the changes of only one copy at a time into a folder, so that the next copy is compared with the folder as it
 * is after these changes.
 */
const folderTurns = makeTurns();

interface Bringing {
  whose: Whose;
  /** Identifies all that is brought together, as a run's id does with an agent's changes. */
  run: string;
  copy: WorkCopy;
  /** The owner's folder, with links resolved. */
  folder: string;
  /** The id of the restore point from before the changes; empty if there is none. */
  point?: string;
  /** The files to be replaced that programs have open: searched once, as that takes longer than writing a file. */
  open?: ReadonlySet<string>;
  /** Receives the folder's versions of those texts that name the folder where the copy's name the copy. */
  renamed?: Map<string, string>;
}

/** The deletion of the old name of a file that was renamed in the copy. */
interface Former {
  removal: CopyChange;
  /** The folder keeps the file with the old name too, at least for now. */
  stays: boolean;
}

/** Brings a copy's changes into the folder. Files changed in both places stay as they are, unless `take` names them. */
export function bringBack(whose: Whose, { take = [] }: { take?: string[] } = {}): Promise<BroughtBack> {
  return inTurn(whose, async () => {
    const place = placeOf(whose);
    if (!place?.copy) refuse('no_copy');
    const { copy } = place;
    const folder = (await realFolder(place.folder)) || refuse('missing');
    return folderTurns.take([folder], () =>
      keepingDisks(folder, async () => {
        if (isDiskAway({ ...copy, folder })) refuse('missing');
        return bringAll({ whose, run: copy.bringing ?? `bring_${Date.now()}`, copy, folder }, take);
      }),
    );
  });
}

async function bringAll(bringing: Bringing, take: string[]): Promise<BroughtBack> {
  const { whose, run, copy, folder } = bringing;
  const changes = await compareCopy(copy, folder);
  const listed = (name: CopyChange['list']) => changes.filter(({ list }) => list === name);
  const isNamed = ({ rel }: CopyChange) => take.includes(rel);
  const keptSets = new Set(
    listed('both').flatMap((change) => (isNamed(change) ? [] : (change.fileSet ?? []))),
  );
  const isTaken = (change: CopyChange) => isNamed(change) && !keptSets.has(change.fileSet ?? '\0');
  const taken = listed('both').filter(isTaken);
  const left = listed('both').filter((change) => !isTaken(change));
  const away = listed('away');
  const who = { agentId: whose.agent, ownerId: whose.owner, conversationId: whose.conversation };
  // if the app was killed during the last attempt, its restore point has the folder from before
  const earlier = copy.bringing && !taken.length && (await allPoints()).find(({ run_id }) => run_id === run);
  const { id: point = '' } =
    earlier || ((await before({ folder, ...who, runId: run, reason: BRINGING })) ?? {});
  const noteCopy = (now: WorkCopy) =>
    changePlaces(({ places }) => {
      const place = places[placeKey(whose)];
      if (place) place.copy = now;
    });
  noteCopy({ ...copy, bringing: run });

  const answer: BroughtBack = { done: [], failed: [], both: left.map(({ rel }) => rel) };
  if (away.length) answer.away = away.map(({ rel }) => rel);
  const start = new Map(Object.entries(copy.start));
  const wanted = [...listed('bring'), ...taken, ...listed('remove')];
  const gone = wanted.filter(({ inCopy }) => inCopy === undefined);
  const writers = await ownersWriters(gone.map(({ rel }) => join(folder, rel)));
  const replaced = wanted.filter(({ inCopy, inFolder }) => inCopy !== undefined && inFolder !== undefined);
  const open = await openAmong(replaced.map(({ rel }) => join(folder, rel)));
  const users = new Map<string | undefined, string[]>();
  for (const fileSet of new Set(wanted.flatMap((change) => change.fileSet ?? [])))
    users.set(fileSet, await writersBelow(join(folder, sep) + fileSet));
  /** The versions of files that stay in the copy for now. */
  const notBrought = new Set([...left, ...away, ...listed('other')].map(({ inCopy }) => inCopy));
  for (const version of await onlyInCopy(gone, copy, folder)) notBrought.add(version);
  const moved = movedAmong(changes);
  const isGone = new Set(gone);
  const removals = new Map([...moved].flatMap(([from, to]) => (isGone.has(from) ? [[to, from]] : [])));
  const needed = await neededByStaying(left, wanted, removals, bringing);
  function formerOf(change: CopyChange): Former | undefined {
    const removal = removals.get(change);
    if (!removal) return undefined;
    const { rel, inFolder, fileSet } = removal;
    const isHeld = needed.has(rel) || notBrought.has(inFolder) || writers.has(join(folder, rel));
    return { removal, stays: isHeld || fileSet !== undefined };
  }
  const renamed = new Map<string, string>();
  const removed: string[] = [];
  const comesAs = new Set(wanted.map((change) => change.inCopy));
  const inUse = new Map<string, string[]>();
  for (const change of wanted) {
    const { rel, inCopy, inFolder, fileSet } = change;
    try {
      // `bringOne` may have given the file its new name
      const isRenamed = inCopy === undefined && !(await isThere(join(folder, rel)));
      if (needed.has(rel)) throw new Error('a file that stays as it is may need it');
      const programs = users.get(fileSet);
      if (programs?.length) throw new OpenElsewhere(programs, join(folder, rel));
      // the agent may only have renamed this file: if the file with the new name isn't brought into the folder, the
      // folder must keep the one with the old name
      const to = moved.get(change);
      if (!isRenamed && ((inFolder && notBrought.has(inFolder)) || (to && !answer.done.includes(to.rel))))
        throw new Error('its new name could not be brought');
      if (inCopy === undefined) {
        if (!isRenamed) {
          refuseWhileOpen(join(folder, rel), writers);
          const discarded = await removeOne({ ...bringing, point }, change);
          if (answer.discarded !== 'deleted') answer.discarded = discarded;
          if (!to && !comesAs.has(inFolder)) removed.push(rel);
        }
        await removeEmptied(copy.path, folder, dirname(rel));
        start.delete(rel);
      } else
        start.set(
          rel,
          await bringOne({ ...bringing, point, open, renamed }, change, inCopy, formerOf(change)),
        );
      answer.done.push(rel);
    } catch (failure) {
      notBrought.add(inCopy);
      if (failure instanceof OpenElsewhere) inUse.set(rel, failure.programs);
      else answer.failed.push(`${rel}: ${(failure as Error).message}`);
    }
  }
  const isDone = new Set(answer.done);
  const brought = { ...copy.brought };
  for (const { rel, start } of wanted)
    if (isDone.has(rel)) brought[rel] = { at: Date.now(), start, inFolder: renamed.get(rel) };
  noteCopy({ ...copy, start: Object.fromEntries(start), brought, bringing: undefined });
  const open_in_copy = await usedInCopy(copy);
  const open_anew = await toOpenAnew(
    folder,
    answer.done.filter((rel) => start.has(rel)),
  );
  const [removed_files, in_use] = [uncoveredPart(removed), summed(inUse)];
  const to_make_again = uncoveredPart(answer.done.length ? await unbroughtFolders(copy, folder) : []);
  return {
    ...answer,
    ...(removed_files && { removed_files }),
    ...(in_use && { in_use }),
    ...(to_make_again && { to_make_again }),
    ...(open_in_copy && { open_in_copy }),
    ...(open_anew && { open_anew }),
  };
}

/**
 * The versions of files that would be deleted in the folder, and that the copy still has under other names. But these
 * are gone from the folder, since the owner has deleted or changed them there.
 */
async function onlyInCopy(gone: CopyChange[], { path, start }: WorkCopy, folder: string) {
  const versions = new Set(gone.map(({ inFolder }) => inFolder));
  const [inCopy, inFolder] = [new Set<Version>(), new Set<Version>()];
  const isGone = new Set(gone.map(({ rel }) => rel));
  for (const [rel, version] of Object.entries(start)) {
    if (!versions.has(version) || isGone.has(rel)) continue;
    if ((await versionAt(join(folder, rel))) === version) inFolder.add(version);
    else if ((await versionAt(join(path, rel))) === version) inCopy.add(version);
  }
  return [...inCopy].filter((version) => !inFolder.has(version));
}

/**
 * The files that must stay as they are in the folder because some of the copy's changes aren't brought. A page in the
 * folder may still show a picture that was deleted in the copy, for example.
 */
async function neededByStaying(
  staying: CopyChange[],
  wanted: CopyChange[],
  removals: ReadonlyMap<CopyChange, CopyChange>,
  bringing: Bringing,
) {
  const { copy, folder } = bringing;
  const versionsOf = (change: CopyChange): Change & { rel: string } => ({
    rel: change.rel,
    does: change.inCopy === undefined ? 'remove' : change.inFolder === undefined ? 'recreate' : 'replace',
    present: join(folder, change.rel),
    saved: change.inCopy === undefined ? '' : sourceOf(change, bringing, removals.get(change)),
  });
  const needed = await neededFiles(wanted.map(versionsOf), staying.map(versionsOf), { folder });
  const deletions = wanted.filter(({ inCopy }) => inCopy === undefined).map(versionsOf);
  if (deletions.length)
    needed.push(...(await neededFiles(deletions, await writtenMeanwhile(wanted, bringing), { folder })));
  // files that the folder doesn't have yet can always be brought, since they overwrite nothing
  const all = new Set(needed.flatMap(({ rel, does }) => (does === 'recreate' ? [] : rel)));
  // the agent may have deleted files because it had packed or joined them in one that stays out
  const known = new Set([undefined, ...Object.values(copy.start)]);
  const mayHoldOthers = async ({ rel, inCopy }: CopyChange) =>
    !known.has(inCopy) && (await isBinaryFile(join(copy.path, rel)));
  if (!(await anyOf(staying, mayHoldOthers))) return all;
  const brought = new Set(wanted.map(({ inCopy }) => inCopy));
  const moved = new Set(removals.values());
  for (const change of wanted)
    if (change.inCopy === undefined && !brought.has(change.inFolder) && !moved.has(change))
      all.add(change.rel);
  return all;
}

/**
 * The files that somebody has made or changed in the folder since the copy was opened, and that aren't brought: the
 * owner's new page may use a picture that no page in the copy uses.
 */
async function writtenMeanwhile(wanted: CopyChange[], { copy, folder }: Bringing): Promise<Change[]> {
  const isWanted = new Set(wanted.map(({ rel }) => rel));
  const { files } = await survey(folder, { entersHistory: false });
  return files
    .filter(
      ({ rel, ctimeMs }) => ctimeMs > copy.at - CLOCK_STEP_MS && !isWanted.has(rel.replaceAll(sep, '/')),
    )
    .map(({ rel }) => ({ does: 'remove', present: join(folder, rel), saved: '' }));
}

async function removeOne({ whose, run, folder, point }: Bringing, change: CopyChange): Promise<Discarded> {
  // recorded before the file is deleted, in case the app is killed: without the record, a later restore would believe
  // that the owner deleted the file
  const files = [await removalOf(change, { folder, point })];
  await noteChanges({
    folder,
    owner_id: whose.owner,
    conversation_id: whose.conversation,
    run_id: run,
    files,
  });
  const target = join(folder, change.rel);
  const discarded = await discard(target);
  await sawWrite(target);
  return discarded;
}

/** What is noted about a file that goes from the folder. Throws if it may not go, or has changed meanwhile. */
async function removalOf(change: CopyChange, { folder, point }: Pick<Bringing, 'folder' | 'point'>) {
  const was = await stateNow(await targetOf(folder, change));
  const rel = change.rel.replaceAll('/', sep);
  const saved = point ? savedCopy(point, rel) : '';
  return { rel, was, now: null, ...(saved && (await isThere(saved)) && { earlier: saved }) };
}

/** Removes a folder, and those above it, if it is empty now and the copy doesn't have it any more. */
async function removeEmptied(copy: string, folder: string, rel: string) {
  if (await isThere(join(copy, rel))) return;
  const isRemoved = await rmdir(join(folder, rel)).then(
    () => true,
    () => false,
  );
  if (isRemoved) await removeEmptied(copy, folder, dirname(rel));
}

/**
 * Copies one changed file into the folder, or renames the file that the folder has under its former name. Returns the
 * version that the file then has in both places.
 */
async function bringOne(
  bringing: Bringing,
  change: CopyChange,
  inCopy: string,
  former?: Former,
): Promise<string> {
  const { copy, folder } = bringing;
  if (isEmptyFolder(change.rel)) {
    await targetOf(folder, change);
    await makeFoldersLike(copy.path, folder, change.rel);
    return inCopy;
  }
  const version = former?.removal.inFolder ?? inCopy;
  const source = sourceOf(change, bringing, former?.removal);
  const isOne = await isDatabase(source);
  // read before `targetOf` compares the version: in the other order, a save between the two would be overwritten
  const replaces = isOne ? undefined : await unlessMissing(versionOfOne(join(folder, change.rel)));
  const target = await targetOf(folder, change);
  if ((await versionAt(source)) !== version) throw new Error(CHANGED_MEANWHILE);
  let digest = version;
  if (isOne) {
    for (const path of [source, target]) await foldJournals(path);
    digest = (await versionAt(source)) ?? '';
  }
  const itself = { source, digest, target, replaces, isOne };
  const text = isOne || version !== inCopy ? undefined : await withOwnPath(source, copy.path, folder);
  if (!text) await writeBrought(bringing, change, itself, former);
  else
    await withScratch(async (scratch) => {
      const { atime, mtime, mode } = await stat(source);
      await writeFile(scratch, text);
      await chmod(scratch, mode & 0o777);
      await utimes(scratch, atime, mtime);
      const own = { ...itself, source: scratch, digest: sha256(text) };
      await writeBrought(bringing, change, own, former);
      bringing.renamed?.set(change.rel, own.digest);
    });
  return version === inCopy ? digest : inCopy;
}

/**
 * The path of what the folder gets. If a file was renamed in the copy and has changed in the folder, it stays as it is
 * there; `removal` is the deletion of its old name.
 */
const sourceOf = ({ rel, inCopy }: CopyChange, { copy, folder }: Bringing, removal?: CopyChange) =>
  removal && removal.inFolder !== inCopy ? join(folder, removal.rel) : join(copy.path, rel);

interface Source {
  source: string;
  digest: string;
  target: string;
  replaces: string | undefined;
  /** Whether it is a database. */
  isOne: boolean;
}

async function writeBrought(
  { whose, run, copy, folder, point, open }: Bringing,
  change: CopyChange,
  { source, digest, target, replaces, isOne }: Source,
  former?: Former,
) {
  const who = { owner_id: whose.owner, conversation_id: whose.conversation, run_id: run };
  const row = { ...who, agent_id: whose.agent, answer: log.BROUGHT };
  const isNew = change.list === 'bring' && change.inFolder === undefined;
  const renamed = isOne || former?.stays ? undefined : former?.removal;
  if (isNew) {
    await makeFoldersLike(copy.path, folder, dirname(change.rel), former && dirname(former.removal.rel));
    // noted as an agent's change: the file keeps its old time, by which a later restore would take it for the owner's
    // own file
    const state = await stateNow(source);
    const now = state && !isOne && state.size <= LARGEST_BACKUP ? { ...state, digest } : state;
    const files: FileChange[] = [{ rel: change.rel.replaceAll('/', sep), was: null, now }];
    if (renamed) files.push(await removalOf(renamed, { folder, point }));
    await noteChanges({ folder, ...who, files });
  }
  // the agent may have kept an old date, as programs that tag photos do; any other edit gives the file a newer one
  const keepsTime = isNew || (change.list === 'bring' && (await isNoNewer(source, target)));
  const old = former && join(folder, former.removal.rel);
  const how = {
    source,
    digest,
    target,
    replaces,
    keepsTime,
    former: renamed && old,
    isOpen: open?.has(target),
    row,
  };
  const write = async () => void (await writeAsOwner(how));
  await (old ? sharedAsBefore(target, write, old) : write());
}

async function isNoNewer(source: string, target: string): Promise<boolean> {
  const [made, present] = await Promise.all([stat(source), unlessMissing(stat(target))]);
  return present !== undefined && (made.mtimeMs < present.mtimeMs || isSameTime(made, present));
}

/**
 * Makes the missing folders of a path with the modes that they have in the copy; or for a renamed file, whose folder was
 * `former`, like the folders in which it was: a web server, for example, may be allowed to read these.
 */
async function makeFoldersLike(copy: string, folder: string, rel: string, former?: string) {
  const path = join(folder, rel);
  if (await isThere(path)) return;
  await makeFoldersLike(copy, folder, dirname(rel), former && dirname(former));
  const model = former === undefined ? join(copy, rel) : join(folder, former);
  async function make() {
    await mkdir(path, { mode: 0o700 });
    const { mode } = await stat(model);
    // a folder that several people share passes its group on to new folders. The copy's folders lack this setting
    const shared = (await stat(path)).mode & PASSES_GROUP_ON;
    await chmod(path, (mode & 0o7777) | shared).catch(() => {}); // fails on memory sticks, which have no modes
  }
  await (former === undefined ? make() : sharedAsBefore(path, make, model));
}

/** A changed file's path in the owner's folder. Throws if it may not be changed, or has changed meanwhile. */
async function targetOf(folder: string, { rel, inFolder }: CopyChange): Promise<string> {
  const target = join(folder, rel);
  if (!pathBelow(folder, exactPlace(target))) throw new Error('outside the folder');
  if (protectionOf(target)) refuse('protected');
  // the owner may have saved the file since it was compared
  if ((await versionAt(target)) !== inFolder) throw new Error(CHANGED_MEANWHILE);
  // an unreadable file or a whole folder stands at this path, and no backup or restore point could hold it
  if (inFolder === '') throw new Error('what the folder has under this name cannot be read as a file');
  return target;
}
