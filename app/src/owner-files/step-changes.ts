/** Records which files agents' commands and programs changed. The activity log only knows the app's own writes. */
import type { Stats } from 'node:fs';
import { join } from 'node:path';
import { lstat, lstatIfThere } from '../foundation/exact-names.ts';
import { sha256File, SMALL } from '../foundation/file-digest.ts';
import { openLineLog } from '../foundation/line-log.ts';
import { openForWriting } from '../foundation/open-elsewhere.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import { parsed } from '../shared/json-text.ts';
import { besideJournal, dropJournals, hasWholePages, isDatabase, NEW_ROWS } from './databases.ts';
import { factsOf, isSameTime, type FileFacts, type SurveyedFile } from './folder-survey.ts';
import { isElsewhere } from './held-files.ts';

const LARGEST_RECORD = 4 * 1024 * 1024;
/** A file that was changed later than its date says, by more than this, got the date from a program such as `unzip`. */
const DATED_MS = 2000;
const MOST_AT_ONCE = 3;
/** How many bytes of larger files are read for one record: the agent waits for that after each command. */
const MOST_READ = 128 * 1024 * 1024;

/**
 * A file's size and time, which tell one version from another; null if there is no file. For a file that got an old
 * date they may be the same in two versions, as in a price list that was unpacked, or a photo with new keywords. So the
 * digest of such a file is noted too.
 */
export type FileState = {
  size: number;
  mtimeMs: number;
  digest?: string;
  /** When the file last changed, a time that programs can't set. Noted for larger files with an old date. */
  ctimeMs?: number;
  /** Tells which file it is, whatever its name: see `idOfFile`. Missing in older records. */
  id?: string;
} | null;

export interface FileChange {
  /** The path within the folder, with the system's separator. */
  rel: string;
  was: FileState;
  now: FileState;
  /** The mode that a new or restored file was given, unless the owner had chosen it. */
  mode?: number;
  /** The path of a copy of the earlier version. */
  earlier?: string;
  /** The file was deleted or replaced while a program had it open. */
  held?: HeldFile;
  /** When the new file last changed, if it replaced one that a program has open. A database's journal may be older. */
  replacedAt?: number;
  /** `earlier` also has what a program wrote to the file after an agent had deleted or replaced it. */
  wasOpen?: true;
  /**
   * The path of a copy with what a program wrote to the file after an agent had changed and then deleted or replaced it.
   * It may lack what `earlier` has.
   */
  rest?: string;
  /**
   * The app itself had written the earlier version while an agent's program ran. Usually no copy of that version was
   * made.
   */
  wasWritten?: true;
  /** Somebody else had saved the earlier version while the agent's program ran, and the program has overwritten it. */
  wasSaved?: true;
  /** The conversation of which the owner undid all changes to the file; `true` in older records. */
  undone?: string | true;
}

/** A file that was deleted or replaced while a program had it open. */
export interface HeldFile {
  /** The app's hard link to the file, by which it still exists. */
  path: string;
  /**
   * The state that the file keeps as long as no program writes into it after the agent has deleted, replaced or moved
   * it.
   */
  state: FileState;
  /** The new path of a file that was only moved. */
  movedTo?: string;
  /** The file was only moved, and an agent hasn't changed it in the same step. */
  isWhole?: true;
  /** An agent has changed the file in the same step, before it deleted or replaced it. */
  wasChanged?: true;
  /** The program had closed the file already when its deletion was noticed. */
  wasClosed?: true;
}

/** Branches, tags and stashes that disappeared from a repository, and branches that lost commits. */
export interface LostRefs {
  /** The repository's folder, which usually is called `.git`. */
  repository: string;
  /** The id of a restore point that has them; empty if there is none. */
  point: string;
  /** A line for each, as `namedCommits` gives it. */
  lines: string[];
}

/** What a restore has done to a repository's branches, tags and stashes. */
export interface RestoredRefs {
  repository: string;
  /** The lines of earlier `LostRefs` that are there again. */
  lines: string[];
  /** The lines that an earlier restore brought back and this one has taken away again. Missing in older records. */
  gone?: string[];
  /** Missing in older records. */
  moved?: MovedRef[];
}

/** A branch or tag that was moved, with its earlier and its new commit. */
export type MovedRef = [ref: string, was: string, now: string];

