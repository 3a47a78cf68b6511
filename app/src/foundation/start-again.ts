import { spawn } from 'node:child_process';

/**
 * Starts this program once more, to outlive this process. First release the profile folder's lock, or the new process
 * ends at once.
 */
export function startAgain(args: string[]) {
  const program = [...process.execArgv, process.argv[1] ?? '', ...args];
  spawn(process.execPath, program, { detached: true, stdio: 'ignore' }).unref();
}
