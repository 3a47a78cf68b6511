/**
 * Finds programs of agents that show a window to the owner. What such a program saves may be the owner's own work, and
 * it shouldn't be ended while they type. Linux only.
 */
import { execFile } from 'node:child_process';
import { readdirSync, readlinkSync } from 'node:fs';
import { promisify } from 'node:util';
import { findProgram } from './find-program.ts';

const run = promisify(execFile);

/** A connection to a display: the end that belongs to the display, and the end that belongs to the program. */
const CONNECTION = /\/(?:\.X11-unix\/X|wayland-)\d+ +(\d+) +\* +(\d+)/g;

/** The ids of the programs that had a window at the last look. */
let shown = new Set<string>();

/** Whether a program of an agent had a window at the last `lookForWindows`. */
export const showsWindow = (pid: string) => shown.has(pid);

/**
 * Returns those of the programs `pids` of agents that show a window. Leaves out those on a display that an agent has started.
 * Before new ones count, waits for `beforeNew`.
 */
export async function lookForWindows(pids: string[], beforeNew: () => Promise<void>): Promise<string[]> {
  const ss =
    pids.length && process.platform === 'linux' && findProgram('ss', '/usr/bin:/bin:/usr/sbin:/sbin');
  const { stdout } = ss ? await run(ss, ['-xnH']).catch(() => ({ stdout: '' })) : { stdout: '' };
  const connections = [...stdout.matchAll(CONNECTION)];
  const sockets = new Map(connections.length ? pids.map((pid) => [pid, socketsOf(pid)]) : []);
  const areAgents = new Set([...sockets.values()].flat());
  const seen = new Set(
    connections.flatMap(([, display = '', program = '']) => (areAgents.has(display) ? [] : program)),
  );
  const now = pids.filter((pid) => sockets.get(pid)?.some((socket) => seen.has(socket)));
  if (!now.every(showsWindow)) await beforeNew();
  shown = new Set(now);
  return now;
}

function socketsOf(pid: string): string[] {
  try {
    return readdirSync(`/proc/${pid}/fd`).flatMap((name) => {
      const target = readlinkSync(`/proc/${pid}/fd/${name}`);
      return /^socket:\[(\d+)\]$/.exec(target)?.[1] ?? [];
    });
  } catch {
    return []; // the program has just ended, or closed a file
  }
}
