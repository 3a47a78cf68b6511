import { expect, test, vi } from 'vitest';
import { oneAtATime } from './one-at-a-time.ts';

test('what is pressed again during a slow answer leaves once, and after a failure it can be tried anew', async () => {
  const [show, send, failed] = [vi.fn(), vi.fn(), vi.fn()];
  const run = oneAtATime(show);
  let refuse = (_why: string) => {};
  const slow = new Promise<void>((_, reject) => void (refuse = reject));
  const first = run('save', () => (send(), slow), failed);
  await run('save', send, failed);
  await run('publish', send, failed);
  expect([send.mock.calls.length, show.mock.calls]).toEqual([1, [['save']]]);
  refuse('refused');
  await first;
  expect(failed.mock.calls).toEqual([['refused']]);
  failed.mockImplementationOnce(() => {
    throw new Error('no words for it');
  });
  await expect(run('save', () => slow, failed)).rejects.toThrow('no words');
  await run('publish', send, failed);
  expect([send.mock.calls.length, show.mock.calls.flat()]).toEqual([
    2,
    ['save', '', 'save', '', 'publish', ''],
  ]);
});
