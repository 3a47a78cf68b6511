import { expect, test } from 'vitest';
import type { CaptureClient } from './client.ts';
import { makeCodeIntelligence } from './code-intelligence.ts';
import { newRecord, type Crawl } from './crawl-record.ts';
import type { CaptureHost } from './host.ts';
import type { PageCalls } from './page-calls.ts';
import type { Queue } from './queue.ts';
import type { ScreenMeta } from './screen-meta.ts';
import type { Seal } from './seal.ts';
import { DEFAULTS } from './settings.ts';
import type { Settling } from './settling.ts';

test('a file whose upload a pause ended is sent when its page is captured again; one that the platform refused is not', async () => {
  const origin = 'https://shop.example';
  const now = newRecord({
    ...{ captureId: 'c', origin, allowedOrigins: [origin], settings: DEFAULTS, startUrl: origin },
  });
  let isRunning = true;
  const sent: string[] = [];
  const crawl = { now, isRunning: () => isRunning, count() {} } as unknown as Crawl;
  const client = {
    async uploadAsset(_id: string, url: string) {
      sent.push(url);
      if (url.endsWith('logo.png')) isRunning = false;
      throw new Error('aborted');
    },
  } as unknown as CaptureClient;
  const host = { sourceFetch: async () => new Response('x') } as unknown as CaptureHost;
  const { harvestAssets } = makeCodeIntelligence(
    ...([crawl, host, client, {} as PageCalls, {} as Seal, {} as Settling] as const),
    { isUnsafeNavigation: () => false } as unknown as Queue,
  );
  const assets = ['/a.ico', '/logo.png', '/b.png'].map((path) => ({ url: origin + path, kind: 'icon' }));
  const meta = { assets, frames_meta: [] } as unknown as ScreenMeta;
  await expect(harvestAssets(meta)).rejects.toThrow('capture_interrupted');
  isRunning = true;
  await expect(harvestAssets(meta)).rejects.toThrow('capture_interrupted');
  expect(sent.map((url) => url.slice(origin.length))).toEqual(['/a.ico', '/logo.png', '/logo.png']);
});
