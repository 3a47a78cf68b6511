/** Runs commands in a sandbox, on Windows: they can read everything, but write only into a temporary folder. */
import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { textOrJson } from '../../foundation/outside-values.ts';
import { enabled } from '../../settings/capability-switches.ts';
import { cut } from '../../shared/cut.ts';
import { shell } from '../../shell/index.ts';
import { OUTPUT_CAP, type CommandResult } from './command-result.ts';
import { askHelper, shippedHelper, type HelperAnswer } from './protected-run-helper.ts';

interface SandboxAvailability {
  available: boolean;
  /** Why commands can't run in a sandbox; empty if they can. */
  reason: string;
  checked_at: number;
  /** Set if this computer can never have the sandbox, because it exists only on Windows. */
  permanent?: true;
}

const REFUSAL_HELD_MS = 5 * 60_000;
const SCRATCH_KEPT_MS = 24 * 3600_000;
const REFUSED_WRITE = /access is denied|permission denied|EACCES|EPERM|UnauthorizedAccess/i;

export const protectedRuns = makeProtectedRuns();

export function makeProtectedRuns({
  system = process.platform,
  helper = shippedHelper,
  clock = Date.now,
} = {}) {
  let held: SandboxAvailability | undefined;
  let probing: Promise<SandboxAvailability> | undefined;

  function currentAnswer() {
    const isStale =
      held && !held.available && !held.permanent && clock() - held.checked_at >= REFUSAL_HELD_MS;
    return isStale ? undefined : held;
  }

  /** Whether commands should run in the sandbox. Until a probe fails, it is assumed that this computer has one. */
  function wanted(): boolean {
    return system === 'win32' && enabled('sandbox') && (currentAnswer()?.available ?? true);
  }

  /** Whether this computer can run commands in a sandbox. Never rejects; simultaneous calls share one request. */
  async function probe(): Promise<SandboxAvailability> {
    if (system !== 'win32')
      held ??= { available: false, reason: 'windows_only', checked_at: clock(), permanent: true };
    return currentAnswer() ?? (probing ??= startProbe());
  }

  function startProbe() {
    const mine: Promise<SandboxAvailability> = askMachine().then(({ reason, wasStopped }) => {
      const answer = { available: !reason, reason: cut(reason, 160), checked_at: clock() };
      if (probing !== mine) return answer;
      probing = undefined;
      // a stopped probe doesn't show whether this computer has the sandbox, and a remembered "no" would let commands
      // run outside it
      if (!wasStopped) held = answer;
      return answer;
    });
    return mine;
  }

  async function askMachine(): Promise<{ reason: string; wasStopped?: boolean }> {
    try {
      const { reply, stopReason } = await askHelper(helper(), { op: 'probe' });
      if (reply?.ok === true && reply.available === true) return { reason: '' };
      const reason = textOrJson(reply?.error) || 'this machine refused a protected process';
      return { reason, wasStopped: Boolean(stopReason) };
    } catch (failure) {
      return { reason: (failure as Error).message };
    }
  }

  /** Forgets the last answer, so that the next probe asks the helper again. */
  function forget() {
    held = probing = undefined;
  }

  async function run(
    command: string,
    cwd: string,
    seconds: number,
    signal: AbortSignal,
    actionId?: string,
  ): Promise<CommandResult> {
    const { available, reason } = await probe();
    signal.throwIfAborted();
    if (!available) {
      throw coded(
        'sandbox_unavailable',
        `this computer cannot run commands protected (${reason}); ask the owner to approve it as an ordinary run`,
      );
    }
    const scratch = await makeScratch(clock());
    try {
      signal.throwIfAborted(); // a stop only ends helpers that run already, so no helper may start after the stop
      const request = { op: 'run', command, cwd, scratch, timeout_ms: Math.round(seconds * 1000) } as const;
      return resultOf(await askHelper(helper(), request, actionId), seconds);
    } finally {
      await removeUnlessInUse(scratch);
    }
  }

  return { wanted, probe, forget, run };
}

function resultOf({ reply, stopReason }: HelperAnswer, seconds: number): CommandResult {
  const run = { cancelled: Boolean(stopReason), timeout_seconds: seconds, protected_run: true };
  if (!reply) {
    const cancel_reason = stopReason ?? 'the protected run ended without answering';
    return { ...run, cancel_reason, exit_code: -1, timed_out: false, stdout: '', stderr: '' };
  }
  if (!reply.ok)
    throw coded('sandbox_failed', cut(textOrJson(reply.error), 300) || 'the protected run failed');

  const [stdout, stderr] = [textOrJson(reply.stdout), textOrJson(reply.stderr)];
  const wasRefused = reply.exit_code !== 0 && REFUSED_WRITE.test(stderr);
  return {
    ...run,
    cancel_reason: stopReason ?? '',
    exit_code: Number(reply.exit_code) || 0,
    timed_out: Boolean(reply.timed_out),
    stdout: cut(stdout, OUTPUT_CAP),
    stderr: cut(stderr, OUTPUT_CAP),
    truncated: Boolean(reply.truncated) || Math.max(stdout.length, stderr.length) > OUTPUT_CAP,
    ...(wasRefused && {
      write_refused: true,
      hint: 'This ran protected: it may read, but may only write inside its own temporary folder. If it needs to change files, ask the owner to approve it as an ordinary run.',
    }),
  };
}

/** Makes a temporary folder for one run. Also deletes old folders that a crash left. */
async function makeScratch(now: number): Promise<string> {
  const folder = join(shell.app.folder('profile'), 'sandbox');
  await mkdir(folder, { recursive: true });
  for (const name of await readdir(folder)) {
    const left = await lstat(join(folder, name)).catch(() => undefined);
    if (left && now - left.mtimeMs > SCRATCH_KEPT_MS) await removeUnlessInUse(join(folder, name));
  }
  const scratch = join(folder, `run_${now.toString(36)}_${randomUUID().slice(0, 8)}`);
  await mkdir(scratch);
  return scratch;
}

/** Deletes a temporary folder. If it is still in use, a later run deletes it. */
const removeUnlessInUse = (folder: string) => rm(folder, { recursive: true, force: true }).catch(() => {});

const coded = (code: string, message: string) => Object.assign(new Error(message), { code });
