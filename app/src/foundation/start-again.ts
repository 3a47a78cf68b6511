import { spawn } from 'node:child_process';

/**
 * Starts this program once more, as a process that outlives this one. Release the profile first: the new process needs
 * the profile.
 */
export function startAgain(args: string[]) {
  const program = [...process.execArgv, process.argv[1] ?? '', ...args];
  spawn(process.execPath, program, { detached: true, stdio: 'ignore' }).unref();
}
