import { spawn } from 'node:child_process';

const longestWait = 5000;

/**
 * Hands a web address to the owner's browser through a program of the system, whose exit code tells whether it was taken.
 * Some of these programs become the browser and stay: then it was taken too.
 */
export async function openWebAddress(
  address: string,
  program: string,
  args: string[] = [],
  env = process.env,
) {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol))
    throw new Error('Only web addresses can be opened');

  // a process group of its own: the browser must outlive this app and its terminal
  const opener = spawn(program, [...args, url.href], { detached: true, stdio: 'ignore', env });
  opener.unref();
  await new Promise<void>((resolve, reject) => {
    const timer = setTimeout(resolve, longestWait);
    opener.once('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error('No browser on this computer opened the address'));
    });
    opener.once('error', () => {
      clearTimeout(timer);
      reject(new Error(`Web addresses can't be opened: this computer has no ${program}`));
    });
  });
}
