/** Opens a terminal in which the owner signs in to an AI program. Then asks the program whether it is signed in. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { windowsProgram } from '../../foundation/find-program.ts';
import { inTime } from '../../foundation/in-time.ts';
import { asCount } from '../../foundation/outside-values.ts';
import type { SignInCardHandle } from '../../shared/records/approval.ts';
import { LONGEST_WAIT_SECONDS, type KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { endingWithRun } from '../running-children.ts';
import { childEnv, interpreterLine, onPath } from './child-programs.ts';
import { programIdOf } from './job-run.ts';
import { knownProgram } from './known-programs.ts';
import { locate } from './locate.ts';
import { forgetStatus, localAgentsGate, signedIn } from './programs.ts';
import { signInUi } from './needed-at-start.ts';

const WAIT_SECONDS = { usual: 180, least: 10, most: LONGEST_WAIT_SECONDS };
const CHECK_MS = 3000;
const LATE_CHECK_MS = 4000;
const LATE_WATCH_MS = 10 * 60_000;
/** A terminal that can't open a window fails within this time. */
const TERMINAL_START_MS = 400;

export const agentSignIn: KindRow = {
  subject: ({ action }) => programIdOf(action),
  execute({ action, signal }) {
    localAgentsGate();
    return endingWithRun(action, (runEnded) => signInFor(action, signal, runEnded));
  },
};

async function signInFor(action: OutboxAction, signal: AbortSignal, runEnded: AbortSignal) {
  const agent = programIdOf(action);
  const program = knownProgram(agent);
  if (!program) throw new Error(`no known AI program "${agent}": claude, codex or gemini`);
  const { name } = program;
  const file = locate(agent);
  if (!file) throw new Error(`${name} is not installed on this computer`);
  const isSignedIn = () => signedIn(program, file);
  if (await isSignedIn()) return { agent, name, signed_in: true, opened: false };
  signal.throwIfAborted();

  const { conversation_id, agent_id, agent_name, id: action_id } = action;
  const asking = { agent, name, conversation_id, agent_id, agent_name, action_id };
  const card = program.status && signInUi.show?.(asking, () => openSignIn(agent));
  if (!card) await openSignIn(agent);
  if (!program.status) {
    const note = `${name} has no sign-in check: it asks how to sign in in the window that opened. Ask the owner to finish there, then run the work.`;
    return { agent, name, opened: true, signed_in: null, note };
  }

  const deadline = performance.now() + asCount(action.payload.wait_seconds, WAIT_SECONDS) * 1000;
  while (performance.now() < deadline && !runEnded.aborted) {
    await pause(CHECK_MS, undefined, { signal });
    if (!(await isSignedIn())) continue;
    card?.done(false);
    return { agent, name, signed_in: true, opened: true };
  }
  if (card) void watchLate(card, isSignedIn);
  return { agent, name, signed_in: false, opened: !card, button: Boolean(card) };
}

/** After the action has ended, goes on checking for the sign-in for ten minutes, or until the card is closed. */
async function watchLate(card: SignInCardHandle, isSignedIn: () => Promise<boolean | null>) {
  card.late();
  for (const end = performance.now() + LATE_WATCH_MS; performance.now() < end;) {
    await pause(LATE_CHECK_MS, undefined, { ref: false });
    if (card.closed()) return;
    if (await isSignedIn()) return card.done(true);
  }
}

/** Opens a terminal for the sign-in. The terminal stays open when the app quits. */
export async function openSignIn(id: string): Promise<true> {
  const cannot = (cause?: unknown) => new Error('this program cannot be signed in from here', { cause });
  const program = knownProgram(id);
  const file = program && locate(id);
  if (!file) throw cannot();
  forgetStatus(id);

  const [terminal, ...args] = terminalCommand([file, ...program.signInArgs]);
  if (!terminal) throw cannot();
  const options = {
    detached: true,
    stdio: 'ignore',
    env: childEnv(),
    windowsVerbatimArguments: true,
  } as const;
  const child = spawn(terminal, args, options);
  child.unref();
  const ended = await inTime(TERMINAL_START_MS, once(child, 'exit')).catch((failure: unknown) => {
    throw cannot(failure);
  });
  if (ended && ended[0] !== 0) throw cannot();
  return true;
}

function terminalCommand(words: string[]): string[] {
  if (process.platform === 'win32') {
    const interpreter = windowsProgram('System32/cmd.exe');
    // without "call", the interpreter drops the quotes around a path with parentheses at the line's beginning
    const line = `call ${interpreterLine(words)}`;
    return [interpreter, '/c', 'start', '""', '/wait', interpreter, '/k', line];
  }
  if (process.platform !== 'darwin') return [onPath('x-terminal-emulator'), '-e', ...words];
  const line = words.map((word) => `'${word.replaceAll("'", `'\\''`)}'`).join(' ');
  const script = `tell application "Terminal" to do script "${line.replace(/["\\]/g, '\\$&')}"`;
  return ['/usr/bin/osascript', '-e', script, '-e', 'tell application "Terminal" to activate'];
}
