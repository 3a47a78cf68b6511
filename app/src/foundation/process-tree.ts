// Starts a program, reads its output as text, and can stop it together with all processes that it has started.
import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { setTimeout as pause } from 'node:timers/promises';
import { windowsProgram } from './find-program.ts';
import { leftovers } from './leftovers.ts';
import { GROUP_MARK, identify, isStillThere, LAUNCH, type GroupIdentity } from './process-identity.ts';
import { dividedByWindows } from './shown-windows.ts';
import { countProgram } from './written-by-ended.ts';

export interface TreeOptions {
  /** The working folder. Without one, the program runs in the working folder of this process. */
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** The program's input. After a text the input is closed; a stream keeps the input open. */
  input?: string | Readable;
  /** Stops background processes that still run when the program ends. */
  endsWithProgram?: boolean;
  /** Gets whole characters only; `bytes` counts all that the stream has brought so far. */
  onOutput(text: string, from: { stream: 'stdout' | 'stderr'; bytes: number }): void;
  /** Programs that show a window stay open when the tree is stopped: the owner may be working there. */
  leavesWindows?: boolean;
  /** How long a stopped tree may tidy up before it is ended by force. */
  graceMs?: number;
}

export interface ProcessTree {
  /** Resolves once the program has ended and all its output was read. Never rejects. */
  ended: Promise<TreeEnd>;
  /** Stops the program and all that it has started. `ended` resolves soon after `graceMs` in any case. */
  killTree(): void;
}

export interface TreeEnd {
  /** -1 if the program was killed or never started. */
  exitCode: number;
  /** The tree was stopped, but a program with a window stays open. */
  staysOpen?: true;
  startFailure?: Error;
  inputFailure?: Error;
}

const onWindows = process.platform === 'win32';
const onLinux = process.platform === 'linux';
const GRACE_MS = 2000;

interface KillOptions extends Pick<TreeOptions, 'leavesWindows'> {
  graceMs: number;
  lastResort?(): void;
}

/** Notes on the disk about running process groups. If the app is killed, its next start stops them. */
export const processGroups = leftovers<GroupIdentity>('process-group', async (group) => {
  if (!(await isStillThere(group))) return;
  killTree(group.leader, { graceMs: GRACE_MS, leavesWindows: group.leavesWindows });
  const until = performance.now() + GRACE_MS + 100;
  while (performance.now() < until && signalGroup(group.leader, 0)) await pause(50);
});

/** Runs a command line in the system's shell. */
export function startCommandLine(command: string, options: TreeOptions): ProcessTree {
  return startTree(command, [], options, onWindows ? windowsProgram('System32/cmd.exe') : true);
}

/** Starts a program. `program` is a full path; no shell reads the arguments. */
export function startProgram(program: string, args: string[], options: TreeOptions): ProcessTree {
  return startTree(program, args, options, false);
}

function startTree(
  program: string,
  args: string[],
  {
    cwd,
    env = process.env,
    input,
    endsWithProgram,
    onOutput,
    leavesWindows = false,
    graceMs = GRACE_MS,
  }: TreeOptions,
  shell: SpawnOptions['shell'],
): ProcessTree {
  const mark = `${LAUNCH} ${randomUUID()}`;
  const counted = countProgram();
  let child: ChildProcess;
  try {
    child = spawn(program, args, {
      shell,
      cwd: cwd || undefined,
      env: { ...env, [GROUP_MARK]: mark },
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      detached: !onWindows, // a process group of its own, so that one signal reaches the whole tree
      windowsHide: true,
    });
  } catch (failure) {
    // `spawn` throws for some reasons, such as a command line that is too long, instead of emitting "error"
    return { ended: Promise.resolve({ exitCode: -1, startFailure: failure as Error }), killTree() {} };
  }

  counted.began(child.pid);
  const note = child.pid ? processGroups.note({ ...identify(child.pid, mark), leavesWindows }) : undefined;
  const end: TreeEnd = { exitCode: -1 };
  child.on('error', (failure) => (end.startFailure = failure));
  child.on('exit', (code) => {
    end.exitCode = code ?? -1;
    counted.ended();
  });
  child.stdin?.on('error', (failure) => (end.inputFailure = failure));
  if (typeof input === 'string') child.stdin?.end(input);
  else if (child.stdin) input?.pipe(child.stdin);
  const closed = new Promise((resolve) => child.on('close', resolve));
  let isOver = false;
  const tell: typeof onOutput = (text, from) => void (isOver || onOutput(text, from));
  const heard = Promise.all([closed, hear(child, 'stdout', tell), hear(child, 'stderr', tell)]);

  let giveUp = () => {};
  const givenUp = new Promise<void>((resolve) => (giveUp = resolve));
  let mayStop = true;
  const tree: ProcessTree = {
    ended: Promise.race([heard, givenUp]).then(() => {
      isOver = true;
      // the system may soon give the process's number to another process
      mayStop = false;
      note?.drop();
      return end;
    }),
    killTree() {
      if (!mayStop) return;
      mayStop = false;
      if (child.pid) {
        const how = { graceMs, leavesWindows, lastResort: () => child.kill() };
        if (killTree(child.pid, how) === 'stays open') end.staysOpen = true;
      }
      // A process that left the group, or runs as another user, may keep the pipes open for ever.
      setTimeout(() => {
        // a program that can't write its messages any more might end
        if (!end.staysOpen) for (const pipe of child.stdio) pipe?.destroy();
        giveUp();
      }, graceMs + 100).unref();
    },
  };
  // Windows finds a tree only while its first process runs
  if (endsWithProgram && !onWindows) child.on('exit', tree.killTree);
  return tree;
}

const PIECES_A_SECOND = 200;
const BYTES_A_SECOND = 1024 * 1024;
const BURST_MS = 1000;

/** Reads a program's output at a limited rate, so that endless output can't block this process or a window. */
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
    // `killTree` has destroyed the pipe
  }
}

function killTree(
  pid: number,
  { graceMs, leavesWindows = false, lastResort = () => {} }: KillOptions,
): 'stays open' | undefined {
  if (onWindows) {
    const args = ['/PID', String(pid), '/T', '/F'];
    // detached, so that `taskkill` goes on if the app quits
    const options = { windowsHide: true, detached: true, stdio: 'ignore' } as const;
    spawn(windowsProgram('System32/taskkill.exe'), args, options).on('error', lastResort);
    return undefined;
  }

  const { open, others } = leavesWindows && onLinux ? dividedByWindows(pid) : { open: [], others: [] };
  if (open.length) {
    for (const each of others) signal(each, 'SIGTERM');
    setTimeout(() => others.forEach((each) => signal(each, 'SIGKILL')), graceMs).unref();
    return 'stays open';
  }
  if (!signalGroup(pid, 'SIGTERM')) return undefined;
  if (!inGrace.size) process.on('exit', forceAll);
  inGrace.add(pid);
  setTimeout(() => force(pid), graceMs).unref();
  return undefined;
}

/** Groups that were asked to end. Those that still run when the app quits are killed at once. */
const inGrace = new Set<number>();
const forceAll = () => inGrace.forEach(force);

function force(leader: number) {
  signalGroup(leader, 'SIGKILL');
  inGrace.delete(leader);
  if (!inGrace.size) process.off('exit', forceAll);
}

/** Sends a signal to all processes of a group. False if the group has no processes left. */
const signalGroup = (leader: number, name: NodeJS.Signals | 0) => signal(-leader, name);

function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}
