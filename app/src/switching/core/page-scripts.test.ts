import { expect, test } from 'vitest';
import type { Crawl } from './crawl-record.ts';
import type { CaptureHost, ScriptRegistration } from './host.ts';
import { makePageScripts } from './page-scripts.ts';
import type { Report } from './report.ts';

test('scripts that run before the pages are registered once, and again in a new window', async () => {
  const standing = new Map<string, ScriptRegistration>();
  let times = 0;
  const scripting = {
    getRegisteredContentScripts: async ({ ids }: { ids: string[] }) =>
      ids.flatMap((id) => standing.get(id) ?? []),
    unregisterContentScripts: async () => {},
    async registerContentScripts([script]: ScriptRegistration[]) {
      times++;
      standing.set(script!.id, script!);
    },
  };
  const crawl = { now: { allowedOrigins: ['https://shop.example/'], settings: { fillForms: true } } };
  const filling = { disabled: '' };
  const scripts = makePageScripts(
    ...([crawl as unknown as Crawl, { scripting } as unknown as CaptureHost] as const),
    ...([{} as Report, () => false, filling] as const),
  );
  await scripts.registerFillGuard();
  await scripts.registerFillGuard();
  expect(times).toBe(1);
  standing.clear();
  await scripts.registerFillGuard();
  expect([...standing.values()]).toMatchObject([{ matches: ['https://shop.example/*'], world: 'MAIN' }]);
  expect(filling.disabled).toBe('');
});
