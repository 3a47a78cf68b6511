import { afterEach, expect, test, vi } from 'vitest';
import { moveTo } from '../../ground/place/index.ts';
import { forgetRunLog, readLoggedRuns } from './run-log.ts';

const asked = vi.hoisted((): { resolve(log: unknown): void; reject(failure: Error): void }[] => []);
vi.mock('../../../shared/qv2.ts', () => ({
  qv2In: () => ({ activityLog: () => new Promise((resolve, reject) => asked.push({ resolve, reject })) }),
}));
afterEach(() => void (asked.length = 0));

test('readers share one answer, and one that a settle overtook gives way to the newer', async () => {
  moveTo('ben', 'c1');
  const early = [readLoggedRuns(), readLoggedRuns()];
  forgetRunLog();
  const late = readLoggedRuns();
  asked[1]?.resolve({ runs: [{ run_id: 'new' }, { status: 'without an id' }] });
  asked[0]?.resolve({ runs: [{ id: 'old' }] });

  for (const runs of await Promise.all([...early, late])) expect(runs?.map(({ id }) => id)).toEqual(['new']);
  expect(asked).toHaveLength(2);
});

test('there is nothing to paint in a new conversation, after a failure and after a move', async () => {
  moveTo('ben');
  const inNew = readLoggedRuns();
  moveTo('ben', 'c1');
  const left = readLoggedRuns();
  moveTo('ben', 'c2');
  const failed = readLoggedRuns();
  asked[0]?.resolve({ runs: [{ id: 'of c1' }] });
  asked[1]?.reject(new Error('away'));

  expect(await Promise.all([inNew, left, failed])).toEqual([null, null, null]);
});
