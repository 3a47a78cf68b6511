/**
 * Tells which files the owner's programs may have written while an agent's program works in the same folder. Linux says
 * how much each program has written, but not where; and when a file changes, but not by whom. So both are watched: a
 * file that only changes while none of the owner's programs writes anything is the agent's.
 */
import type { Stats } from 'node:fs';
import { sep } from 'node:path';
import { lookAt } from './exact-names.ts';
import { CLOCK_STEP_MS, UNWRITTEN_MS } from './file-facts.ts';
import { countsWrittenBytes, sharesBlocks } from './mounts.ts';
import {
  bytesSaved,
  hasSaved,
  isTypedIn,
  parentOf,
  ranFor,
  usersOf,
  writtenBy,
  type FolderUse,
  type ProgramsSeen,
  type WrittenSoFar,
} from './programs-using-files.ts';
import { MOST_FOLDERS, watchFolders, type FolderWatch } from './watched-folders.ts';
import { writtenByThreads } from './written-by-ended.ts';

/** How often to look whether the owner's programs have written anything. */
const LOOK_MS = 25;
/** A file has hardly changed more than once in this time. */
const SHORT_MS = 3 * LOOK_MS;
const MOST_TRIES = 5;
/**
 * Only when a short program ends, such as a command that somebody types in a terminal, is what it has written added to
 * the count of the program that started it. So it may have been written up to this long before. Programs that run for
 * longer are followed themselves.
 */
const HELPER_MS = 10_000;

/** A period of time, on the clock of `performance.now()`. */
interface Span {
  from: number;
  until: number;
}

interface Change extends Span {
  /** What was at the path after the change. */
  found: Stats | undefined;
}

interface Counted {
  /** The result of `writtenBy`. Includes what was written by programs that this one had started and that have ended. */
  written: string;
  /** How many bytes each of its threads has written to disks. */
  byThreads: Map<string, number>;
}

export interface WritingBeside {
  /** Also follows the programs in `seen` that use the folder or watch one of the `changed` files. */
  follow(seen: ProgramsSeen, changed?: string[]): Promise<void>;
  isFollowed(pid: string): boolean;
  /**
   * Whether one of these programs may have written the file since the agent's program began, even if the agent's
   * program has changed it afterwards. `earlierAt` is when the file was last written before the agent's program began,
   * in milliseconds since 1970.
   */
  mayHaveWritten(path: string, earlierAt?: number): boolean;
  /**
   * Whether one of these programs may have made the link or folder at this path, or changed its permissions. True if
   * one of them wrote anything, even if only to draw its window, while something changed at the path or below it.
   */
  mayHaveChanged(path: string): boolean;
  end(): void;
}

interface Situation {
  /** How much each program had written at the time `since`, in milliseconds since 1970. */
  before: WrittenSoFar;
  since: number;
  /** When the agent's program began, a little after `since`; infinity until then. */
  ran: { from: number };
  /** The owner's programs that are known so far. */
  seen: ProgramsSeen;
  isLong: boolean;
  /** Whether a new folder needn't be watched, judged by its name and the names beside it. */
  isSkipped(name: string, beside: string[]): boolean;
}

/**
 * Begins to watch a real folder, and the given folders below it, while an agent's program runs. Undefined where the
 * system doesn't tell enough. Also undefined if no program of the owner uses the folder, unless the agent's program may
 * run for long (`isLong`): the owner may then start one later.
 */
