// Runs a program of the system to its end. No shell reads the arguments.
import { execFile, type ExecFileOptions } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Resolves with what it printed; rejects with its own complaint, and the exit code or system error as `cause`. */
export function runProgram(
  program: string,
  args: string[],
  options: Pick<ExecFileOptions, 'env' | 'signal' | 'timeout'> = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { ...options, windowsHide: true }, (failure, printed, complaint) => {
      if (!failure) return resolve(printed.replace(/\r?\n$/, ''));
      // not the failure's own message: it repeats the arguments
      reject(new Error(complaint.trim() || `${program} failed: ${failure.code}`, { cause: failure.code }));
    });
  });
}

/** For programs that can only write into a file: lends one that no other user can read. */
export async function readWritten(name: string, write: (file: string) => Promise<unknown>): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'zevovozo-'));
  try {
    await write(join(folder, name));
    return await readFile(join(folder, name));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** A dialog that was taken away was answered no. */
export const noWhenWithdrawn = (signal?: AbortSignal) => (failure: unknown) => {
  if (signal?.aborted) return false;
  throw failure;
};
