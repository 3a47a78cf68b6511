// Runs programs of the system, without a shell.
import { execFile, type ExecFileOptions } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Resolves with the program's output. Rejects with its error output; `cause` is the exit code or the system's error.
 */
export function runProgram(
  program: string,
  args: string[],
  options: Pick<ExecFileOptions, 'env' | 'signal' | 'timeout'> = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { ...options, windowsHide: true }, (failure, printed, complaint) => {
      if (!failure) return resolve(printed.replace(/\r?\n$/, ''));
      // doesn't use `failure.message`, because it contains the arguments
      reject(new Error(complaint.trim() || `${program} failed: ${failure.code}`, { cause: failure.code }));
    });
  });
}

/** Returns what `write` has written to a private temporary file. For programs that can only write to a file. */
export async function readWritten(name: string, write: (file: string) => Promise<unknown>): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'zevovozo-'));
  try {
    await write(join(folder, name));
    return await readFile(join(folder, name));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Counts a dialog that was closed by `signal` as answered with no. */
export const noWhenWithdrawn = (signal?: AbortSignal) => (failure: unknown) => {
  if (signal?.aborted) return false;
  throw failure;
};
