/**
 * Finds out what a command or program changes, by comparing its folder before and after. The list of files from before
 * is kept on disk, so that the next start can compare after a crash. Commands in the background are watched until they
 * end, but may run for days, so what changes meanwhile may be anybody's. Files that another account, such as a web
 * server's, may have written meanwhile don't count as the agent's changes (`foundation/other-accounts.ts`). Before a
 * command a restore point saves the folder (`coverage.ts`). A restore leaves alone what others have changed since, or
 * asks the owner about it (`restore-plan.ts`).
 */
import { basename, dirname, join, sep } from 'node:path';
import { copyWithTime } from '../foundation/atomic-write.ts';
import { lstat, mkdir, open } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isFolder, isThere } from '../foundation/file-errors.ts';
import { leftovers, type Note } from '../foundation/leftovers.ts';
import { noteNextChanges } from '../foundation/mapped-writes.ts';
import { changedAt, disksBelow, hasExactTimes, sharesBlocks, isOnNetwork } from '../foundation/mounts.ts';
import { isShared, openToOthers, writtenByOthers } from '../foundation/other-accounts.ts';
import { processGroups } from '../foundation/process-tree.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { isBinary as hasBinaryBytes } from '../foundation/text-file.ts';
import { makeTurns } from '../foundation/turns.ts';
import { countWritten, type Written } from '../foundation/written-by-ended.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { besideJournal, hasWholePages, isDatabase, JOURNALS } from './databases.ts';
import { identityOf, isDeleted, isDiskAway, type FolderIdentity } from './deleted-folder.ts';
import { withFoldersOpen } from './folder-permissions.ts';
import { fileSetOf } from './file-sets.ts';
import {
  foldersAbove,
  isAfter,
  isSince,
  survey,
  underKnownNames,
  type SurveyedFile,
  type SurveyedLink,
} from './folder-survey.ts';
import {
  close,
  copyDeleted,
  heldFacts,
  hold,
  keepDeleted,
  letGo,
  noteTimes,
  reconnectPrograms,
  writtenByAnybody,
} from './held-files.ts';
import { addCopied, endSaving, saveEndangered, saveRest } from './late-copies.ts';
import { isRepositoryYounger, marksChanged, marksOf, type Marks } from './marks.ts';
import {
  copyDatabase,
  holderOf,
  laterCopy,
  noteChanged,
  noteUnchanged,
  readPoint,
  savedCopy,
} from './point-store.ts';
import {
  agentsOpenFiles,
  haveAnyEnded,
  agentsStillUse,
  othersAreIn,
  ownersOpenFiles,
  ownersWriters,
  savedBeside,
  savedByEditors,
  seePrograms,
  serversHaveWritten,
  writtenSoFar,
  type ProgramsSeen,
  type WrittenSoFar,
} from '../foundation/programs-using-files.ts';
import {
  isSameState,
  noteChanges,
  stateNow,
  statesOf,
  type FileChange,
  type FileState,
  type StepChanges,
} from './step-changes.ts';

/** During a command shorter than this, changes by the owner are unlikely. */
export const MOMENT_MS = 2000;
/** After a longer pause between two commands, the folder is listed anew. */
const REMEMBERED_MS = 15 * 60_000;
/** Delay before a changed list of files is written to disk, since writing the list of a large folder takes a moment. */
const NOTED_MS = 1000;
/** How often to check whether other programs use the folder. */
const VISIT_MS = 5000;
/** How often to check whether processes left by a command have ended. */
const LEFT_RUNNING_MS = 5000;
/** The clock by which the system notes a file's change may be this much behind. */
const CLOCK_STEP_MS = 20;
/** On a busy computer, a timer may fire this much late. */
const TIMER_LATE_MS = 200;
/** How many bytes the system counts as a block of a disk, and as a page of a file. */
const BLOCK = 512;
const PAGE = 4096;
/** Programs hardly ever write smaller files through mapped memory. */
const LARGE = 64 * 1024;
/**
 * How many of the files that other accounts' programs may write are looked after if they are no databases. A list to which
 * a server adds lines is among the latest.
 */
const MOST_SHARED = 100;
const MODE = 0o7777;
const SWAP_FILE = /^\.(.+)\.(sw\w|kate-swp)$/;
const MOST_KEPT_BYTES = 200 * 1024 * 1024;
/** How many files are compared at once. Leaves one of Node's four file threads for everything else. */
const MOST_COMPARED = 3;