export interface StepChanges {
  /** When the changes were recorded, in milliseconds since 1970. */
  at: number;
  /**
   * When the program that made the changes began; missing if it runs in the background. If somebody opens "Changes"
   * while the program runs, its changes are recorded in several parts, all with this time.
   */
  began?: number | undefined;
  /** The folder's real path. */
  folder: string;
  owner_id: string;
  /** The conversation whose agent made the changes; missing for an undo or a restore by the owner. */
  conversation_id?: string;
  /** The agent's run; missing in older records. */
  run_id?: string | undefined;
  /** The id of the newest restore point from before the changes; missing in older records, and if there is none. */
  point?: string | undefined;
  /**
   * Set if a restore made these changes: the time, in milliseconds since 1970, from which the files are that came back.
   * Missing in older records.
   */
  restored?: number;
  /** Somebody else than the agent may have made some of these changes. */
  beside?: true;
  /** The folder had too many files to compare all of them. */
  unseen?: true;
  lost_refs?: LostRefs;
  refs_back?: RestoredRefs;
  /**
   * Set if the owner has saved a file's earlier version under another name. `name` is the name that the file had in the
   * folder when an agent changed it, `at` the time of that change in milliseconds since 1970, and `copy` the other
   * name, which older records lack.
   */
  saved_beside?: [name: string, at: number, copy?: string];
  renewed?: Renewed[];
  files: FileChange[];
  /** The folders of new repositories. */
  repositories?: string[];
  /** New and changed links, each with its target. */
  links?: [rel: string, target: string][];
  /** Files that a program has replaced with hard links to equal files: see `joined-files.ts`. */
  joined?: string[];
  marks?: ChangedMark[];
  retouched?: Retouched[];
}

/** A file that a program has changed, but not its content, size and date, and the time of that change. */
export type Retouched = [rel: string, ctimeMs: number];

/** A file's path, and its change time before and after the app made a hard link to it, if nothing else changed it. */
export type Renewed = [rel: string, was: number, now: number];

/**
 * A changed link, folder, permission or repository file: its path, a text that describes it, the earlier text, and the
 * path of a copy of a repository file's earlier version.
 */
export type ChangedMark = [rel: string, mark: string, was?: string, earlier?: string];

let record = openLineLog('', LARGEST_RECORD);

export function openStepChanges(profileFolder: string) {
  record = openLineLog(join(profileFolder, 'step-changes.jsonl'), LARGEST_RECORD);
}

/** Records changes. Never rejects: a record that can't be written is only reported on the console. */
export async function noteChanges(changes: Omit<StepChanges, 'at'>) {
  const { files, marks, links, joined, repositories, retouched, ...head } = changes;
  let left = MOST_READ;
  const isAlike = likeOthers(files);
  const known = await mapFewAtOnce(MOST_AT_ONCE, files, async (change) => {
    const { rel, was, now } = change;
    if (!now) return change;
    const path = join(head.folder, rel);
    const found = await lstat(path).catch(() => undefined);
    const isDated = found && (found.ctimeMs - now.mtimeMs > DATED_MS || isAlike(now));
    if (!isDated || !isSameState(now, found) || (await isDatabase(path))) return change;
    if (now.size <= SMALL) return { ...change, now: { ...now, digest: await sha256File(path) } };
    const { ctimeMs = found.ctimeMs } = now;
    const isMoved = !was && found.birthtimeMs > 0 && found.birthtimeMs < (head.began ?? 0);
    const isRead = ctimeMs === found.ctimeMs && !isMoved && now.size <= left;
    if (isRead) left -= now.size;
    return { ...change, now: { ...now, ctimeMs, ...(isRead && { digest: await sha256File(path) }) } };
  });
  // the lists come last, see `headOf`
  await record
    .append({ at: Date.now(), ...head, files: known, marks, links, joined, repositories, retouched })
    .catch((failure: Error) => console.error(`the changes of a step were lost: ${failure.message}`));
}

/**
 * Returns a test: whether several of the changed files have the given size and time, as when a command has corrected a
 * digit in files of equal size. The owner's program may then give one of them the name of another: it renames "log.1"
 * to "log.2", for example, when it begins a new log.
 */
