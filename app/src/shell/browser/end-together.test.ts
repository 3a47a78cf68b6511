import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { endTogether } from './end-together.ts';

test('nobody watches a browser that ended while its watcher was starting', async () => {
  const browser = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { detached: true });
  await expect(endTogether(browser.pid!, Promise.resolve())).rejects.toThrow('has ended');
  expect(browser.exitCode ?? browser.signalCode).toBeNull();
  browser.kill('SIGKILL');
  await once(browser, 'exit');
});