interface Step {
  owner_id: string;
  conversation_id: string;
  /** The id of the restore point taken before this step; empty if there is none. */
  point: string;
  /** The id of the folder's newest restore point, if the owner had worked in the folder since the first. */
  again?: string | undefined;
  beganAt: number;
  /** How much each process had written when the step began. Empty after a crash, when other processes may run. */
  before: WrittenSoFar;
  /** Programs of the owner that used the folder during the step, maybe editors that are closed by now. */
  seen: Promise<ProgramsSeen>;
  /** When the step's command began and ended, in milliseconds since 1970. */
  ran?: { from: number; until: number; wrote?: Written | undefined };
  /** Another program used the folder during the step. */
  sawOthers?: true;
  /** The command was started to go on in the background, as servers do. */
  goesOn?: boolean | undefined;
  /**
   * The command's first moments are over and it goes on in the background, or it has ended and left processes running.
   * From then on, changes may be anybody's.
   */
  isInBackground?: true;
  /** The command has ended, but processes that it started still run. */
  hasEnded?: true;
  /** The files that agents' programs had open for writing when this was last checked in the background. */
  openFiles?: string[];
}

/** A folder in which agents' programs run, or did recently. */
interface Watched {
  folder: string;
  /** If the folder is gone, shows whether it was deleted, or only renamed or removed with its disk. */
  itself?: FolderIdentity | undefined;
  /** The files when the folder was last compared. */
  files: Map<string, FileState>;
  /** When the last comparison began, in milliseconds since 1970. */
  seenAt: number;
  /** When each file was last written, or moved here, in milliseconds since 1970. Programs can't set this time. */
  touchedAt: Map<string, number>;
  /** Files that other accounts' programs may write; see `sharedAmong`. */
  sharedFiles: string[];
  /** The disks that were mounted inside the folder, by path. */
  disks: Map<string, string>;
  /** Folders that are skipped, because a tool can make them again. */
  remade: string[];
  repositories: string[];
  /** The targets of links, by path. */
  links: Map<string, string>;
  marks: Marks;
  checkouts: Marks;
  /** The ids of the restore points taken before the steps in this folder, the newest first. */
  points: string[];
  /** The id of the newest restore point, which may be that of another run. */
  newest?: string;
  running: Set<Step>;
  /** The versions that the app itself wrote while programs ran. */
  written: Map<string, FileState>;
  /** Files that the owner may have changed while a program ran, and of which no copy is kept yet. */
  doubtful: Set<string>;
  /** The versions that somebody else made between two steps. `files` still has the earlier ones, until a step begins. */
  byOthers: Map<string, FileState>;
  /** Copies of files that are newer than the restore point, since the next step may destroy these files. */
  kept: Map<string, { state: FileState; path: string }>;
  keptBytes: number;
  /** Second names (hard links) of files that programs had open, so that an agent can't delete what they write. */
  held: Map<string, string>;
  /** The change times that files got from their second names. They don't tell when a program changed the file. */
  timesOfLinks: Set<number>;
  /** True if the app wasn't running, or the folder wasn't at its path, when the programs ended. */
  missedEnd?: true;
  forgetting?: NodeJS.Timeout;
  /** The copy of this record on disk, while programs run. */
  note?: Note<Stored>;
  noting?: NodeJS.Timeout | undefined;
}

/** A `Watched` folder as it is stored on disk while programs run. */
interface Stored extends Pick<Watched, 'folder' | 'itself' | 'remade'> {
  repositories?: string[];
  links?: [string, string][];
  marks?: [string, string][];
  checkouts?: [string, string][];
  points?: string[];
  seenAt?: number;
  files: [string, FileState][];
  running: Step[];
  kept: [string, { state: FileState; path: string }][];
  held?: [string, string][];
}

/** The watched folders, by their real paths. */
const watched = new Map<string, Watched>();
const turns = makeTurns();
/** A look at all programs takes long on a busy computer, so one step after another looks for others. */
const visiting = makeTurns<Step | 'all'>();

const stored = leftovers<Stored>('step-look', compareAfterKill);

/** Finds what agents' programs changed if they ended while the app wasn't running, or the folder wasn't at its path. */
export const unfinishedSteps = {
  async clear() {
    await turns.take([''], stored.clear);
    const unseen = [...watched.values()].filter(({ missedEnd }) => missedEnd);
    await Promise.all(unseen.map((it) => turns.take([it.folder], async () => void (await findChanges(it)))));
  },
};

/**
 * Watches what a program changes in `folder`, a real path. Call this before the program runs, and the returned function
 * when the program has ended. `saveAgain` gets the changes made since the restore point, or since the last program ran.
 * Set `point.isNew` if the restore point was taken for this program.
 */
