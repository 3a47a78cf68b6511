/**
 * Tells which files the owner's programs have saved while an agent's command worked elsewhere. Linux says how much each
 * program has written, but not where. So a file counts as saved by a program that uses its folder if, at the moment
 * when the file changed, the program wrote as much as is in the file.
 */
import { dirname } from 'node:path';
import { lstat } from '../foundation/exact-names.ts';
import { CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import {
  bytesSaved,
  seePrograms,
  usersOf,
  writtenBy,
  type ProgramsSeen,
} from '../foundation/programs-using-files.ts';
import { MOMENT_MS, type Saving } from './watched-folder.ts';

/** How often to look whether the programs have written anything, and whether there are new ones. */
const LOOK_MS = 100;
const VISIT_MS = 5000;

/** The `bytes` that a program has written to disks between two looks, at `from` and `until` (ms since 1970). */
interface Saved {
  pid: string;
  bytes: number;
  from: number;
  until: number;
}

/**
 * Follows the programs that use this folder or any below it until `end`: from a moment after the command's start, or at
 * once if somebody else looks which programs these are (`known`).
 */
export function followSaving(folder: string, known?: Promise<ProgramsSeen>): Saving {
  const beganAt = Date.now();
  const seen: ProgramsSeen = new Map();
  const counted = new Map<string, number>();
  const saved: Saved[] = [];
  let lookedAt = beganAt;

  async function visit() {
    for (const [pid, traces] of await (known ?? seePrograms(folder, seen))) {
      seen.set(pid, traces);
      if (!counted.has(pid)) counted.set(pid, bytesSaved(writtenBy(pid)));
    }
  }

  function look() {
    const [from, until] = [lookedAt, Date.now()];
    for (const [pid, earlier] of counted) {
      const now = bytesSaved(writtenBy(pid));
      if (now > earlier) saved.push({ pid, bytes: now - earlier, from, until });
      counted.set(pid, now);
    }
    lookedAt = until;
  }

  let timers: NodeJS.Timeout[] = [];
  let visited: Promise<void> | undefined;
  function begin() {
    lookedAt = Date.now();
    visited = visit();
    timers = [setInterval(look, LOOK_MS).unref(), setInterval(() => void visit(), VISIT_MS).unref()];
  }
  const beginning = known ? undefined : setTimeout(begin, MOMENT_MS).unref();
  if (known) begin();

  return {
    end() {
      clearTimeout(beginning);
      for (const timer of timers) clearInterval(timer);
      look();
    },
    async among(files) {
      await visited;
      look();
      const theirs: string[] = [];
      for (const folder of new Set(saved.length ? files.map((path) => dirname(path)) : [])) {
        const beside = files.filter((path) => dirname(path) === folder);
        const users = await usersOf(folder, [folder, ...beside], seen);
        const theirSaved = saved.filter(({ pid }) => users.has(pid));
        for (const path of theirSaved.length ? beside : []) {
          const found = await lstat(path).catch(() => undefined);
          if (!found) continue;
          // most programs save a document as a new file and then give it the document's name
          const isNew = found.birthtimeMs >= beganAt;
          const from = (isNew ? found.birthtimeMs : found.mtimeMs) - CLOCK_STEP_MS;
          const until = found.mtimeMs + CLOCK_STEP_MS;
          const then = theirSaved.filter((each) => each.from < until && each.until > from);
          const bytes = then.reduce((sum, each) => sum + each.bytes, 0);
          if (bytes > 0 && (!isNew || bytes >= found.size)) theirs.push(path);
        }
      }
      return theirs;
    },
  };
}
