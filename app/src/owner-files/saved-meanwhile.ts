/**
 * Keeps copies of what somebody saves in a folder while an agent's program runs there. If the program then overwrites
 * or deletes it, as a script does that has read a list before the owner added a line, the copy counts as the version
 * that the program found.
 */
import type { Stats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { copyWithTime } from '../foundation/atomic-write.ts';
import { lookAt, mkdir, rm } from '../foundation/exact-names.ts';
import { BLOCK, CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import { hasExactTimes, sharesBlocks } from '../foundation/mounts.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { watchFolders, type FolderWatch } from '../foundation/watched-folders.ts';
import { startedPrograms } from '../foundation/written-by-ended.ts';
import { findAgents, lookAtAgents, writtenSince } from '../foundation/written-by-running.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { besideJournal, isDatabase } from './databases.ts';
import { fileSetOf } from './file-sets.ts';
import { foldersAbove } from './folder-survey.ts';
import { MOST_KEPT_BYTES } from './kept-versions.ts';
import { madeByTools } from './made-by-tools.ts';
import { laterCopy } from './point-store.ts';
import { isSameState, type FileState } from './step-changes.ts';
import { pointsOf, type Keeping, type Watched } from './watched-folder.ts';

/** How often to look what agents' programs have written; while all of them run in the background, less often. */
const LOOK_MS = 50;
const BACKGROUND_LOOK_MS = 1000;
/** Looking may take this part of the time, and so may copying a file that changes again and again. */
const REST = 20;
/** After a change, waits this long for further ones: programs save a file in several steps. */
const SETTLED_MS = 20;
/** If more files than this change at once, a tool is at work and not the owner. */
const MOST_AT_ONCE = 50;
/** After each copy of a file, it rests longer by this, since a log changes all the time. */
const LONGER_MS = 50;
const REPOSITORY = /^\.(git|hg|svn|bzr|jj)$/;
/** Names of new files that programs delete again. */
const TEMPORARY = /^(\.|~\$|#)|(~|#|\.(tmp|temp|part|crdownload))$/i;

/** A file that somebody else than an agent has saved. */
interface Latest {
  /** The file as it was left. */
  found: Stats;
  /** It is copied again only after this time, in milliseconds since 1970. */
  restsUntil: number;
  copies: number;
}

/** A text that is the same for a file under all its names. The number alone may be given to a new file at once. */
const idOf = ({ ino, birthtimeMs }: Stats) => `${ino} ${birthtimeMs}`;

/**
 * Begins to keep what somebody else saves, where the system can watch the folder and tells what programs write.
 * `noteKept` is called after each copy.
 */
export function keepSaved(it: Watched, noteKept: () => void): Keeping {
  const began = Date.now();
  /** Maps the paths of changed files to when the first of their latest changes was reported. */
  const heard = new Map<string, number>();
  const latest = new Map<string, Latest>();
  /** The files in `latest` that aren't copied yet. */
  const waiting = new Set<string>();
  /** The changed files as they were when last looked at. */
  const seen = new Map<string, Stats>();
  const copiesUncounted = sharesBlocks(it.folder);
  let watch: FolderWatch | undefined;
  let [timer, looking]: (NodeJS.Timeout | undefined)[] = [];
  let judged: Promise<void> = Promise.resolve();
  let agentsKnownUntil = 0;
  let isOver = false;

  const areInBackground = () => [...it.running].every(({ isInBackground }) => isInBackground);

  function hear(path: string) {
    if (isOver) return;
    if (!heard.has(path)) heard.set(path, Date.now());
    timer ??= setTimeout(() => void judge(), SETTLED_MS).unref();
  }

  function judge(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    judged = judged.then(judgeHeard).then(copyWaiting).catch(console.error);
    return judged;
  }

  async function judgeHeard() {
    if (!heard.size) return;
    const all = [...heard].map(([path, at]) => ({ rel: pathBelow(it.folder, path), path, at }));
    heard.clear();
    const few = all.length > MOST_AT_ONCE ? all.filter(({ rel }) => it.saved.has(rel)) : all;
    const changes = few.map((each) => ({ ...each, found: lookAt(each.path) }));
    lookAtAgents();
    const present = new Set(changes.map(({ found }) => found && idOf(found)));
    for (const { rel, at, found } of changes) {
      const before = seen.get(rel);
      const theirs = latest.get(rel);
      if (!found) {
        seen.delete(rel);
        // the owner's program has moved or deleted it, as programs do with temporary files
        const isMoved = theirs && present.has(idOf(theirs.found));
        if (isMoved || writtenSince(at - CLOCK_STEP_MS)?.calls === 0) await forget(rel);
        continue;
      }
      seen.set(rel, found);
      const isTheirs = () => isByOthers(found, at, before);
      if (found.ctimeMs === before?.ctimeMs || !isWanted(rel, found) || !isTheirs()) continue;
      if (Date.now() > agentsKnownUntil) {
        const from = Date.now();
        await findAgents();
        lookAtAgents();
        agentsKnownUntil = Date.now() + REST * (Date.now() - from);
        if (!isTheirs()) continue;
      }
      latest.set(rel, { restsUntil: 0, copies: 0, ...theirs, found });
      waiting.add(rel);
    }
  }

  async function copyWaiting() {
    for (const rel of waiting) {
      const file = latest.get(rel);
      const from = Date.now();
      if (file && file.restsUntil > from) {
        timer ??= setTimeout(() => void judge(), file.restsUntil - from).unref();
        continue;
      }
      waiting.delete(rel);
      if (!file) continue;
      await keep(rel, file.found);
      file.restsUntil = Date.now() + REST * (Date.now() - from) + LONGER_MS * file.copies++;
    }
  }

  function isWanted(rel: string, found: Stats): boolean {
    return (
      found.isFile() &&
      found.blocks > 0 &&
      found.size <= LARGEST_BACKUP &&
      found.uid === process.getuid?.() &&
      (it.files.has(rel) || !TEMPORARY.test(basename(rel))) &&
      !isSameState(it.files.get(rel) ?? null, found) &&
      !isSameState(it.written.get(rel) ?? null, found)
    );
  }

  /** Whether agents' programs haven't written enough since the change began to have made it. */
  function isByOthers(found: Stats, heardAt: number, before?: Stats): boolean {
    if (!startedPrograms.size && !areInBackground()) return false; // nothing tells what the command has written
    const { birthtimeMs, mtimeMs, ctimeMs, size, blocks } = found;
    const isNew = !(before && idOf(before) === idOf(found)) && birthtimeMs >= began - CLOCK_STEP_MS;
    if (!isNew && mtimeMs < began) return false; // it was only moved here
    const written = writtenSince((isNew ? birthtimeMs : Math.min(heardAt, ctimeMs)) - CLOCK_STEP_MS);
    if (!written || (copiesUncounted && written.calls)) return false;
    // programs that write through their memory, or in other unusual ways, show only in what went to disks
    if (isNew) return Math.min(size, blocks * BLOCK) > Math.max(written.bytes, written.toDisk);
    return !written.toDisk && !written.bytes;
  }

  async function keep(rel: string, found: Stats) {
    const path = join(it.folder, rel);
    const point = [...it.running].flatMap(pointsOf)[0];
    if (!point) return;
    if (it.keptBytes + found.size > MOST_KEPT_BYTES || besideJournal(rel) || (await isDatabase(path))) return;
    const copy = laterCopy(point);
    await mkdir(dirname(copy), { recursive: true });
    const isCopied = await copyWithTime(path, copy, found).then(
      () => lookAt(path)?.ctimeMs === found.ctimeMs,
      () => false,
    );
    if (!isCopied) return rm(copy, { force: true });
    await forget(rel);
    it.saved.set(rel, { state: { size: found.size, mtimeMs: found.mtimeMs }, path: copy });
    it.keptBytes += found.size;
    noteKept();
  }

  async function forget(rel: string) {
    const { state, path } = it.saved.get(rel) ?? {};
    it.saved.delete(rel);
    it.keptBytes -= state?.size ?? 0;
    if (path) await rm(path, { force: true });
  }

  async function begin() {
    if (!hasExactTimes(it.folder)) return;
    await findAgents();
    lookAtAgents();
    const below = [...foldersAbove(it.files.keys())].map((rel) => join(it.folder, rel));
    const isSkipped = (name: string, beside: string[]) =>
      REPOSITORY.test(name) || madeByTools(name, beside) !== 'no';
    watch = await watchFolders([it.folder, ...below], hear, isSkipped);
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
      const isLeft = ([rel, { found }]: [string, Latest]) =>
        isSameState(lookAt(join(it.folder, rel)) ?? null, found);
      return [...latest].filter(isLeft).map(([rel]) => rel);
    },
    end() {
      isOver = true;
      watch?.end();
      clearTimeout(looking);
      clearTimeout(timer);
      return judged;
    },
  };
}

/** Files that somebody else has saved while agents' programs ran. */
export interface SavedMeanwhile {
  /** These are as somebody else has left them. */
  present: string[];
  /** Of these, agents' programs have overwritten or deleted the version that somebody else had saved. */
  overwritten: Set<string>;
}

/**
 * Call this when a folder is compared, with the present states of its files. What somebody else has saved and an
 * agent's program has overwritten or deleted since counts as the version that the program found.
 */
export async function noteOverwritten(it: Watched, now: Map<string, FileState>): Promise<SavedMeanwhile> {
  const present = (await it.keeping?.left()) ?? [];
  const gone = [...it.saved].filter(
    ([rel, { state }]) => !present.includes(rel) && !isSameState(now.get(rel) ?? null, state),
  );
  const belongsTo = gone.length ? fileSetOf([...it.files.keys(), ...now.keys()]) : undefined;
  const overwritten = new Set<string>();
  for (const [rel, { state, path }] of gone) {
    it.saved.delete(rel);
    if (belongsTo?.(rel) !== undefined) continue;
    it.files.set(rel, state);
    it.kept.set(rel, { state, path });
    overwritten.add(rel);
  }
  return { present, overwritten };
}

/** Deletes the copies of what no program of an agent has overwritten. */
export async function endKeeping(it: Watched) {
  await it.keeping?.end();
  delete it.keeping;
  for (const { state, path } of it.saved.values()) {
    it.keptBytes -= state?.size ?? 0;
    await rm(path, { force: true });
  }
  it.saved.clear();
}
