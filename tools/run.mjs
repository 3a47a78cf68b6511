// Runs a program to its end and keeps what it prints. Uses Node's own modules only.
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('../', import.meta.url));

/** Runs a program. `onMessage` gets what the program sends over Node's own channel. */
export function run(program, args, { env, onMessage } = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      cwd: root,
      env: { ...process.env, ...env },
      shell: process.platform === 'win32' && program === 'npm', // on Windows npm is a script
      stdio: ['ignore', 'pipe', 'pipe', ...(onMessage ? ['ipc'] : [])],
    });
    const result = { code: null, stdout: '', output: '' };
    child.stdout.setEncoding('utf8').on('data', (part) => {
      result.stdout += part;
      result.output += part;
    });
    child.stderr.setEncoding('utf8').on('data', (part) => {
      result.output += part;
    });
    if (onMessage) child.on('message', onMessage);
    child.on('error', reject);
    child.on('close', (code) => resolve({ ...result, code }));
  });
}
