import { expect, test, vi } from 'vitest';
import { oneAtATime } from './one-action.ts';

test('a second click during a slow action does nothing, and after a failure the action can run again', async () => {
  const shown = { running: '', notice: '', error: '' };
  const errorText = vi.fn((failure: unknown) => `Failed: ${String(failure)}`);
  const send = vi.fn();
  const run = oneAtATime({
    setRunning: (running) => Object.assign(shown, { running }),
    setNotice: (notice) => Object.assign(shown, { notice }),
    setError: (error) => Object.assign(shown, { error }),
    errorText,
  });
  let refuse = (_why: string) => {};
  const slow = new Promise<void>((_, reject) => void (refuse = reject));
  const first = run(() => (send(), slow), 'save');
  expect(await run(send, 'save')).toBe(false);
  expect(await run(send, 'publish')).toBe(false);
  expect([send.mock.calls.length, shown]).toEqual([1, { running: 'save', notice: '', error: '' }]);
  refuse('refused');
  expect(await first).toBe(false);
  expect(shown).toEqual({ running: '', notice: '', error: 'Failed: refused' });

  errorText.mockImplementationOnce(() => {
    throw new Error('no words for it');
  });
  await expect(run(() => slow)).rejects.toThrow('no words');
  expect(shown).toEqual({ running: '', notice: '', error: '' });

  // the result is shown at once, even while the read that follows is slow
  const reread = vi.fn(async () => ({ ...shown, isTakenUp: await run(send) }));
  expect(await run(() => Promise.reject('lost'), 'save', reread)).toBe(false);
  const meanwhile = { running: 'save', notice: '', error: 'Failed: lost', isTakenUp: false };
  expect(await reread.mock.results[0]?.value).toEqual(meanwhile);

  expect(await run(async () => 'Published')).toBe(true);
  expect(shown).toEqual({ running: '', notice: 'Published', error: '' });
});
