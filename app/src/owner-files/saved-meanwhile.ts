/**
 * Keeps copies of what somebody saves in a folder, or moves there, while an agent's program runs in it. If the program
 * then overwrites or deletes it, as a script does that has read a list before the owner added a line, the copy counts as
 * the version that the program found.
 */
import type { Stats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { copyWithTime } from '../foundation/atomic-write.ts';
import { lookAt, mkdir, open, readFile, rm } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { BLOCK, CLOCK_STEP_MS, idOfFile } from '../foundation/file-facts.ts';
import { freeBytes } from '../foundation/free-bytes.ts';
import { inItsTurn } from '../foundation/in-turns.ts';
import { hasExactTimes, sharesBlocks } from '../foundation/mounts.ts';
import { numberedName } from '../foundation/numbered-name.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { watchFolders, type FolderWatch } from '../foundation/watched-folders.ts';
import { startedPrograms } from '../foundation/written-by-ended.ts';
import { findAgents, lookAtAgents, writtenSince } from '../foundation/written-by-running.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { besideJournal, isDatabase } from './databases.ts';
import { fileSetOf } from './file-sets.ts';
import { SIGN_OF_USE } from './folder-survey.ts';
import { MOST_KEPT_BYTES } from './kept-versions.ts';
import { madeByTools } from './made-by-tools.ts';
import { laterCopy, savedCopy } from './point-store.ts';
import { isSameState, type FileState } from './step-changes.ts';
import { pointsOf, type Keeping, type Saved, type Watched } from './watched-folder.ts';

/** How often to look what agents' programs have written; while all of them run in the background, less often. */
const LOOK_MS = 50;
const BACKGROUND_LOOK_MS = 1000;
/** Looking may take this part of the time, and so may copying a file that changes again and again. */
const REST = 20;
/** After a change, waits this long for further ones: programs save a file in several steps. */
const SETTLED_MS = 20;
/** Keeps no more files open than this: see `openFiles`. */
const MOST_OPEN = 1000;
/** Files larger than this aren't compared line by line. */
const MOST_COMPARED = 1024 ** 2;
/** After each copy of a file, it rests longer by this, since a log changes all the time. */
const LONGER_MS = 50;
const REPOSITORY = /^\.(git|hg|svn|bzr|jj)$/;
/** Names of new files that programs delete again. */
const TEMPORARY = /^(\.|~\$|#)|(~|#|\.(tmp|temp|part|crdownload))$/i;

/** A file that somebody else than an agent has saved, or that anybody has moved here from elsewhere. */
interface Latest {
  /** The file as it was left. */
  found: Stats;
  /** It is copied again only after this time, in milliseconds since 1970. */
  restsUntil: number;
  copies: number;
  /** Certainly no agent's program has left the file so. False if nothing tells who has moved it here. */
  isTheirs: boolean;
}

/** A changed path, when its change was reported, and what is there now. */
interface Heard {
  rel: string;
  at: number;
  found: Stats | undefined;
}

/**
 * Files that are too large for a copy as long as they are there. They are kept open, so that they can still be copied if
 * a program deletes or replaces them. The keys are the paths for these copies.
 */
const openFiles = new Map<string, FileHandle>();

/**
 * Begins to keep what somebody else saves, where the system can watch the folder and tells what programs write.
 * `noteSaved` is called after each change of `it.saved`.
 */
export function keepSaved(it: Watched, noteSaved: () => void): Keeping {
  const began = Math.min(...[...it.running].map(({ beganAt }) => beganAt));
  /** Maps the paths of changed files to when the first of their latest changes was reported. */
  const heard = new Map<string, number>();
  const latest = new Map<string, Latest>();
  /** The files in `latest` that aren't copied yet. */
  const waiting = new Set<string>();
  /** Copies of files that have been deleted while agents' programs ran. */
  const deleted = new WeakSet<Saved>();
  /** The changed files as they were when last looked at. */
  const seen = new Map<string, Stats>();
  const copiesUncounted = sharesBlocks(it.folder);
  let watch: FolderWatch | undefined;
  let [timer, resting, looking]: (NodeJS.Timeout | undefined)[] = [];
  let judged: Promise<void> = Promise.resolve();
  /** Further copies have to wait, since there are changes to judge, or since somebody waits for that. */
  let isInterrupted = false;
  let agentsKnownUntil = 0;
  let isOver = false;

  const areInBackground = () => [...it.running].every(({ isInBackground }) => isInBackground);

  function hear(path: string) {
    if (isOver) return;
    if (!heard.has(path)) heard.set(path, Date.now());
    timer ??= setTimeout(() => void judge(), SETTLED_MS).unref();
  }

  /** Judges the changes up to now. Afterwards makes the copies, for which nobody has to wait. */
  function judge(): Promise<void> {
    clearTimeout(timer);
    clearTimeout(resting);
    timer = undefined;
    isInterrupted = true;
    const isDone = judged.then(judgeHeard).catch(console.error);
    judged = isDone.then(copyWaiting).catch(console.error);
    return isDone;
  }

  async function judgeHeard() {
    isInterrupted = false;
    if (!heard.size) return;
    const reports = [...heard];
    heard.clear();
    const changes: Heard[] = [];
    for (const [path, at] of reports)
      changes.push({ rel: pathBelow(it.folder, path), at, found: await inItsTurn(() => lookAt(path)) });
    lookAtAgents();
    await followMoved(changes);
    for (const { rel, at, found } of changes) {
      const before = seen.get(rel);
      const theirs = latest.get(rel);
      if (!found) {
        seen.delete(rel);
        waiting.delete(rel);
        const saved = it.saved.get(rel);
        if (haveRested(at)) await forget(rel);
        else if (saved) deleted.add(saved);
        continue;
      }
      seen.set(rel, found);
      if (found.ctimeMs === before?.ctimeMs || !isWanted(rel, found)) continue;
      // if an agent has moved it over a file of the folder, that file is the one that has to come back
      const isMovedHere = isFromElsewhere(found, before) && (!it.files.has(rel) || haveRested(at));
      if (!isMovedHere && !isByOthers(found, at, before)) continue;
      if (Date.now() > agentsKnownUntil) {
        const from = Date.now();
        await findAgents();
        lookAtAgents();
        agentsKnownUntil = Date.now() + REST * (Date.now() - from);
      }
      const isTheirs = isByOthers(found, at, before);
      if (!isMovedHere && !isTheirs) continue;
      latest.set(rel, { restsUntil: 0, copies: 0, ...theirs, found, isTheirs });
      waiting.add(rel);
    }
  }

  /** If files that have copies were moved, what is known of them goes with them. */
  async function followMoved(changes: Heard[]) {
    const copied = new Map([...it.saved].map(([rel, { state }]) => [state?.id, rel]));
    const moved = changes.flatMap(({ rel: to, at, found }) => {
      const from = (found && copied.get(idOfFile(found))) ?? to;
      const saved = it.saved.get(from);
      if (!found || !saved || from === to) return [];
      const left = lookAt(join(it.folder, from));
      if (left && idOfFile(left) === idOfFile(found)) return []; // it only has a second name
      const known = { saved, theirs: latest.get(from)!, before: seen.get(from)! };
      for (const each of [it.saved, latest, seen]) each.delete(from);
      return { from, to, at, found, ...known };
    });
    for (const { from, to, at, found, saved, theirs, before } of moved) {
      // programs also save a file by moving the new version over the old one, but write that in the same folder
      await makeWay(to, dirname(from) !== dirname(to) && !haveRested(at));
      if (isTemporary(to)) await drop(it, saved);
      else it.saved.set(to, saved);
      latest.set(to, theirs);
      seen.set(to, isSameState(saved.state, found) ? found : before);
    }
    if (moved.length) noteSaved();
  }

  /**
   * Another file gets the name `rel`. If an agent's program has deleted or `replaced` the one that has a copy, that one
   * can come back under a free name.
   */
  async function makeWay(rel: string, replaced = false) {
    const saved = it.saved.get(rel);
    if (!saved || !(replaced || deleted.has(saved))) return forget(rel);
    it.saved.delete(rel);
    it.saved.set(freeName(rel), saved);
  }

  function freeName(rel: string): string {
    let count = 2;
    const isTaken = (name: string) =>
      it.saved.has(name) || it.files.has(name) || lookAt(join(it.folder, name));
    while (isTaken(numberedName(rel, count))) count++;
    return numberedName(rel, count);
  }

  async function copyWaiting() {
    let next = Infinity;
    for (const rel of waiting) {
      if (isOver) return;
      const file = latest.get(rel);
      const from = Date.now();
      if (file && file.restsUntil > from) {
        next = Math.min(next, file.restsUntil);
        continue;
      }
      waiting.delete(rel);
      if (!file) continue;
      await keep(rel, file.found);
      file.restsUntil = Date.now() + REST * (Date.now() - from) + LONGER_MS * file.copies++;
      if (isInterrupted) return;
    }
    if (next < Infinity) resting = setTimeout(() => void judge(), next - Date.now()).unref();
  }

  const isTemporary = (rel: string) => !it.files.has(rel) && TEMPORARY.test(basename(rel));

  function isWanted(rel: string, found: Stats): boolean {
    return (
      found.isFile() &&
      found.blocks > 0 &&
      !SIGN_OF_USE.test(basename(rel)) &&
      (found.birthtimeMs < began || !isTemporary(rel)) &&
      !isSameState(it.files.get(rel) ?? null, found) &&
      !isSameState(it.written.get(rel) ?? null, found)
    );
  }

  /** Whether the file is older than the agents' programs and wasn't in the folder when they began. */
  function isFromElsewhere(found: Stats, before?: Stats): boolean {
    const { birthtimeMs, mtimeMs } = found;
    const isOlder = birthtimeMs > 0 && Math.max(birthtimeMs, mtimeMs) < began - CLOCK_STEP_MS;
    return isOlder && !it.fileIds.has(idOfFile(found)) && !(before && idOfFile(before) === idOfFile(found));
  }

  /** Whether no program of an agent has run since a change was reported: then the change is somebody else's. */
  const haveRested = (heardAt: number) => writtenSince(heardAt - CLOCK_STEP_MS)?.ran === 0;

  /** Whether agents' programs haven't written enough since the change began to have made it. */
  function isByOthers(found: Stats, heardAt: number, before?: Stats): boolean {
    if (!startedPrograms.size && !areInBackground()) return false; // nothing tells what the command has written
    const { birthtimeMs, mtimeMs, ctimeMs, size, blocks } = found;
    const isNew = !(before && idOfFile(before) === idOfFile(found)) && birthtimeMs >= began - CLOCK_STEP_MS;
    if (!isNew && mtimeMs < began) return false; // it was only moved, or has got an old date
    const written = writtenSince((isNew ? birthtimeMs : Math.min(heardAt, ctimeMs)) - CLOCK_STEP_MS);
    if (!written || (copiesUncounted && written.calls)) return false;
    // programs that write through their memory, or in other unusual ways, show only in what went to disks
    if (isNew) return Math.min(size, blocks * BLOCK) > Math.max(written.bytes, written.toDisk);
    return !written.toDisk && !written.bytes;
  }

  async function keep(rel: string, found: Stats) {
    const path = join(it.folder, rel);
    const point = [...it.running].flatMap(pointsOf)[0];
    if (!point || besideJournal(rel)) return;
    const state = { size: found.size, mtimeMs: found.mtimeMs, id: idOfFile(found) };
    if (await isDatabase(path)) {
      if (it.saved.get(rel)?.path === '') return;
      await makeWay(rel);
      it.saved.set(rel, { state, path: '' });
      return noteSaved();
    }
    const saved = { state, path: laterCopy(point) };
    await mkdir(dirname(saved.path), { recursive: true });
    let isKept = true;
    if (found.size > LARGEST_BACKUP || it.keptBytes + found.size > MOST_KEPT_BYTES) {
      const file = openFiles.size < MOST_OPEN ? await open(path, 'r').catch(() => undefined) : undefined;
      if (!file) return;
      openFiles.set(saved.path, file);
    } else {
      it.keptBytes += found.size;
      isKept = await copyWithTime(path, saved.path, found).then(
        () => true,
        () => false,
      );
    }
    if (!isKept || lookAt(path)?.ctimeMs !== found.ctimeMs) return drop(it, saved);
    await makeWay(rel);
    it.saved.set(rel, saved);
    noteSaved();
  }

  async function forget(rel: string) {
    if (await forgetSaved(it, rel)) noteSaved();
  }

  async function begin() {
    if (!hasExactTimes(it.folder)) return;
    await findAgents();
    lookAtAgents();
    const folders = it.folders.map((rel) => join(it.folder, rel));
    const isSkipped = (name: string, beside: string[]) =>
      REPOSITORY.test(name) || madeByTools(name, beside) !== 'no';
    watch = await watchFolders(folders, hear, isSkipped, hear);
    if (isOver) watch?.end();
    else if (watch) lookRegularly();
  }

  function lookRegularly() {
    const from = performance.now();
    lookAtAgents();
    const took = performance.now() - from;
    const pause = Math.max(areInBackground() ? BACKGROUND_LOOK_MS : LOOK_MS, REST * took);
    looking = setTimeout(lookRegularly, pause).unref();
  }

  begin().catch(console.error);
  return {
    async left() {
      await nextTurn(); // lets Node read the system's reports
      await judge();
      const isLeft = ([rel, { found, isTheirs }]: [string, Latest]) =>
        isTheirs && isSameState(lookAt(join(it.folder, rel)) ?? null, found);
      return [...latest].filter(isLeft).map(([rel]) => rel);
    },
    end() {
      isOver = true;
      watch?.end();
      for (const each of [timer, resting, looking]) clearTimeout(each);
      return judged;
    },
  };
}

/**
 * If a file was only kept open, copies it now that it was deleted or replaced. Returns false if there is no copy, as when
 * a program has written into the file itself, or when the app has ended since.
 */
async function ensureCopy({ state, path }: Saved): Promise<boolean> {
  const file = openFiles.get(path);
  if (!file) return isThere(path);
  openFiles.delete(path);
  try {
    const found = await file.stat();
    if (!isSameState(found, state)) return false;
    if (found.size > freeBytes(dirname(path)) / 2) throw new Error('the disk has too little room');
    await copyWithTime(`/proc/self/fd/${file.fd}`, path, found);
    return true;
  } catch (failure) {
    console.error(`a file that somebody had saved was not kept: ${(failure as Error).message}`);
    await rm(path, { force: true });
    return false;
  } finally {
    await file.close();
  }
}

/** Deletes a copy, or closes the file of which none was made yet. */
async function drop(it: Watched, { state, path }: Saved) {
  const file = openFiles.get(path);
  openFiles.delete(path);
  if (file) return file.close();
  if (!path) return;
  it.keptBytes -= state?.size ?? 0;
  await rm(path, { force: true });
}

/** Drops the copy of a file that no program of an agent has overwritten or deleted. Returns whether there was one. */
export async function forgetSaved(it: Watched, rel: string): Promise<boolean> {
  const saved = it.saved.get(rel);
  it.saved.delete(rel);
  if (saved) await drop(it, saved);
  return saved !== undefined;
}

/** Files that somebody else has saved while agents' programs ran. */
export interface SavedMeanwhile {
  /** These are as somebody else has left them. */
  present: string[];
  /** Of these, agents' programs have overwritten or deleted the version that somebody else had saved. */
  overwritten: Set<string>;
}

/**
 * The copies of files that somebody else had saved, but hasn't left as they are now. A database is only gone if another
 * file is in its place: several programs can write to the same one.
 */
function goneAmong({ folder, saved }: Watched, present: string[], now?: Map<string, FileState>) {
  const isLeft = new Set(present);
  function isSame(rel: string, { state, path }: Saved) {
    const found = lookAt(join(folder, rel));
    if (!path) return found !== undefined && idOfFile(found) === state?.id;
    return isSameState(now?.get(rel) ?? found ?? null, state);
  }
  return [...saved].filter(([rel, each]) => !isLeft.has(rel) && !isSame(rel, each));
}

/**
 * The files that somebody else has saved, and that agents' programs have overwritten or deleted since the last comparison.
 * Leaves out those that still have all new lines, such as a list in which the agent has only changed another line.
 */
export async function overwrittenIn(it: Watched): Promise<string[]> {
  const lost: string[] = [];
  for (const [rel, { path }] of it.saved.size ? goneAmong(it, (await it.keeping?.left()) ?? []) : []) {
    const points = [...it.running].flatMap(pointsOf);
    const earlier = [it.kept.get(rel)?.path ?? '', ...points.map((point) => savedCopy(point, rel))];
    const place = join(it.folder, rel);
    if (
      !(await hasNewLines(
        place,
        path,
        earlier.find((copy) => copy && lookAt(copy)),
      ))
    )
      lost.push(place);
  }
  return lost;
}

/** Whether a file has all lines that `saved` had and the `earlier` version hadn't. False if there were none. */
async function hasNewLines(place: string, saved: string, earlier = ''): Promise<boolean> {
  const [now, then, before] = await Promise.all(
    [place, saved, earlier].map(async (path) => {
      const isShort = path && (lookAt(path)?.size ?? Infinity) <= MOST_COMPARED;
      return new Set(isShort ? (await readFile(path)).toString('latin1').split('\n') : []);
    }),
  );
  const added = [...then!].filter((line) => !before!.has(line));
  return added.length > 0 && added.every((line) => now!.has(line));
}

/**
 * Call this when a folder is compared, with the present states of its files. What somebody else has saved and an
 * agent's program has overwritten or deleted since counts as the version that the program found.
 */
export async function noteOverwritten(it: Watched, now: Map<string, FileState>): Promise<SavedMeanwhile> {
  const present = (await it.keeping?.left()) ?? [];
  const gone = goneAmong(it, present, now);
  const belongsTo = gone.length ? fileSetOf([...it.files.keys(), ...now.keys()]) : undefined;
  const overwritten = new Set<string>();
  for (const [rel, saved] of gone) {
    it.saved.delete(rel);
    if (belongsTo?.(rel) !== undefined) await drop(it, saved);
    else if (await ensureCopy(saved)) {
      it.files.set(rel, saved.state);
      it.kept.set(rel, saved);
      overwritten.add(rel);
    }
  }
  return { present, overwritten };
}

/** Deletes the copies of what no program of an agent has overwritten. */
export async function endKeeping(it: Watched) {
  await it.keeping?.end();
  delete it.keeping;
  for (const saved of it.saved.values()) await drop(it, saved);
  it.saved.clear();
}
