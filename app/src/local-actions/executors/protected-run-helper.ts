/** Sends one request to the helper, a separate process that runs commands in a sandbox. Both send lines of JSON. */
import { accessSync } from 'node:fs';
import { join } from 'node:path';
import { asciiJson } from '../../foundation/ascii-json.ts';
import { powerShell } from '../../foundation/find-program.ts';
import { startProgram } from '../../foundation/process-tree.ts';
import { cut } from '../../shared/cut.ts';
import { shell } from '../../shell/index.ts';
import { endOf } from '../running-children.ts';

type SandboxRequest =
  { op: 'probe' } | { op: 'run'; command: string; cwd: string; scratch: string; timeout_ms: number };

export interface HelperAnswer {
  /** Missing if the helper was stopped before it answered. */
  reply?: Record<string, unknown>;
  /** Why the action service or the owner stopped the helper; missing if nobody did. */
  stopReason?: string;
}

export interface Helper {
  program: string;
  args: string[];
  /** The helper ends a request at its time limit. If it runs this much longer it is stuck, and is killed. */
  guardMs: number;
}

const PROBE_MS = 30_000;

export function shippedHelper(): Helper {
  const script = join(shell.app.folder('assets'), 'sandbox.ps1');
  try {
    accessSync(script);
  } catch (failure) {
    throw new Error(`the protected-run helper is missing: ${(failure as Error).message}`);
  }
  const args = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', script];
  return { program: powerShell(), args, guardMs: 30_000 };
}

export async function askHelper(
  { program, args, guardMs }: Helper,
  request: SandboxRequest,
  actionId?: string,
): Promise<HelperAnswer> {
  const said = { stdout: '', stderr: '' };
  const tree = startProgram(program, args, {
    input: `${asciiJson(request)}\n`,
    onOutput: (text, { stream }) => (said[stream] += stream === 'stderr' ? cut(text, 2000) : text),
  });
  let wasStuck = false;
  const guard = setTimeout(
    () => {
      wasStuck = true;
      tree.killTree();
    },
    (request.op === 'run' ? request.timeout_ms : PROBE_MS) + guardMs,
  );
  const { startFailure, inputFailure, stopReason } = await endOf(tree, actionId);
  clearTimeout(guard);

  if (startFailure) throw new Error(`the protected-run helper could not start: ${startFailure.message}`);
  const reply = lastRecord(said.stdout);
  if (reply || stopReason || wasStuck) return { reply, stopReason };
  if (inputFailure) throw new Error(`the protected-run helper closed early: ${inputFailure.message}`);
  const complaint = linesOf(said.stderr).find(Boolean);
  throw new Error(`the protected run did not answer${complaint ? cut(`: ${complaint}`, 200) : ''}`);
}

function lastRecord(printed: string): HelperAnswer['reply'] {
  try {
    return JSON.parse(linesOf(printed).findLast((line) => line.startsWith('{')) ?? '');
  } catch {
    return undefined;
  }
}

const linesOf = (text: string) => text.split('\n').map((line) => line.trim());