export async function watchStep(
  folder: string,
  who: Pick<Step, 'owner_id' | 'conversation_id' | 'goesOn'>,
  point?: { id: string; at_ms: number; isNew?: boolean },
  saveAgain?: (younger: Found) => Promise<{ id: string } | undefined>,
): Promise<() => Promise<void>> {
  await unfinishedSteps.clear();
  const before = await writtenSoFar();
  const seen = seePrograms(folder); // not awaited, since it takes longer than a short command
  const step: Step = { ...who, point: point?.id ?? '', beganAt: Date.now(), before, seen };
  step.ran = { from: Infinity, until: Infinity };
  const younger = await turns.take([folder], () => begin(folder, step, point));
  const again = await saveAgain?.(younger);
  const it = watched.get(folder);
  if (again && it) await turns.take([folder], () => useToo(it, step, again.id, younger));
  const visits = setInterval(() => {
    if (!visiting.isTaken([step])) void visiting.take([step, 'all'], () => lookForOthers(folder, step));
  }, VISIT_MS).unref();
  step.ran.from = Date.now();
  const move = () => turns.take([folder], () => moveToBackground(folder, step)).catch(console.error);
  if (step.goesOn) setTimeout(() => void move(), MOMENT_MS).unref();
  const written = countWritten();
  return async () => {
    clearInterval(visits);
    if (step.ran) Object.assign(step.ran, { until: Date.now(), wrote: written() });
    // compares the other folders while this step still counts as running, so that its changes there count as its own
    await Promise.all(
      overlapping(folder).map((it) =>
        turns.take([it.folder], async () => void (it.folder !== folder && (await findChanges(it)))),
      ),
    );
    return turns.take([folder], () => end(folder, step));
  };
}

/** Whether a file lies in a folder in which steps run, so that its changes are found. */
export const isWatched = (place: string) =>
  [...watched.values()].some((it) => it.running.size && pathBelow(it.folder, place));

/** The paths of all repositories in the folders in which steps run and to which `folder` belongs. */
export const repositoriesBeside = (folder: string) =>
  [...watched.values()].flatMap((it) =>
    it.running.size && (it.folder === folder || pathBelow(it.folder, folder))
      ? it.repositories.map((rel) => join(it.folder, rel))
      : [],
  );

/** The ids of the restore points that running steps need. */
export function pointsOfSteps(): Set<string> {
  const all = [...watched.values()].flatMap(({ running, held }) => [
    ...[...running].flatMap(pointsOf),
    ...[...held.values()].map(holderOf),
  ]);
  return new Set(all);
}

/**
 * Returns a test for files in the folders in which steps run: whether no earlier version is kept because the file didn't
 * fit into the restore point.
 */
export async function lackedByPoints(): Promise<(place: string) => boolean> {
  const lacking = new Set<string>();
  for (const { folder, running, kept } of watched.values()) {
    for (const step of running) {
      for (const id of pointsOf(step)) await saveEndangered(id);
      const { excluded = [] } = (await readPoint(step.again ?? '')) ?? (await readPoint(step.point)) ?? {};
      for (const rel of excluded)
        if (!(await isThere(kept.get(rel)?.path ?? ''))) lacking.add(join(folder, rel));
    }
  }
  return (place) => lacking.has(place);
}

/** The ids of the restore points taken for a step, the newest first. */
const pointsOf = ({ point, again }: Step) => [again, point].flatMap((id) => id || []);

async function endSavingFor(step: Step) {
  for (const point of pointsOf(step)) await endSaving(point);
}

/** The watched folders in which steps run and that are this folder, contain it or lie inside it. */
function overlapping(folder: string): Watched[] {
  const isOne = (other: string) =>
    other === folder || Boolean(pathBelow(folder, other) || pathBelow(other, folder));
  return [...watched.values()].filter((it) => it.running.size && isOne(it.folder));
}

/** Records what a command in the background changed in its first moments. Later changes may be anybody's. */
async function moveToBackground(folder: string, step: Step) {
  const it = watched.get(folder);
  if (!it?.running.has(step)) return;
  await findChanges(it);
  step.isInBackground = true;
  await noteOpenFiles(folder, step);
  storeWatch(it);
}

/** Notes which files servers have open, to recognise the last lines that they write to their logs before they end. */
async function noteOpenFiles(folder: string, step: Step) {
  const { running = [] } = watched.get(folder) ?? {};
  if ([...running].every(({ isInBackground }) => isInBackground))
    step.openFiles = await agentsOpenFiles(folder);
}

async function lookForOthers(folder: string, step: Step) {
  if (step.isInBackground) return noteOpenFiles(folder, step);
  const { beganAt: since, before, seen } = step;
  await seePrograms(folder, await seen);
  if (!step.sawOthers && (await othersAreIn(folder, [], { since, before }))) step.sawOthers = true;
}

/**
 * Returns a test for places since the latest program began that an agent runs in `folder`: whether anybody else may have
 * worked there, or where that program works.
 */
export function watchOthers(folder: string): (place: string) => Promise<boolean> {
  const running = overlapping(folder).flatMap((it) =>
    [...it.running].map((step) => ({ step, worksIn: it.folder })),
  );
  const [latest] = running.sort((a, b) => b.step.beganAt - a.step.beganAt);
  return async (place) => {
    if (!latest) return true;
    const { sawOthers, beganAt: since, before, seen } = latest.step;
    const places = [...new Set([latest.worksIn, place])];
    const ended = await seen;
    if (sawOthers || places.some((each) => haveAnyEnded(each, [], ended))) return true;
    for (const each of places) if (await othersAreIn(each, [], { since, before })) return true;
    return false;
  };
}

