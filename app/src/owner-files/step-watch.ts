/**
 * Finds out what a command or program changes, by comparing its folder before and after. The list of files from before
 * is kept on disk, so that the next start can compare after a crash. Commands in the background are watched until they
 * end, but may run for days, so what changes meanwhile may be anybody's. Files that another account, such as a web
 * server's, may have written meanwhile don't count as the agent's changes (`foundation/other-accounts.ts`). Before a
 * command a restore point saves the folder (`coverage.ts`). A restore leaves alone what others have changed since, or
 * asks the owner about it (`restore-plan.ts`).
 */
import { dirname, join, sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { lookAt } from '../foundation/exact-names.ts';
import { isFolder, isThere } from '../foundation/file-errors.ts';
import { leftovers } from '../foundation/leftovers.ts';
import { noteNextChanges } from '../foundation/mapped-writes.ts';
import { disksBelow } from '../foundation/mounts.ts';
import { isShared } from '../foundation/other-accounts.ts';
import { processGroups } from '../foundation/process-tree.ts';
import {
  agentsOpenFiles,
  haveAnyEnded,
  namedByRunning,
  programsOfAgents,
  agentsStillUse,
  othersAreIn,
  ownersWriters,
  seePrograms,
  writersOfDeleted,
  writtenSoFar,
} from '../foundation/programs-using-files.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { lookForWindows } from '../foundation/shown-windows.ts';
import { makeTurns } from '../foundation/turns.ts';
import { watchWriting } from '../foundation/writing-beside.ts';
import { countWritten } from '../foundation/written-by-ended.ts';
import { enabled } from '../settings/capability-switches.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import { besideJournal, clearLeftovers, hasWholePages, isDatabase, NEW_ROWS, usesWal } from './databases.ts';
import { identityOf, isDeleted, isDiskAway } from './deleted-folder.ts';
import { placesOfHeld, writersOfMoved } from './files-in-use.ts';
import { withFoldersOpen } from './folder-permissions.ts';
import {
  foldersAbove,
  isAfter,
  survey,
  underKnownNames,
  type SurveyedFile,
  type SurveyedLink,
} from './folder-survey.ts';
import { refFolders } from './git-history.ts';
import { close, copyDeleted, isApart, reconnectPrograms } from './held-files.ts';
import { furtherNamesAmong, joinedSince } from './joined-files.ts';
import { keepVersions, keptVersion, rewrittenAmong } from './kept-versions.ts';
import { addCopied, endSaving, saveEndangered, saveRest } from './late-copies.ts';
import { madeByTools } from './made-by-tools.ts';
import { isRepositoryYounger, marksChanged, marksOf } from './marks.ts';
import { dropOldJournals, journalsAmong } from './old-journals.ts';
import {
  holdOpenFiles,
  releaseHeld,
  movedByPrograms,
  settleOpenDatabases,
  unlinkedAmong,
  MOST_SHARED,
} from './open-files.ts';
import { coverHeld } from './point-copies.ts';
import { allPoints, holderOf, noteUnchanged, readPoint, savedCopy } from './point-store.ts';
import { keepRights } from './replaced-files.ts';
import { followSaving } from './saved-elsewhere.ts';
import { endKeeping, forgetSaved, keepSaved, noteOverwritten, overwrittenIn } from './saved-meanwhile.ts';
import { isSameState, stateNow, statesOf, withChangeTime, type FileChange } from './step-changes.ts';
import {
  type Step,
  type Stored,
  watched,
  MOMENT_MS,
  overlapping,
  pointsOf,
  setState,
  type Watched,
} from './watched-folder.ts';
import {
  changedWhileRunning,
  ownersMeanwhile,
  writingUntilNow,
  writtenByServers,
  noteFor,
} from './whose-changes.ts';

/** After a longer pause between two commands, the folder is listed anew. */
const REMEMBERED_MS = 15 * 60_000;

/** Delay before a changed list of files is written to disk, since writing the list of a large folder takes a moment. */
const NOTED_MS = 1000;

/** How often to check whether other programs use the folder. */
const VISIT_MS = 5000;

/** How often to check whether processes left by a command have ended. */
const LEFT_RUNNING_MS = 5000;

/** An agent's command waits at most this long until it is known which of the owner's programs work beside it. */
const MOST_DELAYED_MS = 100;

/** What others save is kept only from then on: most commands end sooner, and shouldn't take longer for it. */
const KEEPS_AFTER_MS = 200;

const MODE = 0o7777;

const turns = makeTurns();

/**
 * Finding out which other programs use the folder of an agent's program takes long on a busy computer, so it is done
 * for only one agent's program at a time.
 */
const visiting = makeTurns<Step | 'all'>();

const stored = leftovers<Stored>('step-look', compareAfterKill);

/**
 * Finds what agents' programs changed if they ended while the app wasn't running, or while their folder was renamed or
 * its disk unplugged.
 */
export const unfinishedSteps = {
  async clear() {
    await turns.take([''], stored.clear);
    const unseen = [...watched.values()].filter(({ missedEnd }) => missedEnd);
    await Promise.all(unseen.map((it) => turns.take([it.folder], async () => void (await findChanges(it)))));
  },
};

/**
 * Watches what a program changes in `folder`, a real path. Call this before the program runs, and the returned function
 * when the program has ended. `saveAgain` may save the folder once more: it gets the changes made since the restore
 * point, or since the last program ran, and returns the new restore point, if it took one. Set `point.isNew` if the
 * restore point was taken for this program.
 */
export async function watchStep(
  folder: string,
  who: Pick<
    Step,
    | 'owner_id'
    | 'conversation_id'
    | 'run_id'
    | 'goesOn'
    | 'needsOneName'
    | 'bringsOthersWork'
    | 'worksElsewhere'
    | 'worksInCopy'
  >,
  point?: { id: string; at_ms: number; isNew?: boolean },
  saveAgain?: (younger: Found) => Promise<{ id: string } | undefined>,
): Promise<() => Promise<void>> {
  await unfinishedSteps.clear();
  await settleOpenDatabases(folder, watched.get(folder)?.journals.keys() ?? []);
  const before = await writtenSoFar();
  const seen = seePrograms(folder); // not awaited, since it takes longer than a short command
  const step: Step = { ...who, point: point?.id ?? '', beganAt: Date.now(), before, seen };
  step.ran = { from: Infinity, until: Infinity };
  const younger = await turns.take([folder], () => begin(folder, step, point));
  const again = await saveAgain?.(younger);
  const it = watched.get(folder);
  if (again && it) await turns.take([folder], () => useToo(it, step, again.id, younger));
  const giveRights = it && keepRights(it, pointsOf(step)[0] ?? '');
  // an agent's query may leave files by which a web server can't write to its database any more
  const clear = () => clearLeftovers(watched.get(folder)?.sharedFiles.map((rel) => join(folder, rel)) ?? []);
  const visits = setInterval(() => {
    void clear();
    if (!visiting.isTaken([step])) void visiting.take([step, 'all'], () => lookForOthers(folder, step));
  }, VISIT_MS).unref();
  if (step.worksElsewhere) step.saving = followSaving(folder, seen);
  // waits a moment, since a command that ends at once would be over before it is known who works beside it
  await Promise.race([followOwners(folder, step).catch(console.error), pause(MOST_DELAYED_MS)]);
  step.ran.from = Date.now();
  const keeps = setTimeout(beginKeeping, KEEPS_AFTER_MS, folder).unref();
  const move = () => turns.take([folder], () => moveToBackground(folder, step)).catch(console.error);
  if (step.goesOn) setTimeout(() => void move(), MOMENT_MS).unref();
  const written = countWritten();
  return async () => {
    clearInterval(visits);
    clearTimeout(keeps);
    await settleOpenDatabases(folder, watched.get(folder)?.journals.keys() ?? []);
    if (step.ran) Object.assign(step.ran, { until: Date.now(), wrote: written() });
    await clear();
    // compares the other folders while this step still counts as running, so that its changes there count as its own
    await Promise.all(
      overlapping(folder).map((it) =>
        turns.take([it.folder], async () => void (it.folder !== folder && (await findChanges(it)))),
      ),
    );
    await turns.take([folder], () => end(folder, step));
    stopFollowing(step);
    await giveRights?.();
  };
}

/** Whether a file lies in a folder in which agents' programs run, so that its changes are found. */
export const isWatched = (place: string) =>
  [...watched.values()].some((it) => it.running.size && pathBelow(it.folder, place));

/**
 * Whether an agent's command still runs in `folder`, around or inside it. Those that go on in the background, as servers
 * do, only count with `countsServers`.
 */
export const isAtWork = (folder: string, { countsServers = false } = {}) =>
  overlapping(folder).some(({ running }) =>
    [...running].some(
      ({ goesOn, hasEnded, worksElsewhere }) => !hasEnded && !worksElsewhere && (countsServers || !goesOn),
    ),
  );

/** If agents' programs run in `folder` or in a folder around it, the paths of all repositories there. */
export const repositoriesBeside = (folder: string) =>
  [...watched.values()].flatMap((it) =>
    it.running.size && (it.folder === folder || pathBelow(it.folder, folder))
      ? it.repositories.map((rel) => join(it.folder, rel))
      : [],
  );

/** The ids of the restore points that are needed while agents' programs run. */
export function pointsOfSteps(): Set<string> {
  const all = [...watched.values()].flatMap(({ running, held }) => [
    ...[...running].flatMap(pointsOf),
    ...[...held.values()].map(holderOf),
  ]);
  return new Set(all);
}

/**
 * Returns a test for files that have changed since the time `since` in the folders in which agents' programs run:
 * whether no earlier version is kept because the file didn't fit into the restore point.
 */
export async function lackedByPoints(since: number): Promise<(place: string) => boolean> {
  const lacking = new Set<string>();
  for (const it of watched.values()) {
    const { folder, running, files, kept, held } = it;
    for (const step of running) {
      for (const id of pointsOf(step)) await saveEndangered(id);
      const own = await readPoint(step.point);
      const { excluded = [] } = (await readPoint(step.again ?? '')) ?? own ?? {};
      // if the restore point failed, such as on a full disk, an earlier one may still have some files
      const hasFailed = enabled('checkpoints') && !own?.covered && !own?.excluded;
      const earlier = hasFailed && (await allPoints()).find((one) => one.folder === folder && one.covered);
      for (const rel of hasFailed ? files.keys() : excluded) {
        const place = join(folder, rel);
        const isKept =
          (await isThere(kept.get(rel)?.path ?? '')) ||
          (await isApart(place, held.get(rel) ?? '')) ||
          (earlier && (await keptVersion(it, earlier.id, { rel, was: files.get(rel) ?? null })));
        if (!isKept) lacking.add(place);
      }
    }
  }
  // once the deletion of an open file is recorded, the file is no longer in `held`
  for (const places of lacking.size ? (await placesOfHeld(since)).values() : [])
    for (const place of places) lacking.delete(place);
  return (place) => lacking.has(place);
}

async function endSavingFor(step: Step) {
  for (const point of pointsOf(step)) await endSaving(point);
}

/** Records what a command in the background changed in its first moments. Later changes may be anybody's. */
async function moveToBackground(folder: string, step: Step) {
  const it = watched.get(folder);
  if (!it?.running.has(step)) return;
  await findChanges(it);
  step.isInBackground = true;
  stopFollowing(step);
  await noteOpened(folder, step);
  storeWatch(it);
}

/** Notes which logs and other files agents' servers write, to recognise what they add before they end. */
async function noteOpened(folder: string, step: Step) {
  const { running = [] } = watched.get(folder) ?? {};
  const areAllInBackground = [...running].every(({ isInBackground }) => isInBackground);
  if (!areAllInBackground && !step.worksElsewhere) return;
  const { files, logs } = await agentsOpenFiles(folder);
  if (areAllInBackground) step.logs = logs;
  if (step.worksElsewhere) step.opened = [...new Set([...(step.opened ?? []), ...files])];
}

async function lookForOthers(folder: string, step: Step) {
  if (step.isInBackground) return noteOpened(folder, step);
  const { beganAt: since, before, seen } = step;
  // the command may have opened a program for the owner. What it has changed before is its own work
  await lookForWindows(await programsOfAgents(), catchUp);
  await seePrograms(folder, await seen);
  await followOwners(folder, step, true);
  if (!step.sawOthers && (await othersAreIn(folder, [], { since, before }))) step.sawOthers = true;
}

/**
 * Watches what the owner's programs write while an agent's program runs (`step`), if any of them use the folder. If the
 * agent's program runs for long (`isLong`), the folder is watched in any case, since the owner may start others later.
 */
async function followOwners(folder: string, step: Step, isLong = false) {
  const [seen, writing] = await Promise.all([step.seen, step.writing]);
  const { before, beganAt: since, ran, isInBackground } = step;
  const it = watched.get(folder);
  if (!it || !ran || ran.until !== Infinity || isInBackground) return;
  if (writing) return writing.follow(seen);
  const all = new Set([...it.folders, ...foldersAbove(it.marks.keys())]);
  const below = [...all].flatMap((rel) => (rel ? join(folder, rel) : []));
  const isSkipped = (name: string, beside: string[]) => madeByTools(name, beside) !== 'no';
  async function begin() {
    // a new branch or tag may change nothing in a repository but its `refs` folders, so these are watched too
    for (const repository of it!.repositories.map((rel) => join(folder, rel)))
      if (isFolder(join(repository, 'refs')))
        below.push(...(await refFolders(repository)).map((rel) => join(repository, rel)));
    return watchWriting(folder, below, { before, since, ran: ran!, seen, isSkipped, isLong });
  }
  step.writing = begin();
  await step.writing;
}

/** From now on, keeps what others save in the folder, until no program of an agent runs there any more. */
function beginKeeping(folder: string) {
  const it = watched.get(folder);
  if (it) it.keeping ??= keepSaved(it, () => storeWatchSoon(it));
}

function stopFollowing(step: Step) {
  step.saving?.end();
  void step.writing?.then((writing) => writing?.end());
}

/**
 * Returns a test for a repository: whether anybody else may have changed anything there since the latest program began
 * that an agent runs in `folder`.
 */
export function watchOthers(folder: string): (repository: string) => Promise<boolean> {
  const running = overlapping(folder).flatMap((it) =>
    [...it.running].map((step) => ({ step, worksIn: it.folder })),
  );
  const [latest] = running.sort((a, b) => b.step.beganAt - a.step.beganAt);
  return async (repository) => {
    if (!latest) return true;
    const { step, worksIn } = latest;
    const isSeen = Boolean(pathBelow(worksIn, repository));
    const watch = isSeen ? await writingUntilNow(worksIn, [repository], step) : undefined;
    if (watch) return watch.mayHaveChanged(repository);
    // it is only known whether anybody else works in the folder around the repository, or in that of the program
    const { sawOthers, beganAt: since, before, seen } = step;
    const places = [...new Set([worksIn, dirname(repository)])];
    const ended = await seen;
    if (sawOthers || places.some((each) => haveAnyEnded(each, [], ended))) return true;
    for (const each of places) if (await othersAreIn(each, [], { since, before })) return true;
    return false;
  };
}

/** Records what the running programs of a conversation have changed so far; without `conversation`, those of all. */
export async function catchUp(conversation?: string) {
  await unfinishedSteps.clear();
  await copyDeleted();
  const isWanted = ({ conversation_id }: Step) => !conversation || conversation_id === conversation;
  await Promise.all(
    [...watched.values()].map((it) =>
      turns.take([it.folder], async () => void ([...it.running].some(isWanted) && (await findChanges(it)))),
    ),
  );
}

/** Records what running programs have changed so far in this folder, around or inside it. */
export const catchUpIn = (folder: string) =>
  Promise.all(
    overlapping(folder).map((it) => turns.take([it.folder], async () => void (await findChanges(it)))),
  );

/**
 * Finds the files that programs have open although a command of this conversation has just deleted or replaced them,
 * with the programs' names. What these programs write from now on is in none of the present files. Databases that were
 * moved count too: SQLite refuses to write to them or, in WAL mode, goes on writing to the "-wal" file, which has to lie
 * beside the database. So do documents that the command has changed or moved: their programs would save the earlier text
 * over that, or a second document under the old name. And so do folders with which, or in which, a program was started:
 * a web server no longer finds its pages there.
 */
export async function cutOffPrograms({ conversation_id }: ActionOrigin): Promise<Map<string, string[]>> {
  const places: string[] = [];
  const documents: string[] = [];
  const gone = new Map<string, string[]>();
  let since = Infinity;
  for (const { folder, folders, files, held, locked, running } of watched.values()) {
    const own = [...running].filter((step) => step.conversation_id === conversation_id);
    for (const { seen } of own)
      for (const { program, named } of namedByRunning(await seen)) {
        const [rel] = named.flatMap(
          (place) => goneAbove(pathBelow(folder, place), { folder, folders }) || [],
        );
        if (rel) gone.set(join(folder, rel), [...(gone.get(join(folder, rel)) ?? []), program]);
      }
    since = Math.min(since, ...own.map(({ beganAt }) => beganAt));
    for (const [rel, path] of own.length ? held : [])
      if (await isApart(join(folder, rel), path)) places.push(join(folder, rel));
    for (const rel of own.length ? locked : [])
      if (!isSameState(await stateNow(join(folder, rel)), files.get(rel) ?? null))
        documents.push(join(folder, rel));
  }
  const changed = new Map([...gone, ...(await ownersWriters(documents))]);
  if (!places.length) return changed;
  // gives programs their own files back where the command has only put copies in place, as `sed -i` does
  await catchUp(conversation_id);
  const cutOff = await writersOfDeleted(places);
  const isCutOff = async (place: string) =>
    (await isDatabase(place)) && !((await usesWal(place)) && lookAt(place + NEW_ROWS));
  for (const { place, formerPlace, programs } of await writersOfMoved(since))
    if (documents.includes(formerPlace) || (await isCutOff(place))) cutOff.set(place, programs);
  return new Map([...changed, ...cutOff]);
}

/** The outermost of the folders above a path, or at it, that was there at the last comparison and is gone; else "". */
function goneAbove(rel: string, { folder, folders }: Pick<Watched, 'folder' | 'folders'>): string {
  let gone = '';
  for (let above = rel; above && above !== '.'; above = dirname(above))
    if (folders.includes(above) && !isFolder(join(folder, above))) gone = above;
  return gone;
}

/** The files that somebody has saved while a command of this conversation ran, and that it has overwritten or deleted. */
export async function overwrittenSaves({ conversation_id }: ActionOrigin): Promise<string[]> {
  const own = [...watched.values()].filter(({ running }) =>
    [...running].some((step) => step.conversation_id === conversation_id),
  );
  return (await Promise.all(own.map(overwrittenIn))).flat();
}

/** Notes that the app itself has written a file. Otherwise the change would count as one by a running program. */
export async function sawWrite(place: string) {
  for (const it of watched.values()) {
    const rel = it.running.size ? pathBelow(it.folder, place) : '';
    if (!rel) continue;
    const state = await stateNow(place);
    setState(it.files, rel, state);
    it.written.set(rel, state);
    await forgetSaved(it, rel);
    storeWatchSoon(it);
  }
}

/**
 * Begins to watch an agent's program (`step`). Returns the changes made since the restore point, except those that are
 * certainly the work of agents' earlier programs.
 */
async function begin(
  folder: string,
  step: Step,
  { at_ms: pointAt = Infinity, isNew = false } = {},
): Promise<Found> {
  const known = watched.get(folder);
  clearTimeout(known?.forgetting);
  const it = known ?? (await listFolder(folder));
  watched.set(folder, it);
  it.itself = await identityOf(folder).catch(() => undefined);
  if (step.point && !it.points.includes(step.point)) it.points.unshift(step.point);
  const seenAt = known?.seenAt ?? pointAt;
  const found = known
    ? await findChanges(known, { begins: true })
    : { files: [], hasMore: isRepositoryYounger(it.marks, pointAt) || (await hasNewLinks(it, step.point)) };
  const isMovedHere = known ? () => false : await lackedBy(step.point);
  const changed = new Set(found.files.map(({ rel }) => rel));
  // also counts files that were written but kept their size and time, as by a photo program, files that were moved in
  // after the restore point, and files that the owner may have changed
  const touched = [...it.files].flatMap(([rel, now]) =>
    !changed.has(rel) &&
    (isAfter(it.touchedAt.get(rel) ?? 0, seenAt) || isMovedHere(rel) || it.doubtful.has(rel))
      ? { rel, was: null, now }
      : [],
  );
  it.doubtful.clear();
  const younger = { ...found, files: [...found.files, ...touched] };
  if (step.point) await keepVersions(it, step.point, younger.files);
  if (step.point) await holdOpenFiles(it, step.point, !step.needsOneName);
  if (isNew || !it.newest) it.newest = step.point;
  if (it.newest !== step.point) step.again = it.newest;
  for (const id of pointsOf(step)) await saveRest(id);
  it.running.add(step);
  if (isNew) await noteUnchanged(step.point);
  storeWatch(it);
  return younger;
}

/**
 * Lets an agent's program (`step`) use a second restore point. The second one also has the files that are too large for
 * `keepVersions`, and only from a restore point all files of a database come back together.
 */
async function useToo(it: Watched, step: Step, again: string, { files }: Found) {
  await saveRest(again);
  if (step.again) await endSaving(step.again);
  it.newest = step.again = again;
  it.points.unshift(again);
  for (const { rel, now } of files) {
    const path = savedCopy(again, rel);
    const isKept = now && isSameState(it.kept.get(rel)?.state ?? null, now);
    if (now && (!isKept || isSameState(await stateNow(path), now))) it.kept.set(rel, { state: now, path });
  }
  storeWatch(it);
}

/** Returns a test: whether the restore point lacks a file that it had room for, which was thus moved in later. */
async function lackedBy(point: string): Promise<(rel: string) => boolean> {
  const { manifest, excluded = [] } = (await readPoint(point)) ?? {};
  const known = new Set([...(manifest ?? []), ...excluded]);
  return (rel) => manifest !== undefined && !known.has(rel);
}

/** Whether links in the folder are missing in the restore point, or lead elsewhere since. */
async function hasNewLinks({ links }: Watched, point: string): Promise<boolean> {
  const saved = (await readPoint(point))?.links;
  const targets = new Map(saved?.map(({ rel, target }) => [rel, target]));
  return saved !== undefined && [...links].some(([rel, target]) => targets.get(rel) !== target);
}

function storeWatch(it: Watched) {
  clearTimeout(it.noting);
  it.noting = undefined;
  const { folder, itself, remade, repositories, seenAt } = it;
  const now: Stored = {
    folder,
    itself,
    remade,
    repositories,
    seenAt,
    links: [...it.links],
    furtherNames: [...it.furtherNames],
    marks: [...it.marks],
    checkouts: [...it.checkouts],
    points: it.points,
    journals: [...it.journals],
    files: [...it.files],
    running: [...it.running],
    kept: [...it.kept],
    saved: [...it.saved],
    held: [...it.held],
  };
  if (it.note) it.note.write(now);
  else it.note = stored.note(now);
}

function storeWatchSoon(it: Watched) {
  it.noting ??= setTimeout(storeWatch, NOTED_MS, it).unref();
}

function dropStored(it: Watched) {
  clearTimeout(it.noting);
  it.noting = undefined;
  it.note?.drop();
  delete it.note;
}

/**
 * After the app was killed, compares a folder with the last record of it on disk. Changes may also be the owner's, and
 * are marked as doubtful.
 */
async function compareAfterKill(stored: Stored) {
  const { files, links, furtherNames, marks, checkouts, running, kept, saved, held, journals, ...rest } =
    stored;
  await processGroups.clear();
  if (await isAway(rest)) return;
  for (const point of running.flatMap(pointsOf)) await addCopied(point);
  const last = {
    repositories: [],
    seenAt: Infinity,
    points: [],
    ...rest,
    files: new Map(files),
    fileIds: new Set<string>(),
    folders: [],
    journals: new Map(journals),
    links: new Map(links),
    furtherNames: new Map(furtherNames),
    marks: new Map(marks),
    checkouts: new Map(checkouts),
    running: new Set(running.map((step) => ({ ...step, before: new Map() }))),
    written: new Map(),
    doubtful: new Set<string>(),
    byOthers: new Map(),
    touchedAt: new Map(),
    sharedFiles: [],
    disks: disksBelow(rest.folder),
    locked: [],
    kept: new Map(kept),
    saved: new Map(saved),
    held: new Map(held),
    timesOfLinks: new Set<number>(),
  };
  await findChanges({ ...last, keptBytes: 0, missedEnd: true });
}

async function end(folder: string, step: Step) {
  const it = watched.get(folder);
  if (!it) return;
  if (await isAway(it)) {
    it.missedEnd = true;
    return endSavingFor(step);
  }
  if (!step.hasEnded) await findChanges(it);
  if (await agentsStillUse(folder, step.before)) {
    step.ran &&= { from: step.ran.from, until: Infinity };
    step.hasEnded = step.isInBackground = true;
    beginKeeping(folder);
    await noteOpened(folder, step);
    const again = () => turns.take([folder], () => end(folder, step)).catch(console.error);
    setTimeout(() => void again(), LEFT_RUNNING_MS).unref();
    return;
  }
  if (step.hasEnded) await findChanges(it);
  it.running.delete(step);
  await endSavingFor(step);
  if (it.running.size) return storeWatch(it);
  await endKeeping(it);
  if (it.held.size) {
    await releaseHeld(it);
    it.seenAt = Date.now(); // removing the hard links in `held` changed the files' times
    await noteNextChanges(placesOf(it));
  }
  dropStored(it);
  it.forgetting = setTimeout(() => watched.delete(folder), REMEMBERED_MS);
  it.forgetting.unref();
}

/** Whether the folder may come back to its place: it was renamed, or its disk was removed. */
async function isAway({ folder, itself }: Pick<Watched, 'folder' | 'itself'>): Promise<boolean> {
  if (itself && isDiskAway(itself)) return true;
  return !isFolder(folder) && !(itself && (await isDeleted(itself)));
}

async function listFolder(folder: string): Promise<Watched> {
  const seenAt = Date.now();
  const found = await survey(folder, { entersHistory: false });
  const { files, links, locked, remade, repositories } = found;
  const marks = await marksOf(folder, found);
  return {
    folder,
    files: await statesOf(folder, files),
    fileIds: idsOf(files),
    folders: found.folders.map(({ rel }) => rel),
    seenAt,
    touchedAt: touchedAmong(files),
    journals: await journalsAmong(folder, files),
    sharedFiles: sharedAmong(files),
    disks: disksBelow(folder),
    locked,
    remade,
    repositories,
    links: targetsOf(links),
    furtherNames: furtherNamesAmong(files),
    marks,
    checkouts: new Map(),
    points: [],
    running: new Set(),
    written: new Map(),
    doubtful: new Set(),
    byOthers: new Map(),
    kept: new Map(),
    keptBytes: 0,
    saved: new Map(),
    held: new Map(),
    timesOfLinks: new Set(),
  };
}

interface Found {
  files: FileChange[];
  /** Permissions, links or a repository changed too. */
  hasMore: boolean;
}

/**
 * Returns what has changed since the last comparison, and records it for the agents' programs that run. Changes that
 * these can't have made are returned only when another program of an agent `begins`.
 */
function findChanges(it: Watched, { begins = false } = {}): Promise<Found> {
  const known = ['', ...foldersAbove(it.files.keys())];
  return withFoldersOpen(it.folder, known, () => compareWithLast(it, begins));
}

async function compareWithLast(it: Watched, begins: boolean): Promise<Found> {
  if (await isAway(it)) return { files: [], hasMore: false };
  const points = [...it.running].flatMap(pointsOf);
  for (const point of points) await saveEndangered(point);
  const isAtWork = [...it.running].some(
    ({ ran, isInBackground }) => !isInBackground && ran?.until === Infinity,
  );
  async function earlierOf(rel: string): Promise<string> {
    const was = it.files.get(rel) ?? null;
    for (const point of points) {
      const copy = await keptVersion(it, point, { rel, was });
      if (copy) return copy;
    }
    return '';
  }
  const cutOff = await reconnectPrograms(it, isAtWork, earlierOf);
  if (it.running.size) await dropOldJournals(it, isAtWork, earlierOf);
  const earlier = { files: it.files.keys(), remade: it.remade, repositories: it.repositories };
  const seenAt = Date.now();
  const found = await survey(it.folder, { earlier, entersHistory: false });
  found.files = underKnownNames(found.files, it.files.keys(), it.folder);
  const files = await statesOf(it.folder, found.files);
  const saved = await noteOverwritten(it, files);
  const disks = disksBelow(it.folder);
  const isSwapped = amongSwappedDisks(it, disks);
  let changes: FileChange[] = [];
  const younger: FileChange[] = [];
  const mayBeOf = changedWhileRunning(it, found.files);
  const modes = new Map(found.files.map(({ rel, mode }) => [rel, mode & MODE]));
  for (const [rel, now] of files) {
    const was = it.files.get(rel) ?? null;
    if (isSameState(was, now)) continue;
    // a journal that a deleted database has left was there before, as a part of the database
    if (!was && besideJournal(rel) && it.touchedAt.has(rel)) continue;
    const isByOthers = it.byOthers.has(rel) && isSameState(it.byOthers.get(rel) ?? null, now);
    if (!isByOthers && mayBeOf(rel)) changes.push({ rel, was, now, ...(!was && { mode: modes.get(rel)! }) });
    else if (begins) younger.push({ rel, was, now });
    else {
      setState(files, rel, was); // no step made this: keeps the old state, so that the next step finds the change
      it.byOthers.set(rel, now);
    }
  }
  if (begins) it.byOthers.clear();
  const { rewritten, retouched } = await rewrittenAmong(found.files, it);
  if (it.running.size) changes.push(...rewritten);
  else for (const { rel } of rewritten) it.doubtful.add(rel); // not an agent's work
  const isKnown = new Set(changes.map(({ rel }) => rel));
  for (const rel of cutOff) {
    const now = files.get(rel);
    if (now && !isKnown.has(rel)) changes.push({ rel, was: now, now }); // a copy may have the same size and time
  }
  // with too many files only part of the folder was read, so a missing one may still exist
  for (const [rel, was] of found.complete ? it.files : [])
    if (!files.has(rel)) changes.push({ rel, was, now: null });
  changes = changes.filter(({ rel }) => !isSwapped(rel));
  const made = found.repositories.filter((rel) => !it.repositories.includes(rel) && !isSwapped(rel));
  const links = targetsOf(found.links);
  const madeLinks = [...links].filter(([rel, target]) => it.links.get(rel) !== target && !isSwapped(rel));
  const furtherNames = furtherNamesAmong(found.files);
  const joined = joinedSince(it, furtherNames).filter((rel) => mayBeOf(rel) && !isSwapped(rel));
  const marks = await marksOf(it.folder, found);
  const changedMarks = found.complete ? await marksChanged(it, marks, found) : [];
  const madeMarks = changedMarks.filter(([rel]) => !isSwapped(rel));
  const { locked, remade, repositories } = found;
  const touchedAt = touchedAmong(found.files);
  const changedAt = new Map(found.files.map(({ rel, ctimeMs }) => [rel, ctimeMs]));
  changes = changes.map(({ was, now, ...change }) => ({
    ...change,
    was: withChangeTime(was, it.touchedAt.get(change.rel)),
    now: withChangeTime(now, touchedAt.get(change.rel)),
    ...(cutOff.has(change.rel) && now && { replacedAt: changedAt.get(change.rel)! }),
    ...(saved.overwritten.has(change.rel) && !it.missedEnd && { wasSaved: true as const }),
  }));
  const sharedFiles = sharedAmong(found.files);
  const journals = await journalsAmong(it.folder, found.files, it.journals);
  Object.assign(it, { files, links, furtherNames, marks, seenAt, touchedAt, journals, sharedFiles, disks });
  Object.assign(it, { locked, remade, repositories, folders: found.folders.map(({ rel }) => rel) });
  await noteNextChanges(placesOf(it));
  const renamed = await movedByPrograms(it, changes);
  const unlinked = await unlinkedAmong(it, changes, renamed, cutOff);
  const byOthers = new Set([...renamed, ...saved.present.map((rel) => join(it.folder, rel))]);
  for (const [rel, path] of unlinked) await coverHeld(holderOf(path), rel);
  const more = {
    ...(made.length && { repositories: made }),
    ...(madeLinks.length && { links: madeLinks }),
    ...(joined.length && { joined }),
    ...(madeMarks.length && { marks: madeMarks }),
    ...(retouched.length && { retouched }),
    ...(!found.complete && { unseen: true as const }),
  };
  const commands = overlapping(it.folder).flatMap(({ folder, running }) =>
    [...running].flatMap((step) => (step.isInBackground ? [] : { folder, step })),
  );
  const served = await writtenByServers(it, changes, commands);
  /** A change is recorded for the commands of the first kind of which one may have made it. */
  function likelyRole({ rel }: FileChange): Role {
    const place = join(it.folder, rel);
    const there = commands.flatMap(({ folder, step }) => (pathBelow(folder, place) ? step : []));
    const mayBeOfOne = (role: Role) => {
      const among = there.filter((step) => roleOf(step) === role);
      return among.length > 0 && !served.own.has(place) && mayBeOf(rel, among);
    };
    return ROLES.find(mayBeOfOne) ?? 'in the background';
  }
  const roles = new Map(changes.map((change) => [change, likelyRole(change)]));
  const present = new Set([...it.running].map(roleOf));
  const first = ROLES.find((role) => present.has(role));
  for (const step of it.running) {
    const role = roleOf(step);
    const isServer = role === 'in the background';
    /** Whether the command may have made a change: a server that works here as well as a command elsewhere. */
    const isLikely = (change: FileChange) =>
      roles.get(change) === role ||
      (isServer && !step.worksElsewhere && roles.get(change) === 'works elsewhere');
    const likely = it.missedEnd ? changes : changes.filter(isLikely);
    const owners = await ownersMeanwhile(step, it, likely, { saved: saved.present, served });
    for (const { rel } of owners) it.doubtful.add(rel);
    const its = likely.filter((change) => !owners.has(change));
    // while a server runs elsewhere, only what it has open here counts as its work
    const others = it.missedEnd || (role === first && !(isServer && step.worksElsewhere)) ? more : {};
    if (its.length || Object.keys(others).length)
      await noteFor(step, it, its, { moved: byOthers, unlinked, served }, others);
  }
  // the hard link in `held` is all that is left of a deleted or replaced file, so `releaseHeld` must not remove it
  for (const { rel, now } of changes) {
    if (now && !unlinked.has(rel)) continue;
    if (!unlinked.has(rel)) await close(it.held.get(rel) ?? ''); // a program has only renamed it
    it.held.delete(rel);
  }
  if (begins) it.fileIds = idsOf(found.files);
  if (it.missedEnd) {
    await endKeeping(it);
    await releaseHeld(it);
    it.running.clear();
    delete it.missedEnd;
    dropStored(it);
  } else if (changes.length + madeMarks.length && it.note) storeWatchSoon(it);
  return { files: [...changes, ...younger], hasMore: madeMarks.length > 0 };
}

/** What a command does in a watched folder, the likeliest to change something there first. */
const ROLES = ['works here', 'works elsewhere', 'in the background'] as const;
type Role = (typeof ROLES)[number];

const roleOf = ({ isInBackground, worksElsewhere }: Step): Role =>
  isInBackground ? 'in the background' : worksElsewhere ? 'works elsewhere' : 'works here';

/**
 * Returns a test: whether a path lies on a disk that was mounted or removed since the last comparison. Its files came
 * or went with it, and no program made or deleted them.
 */
function amongSwappedDisks({ folder, disks: were }: Watched, disks: Map<string, string>) {
  const places = [...new Set([...were.keys(), ...disks.keys()])];
  const swapped = places.filter((place) => were.get(place) !== disks.get(place));
  return (rel: string) => {
    const path = join(folder, rel);
    return swapped.some((place) => path === place || path.startsWith(place + sep));
  };
}

/** When each file was last written or moved. For a database the times of its journals count too. */
function touchedAmong(files: SurveyedFile[]): Map<string, number> {
  const touched = new Map<string, number>();
  for (const { rel, ctimeMs } of files)
    for (const each of [rel, besideJournal(rel)])
      touched.set(each, Math.max(touched.get(each) ?? 0, ctimeMs));
  return touched;
}

/** Files that other accounts' programs may write, the latest first. Of older ones only those that may be databases. */
const sharedAmong = (files: SurveyedFile[]) =>
  files
    .filter(isShared)
    .sort((a, b) => b.mtimeMs - a.mtimeMs)
    .filter(({ size }, at) => at < MOST_SHARED || hasWholePages(size))
    .map(({ rel }) => rel);

/** The paths of the files, and when each was last written. */
const placesOf = ({ folder, files }: Watched) =>
  [...files].map(([rel, state]): [string, number] => [join(folder, rel), state?.mtimeMs ?? 0]);

const idsOf = (files: SurveyedFile[]) => new Set(files.map(({ id }) => id));

const targetsOf = (links: SurveyedLink[]) => new Map(links.map(({ rel, target }) => [rel, target]));
