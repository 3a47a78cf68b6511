// How much programs of this app have written. When a program ends, Linux adds what it wrote to the total of the process
// that started it. That doesn't tell which files, but a program that wrote less than a file's size can't have made it.
import { readdirSync, readFileSync } from 'node:fs';

export interface Written {
  /** Bytes written by system calls, to files, pipes or the screen. */
  bytes: number;
  /** Bytes written to disks, in whole pages. Includes files that a program changed through its memory. */
  toDisk: number;
}

/** How much the programs that the app started wrote together, once they have ended. Undefined except on Linux. */
function writtenByEnded(): Written | undefined {
  try {
    const threads = readdirSync('/proc/self/task').map((id) => writtenAt(`self/task/${id}`));
    const all = writtenAt('self');
    const sumOf = (fact: keyof Written) => threads.reduce((sum, thread) => sum + thread[fact], 0);
    return { bytes: all.bytes - sumOf('bytes'), toDisk: all.toDisk - sumOf('toDisk') };
  } catch {
    return undefined;
  }
}

/** The ids of the counted programs that still run. */
export const startedPrograms = new Set<string>();

/** What counted programs have written in all, and how many of them have ended. */
export const total = { bytes: 0, toDisk: 0, ended: 0 };
let last: Written | undefined;

/**
 * Counts what a program writes. Call this before the program starts, `began` then, and `ended` when it has ended.
 */
export function countProgram() {
  last = writtenByEnded(); // leaves out what other programs have written, such as those that list the owner's files
  let id = '';
  const began = (pid = 0) => void (pid && startedPrograms.add((id = String(pid))));
  function ended() {
    startedPrograms.delete(id);
    const now = writtenByEnded();
    if (now && last) {
      total.bytes += now.bytes - last.bytes;
      total.toDisk += now.toDisk - last.toDisk;
      total.ended++;
    }
    last = now;
  }
  return { began, ended };
}

/**
 * Returns a function that tells how much was written by the counted programs that have ended since this call: undefined
 * if none has ended, or if the system doesn't tell.
 */
export function countWritten(): () => Written | undefined {
  const before = { ...total };
  return () =>
    total.ended > before.ended
      ? { bytes: total.bytes - before.bytes, toDisk: total.toDisk - before.toDisk }
      : undefined;
}

/** How many bytes each of a program's threads has written to disks; empty if the system doesn't tell. */
export function writtenByThreads(pid: string): Map<string, number> {
  try {
    const threads = readdirSync(`/proc/${pid}/task`);
    return new Map(threads.map((id) => [id, writtenAt(`${pid}/task/${id}`).toDisk]));
  } catch {
    return new Map();
  }
}

function writtenAt(process: string): Written {
  const counted = readFileSync(`/proc/${process}/io`, 'latin1');
  const count = (name: string) => Number(new RegExp(`^${name}: (\\d+)`, 'm').exec(counted)?.[1]);
  return { bytes: count('wchar'), toDisk: count('write_bytes') };
}