function likeOthers(files: FileChange[]): (state: NonNullable<FileState>) => boolean {
  const counts = new Map<string, number>();
  const keyOf = ({ size, mtimeMs }: NonNullable<FileState>, later = 0) =>
    `${size} ${Math.floor(mtimeMs) + later}`;
  for (const { now } of files) if (now?.size) counts.set(keyOf(now), (counts.get(keyOf(now)) ?? 0) + 1);
  // a time that differs by less than a millisecond counts as the same
  return (state) => [-1, 0, 1].reduce((sum, later) => sum + (counts.get(keyOf(state, later)) ?? 0), 0) > 1;
}

type Head = Omit<StepChanges, 'files' | 'marks' | 'links' | 'joined' | 'repositories' | 'retouched'>;

/** The changes since the time `at` that `isWanted` accepts, the oldest first. */
export async function changesSince(at: number, isWanted: (changes: Head) => boolean) {
  const found = await recordedSince(at, isWanted);
  return Promise.all(
    found.map(async (changes) =>
      changes.files.some(({ held }) => held)
        ? { ...changes, files: await Promise.all(changes.files.map((file) => withLaterWork(file, changes))) }
        : changes,
    ),
  );
}

async function recordedSince(at: number, isWanted: (changes: Head) => boolean): Promise<StepChanges[]> {
  const found: StepChanges[] = [];
  for await (const line of record.newestFirst()) {
    const head = headOf(line);
    if (!head) continue;
    if (head.at < at) break;
    if (isWanted(head)) found.push(parsed(String(line)) as StepChanges);
  }
  return found.reverse();
}

/** Returns a function that gives a file's change time as it was before the app itself renewed it. */
export async function changeTimesSince(at: number): Promise<(place: string, ctimeMs: number) => number> {
  const earlier = new Map<string, number>();
  for (const { folder, renewed = [] } of await changesSince(at, (step) => step.renewed !== undefined))
    for (const [rel, was, now] of renewed) earlier.set(`${join(folder, rel)} ${now}`, was);
  return (place, ctimeMs) => {
    let time = ctimeMs;
    while (earlier.has(`${place} ${time}`)) time = earlier.get(`${place} ${time}`)!;
    return time;
  };
}

/**
 * If a program has written to the file after an agent deleted or moved it, sets `earlier` to the file itself, which has
 * that text too. If an agent may also have changed a moved file, nothing is set: the text isn't lost, since the file
 * still exists, or was deleted under its new name with this text.
 */
async function withLaterWork(change: FileChange, step: StepChanges): Promise<FileChange> {
  const { rel, held } = change;
  const found = held && (await lstat(held.path).catch(() => undefined));
  const isThere = found && (await isElsewhere(held.path));
  if (found) await dropOldJournal(held.path, found.mtimeMs);
  if (!found || isSameState(await stateNow(held.path), held.state)) return change;
  const isMoved = isThere ? !(await isWithoutJournal(held.path, join(step.folder, rel))) : held.movedTo;
  if (isMoved && !(await isOnlyMoved(change, step))) return change;
  const hasCopy = change.earlier && change.earlier !== held.path;
  if (held.wasChanged && hasCopy) return { ...change, rest: held.path };
  return { ...change, earlier: held.path, wasOpen: true };
}

/**
 * Deletes the journal beside the app's hard link to a moved or deleted database once it is out of date: a program has
 * moved its rows into the database, closed both, and somebody has changed the database since.
 */
async function dropOldJournal(path: string, changedAt: number) {
  const journal = await lstat(path + NEW_ROWS).catch(() => undefined);
  const isOld = journal && journal.ctimeMs <= changedAt && !(await isElsewhere(path, NEW_ROWS));
  if (isOld && !(await openForWriting([path + NEW_ROWS])).size) await dropJournals(path);
}

/**
 * Whether the app's hard link to a moved file leads to all that its program has written, and to nothing of an agent's.
 */
async function isOnlyMoved(change: FileChange, step: StepChanges): Promise<boolean> {
  const { held } = change;
  const place = held?.isWhole && (await placeOfMoved(change, step));
  if (!place) return false;
  const [own, present] = await Promise.all(
    [held.path, place].map((path) => lstat(path + NEW_ROWS).catch(() => undefined)),
  );
  return !present || present.ino === own?.ino;
}

/**
 * Where a file is that an agent has moved while a program had it open: the path of the app's hard link if it was deleted
 * since. Undefined if an agent has changed it, or if it was moved to an unknown place.
 */
