// A process's number is given out again. With its start time it names one process, also for a later launch.
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { windowsProgram } from './find-program.ts';

export interface GroupIdentity {
  leader: number;
  /** Milliseconds since 1970. */
  startedAt: number;
  /** On Linux: the boot and the tick of the leader's start, which no change of the clock moves. */
  exactStart?: string;
  /** The value of `GROUP_MARK` in the environment of its processes. */
  mark: string;
}

export const GROUP_MARK = 'QV_PROCESS_GROUP';
/** Other systems tell a start in whole seconds. */
const LEEWAY_MS = 2000;
const onLinux = process.platform === 'linux';

/** Of a group that was started this moment. */
export function identify(leader: number, mark: string): GroupIdentity {
  return { leader, mark, startedAt: Date.now(), exactStart: onLinux ? exactStartOf(leader) : undefined };
}

/** False in any doubt: what has the number now may be the owner's own program. */
export async function isStillThere({ leader, startedAt, exactStart, mark }: GroupIdentity): Promise<boolean> {
  if (!Number.isInteger(leader) || leader <= 1) return false;
  if (!onLinux) return Math.abs((await startTimeOf(leader)) - startedAt) <= LEEWAY_MS;
  const start = exactStartOf(leader);
  return start && start === exactStart ? true : hasMarkedMember(leader, mark);
}

/** A shell may be gone while what it sent into the background runs on. */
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
    return undefined; // it has ended
  }
}

/** Counted from the program's name on, which may hold blanks and brackets. */
function statFields(stat: string) {
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return { group: Number(fields[2]), startTick: fields[19] };
}

/** Not a number when there is no such process. */
async function startTimeOf(pid: number): Promise<number> {
  const run = promisify(execFile);
  const asking =
    process.platform === 'win32'
      ? run(
          windowsProgram('System32/WindowsPowerShell/v1.0/powershell.exe'),
          ['-NoProfile', '-Command', `(Get-Process -Id ${pid}).StartTime.ToString('o')`],
          { windowsHide: true },
        )
      : run('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], { env: { LC_ALL: 'C', TZ: process.env.TZ } });
  return asking.then(
    ({ stdout }) => Date.parse(stdout.trim()),
    () => NaN,
  );
}
