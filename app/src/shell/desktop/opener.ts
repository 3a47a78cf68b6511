// Opens web addresses, files and folders in the owner's programs, by a program of the system.
import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { isAbsolute } from 'node:path';

const longestWait = 5000;

export async function openWebAddress(
  address: string,
  program: string,
  args: string[] = [],
  env = process.env,
) {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol))
    throw new Error('Only web addresses can be opened');
  const isTaken = await handOver(program, [...args, url.href], env);
  if (!isTaken) throw new Error('No browser on this computer opened the address');
}

export async function openMailAddress(
  address: string,
  program: string,
  args: string[] = [],
  env = process.env,
) {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (url?.protocol !== 'mailto:') throw new Error('Only a mail address begins a mail');
  const isTaken = await handOver(program, [...args, url.href], env);
  if (!isTaken) throw new Error('No mail program on this computer opened the address');
}

export async function openFile(path: string, program: string, env = process.env) {
  const isTaken = await handOver(program, [await existingPath(path)], env);
  if (!isTaken) throw new Error(`No program on this computer opened ${path}`);
}

/** Throws unless `path` is the full path of an existing file. Else it could be read as an option or an address. */
export async function existingPath(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new Error(`${path} is not a full path`);
  await access(path);
  return path;
}

/** Whether the program has accepted its arguments: it has if it keeps running or ends without an error. */
function handOver(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<boolean> {
  // the program gets a process group of its own, so that it survives this app
  const opener = spawn(program, args, { detached: true, stdio: 'ignore', env });
  opener.unref();
  return new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, longestWait, true);
    opener.once('exit', (code) => {
      clearTimeout(timer);
      resolve(code === 0);
    });
    opener.once('error', () => {
      clearTimeout(timer);
      reject(new Error(`Nothing can be opened: this computer has no ${program}`));
    });
  });
}