export async function placeOfMoved({ held }: FileChange, { at }: StepChanges): Promise<string | undefined> {
  let place = held?.movedTo;
  if (!place) return undefined;
  const isAgents = ({ beside, conversation_id }: Head) => !beside && conversation_id !== undefined;
  for (const { folder, files } of await recordedSince(at, isAgents)) {
    const here = files.filter(({ rel, was }) => was && join(folder, rel) === place);
    if (here.some(({ now }) => now)) return undefined;
    // an agent may have moved the file again
    place = here[0]?.held?.movedTo ?? place;
  }
  const [own, present] = await Promise.all([held!.path, place].map((path) => lstatIfThere(path)));
  if (own && present?.ino === own.ino && present.dev === own.dev) return place;
  return (await isElsewhere(held!.path)) ? undefined : held!.path;
}

/** Whether a database was moved, but its journal, to which its program writes first, was deleted or left at `place`. */
async function isWithoutJournal(path: string, place: string): Promise<boolean> {
  const [held, left] = await Promise.all(
    [path, place].map((each) => lstat(each + NEW_ROWS).catch(() => undefined)),
  );
  return Boolean(held?.size) && (held?.ino === left?.ino || !(await isElsewhere(path, NEW_ROWS)));
}

/** Reads a record up to its list of files, which may be thousands of times as long. Undefined for a broken line. */
function headOf(line: Buffer): Head | undefined {
  const end = line.indexOf(',"files":');
  return end < 0 ? undefined : (parsed(`${line.toString('utf8', 0, end)}}`) as Head);
}

/** The present state of a file; null also for a link or a folder. A database includes its journal ("-wal"). */
export async function stateNow(path: string): Promise<FileState> {
  const found = await lstat(path).catch(() => undefined);
  return found?.isFile() ? stateOfFile(path, found) : null;
}

/** Like `stateNow`, for a plain file whose facts were just `found`. */
export async function stateOfFile(path: string, found: Stats): Promise<FileState> {
  const file = factsOf(found);
  const mayBeDatabase = hasWholePages(found.size);
  const journal = mayBeDatabase && (await lstatIfThere(path + NEW_ROWS).catch(() => undefined));
  return journal && (await isDatabase(path)) ? stateOfBoth(file, journal) : stateOfBoth(file);
}

/** Adds to a larger file's state when the file last changed, if its date doesn't tell that. */
export const withChangeTime = (state: FileState, ctimeMs = 0): FileState =>
  state && state.size > SMALL && ctimeMs - state.mtimeMs > DATED_MS ? { ...state, ctimeMs } : state;

/** Whether the file still has the given state. */
export async function isStill(path: string, state: FileState): Promise<boolean> {
  if (!isSameState(await stateNow(path), state)) return false;
  const { digest, ctimeMs } = state ?? {};
  if (ctimeMs && (await lstat(path).catch(() => undefined))?.ctimeMs === ctimeMs) return true;
  return digest ? (await sha256File(path)) === digest : !ctimeMs;
}

export async function statesOf(folder: string, files: SurveyedFile[]): Promise<Map<string, FileState>> {
  const all = new Map(files.map((file) => [file.rel, file]));
  const journals = new Map<string, SurveyedFile>();
  for (const file of files) {
    const database = besideJournal(file.rel);
    if (!all.has(database) || !(await isDatabase(join(folder, database)))) continue;
    all.delete(file.rel);
    if (file.rel === database + NEW_ROWS) journals.set(database, file);
  }
  return new Map([...all].map(([rel, file]) => [rel, stateOfBoth(file, journals.get(rel))]));
}

type SizeAndTime = Pick<FileFacts, 'size' | 'mtimeMs'>;

/**
 * The size and latest time of a file and its journal together. An empty journal doesn't count, nor does a "-journal":
 * it only has what a change has replaced, and a program that an agent has cut off from its database goes on writing it
 * beside the new one.
 */
function stateOfBoth(
  { size, mtimeMs, id }: SizeAndTime & Pick<FileFacts, 'id'>,
  journal?: SizeAndTime,
): FileState {
  if (!journal?.size) return { size, mtimeMs, id };
  return { size: size + journal.size, mtimeMs: Math.max(mtimeMs, journal.mtimeMs), id };
}

export function isSameState(a: FileState, b: FileState): boolean {
  if (!a || !b) return a === b;
  return a.size === b.size && isSameTime(a, b);
}