export async function watchWriting(
  folder: string,
  below: string[],
  { before, since, ran, seen, isLong, isSkipped }: Situation,
): Promise<WritingBeside | undefined> {
  const all = [folder, ...below];
  if (all.length > MOST_FOLDERS || !all.every((place) => countsWrittenBytes(place))) return undefined;
  // where a copy shares the blocks of its original, it isn't counted as written
  const copiesUncounted = all.some((place) => sharesBlocks(place));

  const timeOf = (time: number) => performance.now() - (Date.now() - time);
  const beganAt = timeOf(since);
  let watch: FolderWatch | undefined;
  const followed = new Map<string, FolderUse & Counted & { parent: string }>();
  const changes = new Map<string, Change[]>();
  /** When the `followed` programs have written to a disk. */
  const saved: Span[] = [];
  /**
   * When they have written anywhere. That may only have drawn a window, or changed a part of a file (a page) again. The
   * system doesn't count the latter as written to a disk (see `UNWRITTEN_MS`).
   */
  const wrote: Span[] = [];
  let lookedAt = beganAt;
  /** The times of the last two regular looks. By the later one, all changes before the earlier one were reported. */
  let looks: [number, number] = [beganAt, beganAt];
  let hasJustLooked = false;
  let isOver = false;

  function look() {
    const now = performance.now();
    for (const [pid, it] of followed) {
      if (writtenBy(pid) === it.written) continue;
      const { written, byThreads } = countedOf(pid);
      // The program has ended. What it wrote is now in the count of the program that had started it, such as a shell. So a
      // script that only starts `sleep` again and again doesn't seem to write.
      if (!byThreads.size && followed.has(it.parent)) {
        Object.assign(it, { written, byThreads });
        continue;
      }
      const isSaving = hasSaved(it.written, written);
      const ofThread = ([thread, bytes]: [string, number]) => bytes - (it.byThreads.get(thread) ?? 0);
      const ownBytes = [...byThreads].reduce((sum, each) => sum + ofThread(each), 0);
      // no threads are left if the program has ended
      const byItself = !byThreads.size || bytesSaved(written) - bytesSaved(it.written) <= ownBytes;
      Object.assign(it, { written, byThreads });
      if (it.terminal && !isTypedIn(it.terminal, since)) continue;
      if (it.isThere || copiesUncounted) add(wrote, { from: lookedAt, until: now });
      if (isSaving) add(saved, { from: byItself ? lookedAt : now - HELPER_MS, until: now });
    }
    lookedAt = now;
  }

  function lookRegularly() {
    if (isOver) return;
    looks = [looks[1], performance.now()];
    look();
    // `setImmediate` lets Node read the system's reports between two looks, which timers alone don't ensure
    setImmediate(() => void setTimeout(lookRegularly, LOOK_MS).unref());
  }

  function hear(path: string) {
    // looks at once, before other programs react to the change and write something themselves
    if (!hasJustLooked) {
      hasJustLooked = true;
      look();
      setImmediate(() => (hasJustLooked = false));
    }
    const earlier = changes.get(path) ?? [];
    const found = lookAt(path);
    const until = performance.now();
    const isNew =
      found && found.birthtimeMs !== earlier.at(-1)?.found?.birthtimeMs && found.birthtimeMs >= since;
    // a program that replaces a file writes the new one first, and may wait for the disk before it renames that
    const writtenFrom = isNew ? timeOf(found.birthtimeMs) - CLOCK_STEP_MS : until;
    const changedAt = found && until - looks[0] < SHORT_MS ? timeOf(found.ctimeMs) - CLOCK_STEP_MS : 0;
    add(earlier, { from: Math.min(writtenFrom, Math.max(looks[0], changedAt)), until, found });
    changes.set(path, earlier);
  }

  function end() {
    isOver = true;
    watch?.end();
  }

  async function follow(seen: ProgramsSeen, changed: string[] = []) {
    const users = await usersOf(folder, [folder, ...below, ...(watch?.places() ?? []), ...changed], seen);
    look();
    for (const [pid, use] of users) {
      if (followed.has(pid)) continue;
      const earlier = before.get(pid);
      const counted = countedOf(pid);
      const { written } = counted;
      followed.set(pid, { ...use, ...counted, parent: parentOf(pid) });
      if (written === earlier || (use.terminal && !isTypedIn(use.terminal, since))) continue;
      const now = performance.now();
      const span = { from: Math.max(beganAt, now - ranFor(pid)), until: now };
      if (use.isThere || copiesUncounted) wrote.unshift(span);
      if (hasSaved(earlier, written)) saved.unshift(span);
    }
  }

  await follow(seen);
  if (!followed.size && !isLong) return undefined;
  watch = await watchFolders([folder, ...below], hear, isSkipped);
  if (!watch) return undefined;
  const watchedSince = performance.now();
  lookRegularly();
  /** The time in which the agent's program was running already, but the folders weren't watched yet. */
  function unheard(): Span[] {
    const from = timeOf(ran.from);
    return from < watchedSince ? [{ from, until: watchedSince }] : [];
  }

  /** From when the file was made until its content was last written. */
  function lifeOf({ birthtimeMs, mtimeMs, ctimeMs }: Stats): Span {
    const until = mtimeMs >= birthtimeMs ? mtimeMs : ctimeMs; // programs can set `mtimeMs`
    return { from: timeOf(birthtimeMs) - CLOCK_STEP_MS, until: timeOf(until) + CLOCK_STEP_MS };
  }

  return {
    follow,
    isFollowed: (pid) => followed.has(pid),
    mayHaveWritten(path, earlierAt = 0) {
      const found = lookAt(path);
      const heard = changes.get(path) ?? [];
      const isNew = found && found.birthtimeMs >= since - CLOCK_STEP_MS;
      const heardUntil = (heard.at(-1)?.until ?? watchedSince) + CLOCK_STEP_MS;
      // The file changed after the last report, so a program has changed it through its memory, which isn't reported.
      // This doesn't follow for a new file if the report was about an earlier one, or if there is none: its folder may not
      // be watched.
      const isReported = heard.at(-1)?.found?.birthtimeMs === found?.birthtimeMs;
      if (found && (isReported || !isNew) && timeOf(found.ctimeMs) > heardUntil) return true;
      const first = unheard().map((span) => ({ ...span, found: heard.length ? undefined : found }));
      const all: Change[] = [...first, ...heard];
      // the file may have been written under another name, or in a folder that isn't watched
      if (isNew) all.push({ ...lifeOf(found), found: undefined });
      let last = { until: timeOf(earlierAt), madeAt: 0 };
      for (const change of all) {
        if (overlaps(copiesUncounted && found ? wrote : saved, change)) return true;
        const now = change.found;
        const isSame = now && (last.madeAt ? now.birthtimeMs === last.madeAt : now.birthtimeMs < since);
        // a second change to the same page isn't counted as written to a disk (see `UNWRITTEN_MS`), so here any writing
        // counts. Not for a file that was replaced since: it has new pages
        if (isSame && change.from - last.until < UNWRITTEN_MS && overlaps(wrote, change)) return true;
        if (now) last = { until: change.until, madeAt: now.birthtimeMs };
      }
      return false;
    },
    mayHaveChanged(path) {
      const isHere = ([each]: [string, unknown]) => each === path || each.startsWith(path + sep);
      const heard = [...changes].filter(isHere).flatMap(([, spans]) => spans);
      return [...unheard(), ...heard].some((span) => overlaps(saved, span) || overlaps(wrote, span));
    },
    end,
  };
}

/**
 * Reads both counts, and reads them again if the program has written in between. Otherwise the difference would seem to
 * come from programs that it has started.
 */
function countedOf(pid: string): Counted {
  let counted: Counted;
  let tries = 0;
  do counted = { written: writtenBy(pid), byThreads: writtenByThreads(pid) };
  while (hasSaved(counted.written, writtenBy(pid)) && ++tries < MOST_TRIES);
  return counted;
}

/** Adds a span to others, of which none ends later. Spans that touch become one. */
function add<Kind extends Span>(spans: Kind[], span: Kind) {
  const last = spans.at(-1);
  if (last && span.from <= last.until) Object.assign(last, span, { from: Math.min(last.from, span.from) });
  else spans.push(span);
}

const overlaps = (spans: Span[], { from, until }: Span) =>
  spans.some((span) => span.from < until && span.until > from);
