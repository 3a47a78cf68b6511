// Recognises a process that an earlier start of the app has left running. The process's number alone isn't enough,
// since the system reuses numbers. Number and start time together are unique.
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { powerShell } from './find-program.ts';

export interface GroupIdentity {
  leader: number;
  /** When the group was started, in milliseconds since 1970. */
  startedAt: number;
  /** On Linux: the id of the boot and the tick of the leader's start, which don't depend on the clock. */
  exactStart?: string;
  /** The value of `GROUP_MARK` in the environment of the group's processes. */
  mark: string;
  /** See `TreeOptions`. */
  leavesWindows?: boolean;
}

export const GROUP_MARK = 'QV_PROCESS_GROUP';

/** The beginning of all marks that this launch of the app gives. */
export const LAUNCH = randomUUID();
/** The start time may differ by this much, since only Linux tells it exactly. */
const LEEWAY_MS = 2000;
const onLinux = process.platform === 'linux';

/** The identity of a process group that has just been started. */
export function identify(leader: number, mark: string): GroupIdentity {
  return { leader, mark, startedAt: Date.now(), exactStart: onLinux ? exactStartOf(leader) : undefined };
}

/** Whether a group of processes still runs. False if in doubt: a program of the owner may have that number by now. */
export async function isStillThere({ leader, startedAt, exactStart, mark }: GroupIdentity): Promise<boolean> {
  if (!Number.isInteger(leader) || leader <= 1) return false;
  if (!onLinux) return Math.abs((await startTimeOf(leader)) - startedAt) <= LEEWAY_MS;
  const start = exactStartOf(leader);
  return start && start === exactStart ? true : hasMarkedMember(leader, mark);
}

/** Whether background processes of a group still run after their shell, its leader, has ended. */
async function hasMarkedMember(leader: number, mark: string): Promise<boolean> {
  const read = (pid: string, part: string) => readFile(`/proc/${pid}/${part}`, 'latin1').catch(() => '');
  for (const pid of await readdir('/proc')) {
    if (!/^\d+$/.test(pid) || statFields(await read(pid, 'stat')).group !== leader) continue;
    if ((await read(pid, 'environ')).split('\0').includes(`${GROUP_MARK}=${mark}`)) return true;
  }
  return false;
}

function exactStartOf(pid: number): string | undefined {
  try {
    const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'latin1').trim();
    return `${boot} ${statFields(readFileSync(`/proc/${pid}/stat`, 'latin1')).startTick}`;
  } catch {
    return undefined; // the process has ended
  }
}

/** Reads the fields after the program's name in `/proc/<pid>/stat`. The name may contain blanks and brackets. */
function statFields(stat: string) {
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return { group: Number(fields[2]), startTick: fields[19] };
}

/** When the process has started; `NaN` if there is no such process. */
async function startTimeOf(pid: number): Promise<number> {
  const run = promisify(execFile);
  const asking =
    process.platform === 'win32'
      ? run(powerShell(), ['-NoProfile', '-Command', `(Get-Process -Id ${pid}).StartTime.ToString('o')`], {
          windowsHide: true,
        })
      : run('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], { env: { LC_ALL: 'C', TZ: process.env.TZ } });
  return asking.then(
    ({ stdout }) => Date.parse(stdout.trim()),
    () => NaN,
  );
}
