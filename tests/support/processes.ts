import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { makeFolder } from './folders.ts';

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

/**
 * Starts a script as a program of the owner's, and returns its process id. The program isn't a child of this process, and
 * has a process group of its own: the app takes a group for one program, and those that run the tests write all the time.
 * It is killed when the test ends.
 */
export function startAside(script: string, folder: string, env: NodeJS.ProcessEnv = {}): number {
  const start = ['/bin/sh', '-c', '/bin/sh -c "$1" >&- 2>&- & echo $!', 'sh', script];
  const options = { cwd: folder, encoding: 'utf8', env: { ...process.env, ...env } } as const;
  const pid = Number(execFileSync('setsid', start, options));
  onTestFinished(async () => {
    const isRunning = () => existsSync(`/proc/${pid}/exe`);
    if (isRunning()) process.kill(pid, 'SIGKILL');
    await vi.waitUntil(() => !isRunning(), { timeout: 10_000 }); // it may write into a folder that is deleted next
  });
  return pid;
}

/** A command that runs Python code in a program with a window: it is connected to what the system takes for a display. */
export async function withWindow(code: string): Promise<string> {
  const place = join(makeFolder({ '.X11-unix/': '' }), '.X11-unix/X7');
  const display = createServer();
  await new Promise<void>((resolve) => display.listen(place, resolve));
  onTestFinished(() => void display.close());
  const connect = `import socket, time; window = socket.socket(socket.AF_UNIX); window.connect("${place}")`;
  return `python3 -c '${connect}; ${code}'`;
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
