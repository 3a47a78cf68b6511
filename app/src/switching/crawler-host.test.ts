import { expect, test, vi } from 'vitest';
import { makeCrawlerHost } from './crawler-host.ts';
import { requestGuard, isStaticResource } from './core/seal-rules.ts';
import type { SourceWindow } from './source-window.ts';

test('a page that never answers is given up, and one that has arrived isn’t awaited to its last picture', async () => {
  vi.useFakeTimers();
  const view = {
    address: 'https://shop.example/',
    isLoading: true,
    async load(url: string) {
      if (url.endsWith('/silent')) return new Promise(() => {});
      await vi.advanceTimersByTimeAsync(0);
      view.address = url;
      return url === 'about:blank' ? { loaded: true, status: 200 } : new Promise(() => {});
    },
  };
  const source = { view, origin: 'https://shop.example', strayedTo: '' } as unknown as SourceWindow;
  const { host, tabId } = makeCrawlerHost(source, {
    ...{ buildFolder: '', rules: { requestGuard, isStaticResource } },
    ...{ permits: () => true, onInterrupted() {} },
  });
  const after = async (path: string, seconds: number) => {
    const told = vi.fn();
    const tell = ({ message }: Error) => told(message);
    host.tabs.update(tabId(), { url: `https://shop.example/${path}` }).then(({ url }) => told(url), tell);
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    return told.mock.calls.flat();
  };
  expect(await after('endless', 2)).toEqual([]);
  expect(await after('endless', 5)).toEqual(['https://shop.example/endless']);
  expect(await after('silent', 70)).toEqual(['source_still_loading']);
  vi.useRealTimers();
});
