import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { qv2 } from '../shared/qv2.ts';
import { followActs } from './owner-acts.ts';

test('a call was done only if it was neither refused nor lost, also where a refusal is an answer', async () => {
  const answers = [{ status: 200 }, { status: 422 }, undefined];
  vi.stubGlobal('scheduler', { postTask: () => Promise.resolve() });
  vi.stubGlobal('qv2', {
    webScreenFetch: async () => answers.shift(),
    api: () => Promise.reject(new Error('refused')),
  });
  const ended: [string, boolean][] = [];
  followActs('press', (_, { name }, isDone) => ended.push([name, isDone]));
  const ask = () => qv2.webScreenFetch({ method: 'POST', path: '/api/notes' });
  await Promise.allSettled([ask(), ask(), ask(), (qv2 as unknown as { api(): Promise<void> }).api()]);
  await pause();
  expect(ended).toEqual([
    ['webScreenFetch', true],
    ['webScreenFetch', false],
    ['webScreenFetch', true],
    ['api', false],
  ]);
});
