import { expect, test } from 'vitest';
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
