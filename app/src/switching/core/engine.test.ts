import { expect, onTestFinished, test, vi } from 'vitest';
import type { CaptureClient } from './client.ts';
import { newRecord } from './crawl-record.ts';
import { createEngine } from './engine.ts';
import type { CaptureHost } from './host.ts';
import { DEFAULTS } from './settings.ts';

/** Whatever else is asked of the window works, and answers nothing. */
const silent: object = new Proxy(async () => {}, {
  get: (_, name) => (name === 'then' ? undefined : silent),
});

/** A capture that has walked its last page, while the platform is being told so. */
async function atItsEnd({ unanswered = ['completed'] } = {}) {
  const origin = 'https://shop.example';
  const settings = { ...DEFAULTS, hud: false, advisor: false };
  const record = newRecord({
    ...{ captureId: 'c', origin, allowedOrigins: [origin], settings, startUrl: origin },
  });
  const told: string[] = [];
  let answer = { arrive() {}, end() {} };
  const client = {
    updateCapture(_id: string, { status }: { status: string }) {
      told.push(status);
      if (!unanswered.includes(status)) return Promise.resolve({});
      return new Promise((resolve, reject) => {
        answer = { arrive: () => resolve({}), end: () => reject(new Error('aborted')) };
      });
    },
    interrupt: () => answer.end(),
  } as unknown as CaptureClient;
  const given = {
    storage: {
      local: {
        get: async () => ({ switching_state: { ...record, queue: [] } }),
        ...{ set: async () => {}, remove: async () => {} },
      },
    },
    diagnostics: () => [],
    onPaused: vi.fn(),
    onFinished: vi.fn(async () => {}),
  };
  const host = new Proxy(given, {
    get: (target, name) => (name in target ? target[name as keyof typeof target] : silent),
  }) as unknown as CaptureHost;
  const engine = createEngine(host, client);
  await engine.ensureRunning();
  await vi.waitFor(() => expect(told).toEqual(['completed']));
  return { engine, told, arrive: () => answer.arrive(), ...given };
}

test('a pause at the very end is the owner’s, and no failure', async () => {
  const { engine, told, onPaused } = await atItsEnd();
  expect(await engine.pause()).toMatchObject({ status: 'paused', pause_reason: '', last_error: '' });
  expect(told).toEqual(['completed', 'paused']);
  expect(onPaused).not.toHaveBeenCalled();
});

test('a platform that doesn’t answer holds up no pause for long', async () => {
  const { engine } = await atItsEnd({ unanswered: ['completed', 'paused'] });
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const paused = engine.pause();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await paused).toMatchObject({ status: 'paused', last_error: 'aborted' });
});

test('what is going up when the owner finishes the capture still arrives', async () => {
  const { engine, told, arrive, onFinished } = await atItsEnd();
  const stopped = engine.stop();
  setTimeout(arrive, 20);
  await stopped;
  expect(told).toEqual(['completed']);
  expect(onFinished).toHaveBeenCalledWith(expect.objectContaining({ status: 'completed' }));
});
