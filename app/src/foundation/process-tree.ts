// A program together with everything it starts: its output as text, its end, and a stop that leaves nothing behind.
import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { setTimeout as pause } from 'node:timers/promises';
import { windowsProgram } from './find-program.ts';
import { leftovers } from './leftovers.ts';
import { GROUP_MARK, identify, isStillThere, type GroupIdentity } from './process-identity.ts';

export interface TreeOptions {
  /** This process's own when empty. */
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** All that it gets to read; a stream keeps its input open. */
  input?: string | Readable;
  /** What the program leaves running when it ends is stopped. */
  endsWithProgram?: boolean;
  /** Never half a character; `bytes` is what the stream has brought so far. */
  onOutput(text: string, from: { stream: 'stdout' | 'stderr'; bytes: number }): void;
  /** How long a stopped tree may tidy up before it is ended by force. */
  graceMs?: number;
}

export interface ProcessTree {
  /** Once all its output was heard. Never fails. */
  ended: Promise<TreeEnd>;
  /** `ended` follows within the time of grace, whatever the processes do. */
  killTree(): void;
}

export interface TreeEnd {
  /** -1 when it ended without one. */
  exitCode: number;
  startFailure?: Error;
  inputFailure?: Error;
}

const onWindows = process.platform === 'win32';
const GRACE_MS = 2000;

/**
 * Every tree that is started here is noted while it lives: the next start ends those that a kill of the app left running,
 * and has cleared up once they have ended.
 */
export const processGroups = leftovers<GroupIdentity>('process-group', async (group) => {
  if (!(await isStillThere(group))) return;
  killTree(group.leader, GRACE_MS);
  const until = performance.now() + GRACE_MS + 100;
  while (performance.now() < until && signalGroup(group.leader, 0)) await pause(50);
});

/** Through the system's shell. */
export function startCommandLine(command: string, options: TreeOptions): ProcessTree {
  return startTree(command, [], options, onWindows ? windowsProgram('System32/cmd.exe') : true);
}

/** `program` is a full path; no shell reads the arguments. */
export function startProgram(program: string, args: string[], options: TreeOptions): ProcessTree {
  return startTree(program, args, options, false);
}

function startTree(
  program: string,
  args: string[],
  { cwd, env = process.env, input, endsWithProgram, onOutput, graceMs = GRACE_MS }: TreeOptions,
  shell: SpawnOptions['shell'],
): ProcessTree {
  const mark = randomUUID();
  let child: ChildProcess;
  try {
    child = spawn(program, args, {
      shell,
      cwd: cwd || undefined,
      env: { ...env, [GROUP_MARK]: mark },
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      detached: !onWindows, // a process group of its own, which is signalled as one
      windowsHide: true,
    });
  } catch (failure) {
    // some reasons are thrown and not told: a working folder that is a file, a command line that is too long
    return { ended: Promise.resolve({ exitCode: -1, startFailure: failure as Error }), killTree() {} };
  }

  const note = child.pid ? processGroups.note(identify(child.pid, mark)) : undefined;
  const end: TreeEnd = { exitCode: -1 };
  child.on('error', (failure) => (end.startFailure = failure));
  child.on('exit', (code) => (end.exitCode = code ?? -1));
  child.stdin?.on('error', (failure) => (end.inputFailure = failure));
  if (typeof input === 'string') child.stdin?.end(input);
  else if (child.stdin) input?.pipe(child.stdin);
  const closed = new Promise((resolve) => child.on('close', resolve));
  const heard = Promise.all([closed, hear(child, 'stdout', onOutput), hear(child, 'stderr', onOutput)]);

  let giveUp = () => {};
  const givenUp = new Promise<void>((resolve) => (giveUp = resolve));
  let mayStop = true;
  const tree: ProcessTree = {
    ended: Promise.race([heard, givenUp]).then(() => {
      mayStop = false; // its number may soon be another process's
      note?.drop();
      return end;
    }),
    killTree() {
      if (!mayStop) return;
      mayStop = false;
      if (child.pid) killTree(child.pid, graceMs, () => child.kill());
      // One that left the group, or runs as another user, would hold the pipes open for ever.
      setTimeout(() => {
        for (const pipe of child.stdio) pipe?.destroy();
        giveUp();
      }, graceMs + 100).unref();
    },
  };
  if (endsWithProgram && !onWindows) child.on('exit', tree.killTree); // there a tree is known only by its living root
  return tree;
}

const PIECES_A_SECOND = 200;
const BYTES_A_SECOND = 1024 * 1024;
const BURST_MS = 1000;

/** A program that writes without pause is made to wait, so that neither this process nor a window drowns in it. */
async function hear(child: ChildProcess, stream: 'stdout' | 'stderr', onOutput: TreeOptions['onOutput']) {
  const decoder = new StringDecoder('utf8');
  let bytes = 0;
  let nextAt = -Infinity;
  const tell = (text: string) => text && onOutput(text, { stream, bytes });
  for await (const piece of piecesOf(child[stream])) {
    bytes += piece.length;
    tell(decoder.write(piece));
    const now = performance.now();
    const cost = 1000 * Math.max(1 / PIECES_A_SECOND, piece.length / BYTES_A_SECOND);
    nextAt = Math.max(nextAt, now - BURST_MS) + cost;
    if (nextAt > now) await pause(nextAt - now);
  }
  tell(decoder.end());
}

async function* piecesOf(pipe: Readable | null): AsyncGenerator<Buffer> {
  try {
    yield* pipe ?? [];
  } catch {
    // a pipe that was given up has said all it will
  }
}

function killTree(pid: number, graceMs: number, lastResort = () => {}) {
  if (onWindows) {
    const args = ['/PID', String(pid), '/T', '/F'];
    const options = { windowsHide: true, detached: true, stdio: 'ignore' } as const; // detached, it outlives a quit
    spawn(windowsProgram('System32/taskkill.exe'), args, options).on('error', lastResort);
    return;
  }

  if (!signalGroup(pid, 'SIGTERM')) return;
  if (!inGrace.size) process.on('exit', forceAll);
  inGrace.add(pid);
  setTimeout(() => force(pid), graceMs).unref();
}

/** The groups that were asked to end. A quit doesn't wait for their time of grace. */
const inGrace = new Set<number>();
const forceAll = () => inGrace.forEach(force);

function force(leader: number) {
  signalGroup(leader, 'SIGKILL');
  inGrace.delete(leader);
  if (!inGrace.size) process.off('exit', forceAll);
}

/** False when nobody is left in it. */
function signalGroup(leader: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}
