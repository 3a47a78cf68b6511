// A browser ends by itself once this process is gone, but its pages go on for a moment, and then nothing judges them.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'node:net';

/** Its input ends with this process, however that ends. The browser's group holds all of its processes. */
const script = `const browser = Number(process.argv[1]);
process.stdin.resume().on('end', () => process.kill(process.platform === 'win32' ? browser : -browser, 'SIGKILL'));
process.stdout.write('ready');`;

/** From then on a killed app takes the browser with it at once. Returns how to leave it to itself again. */
export async function endTogether(browserProcess: number, browserEnded: Promise<unknown>) {
  const watcher = spawn(process.execPath, ['-e', script, String(browserProcess)], {
    stdio: ['pipe', 'pipe', 'ignore'],
    detached: true, // whoever ends the app's group doesn't end it
    windowsHide: true,
  });
  const stop = () => void watcher.kill('SIGKILL');
  void browserEnded.then(stop); // its number may soon be another process's
  watcher.unref();
  (watcher.stdin as Socket).unref();
  (watcher.stdout as Socket).unref();
  await Promise.race([once(watcher.stdout, 'data'), once(watcher, 'exit').then(failed)]);
  return stop;
}

function failed() {
  throw new Error('The process that ends the browser with the app has ended');
}
