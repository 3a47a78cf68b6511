import { expect, onTestFinished, test, vi } from 'vitest';
import type { Crawl } from './crawl-record.ts';
import type { Report } from './report.ts';
import { makeTelling } from './telling.ts';

test.each([
  [401, 'sign_in_required'],
  [403, 'platform_refused: Not for you'],
  [503, 'platform_no_answer'],
  [undefined, 'platform_no_answer'],
])('what the platform answers with %s is told as %s', async (status, told) => {
  const client = { updateCapture: async () => ({}) };
  const { ask } = makeTelling({} as Crawl, client, {} as Report, () => {});
  const failure = Object.assign(new Error('Not for you'), { status });
  await expect(ask(() => Promise.reject(failure))).rejects.toThrow(told);
});

test('the status of a capture that another one has replaced isn’t sent again', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const record = { captureId: 'c' };
  const updateCapture = (_id: string, _told: object, signal?: AbortSignal) =>
    new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(new Error('aborted'))));
  const again = vi.fn();
  const report = { captureStats: () => ({}) } as Report;
  const telling = makeTelling({ now: record, record } as Crawl, { updateCapture }, report, again);
  const told = expect(telling.tell('paused')).rejects.toThrow('platform_no_answer');
  telling.end();
  await told;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(again).not.toHaveBeenCalled();
});
