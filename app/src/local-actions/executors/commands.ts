/** Runs an agent's command line: in the foreground, in a sandbox ("protected"), or as a background job. */
import { asCount, textOrJson } from '../../foundation/outside-values.ts';
import { startCommandLine } from '../../foundation/process-tree.ts';
import { dangerous, inspectCommand } from '../../permissions/command-guard.ts';
import { placesNamedIn } from '../../permissions/named-files.ts';
import { enabled } from '../../settings/capability-switches.ts';
import type { Finding } from '../../shared/records/permission.ts';
import { raise } from '../action-events.ts';
import { absolutePath, placeToOpen, programFolder, type Asked, type KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { endingWithRun, endOf } from '../running-children.ts';
import { startInBackground } from './background-jobs.ts';
import { clip, type CommandResult } from './command-result.ts';
import { endsOwnersPrograms } from './ended-programs.ts';
import { protectedRuns } from './protected-run.ts';

const TIMEOUT_SECONDS = { usual: 60, least: 5, most: 290 };
/** The most bytes of stdout, and of stderr, that are kept. A command that prints more is stopped. */
const OUTPUT_BUFFER = 4 * 1024 * 1024;

/** The risk of a command that ends programs of the owner. */
const ENDING: Finding = { id: 'kill_processes', severity: 'danger' };

const inBackground = ({ payload }: OutboxAction) => payload.background === true;

export const runCommand: KindRow = {
  keys: (action) => (inBackground(action) ? [] : ['shell']),

  async request(action) {
    const { payload } = action;
    const command = textOrJson(payload.command);
    if (!command.trim()) throw new Error('command is required');
    const cwd = absolutePath(payload.cwd) ?? '';
    const found = inspectCommand(command, cwd);
    const endsOwners = enabled('command_guard') && (await endsOwnersPrograms(command, cwd));
    const risk = endsOwners ? [...found.filter(({ id }) => id !== ENDING.id), ENDING] : found;
    return {
      command,
      cwd,
      ...(inBackground(action) && { goes_on: true as const }),
      ...(risk.length > 0 && { risk }),
    };
  },

  subject: ({ request: { command = '', cwd } }) => (cwd ? `${command}\n(cwd: ${cwd})` : command),

  async card({ action }) {
    // the approval card says whether the command runs in the sandbox, so find out if this computer has one
    if (protectedRuns.wanted()) await protectedRuns.probe();
    return {
      protected_run: protectedRuns.wanted(),
      ...(inBackground(action) && { note_keys: ['perm_background_note'] }),
    };
  },

  dependsOn: ({ request: { command = '', cwd = '' } }) => placesNamedIn(command, cwd),

  changedFolder: programFolder,

  async execute(allowed) {
    const { action, request, signal, unprotected } = allowed;
    const { command = '', cwd = '' } = request;
    checkStillAsJudged(allowed);
    const isProtected = !unprotected && protectedRuns.wanted();
    if (inBackground(action)) {
      if (!isProtected) return startInBackground(action, command, cwd, signal);
      throw new Error(
        'commands run protected on this computer, and a protected command cannot stay in the background. Run it in the foreground, or ask the owner to approve it as an ordinary run.',
      );
    }

    const seconds = asCount(action.payload.timeout_seconds, TIMEOUT_SECONDS);
    const { run_id, conversation_id, id } = action;
    const tell = (text: string) => raise('command:output', { run_id, conversation_id, id, command, text });
    return endingWithRun(action, (runEnded) => {
      if (isProtected)
        return protectedRuns.run(command, cwd, seconds, AbortSignal.any([signal, runEnded]), id);
      tell(''); // shows the command to the owner even if it prints nothing, so that it can be stopped
      return runInForeground(command, cwd, seconds, tell, id);
    });
  },
};

/** Throws if the command is more dangerous than when it was judged: a script that it runs may have changed since. */
function checkStillAsJudged(asked: Asked) {
  const { command = '', cwd, risk = [] } = asked.request;
  if (cwd) placeToOpen(asked);
  const unjudged = inspectCommand(command, cwd).filter(
    ({ id, severity }) => !risk.some((judged) => judged.id === id && judged.severity === severity),
  );
  if (dangerous(unjudged)) {
    throw new Error('a script of this command changed after it was judged; nothing was run. Ask again.');
  }
}

/** Runs a command and waits for its end. Never rejects: the answer says how the command ended. */
export async function runInForeground(
  command: string,
  cwd: string,
  seconds: number,
  onOutput: (text: string) => void,
  actionId?: string,
): Promise<CommandResult> {
  const output = { stdout: '', stderr: '' };
  let stoppedFor: 'time' | 'overflow' | undefined;
  const stop = (why: typeof stoppedFor) => {
    stoppedFor ??= why;
    tree.killTree();
  };
  const tree = startCommandLine(command, {
    cwd,
    leavesWindows: true,
    onOutput(text, { stream, bytes }) {
      if (bytes > OUTPUT_BUFFER) return stop('overflow');
      output[stream] += text;
      onOutput(text);
    },
  });
  const timer = setTimeout(stop, seconds * 1000, 'time');
  const { exitCode, stopReason, staysOpen } = await endOf(tree, actionId);
  clearTimeout(timer);

  const [stdout, stderr] = [clip(output.stdout), clip(output.stderr)];
  const dropped = stdout.dropped + stderr.dropped;
  const overflowed = stoppedFor === 'overflow';
  return {
    exit_code: overflowed ? -1 : exitCode,
    timed_out: stoppedFor === 'time' && !stopReason,
    cancelled: Boolean(stopReason),
    cancel_reason: stopReason ?? '',
    timeout_seconds: seconds,
    stdout: stdout.text,
    stderr: stderr.text,
    ...(staysOpen && {
      stays_open: true,
      note: 'The command has opened a program with a window. It stays open, since the owner may be working there: leave the files that they have open to them.',
    }),
    ...((dropped > 0 || overflowed) && { truncated: true, dropped_characters: dropped }),
    ...(overflowed && {
      output_overflow: true,
      note: 'The command wrote more output than this app keeps (4 MB), so it was stopped. It may already have done its work: check the result on disk instead of trusting the exit code, and re-run with quieter output if you need to read it.',
    }),
  };
}
