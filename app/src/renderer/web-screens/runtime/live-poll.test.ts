import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { livePoll } from './live-poll.ts';

const page = Object.assign(new EventTarget(), { hidden: false });
vi.stubGlobal('document', page);
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const show = (hidden: boolean) => {
  page.hidden = hidden;
  page.dispatchEvent(new Event('visibilitychange'));
};

test('it asks 2 seconds after each answer, pauses with the page, gives up after 10 and tells nothing once over', async () => {
  const told = vi.fn();
  const fetcher = vi.fn(async (_path: string, { signal }: { signal: AbortSignal }) => {
    if (fetcher.mock.calls.length !== 3) return fetcher.mock.calls.length;
    return new Promise<number>((_resolve, reject) =>
      signal.addEventListener('abort', () => reject(new Error('late'))),
    );
  });
  const stop = livePoll('/x', fetcher, told);
  await vi.advanceTimersByTimeAsync(1999);
  expect(fetcher).toHaveBeenCalledTimes(1);
  show(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(fetcher).toHaveBeenCalledTimes(1);
  show(false);
  await vi.advanceTimersByTimeAsync(2000);
  expect(fetcher).toHaveBeenCalledTimes(3);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(told).toHaveBeenLastCalledWith({ error: new Error('late') });
  await vi.advanceTimersByTimeAsync(2000);
  expect(told).toHaveBeenLastCalledWith({ data: 4, error: null, at: Date.now() });
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([fetcher.mock.calls.length, vi.getTimerCount()]).toEqual([4, 0]);
});
