import { expect, test } from 'vitest';
import { makeAdvisor } from './advisor.ts';
import type { CaptureClient } from './client.ts';
import { newRecord, openCrawl } from './crawl-record.ts';
import type { CaptureHost } from './host.ts';
import { makeReport } from './report.ts';
import { DEFAULTS } from './settings.ts';

const origin = 'https://crm.example';

function adviseWith(answer: unknown) {
  const storage = { local: { get: async () => ({}), set: async () => {}, remove: async () => {} } };
  const crawl = openCrawl({ storage } as unknown as CaptureHost);
  crawl.record = newRecord({
    captureId: '1',
    origin,
    allowedOrigins: [origin],
    settings: DEFAULTS,
    startUrl: origin,
  });
  crawl.record.queue = ['a/1', 'b', 'c', 'a/2'].map((path) => ({
    url: `${origin}/${path}`,
    depth: 1,
    parent: '',
    via: null,
  }));
  crawl.record.queue.push({ url: `${origin}/deep`, depth: 2, parent: '', via: null });
  crawl.record.stats.screens = 12;
  const report = makeReport(crawl, { isAttached: () => true, isSealed: () => true, heard() {} });
  const advise = async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const advisor = makeAdvisor(crawl, { advise } as unknown as CaptureClient, report);
  return { crawl, advisor, queue: () => crawl.now.queue.map(({ url }) => url.slice(origin.length + 1)) };
}

test('a plan sorts the queue within each depth, and does nothing else', async () => {
  const order = [
    { id: `t:${origin}/a/{id}`, score: 0 },
    { id: `u:${origin}/c`, score: '80' },
    { id: `t:${origin}/deep`, score: 100 },
    { id: `x:${origin}/b`, score: 99 },
    { id: `t:${origin}/unknown`, score: 99 },
  ];
  const { crawl, advisor, queue } = adviseWith({
    available: true,
    plan: { order, reasoning: 'c first', stop: true },
  });
  await advisor.consultAdvisor();
  expect(queue()).toEqual(['c', 'b', 'a/1', 'a/2', 'deep']);
  expect(crawl.now).toMatchObject({ lastAdviceAt: 12, status: 'running', advice: { stop: true, moved: 2 } });
});

test.for([
  new Error('503'),
  null,
  { available: true, plan: 'go on' },
  { available: true, plan: { order: [7, null] } },
])('an advisor that fails or talks nonsense changes nothing: %s', async (answer) => {
  const { crawl, advisor, queue } = adviseWith(answer);
  const before = queue();
  await advisor.consultAdvisor();
  await advisor.finalAudit();
  expect(queue()).toEqual(before);
  expect(crawl.now.advice).toBeNull();
  expect(crawl.now.status).toBe('running');
});
