import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';

/** All processes whose command line names this profile. */
export function processesOn(profile: string): { pid: number; command: string }[] {
  const commandOf = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    } catch {
      return ''; // not the folder of a process, or one that has just ended
    }
  };
  return readdirSync('/proc')
    .map((pid) => ({ pid: Number(pid), command: commandOf(pid) }))
    .filter(({ command }) => command.includes(profile));
}

/** Of the process ids in a text, returns those that still run. Zombies don't count: they have ended already. */
export function stillRunning(text: unknown): number[] {
  const named = String(text).match(/\d+/g) ?? [];
  if (!named.length) throw new Error(`no process is named in "${text}"`);
  return execFileSync('ps', ['-A', '-o', 'pid=,stat='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([pid = '', state = '']) => named.some((name) => name === pid) && !state.startsWith('Z'))
    .map(([pid]) => Number(pid));
}

/** A command that starts two sleeping processes, one in the background, and prints their ids in one line. */
export const twoSleepers = 'sleep 300 & echo $! $$; exec sleep 300';
