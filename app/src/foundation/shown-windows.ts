/**
 * Finds programs of agents that show a window to the owner. What such a program saves may be the owner's own work, and
 * it must not be ended while they type. Linux only.
 */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { dirname } from 'node:path';
import { connections, connectionsNow, type Connection } from './connections.ts';
import { GROUP_MARK } from './process-identity.ts';

const DISPLAY = /\/(\.X11-unix\/X|wayland-)\d+$/;

/** The ids of agents' programs that had a window at the last look. */
let shown = new Set<string>();

/** Whether a program of an agent had a window at the last `lookForWindows`. */
export const showsWindow = (pid: string) => shown.has(pid);

/**
 * Looks which of the programs `pids` of agents show a window. Before new ones count, waits for `beforeNew`.
 */
export async function lookForWindows(pids: string[], beforeNew: () => Promise<void>) {
  const all = withWindows(pids.length ? await connections() : []);
  const now = pids.filter((pid) => all.has(pid));
  if (!now.every(showsWindow)) await beforeNew();
  shown = new Set(now);
}

/**
 * The processes of a group, divided into those that belong to a program with a window and the `others`. The program that
 * only starts another one from its own folder belongs to that.
 */
export function dividedByWindows(group: number): { open: number[]; others: number[] } {
  const members = new Map<string, string>(); // with the ids of those that have started them
  for (const pid of readdirSync('/proc')) {
    const stat = /^\d+$/.test(pid) ? quietly(() => readFileSync(`/proc/${pid}/stat`, 'latin1')) : '';
    const [, parent = '', itsGroup] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    if (Number(itsGroup) === group) members.set(pid, parent);
  }
  const all = withWindows(members.size ? connectionsNow() : []);
  const open = new Set([...members.keys()].filter((pid) => all.has(pid)));
  const folderOf = (pid = '') => dirname(quietly(() => readlinkSync(`/proc/${pid}/exe`)) || pid);
  for (const pid of open) {
    const parent = members.get(pid)!;
    if (members.has(parent) && folderOf(parent) === folderOf(pid)) open.add(parent);
    for (const [other, starter] of members) if (starter === pid) open.add(other);
  }
  const others = [...members.keys()].filter((pid) => !open.has(pid));
  return { open: [...open].map(Number), others: others.map(Number) };
}

/** The ids of all programs with a window, except on displays that an agent has started: the owner doesn't see these. */
function withWindows(all: Connection[]): Set<string> {
  const isAgents = (pid: string) =>
    quietly(() => readFileSync(`/proc/${pid}/environ`, 'latin1')).includes(`${GROUP_MARK}=`);
  const seen = new Set(
    all.flatMap(({ address, other, pids }) => (DISPLAY.test(address) && !pids.some(isAgents) ? other : [])),
  );
  return new Set(all.flatMap(({ end, pids }) => (seen.has(end) ? pids : [])));
}

/** Empty if the look fails, as for a program that has just ended. */
function quietly(look: () => string): string {
  try {
    return look();
  } catch {
    return '';
  }
}
