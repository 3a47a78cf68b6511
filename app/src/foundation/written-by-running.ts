/**
 * How much agents' programs have written up to now, while they run. So a change of which they can't have written enough
 * is somebody else's.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { programsOfAgents } from './programs-using-files.ts';
import { startedPrograms, total, type Written } from './written-by-ended.ts';

export interface Activity extends Written {
  /** How often the programs have read or written anything. */
  calls: number;
  /** For how many nanoseconds they have run. A program that only deletes files neither reads nor writes. */
  ran: number;
}

/** How many looks are remembered. */
const MOST_LOOKS = 1000;
const MOST_TRIES = 3;

/** The ids of the known programs: those that the app has started, and what these have started. */
const programs = new Set<string>();
/** What had been written at each time, in milliseconds since 1970. Only looks are listed that found something new. */
const looks: (Activity & { at: number; missed: number })[] = [];
/** How many programs have ended before anybody could read what they had written last. */
let missed = 0;
let last: Activity = { bytes: 0, toDisk: 0, calls: 0, ran: 0 };

/** Call this often: the answers of `writtenSince` are as exact as the looks are close to each other. */
export function lookAtAgents() {
  let now = count();
  // if a program ends between two of the counters, what it wrote may be missing or count twice
  for (let tries = 0; !isSame(now, last) && tries < MOST_TRIES; tries++) {
    const again = count();
    if (isSame(now, again)) break;
    now = again;
  }
  if (looks.length && isSame(now, last) && now.ran === last.ran) return;
  if (now.bytes < last.bytes || now.toDisk < last.toDisk) missed++;
  last = now;
  looks.push({ at: Date.now(), ...now, missed });
  if (looks.length > MOST_LOOKS) looks.splice(0, MOST_LOOKS / 2);
}

/**
 * What agents' programs may have written at most from `time` until the last look. Undefined if none is known to run, or
 * the system doesn't tell.
 */
export function writtenSince(time: number): Activity | undefined {
  const now = looks.at(-1);
  if (!now || !programs.size) return undefined;
  const then = looks.findLast(({ at }) => at <= time);
  if (!then || then.missed < now.missed)
    return { bytes: Infinity, toDisk: Infinity, calls: Infinity, ran: Infinity };
  return {
    bytes: now.bytes - then.bytes,
    toDisk: now.toDisk - then.toDisk,
    calls: Math.abs(now.calls - then.calls),
    ran: Math.abs(now.ran - then.ran),
  };
}

/** Finds programs of agents that don't belong to those which started them any more, as after `setsid`. */
export async function findAgents() {
  for (const pid of await programsOfAgents()) programs.add(pid);
}

function count(): Activity {
  const sum = { ...total, calls: total.ended, ran: 0 };
  for (const pid of startedPrograms) programs.add(pid);
  for (const pid of programs) {
    try {
      for (const thread of readdirSync(`/proc/${pid}/task`)) {
        sum.ran += runTimeOf(`${pid}/task/${thread}`);
        for (const child of readFileSync(`/proc/${pid}/task/${thread}/children`, 'latin1').split(' '))
          if (child) programs.add(child);
      }
      const counted = countersOf(pid);
      sum.bytes += counted.bytes;
      sum.toDisk += counted.toDisk;
      sum.calls += counted.calls;
    } catch {
      programs.delete(pid); // it has ended, and its counters were added to those of the program that had started it
    }
  }
  return sum;
}

const runTimeOf = (thread: string) =>
  Number(readFileSync(`/proc/${thread}/schedstat`, 'latin1').split(' ')[0]);

function countersOf(pid: string): Omit<Activity, 'ran'> {
  let counters: string;
  try {
    counters = readFileSync(`/proc/${pid}/io`, 'latin1');
  } catch {
    // Of another account's program the system only tells for how many nanoseconds it has run. That is more than the
    // bytes that it can have written.
    const ran = runTimeOf(pid);
    return { bytes: ran, toDisk: ran, calls: ran };
  }
  const [, bytes = 0, reads = 0, writes = 0, , toDisk = 0] = [...counters.matchAll(/\d+/g)].map(Number);
  return { bytes, toDisk, calls: reads + writes };
}

const isSame = (a: Activity, b: Activity) =>
  a.bytes === b.bytes && a.toDisk === b.toDisk && a.calls === b.calls;
