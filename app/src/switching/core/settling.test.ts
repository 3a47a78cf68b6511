import { expect, onTestFinished, test, vi } from 'vitest';
import { newRecord } from './crawl-record.ts';
import { DEFAULTS } from './settings.ts';
import { makeSettling } from './settling.ts';

/** An object whose methods can all be called and do nothing. */
const silent: object = new Proxy(async () => {}, {
  get: (_, name) => (name === 'then' ? undefined : silent),
});

test('a slow page is awaited to its end, although a request was refused after the click before it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const origin = 'https://shop.example';
  const now = newRecord({
    captureId: 'c',
    origin,
    allowedOrigins: [origin],
    settings: DEFAULTS,
    startUrl: origin,
  });
  let loadedAt = 0;
  vi.stubGlobal('swPageReadiness', () => ({
    ...{
      size: 1,
      signature: 1,
      layout_signature: 1,
      blank: false,
      only_loading: false,
      document_complete: true,
    },
    ...{ loading: Date.now() < loadedAt, busy_reasons: {} },
  }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const tab = { id: 't', url: origin, status: 'complete' };
  const settling = makeSettling(
    ...([
      { now, isRunning: () => true, save: async () => {} },
      {
        tabs: { get: async () => tab, update: async () => tab },
        strayedTo: () => '',
        untilNotMinimised: async () => {},
      },
      silent,
      {
        possibleChanges: 0,
        exec: async (look?: () => unknown) => look?.() ?? null,
        execAllFrames: async () => [],
      },
      { inFlight: new Map(), version: 0, statusOf: () => 200, forgetDocuments() {} },
      { isAttached: () => true, injectHookLate: async () => {} },
      { paintHud: async () => {} },
    ] as unknown as Parameters<typeof makeSettling>),
  );
  const clicked = settling.settle(undefined, { wasRefused: () => true });
  await vi.runAllTimersAsync();
  await clicked;
  loadedAt = Date.now() + 5000;
  const opened = settling.navigate({ url: `${origin}/orders` });
  await vi.runAllTimersAsync();
  await opened;
  expect(settling.isMoving()).toBe(false);
  expect(Date.now()).toBeGreaterThan(loadedAt);
});
