import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { makeBarrier } from './page-barrier.ts';

test('a file waits for the libraries that are on their way; then only the platform’s files are still asked for', async () => {
  const reached: string[] = [];
  const server = createServer(async ({ url = '', method }, answer) => {
    reached.push(`${method} ${url}`);
    if (url === '/library') await pause(300);
    answer.end(url);
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { signal } = new AbortController();
  const barrier = makeBarrier({
    signal,
    largestAnswer: 1000,
    holdMs: 5000,
    isPlatformFile: (address) => address === `${site}/own-file`,
  });
  const ask = (path: string, method = 'GET') =>
    barrier.relay(site + path, { method, headers: {} }).then(({ body }) => body.toString());

  const library = ask('/library');
  const given = barrier.close().then(() => 'given');
  expect(await Promise.race([library, given])).toBe('/library');
  expect(barrier.mayPass(`${site}/redirected`)).toBe(true);
  await given;
  expect(barrier.mayPass(`${site}/secret`)).toBe(false);
  await expect(ask('/secret')).rejects.toThrow('given a file');
  await expect(ask('/own-file', 'POST')).rejects.toThrow('given a file');
  expect(await ask('/own-file')).toBe('/own-file');
  expect(reached).toEqual(['GET /library', 'GET /own-file']);
});
