// Ends the browser at once if this process is killed, as no request filter would control its pages any more.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'node:net';

/** Runs in a second process, the watcher. Its input ends when the app's process does; then it kills the browser. */
const script = `const browser = Number(process.argv[1]);
process.stdin.resume().on('end', () => process.kill(process.platform === 'win32' ? browser : -browser, 'SIGKILL'));
process.stdout.write('ready');`;

/** Starts the watcher. Returns a function that stops it. */
export async function endTogether(browserProcess: number, browserEnded: Promise<unknown>) {
  const watcher = spawn(process.execPath, ['-e', script, String(browserProcess)], {
    stdio: ['pipe', 'pipe', 'ignore'],
    detached: true, // makes sure that the watcher isn't killed together with the app
    windowsHide: true,
  });
  const stop = () => void watcher.kill('SIGKILL');
  void browserEnded.then(stop); // stops the watcher, because another process may get the browser's process number
  watcher.unref();
  (watcher.stdin as Socket).unref();
  (watcher.stdout as Socket).unref();
  await Promise.race([once(watcher.stdout, 'data'), once(watcher, 'exit').then(failed)]);
  return stop;
}

function failed() {
  throw new Error('The process that ends the browser with the app has ended');
}
