import { afterEach, expect, test, vi } from 'vitest';
import { saveSessionSecret } from '../settings/session-secret.ts';
import { withBusiness } from './business-scope.ts';
import { api } from './client.ts';
import { startPlatform } from './test-platform.ts';

afterEach(() => void vi.useRealTimers());

/** A platform that answers each GET request with its number, and refuses those in `failing`. */
function startCounting(failing: number[] = []) {
  let count = 0;
  return startPlatform(({ method }, response) => {
    if (method === 'GET') count++;
    response.writeHead(failing.includes(count) ? 503 : 200).end(String(count));
  });
}

const read = (early = false) => api<number>('GET', '/api/agents', undefined, { early });

test('an early answer serves once, also while it is under way', async () => {
  await startCounting();
  void read(true);
  expect(await read()).toBe(1);
  expect(await read()).toBe(2);
});

test("the device's own reports leave an early answer standing", async () => {
  await startCounting();
  await read(true);
  await api('POST', '/api/desktop/devices/one/heartbeat');
  expect(await read()).toBe(1);
});

test('after a failed early call the platform is asked again', async () => {
  await startCounting([1]);
  const failed = expect(read(true)).rejects.toThrow('503');
  expect(await read()).toBe(2);
  await failed;
});

test.each<[string, () => Promise<number>]>([
  ['another business', () => withBusiness('other', read)],
  ['another session', () => (saveSessionSecret('other'), read())],
  ['a call after a change', () => api('PUT', '/api/agents/one', {}).then(() => read())],
  ['a call much later', () => (vi.setSystemTime(Date.now() + 11_000), read())],
])('%s gets no early answer', async (_name, ask) => {
  await startCounting();
  await read(true);
  expect(await ask()).toBe(2);
});