/** Records what running programs have changed so far, those of all conversations if none is given. */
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

/** Notes that the app itself has written a file. Otherwise the change would count as one by a running program. */
export async function sawWrite(place: string) {
  for (const it of watched.values()) {
    const rel = it.running.size ? pathBelow(it.folder, place) : '';
    if (!rel) continue;
    const state = await stateNow(place);
    setState(it.files, rel, state);
    it.written.set(rel, state);
    storeWatchSoon(it);
  }
}

/**
 * Begins to watch a step. Returns the changes made since the restore point, except those that are certainly the work of
 * earlier steps.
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
    : { files: [], hasMore: isRepositoryYounger(it.marks, pointAt) };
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
  if (step.point) await holdOpenFiles(it, step.point);
  if (isNew || !it.newest) it.newest = step.point;
  if (it.newest !== step.point) step.again = it.newest;
  for (const id of pointsOf(step)) await saveRest(id);
  it.running.add(step);
  if (isNew) await noteUnchanged(step.point);
  storeWatch(it);
  return younger;
}

/**
 * Lets a step use a second restore point. This also has the files that are too large for `keepVersions`, and only from a
 * restore point all files of a database come back together.
 */
async function useToo(it: Watched, step: Step, again: string, { files }: Found) {
  await saveRest(again);
  if (step.again) await endSaving(step.again);
  it.newest = step.again = again;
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
    marks: [...it.marks],
    checkouts: [...it.checkouts],
    points: it.points,
    files: [...it.files],
    running: [...it.running],
    kept: [...it.kept],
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
async function compareAfterKill({ files, links, marks, checkouts, running, kept, held, ...rest }: Stored) {
  await processGroups.clear();
  if (await isAway(rest)) return;
  for (const point of running.flatMap(pointsOf)) await addCopied(point);
  const last = {
    repositories: [],
    seenAt: Infinity,
    points: [],
    ...rest,
    files: new Map(files),
    links: new Map(links),
    marks: new Map(marks),
    checkouts: new Map(checkouts),
    running: new Set(running.map((step) => ({ ...step, before: new Map() }))),
    written: new Map(),
    doubtful: new Set<string>(),
    byOthers: new Map(),
    touchedAt: new Map(),
    sharedFiles: [],
    disks: disksBelow(rest.folder),
    kept: new Map(kept),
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
    await noteOpenFiles(folder, step);
    const again = () => turns.take([folder], () => end(folder, step)).catch(console.error);
    setTimeout(() => void again(), LEFT_RUNNING_MS).unref();
    return;
  }
  if (step.hasEnded) await findChanges(it);
  it.running.delete(step);
  await endSavingFor(step);
  if (it.running.size) return storeWatch(it);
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
  const { files, links, remade, repositories } = found;
  const marks = await marksOf(folder, found);
  return {
    folder,
    files: await statesOf(folder, files),
    seenAt,
    touchedAt: touchedAmong(files),
    sharedFiles: sharedAmong(files),
    disks: disksBelow(folder),
    remade,
    repositories,
    links: targetsOf(links),
    marks,
    checkouts: new Map(),
    points: [],
    running: new Set(),
    written: new Map(),
    doubtful: new Set(),
    byOthers: new Map(),
    kept: new Map(),
    keptBytes: 0,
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
 * Returns what has changed since the last comparison, and records it for the running steps. Changes that these steps
 * can't have made are returned only when another step `begins`.
 */
function findChanges(it: Watched, { begins = false } = {}): Promise<Found> {
  const known = ['', ...foldersAbove(it.files.keys())];
  return withFoldersOpen(it.folder, known, () => compareWithLast(it, begins));
}

async function compareWithLast(it: Watched, begins: boolean): Promise<Found> {
  if (await isAway(it)) return { files: [], hasMore: false };
  for (const point of [...it.running].flatMap(pointsOf)) await saveEndangered(point);
  const isAtWork = [...it.running].some(
    ({ ran, isInBackground }) => !isInBackground && ran?.until === Infinity,
  );
  const cutOff = await reconnectPrograms(it, isAtWork, (rel) =>
    keptVersion(it, holderOf(it.held.get(rel)!), { rel, was: it.files.get(rel) ?? null }),
  );
  const earlier = { files: it.files.keys(), remade: it.remade, repositories: it.repositories };
  const seenAt = Date.now();
  const found = await survey(it.folder, { earlier, entersHistory: false });
  found.files = underKnownNames(found.files, it.files.keys(), it.folder);
  const files = await statesOf(it.folder, found.files);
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
  changes.push(...(await rewrittenAmong(found.files, it)));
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
  const marks = await marksOf(it.folder, found);
  const changedMarks = found.complete ? await marksChanged(it, marks, found) : [];
  const madeMarks = changedMarks.filter(([rel]) => !isSwapped(rel));
  const { remade, repositories } = found;
  const touchedAt = touchedAmong(found.files);
  const sharedFiles = sharedAmong(found.files);
  Object.assign(it, { files, links, marks, seenAt, touchedAt, sharedFiles, disks, remade, repositories });
  await noteNextChanges(placesOf(it));
  const moved = await movedByPrograms(it, changes);
  const unlinked = await unlinkedAmong(it, changes, moved, cutOff);
  const more = {
    ...(made.length && { repositories: made }),
    ...(madeLinks.length && { links: madeLinks }),
    ...(madeMarks.length && { marks: madeMarks }),
    ...(!found.complete && { unseen: true as const }),
  };
  const commands = overlapping(it.folder).flatMap(({ folder, running }) =>
    [...running].flatMap((step) => (step.isInBackground ? [] : { folder, step })),
  );
  const served = await writtenByServers(it, changes, commands);
  /** Whether a command in the foreground may have made a change. It isn't recorded for those in the background then. */
  function isOfCommand({ rel }: FileChange): boolean {
    const place = join(it.folder, rel);
    const there = commands.flatMap(({ folder, step }) => (pathBelow(folder, place) ? step : []));
    return there.length > 0 && !served.own.has(place) && mayBeOf(rel, there);
  }
  const ofCommands = new Set(changes.filter(isOfCommand));
  const areAllInBackground = [...it.running].every(({ isInBackground }) => isInBackground);
  for (const step of it.running) {
    const isAtWork = it.missedEnd || !step.isInBackground;
    const its = it.missedEnd ? changes : changes.filter((change) => ofCommands.has(change) === isAtWork);
    const others = isAtWork || areAllInBackground ? more : {};
    if (its.length || Object.keys(others).length)
      await noteFor(step, it, its, { moved, unlinked, served }, others);
  }
  // the hard link in `held` is all that is left of a deleted or replaced file, so `releaseHeld` must not remove it
  for (const { rel, now } of changes) {
    if (now && !unlinked.has(rel)) continue;
    if (!unlinked.has(rel)) await close(it.held.get(rel) ?? ''); // a program has only renamed it
    it.held.delete(rel);
  }
  if (it.missedEnd) {
    await releaseHeld(it);
    it.running.clear();
    delete it.missedEnd;
    dropStored(it);
  } else if (changes.length + madeMarks.length && it.note) storeWatchSoon(it);
  return { files: [...changes, ...younger], hasMore: madeMarks.length > 0 };
}

/**
 * Returns a test: whether the running programs, or those of the given steps, may have changed a file. A file saved
 * between the last comparison and the programs' start, or after their end, is certainly somebody else's work. Times from
 * before the last comparison prove nothing, because the files of a renamed folder keep their times.
 */
function changedWhileRunning(
  { folder, running, missedEnd, seenAt, timesOfLinks }: Watched,
  files: SurveyedFile[],
) {
  // if no step runs in this folder, every change passes: it only updates the list of files before the next step
  const steps = running.size
    ? [...running, ...overlapping(folder).flatMap((other) => [...other.running])]
    : [];
  const isKnown = steps.every(({ ran }) => ran) && !missedEnd && hasExactTimes(folder);
  if (!steps.length || !isKnown) return () => true;
  const changedAt = new Map(files.map(({ rel, ctimeMs }) => [rel, ctimeMs]));
  return (rel: string, among = steps) => {
    if (!changedAt.has(rel)) return true; // nothing tells when a file was deleted, not even the journal it has left
    const at = Math.max(...['', ...JOURNALS].map((ending) => changedAt.get(rel + ending) ?? 0));
    const isLater = (time: number) => at > time + CLOCK_STEP_MS;
    if (timesOfLinks.has(at)) return true;
    return !among.every(
      ({ ran }) => isLater(ran!.until) || (isLater(seenAt) && at < ran!.from - CLOCK_STEP_MS),
    );
  };
}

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

/** Files that other accounts' programs may write, the latest first. Of the older ones only those that may be databases. */
const sharedAmong = (files: SurveyedFile[]) =>
  files
    .filter(isShared)
    .sort((a, b) => b.mtimeMs - a.mtimeMs)
    .filter(({ size }, at) => at < MOST_SHARED || hasWholePages(size))
    .map(({ rel }) => rel);

/** The paths of the files, and when each was last written or moved. */
const placesOf = ({ folder, touchedAt }: Watched) =>
  [...touchedAt].map(([rel, time]): [string, number] => [join(folder, rel), time]);

const targetsOf = (links: SurveyedLink[]) => new Map(links.map(({ rel, target }) => [rel, target]));

/**
 * Finds files that were changed but have the same size and time, as photo programs leave them. Only their content shows
 * it, so this finds only files of which an earlier version is kept.
 */
async function rewrittenAmong(files: SurveyedFile[], it: Watched): Promise<FileChange[]> {
  const rewritten: FileChange[] = [];
  const points = [...new Set([...it.running].map(({ point }) => point))];
  await fewAtOnce(MOST_COMPARED, points.length ? files : [], async (file) => {
    const { rel } = file;
    const was = it.files.get(rel);
    const changed = changedAt(join(it.folder, rel), file);
    if (!was || !isSince({ at_ms: it.seenAt }, changed) || !isSameState(was, file)) return;
    for (const point of points) {
      const earlier = await keptVersion(it, point, { rel, was });
      if (!earlier) continue;
      const now = await sha256File(join(it.folder, rel)); // empty if the file can't be read
      if (now && now !== (await sha256File(earlier))) rewritten.push({ rel, was, now: was });
      return;
    }
  });
  return rewritten;
}

async function noteFor(
  step: Step,
  it: Watched,
  changes: FileChange[],
  { moved, unlinked, served }: { moved: Set<string>; unlinked: Map<string, string>; served: Served },
  more: Pick<StepChanges, 'repositories' | 'links' | 'marks' | 'unseen'>,
) {
  const { owner_id, conversation_id, point, beganAt, before, seen, ran, sawOthers, goesOn, isInBackground } =
    step;
  const files = [];
  const places = changes.map(({ rel }) => join(it.folder, rel));
  const stillWritten = await ownersWriters(it.held.size ? places : [], { before, isDeleted: true });
  const stillOpen = await ownersWriters(unlinked.size ? places : [], { isDeleted: true });
  const openToAnybody = await writtenByAnybody([...unlinked.values()]);
  for (const change of changes) {
    const place = join(it.folder, change.rel);
    const path = unlinked.get(change.rel);
    const earlier = (await keptVersion(it, point, change)) || path;
    const { mtimeMs = 0 } = (path && (await lstat(path).catch(() => undefined))) || {};
    const isLater = mtimeMs > (ran?.until ?? Infinity) + CLOCK_STEP_MS; // saved after the agent's command had ended
    const mayHaveWritten =
      stillWritten.has(place) || (!stillOpen.has(place) && (await isDatabase(path ?? '')));
    const isOwners = path && (isLater || mayHaveWritten);
    const written = change.was && isSameState(it.written.get(change.rel) ?? null, change.was);
    files.push({
      ...change,
      ...(earlier && { earlier }),
      ...(path && {
        held: {
          path,
          state: isOwners ? change.was : await stateNow(path),
          ...(!stillOpen.has(place) && !openToAnybody.has(path) && { wasClosed: true as const }),
        },
      }),
      ...(written && ({ wasWritten: true } as const)),
    });
  }
  await noteChanged([
    ...pointsOf(step),
    ...files.flatMap(({ earlier }) => (earlier ? holderOf(earlier) : [])),
  ]);
  // without the time for the restore point and the list of files, which may take longer than the command
  const from = ran?.from ?? beganAt;
  const inForegroundUntil = goesOn ? from + MOMENT_MS : Infinity;
  const lasted = Math.min(Date.now(), ran?.until ?? Infinity, inForegroundUntil) - from;
  const isOthers = (step: Step) => step.conversation_id !== conversation_id;
  const beside =
    it.missedEnd ||
    isInBackground ||
    sawOthers ||
    haveAnyEnded(it.folder, places, await seen) ||
    overlapping(it.folder).some(({ running }) => [...running].some(isOthers)) ||
    (lasted > MOMENT_MS &&
      (await othersAreIn(it.folder, places, {
        since: beganAt,
        before,
        wasMoved: () => isOlderThan(beganAt, it.folder, changes),
      })));
  const present = files.flatMap(({ rel, was, now }) =>
    now ? { path: join(it.folder, rel), isNew: !was } : [],
  );
  const others = beside ? new Set<string>() : await writtenByOthers(present, before);
  // files that other programs have open, such as a shop's database: an order may come in during a short command
  const held = beside
    ? []
    : [...(await ownersWriters(places, { before })).keys(), ...savedByEditors(places, await seen, before)];
  for (const path of held) others.add(path).add(editedBeside(path));
  const saved = beside || !places.length ? 0 : await savedBeside(it.folder, places, before);
  const byCommand = files.filter(({ rel }) => !served.shared.has(join(it.folder, rel)));
  const isMore = !beside && ran?.wrote && (await neededMore(it.folder, byCommand, ran.from, ran.wrote));
  for (const { rel, now } of files)
    if (now && (isMore || (saved && now.size <= saved))) others.add(join(it.folder, rel));
  if (!beside) for (const path of [...moved, ...served.shared]) others.add(path);
  // nothing tells when a file was deleted, only when it was missed
  const isMissedLate = it.seenAt > inForegroundUntil + TIMER_LATE_MS;
  for (const { rel, now } of files)
    if (now ? (it.touchedAt.get(rel) ?? 0) > inForegroundUntil : isMissedLate)
      others.add(join(it.folder, rel));
  const isDoubtful = ({ rel }: FileChange) =>
    beside ? !served.own.has(join(it.folder, rel)) : others.has(join(it.folder, rel));
  const doubtful = files.filter(isDoubtful);
  for (const file of doubtful) if (file.now) it.doubtful.add(file.rel);
  const began = isInBackground ? undefined : beganAt;
  const who = { began, folder: it.folder, owner_id, conversation_id, point: pointsOf(step)[0] };
  const own = files.filter((file) => !isDoubtful(file));
  const [ofOwn, ofDoubtful] = beside ? [{}, more] : [more, {}];
  if (doubtful.length || beside) await noteChanges({ ...who, beside: true, ...ofDoubtful, files: doubtful });
  if (own.length || !beside) await noteChanges({ ...who, ...ofOwn, files: own });
}

interface Served {
  /** Files that only the servers write, such as their logs. */
  own: Set<string>;
  /** Databases and the like, into which a server may have written an order or other work of the owner. */
  shared: Set<string>;
}

/** The files that servers and other programs of agents in the background have open for writing. */
async function writtenByServers(
  { folder, files, running, missedEnd }: Watched,
  changes: FileChange[],
  commands: { step: Step }[],
): Promise<Served> {
  const served = { own: new Set<string>(), shared: new Set<string>() };
  const inBackground = [...running].filter(({ isInBackground }) => isInBackground);
  if (missedEnd || !inBackground.length || !changes.length) return served;
  // while a command runs, only programs that were started before it count
  const [latest] = commands.map(({ step }) => step).sort((a, b) => b.beganAt - a.beganAt);
  const seen = latest ? [] : inBackground.flatMap(({ openFiles = [] }) => openFiles);
  const open = new Set([...seen, ...(await agentsOpenFiles(folder, latest?.before))]);
  const places = changes.map(({ rel }) => join(folder, rel));
  const writers = await ownersWriters(places.filter((place) => open.has(place)));
  const belongsTo = open.size ? fileSetOf(files.keys()) : undefined;
  // many servers open their database only for a moment
  const mayHaveServed = latest !== undefined && (await serversHaveWritten(folder, latest.before));
  for (const place of places) {
    const isOpen = open.has(place);
    if (!isOpen && !mayHaveServed) continue;
    const isInSet = isOpen && (writers.has(place) || belongsTo?.(pathBelow(folder, place)) !== undefined);
    if (isInSet || (await isDatabase(place)) || (isOpen && (await isBinary(place)))) served.shared.add(place);
    else if (isOpen) served.own.add(place);
  }
  return served;
}

/** Whether a file begins like a database or another binary file, not like the text of a log. */
async function isBinary(path: string): Promise<boolean> {
  const file = await open(path, 'r').catch(() => undefined);
  const { buffer, bytesRead } = (await file?.read(Buffer.alloc(PAGE))) ?? {};
  await file?.close();
  return buffer !== undefined && hasBinaryBytes(buffer.subarray(0, bytesRead));
}

/** Whether any of the new files existed before `time`, and so was only moved or renamed. */
async function isOlderThan(time: number, folder: string, changes: FileChange[]): Promise<boolean> {
  for (const { rel, was, now } of changes) {
    const made = !was && now ? await lstat(join(folder, rel)).catch(() => undefined) : undefined;
    if (made && made.birthtimeMs < time) return true;
  }
  return false;
}

/**
 * Whether more was written into these files than the command wrote in all (`wrote`): some changes are then somebody
 * else's, such as mail that arrived or a document saved in an editor. Always false on a disk on which copies share
 * blocks, since the system doesn't count such a copy as written.
 */
async function neededMore(folder: string, changes: FileChange[], beganAt: number, wrote: Written) {
  if (sharesBlocks(folder)) return false;
  const needed = { bytes: 0, toDisk: 0 };
  const counted = new Set<string>();
  for (const { rel, was, now } of changes) {
    const found = now ? await lstat(join(folder, rel)).catch(() => undefined) : undefined;
    // hard links are several names of one file, and what is written to it appears under each
    if (!found || counted.has(`${found.dev} ${found.ino}`)) continue;
    counted.add(`${found.dev} ${found.ino}`);
    const isNew = found.birthtimeMs >= beganAt;
    const size = Math.min(found.size, found.blocks * BLOCK);
    // a file that was only moved over another one keeps its time, and nothing was written into it
    const hasGrown = was && found.mtimeMs > beganAt - CLOCK_STEP_MS;
    const bytes = isNew ? size : hasGrown ? Math.max(0, found.size - was.size) : 0;
    needed.bytes += bytes;
    needed.toDisk += (isNew ? Math.ceil(bytes / PAGE) : Math.floor(bytes / PAGE)) * PAGE;
  }
  // `wrote.bytes` lacks what linkers and the like write through mapped memory; `wrote.toDisk` has it, in whole pages
  return needed.bytes > wrote.bytes && (needed.bytes < LARGE || needed.toDisk > wrote.toDisk);
}

/** The file to which an editor's swap file belongs, such as Vim's. The editor itself doesn't keep the file open. */
function editedBeside(path: string): string {
  const name = SWAP_FILE.exec(basename(path))?.[1];
  return name ? join(dirname(path), name) : path;
}

async function keptVersion(
  { kept }: Watched,
  point: string,
  { rel, was }: Pick<FileChange, 'rel' | 'was'>,
): Promise<string> {
  if (!was) return '';
  const younger = kept.get(rel);
  // the copy is gone if its restore point was deleted meanwhile
  if (younger && isSameState(younger.state, was) && (await isThere(younger.path))) return younger.path;
  const saved = point && savedCopy(point, rel);
  return saved && isSameState(await stateNow(saved), was) ? saved : '';
}

/** Gives files that programs have open a second name, so that an agent can't destroy them by deleting the first. */
async function holdOpenFiles(it: Watched, point: string) {
  const shared: string[] = [];
  // in a folder on another computer, accounts have other numbers, so nothing tells whose programs could have a file open
  const mostShared = isOnNetwork(it.folder) ? 0 : MOST_SHARED;
  for (const [at, rel] of it.sharedFiles.entries())
    if (at < mostShared || (await isDatabase(join(it.folder, rel)))) shared.push(join(it.folder, rel));
  for (const place of [...(await ownersOpenFiles(it.folder)), ...(await openToOthers(shared))]) {
    const rel = pathBelow(it.folder, place);
    if (it.held.has(rel) || besideJournal(rel) || !(await stateNow(place))) continue;
    const path = laterCopy(point);
    await mkdir(dirname(path), { recursive: true });
    if (await hold(place, path)) it.held.set(rel, path);
    await noteTimes(path, it.timesOfLinks);
  }
}

async function releaseHeld({ held, timesOfLinks }: Watched) {
  for (const path of held.values()) await letGo(path);
  held.clear();
  timesOfLinks.clear();
}

/** Open files that were deleted, or from which programs are cut off, with the second names of what these still write. */
async function unlinkedAmong(
  { folder, held }: Watched,
  changes: FileChange[],
  moved: Set<string>,
  cutOff: Set<string>,
) {
  const unlinked = new Map<string, string>();
  for (const { rel, now } of changes) {
    const path = held.get(rel);
    if (!path || moved.has(join(folder, rel)) || (now && !cutOff.has(rel))) continue;
    if ((await heldFacts(path)) && (await keepDeleted(path))) unlinked.set(rel, path);
  }
  return unlinked;
}

/** Files that a program has finished and renamed meanwhile, such as a download: their old and new paths. */
async function movedByPrograms({ folder, held }: Watched, changes: FileChange[]): Promise<Set<string>> {
  const moved = new Set<string>();
  const made = changes.filter(({ was, now }) => !was && now).map(({ rel }) => join(folder, rel));
  for (const { rel, now } of changes) {
    const path = now ? undefined : held.get(rel);
    const old = path ? await heldFacts(path) : undefined;
    for (const place of old?.isElsewhere ? made : []) {
      const { ino, dev } = await lstat(place).catch(() => ({ ino: 0, dev: 0 }));
      if (!old || ino !== old.ino || dev !== old.dev) continue;
      // if the owner's program is still writing the file, an agent may have renamed it, not the program
      if (!(await ownersWriters([place])).size) moved.add(place).add(join(folder, rel));
    }
  }
  return moved;
}

/** Keeps copies of files newer than the restore point. Without a copy, "Changes" shows no earlier version. */
async function keepVersions(it: Watched, point: string, files: Pick<FileChange, 'rel' | 'now'>[]) {
  for (const { rel, now } of files) {
    if (!now || it.keptBytes + now.size > MOST_KEPT_BYTES) continue;
    const path = laterCopy(point);
    try {
      await mkdir(dirname(path), { recursive: true });
      if (!(await isDatabase(join(it.folder, rel)))) await copyWithTime(join(it.folder, rel), path);
      else if (!(await copyDatabase(it.folder, rel, path))) continue;
      it.kept.set(rel, { state: now, path });
      it.keptBytes += now.size;
    } catch (failure) {
      console.error(`a version of ${rel} was not kept: ${(failure as Error).message}`);
    }
  }
  // drops the copies of inseparable files that a program changed meanwhile, since they don't fit together
  const belongsTo = fileSetOf(it.files.keys());
  const busy = new Set<string>();
  for (const { rel, now } of files) {
    const fileSet = belongsTo(rel);
    if (fileSet !== undefined && !isSameState(await stateNow(join(it.folder, rel)), now)) busy.add(fileSet);
  }
  for (const { rel } of files) if (busy.has(belongsTo(rel) ?? '\0')) it.kept.delete(rel);
}

function setState(files: Watched['files'], rel: string, state: FileState) {
  if (state) files.set(rel, state);
  else files.delete(rel);
}
