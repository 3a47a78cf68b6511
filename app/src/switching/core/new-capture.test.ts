import { expect, test } from 'vitest';
import type { CaptureClient } from './client.ts';
import { makeNewCapture } from './new-capture.ts';
import { DEFAULTS } from './settings.ts';

test.each([
  ['made by the platform', true, true, 'c1', 1],
  ['lost on its way', false, true, 'c2', 2],
  ['made, by a platform that doesn’t list its captures', true, false, 'c2', 2],
])('a start without an answer that was %s', async (_case, arrives, isListed, id, asked) => {
  const captures: object[] = [];
  let calls = 0;
  const client = {
    async createCapture(_origin: string, _label: string, settings: object) {
      const capture = { id: `c${++calls}`, settings };
      if (calls > 1 || arrives) captures.push(capture);
      if (calls === 1) throw new Error('platform_no_answer');
      return { capture };
    },
    async listCaptures() {
      if (!isListed) throw new Error('GET /api/switching/captures -> 404');
      return { captures };
    },
  } as unknown as CaptureClient;
  const disk = new Map<string, unknown>();
  const local = {
    get: async (keys: string[]) => Object.fromEntries(keys.map((key) => [key, disk.get(key)])),
    set: async (patch: object) => Object.entries(patch).forEach((entry) => disk.set(...entry)),
    remove: async (keys: string[]) => keys.forEach((key) => disk.delete(key)),
  };
  // a new crawler, as after the owner has closed the captured application and opened it again
  const newCapture = () =>
    makeNewCapture(
      client,
      { ask: (question) => question(new AbortController().signal) },
      { local },
    )(...(['https://shop.example', '', DEFAULTS] as const));
  await expect(newCapture()).rejects.toThrow('platform_no_answer');
  expect(await newCapture()).toBe(id);
  expect(disk.size).toBe(0);
  expect(calls).toBe(asked);
});
