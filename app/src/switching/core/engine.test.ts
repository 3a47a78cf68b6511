import { expect, onTestFinished, test, vi } from 'vitest';
import type { CaptureClient } from './client.ts';
import { newRecord } from './crawl-record.ts';
import { createEngine } from './engine.ts';
import type { CaptureHost } from './host.ts';
import { DEFAULTS } from './settings.ts';

/** An object whose methods can all be called and do nothing. */
const silent: object = new Proxy(async () => {}, {
  get: (_, name) => (name === 'then' ? undefined : silent),
});

/** Starts a capture that has finished its last page and is telling the platform so. */
async function atItsEnd({ unanswered = ['completed'] } = {}) {
  const origin = 'https://shop.example';
  const settings = { ...DEFAULTS, hud: false, advisor: false };
  const record = newRecord({
    ...{ captureId: 'c', origin, allowedOrigins: [origin], settings, startUrl: origin },
  });
  let stored: object = { switching_state: { ...record, queue: [] } };
  const told: string[] = [];
  let arrive = () => {};
  const client = {
    createCapture: async () => ({ capture: { id: 'c2' } }),
    updateCapture(_id: string, { status }: { status: string }, signal: AbortSignal) {
      told.push(status);
      if (!unanswered.includes(status)) return Promise.resolve({});
      return new Promise((resolve, reject) => {
        arrive = () => resolve({});
        signal.addEventListener('abort', () => reject(new Error('aborted')));
      });
    },
    ...{ interrupt() {}, hangUp() {}, listen() {} },
  } as unknown as CaptureClient;
  const given = {
    storage: {
      local: {
        get: async () => structuredClone(stored),
        set: async (patch: object) => void (stored = structuredClone(patch)),
        remove: async () => void (stored = {}),
      },
    },
    diagnostics: () => [],
    permissions: { contains: async () => true },
    windows: { create: () => Promise.reject(new Error('source_window_closed')), remove: async () => {} },
    onPaused: vi.fn(),
    onFinished: vi.fn(async () => {}),
  };
  const host = new Proxy(given, {
    get: (target, name) => (name in target ? target[name as keyof typeof target] : silent),
  }) as unknown as CaptureHost;
  const engine = createEngine(host, client);
  await engine.ensureRunning();
  await vi.waitFor(() => expect(told).toEqual(['completed']));
  const openAgain = () => createEngine(host, client);
  return { engine, openAgain, told, unanswered, arrive: () => arrive(), ...given };
}

function stopClock() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
}

test('a pause at the very end is the owner’s, and no failure', async () => {
  const { engine, told, onPaused } = await atItsEnd();
  expect(await engine.pause()).toMatchObject({ status: 'paused', pause_reason: '', last_error: '' });
  expect(told).toEqual(['completed', 'paused']);
  expect(onPaused).not.toHaveBeenCalled();
});

test('a platform that doesn’t answer delays neither a pause nor a resume for long, and is told of the pause later', async () => {
  stopClock();
  const { engine, told, unanswered } = await atItsEnd({ unanswered: ['completed', 'paused', 'running'] });
  const paused = engine.pause();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await paused).toMatchObject({ status: 'paused' });
  const resumed = expect(engine.resume()).rejects.toThrow('platform_no_answer');
  await vi.advanceTimersByTimeAsync(10_000);
  await resumed;
  unanswered.length = 0;
  await vi.advanceTimersByTimeAsync(90_000);
  expect(told).toEqual(['completed', 'paused', 'running', 'paused']);
  expect(engine.status()).toMatchObject({ status: 'paused', last_error: '' });
});

test('a reason for the pause that comes while the owner resumes the capture doesn’t pause it again', async () => {
  const { engine, told, arrive } = await atItsEnd({ unanswered: ['completed', 'running'] });
  await engine.pause();
  const resumed = engine.resume();
  await vi.waitFor(() => expect(told).toContain('running'));
  await engine.notePause('source_window_closed');
  expect(engine.status()).toMatchObject({ status: 'paused', pause_reason: 'source_window_closed' });
  arrive();
  expect(await resumed).toMatchObject({ status: 'running', pause_reason: '' });
});

test('finishing a paused capture doesn’t wait for older calls to the platform', async () => {
  stopClock();
  const { engine, told, onPaused } = await atItsEnd({ unanswered: ['completed', 'paused', 'stopped'] });
  void engine.pause();
  await vi.advanceTimersByTimeAsync(30_000);
  void engine.stop();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(told).toEqual(['completed', 'paused', 'paused', 'stopped']);
  expect(onPaused).toHaveBeenCalledWith('finalize_failed', 'platform_no_answer');
});

test('an upload that runs when the owner finishes the capture still arrives', async () => {
  const { engine, told, arrive, onFinished } = await atItsEnd();
  const stopped = engine.stop();
  setTimeout(arrive, 20);
  await stopped;
  expect(told).toEqual(['completed']);
  expect(onFinished).toHaveBeenCalledWith(expect.objectContaining({ status: 'completed' }));
});

test('without room on the disk a capture that goes on says so, and ends all the same', async () => {
  const { engine, storage, unanswered, onFinished } = await atItsEnd();
  unanswered.length = 0;
  await engine.pause();
  storage.local.set = storage.local.remove = () =>
    Promise.reject(new Error('ENOSPC: no space left on device'));
  await engine.resume();
  await vi.waitFor(() =>
    expect(engine.status()).toMatchObject({
      pause_reason: 'capture_failed',
      last_error: expect.stringContaining('ENOSPC'),
    }),
  );
  await engine.stop();
  expect(onFinished).toHaveBeenCalled();
  expect(engine.status()).toEqual({ active: false });
});

test('a window that was closed while the platform made the capture stays closed until the owner opens it again', async () => {
  const { engine, arrive } = await atItsEnd();
  arrive();
  await vi.waitFor(() => expect(engine.status()).toEqual({ active: false }));
  await engine.start({ startUrl: 'https://shop.example/' });
  await vi.waitFor(() =>
    expect(engine.status()).toMatchObject({ status: 'paused', pause_reason: 'source_window_closed' }),
  );
});

test.for(['by itself', 'after a restart'])(
  'a capture whose end the platform doesn’t hear of is kept, says so, and ends %s once it answers',
  async (when) => {
    stopClock();
    const { engine, openAgain, unanswered, onPaused, onFinished } = await atItsEnd();
    const stopped = engine.stop();
    await vi.advanceTimersByTimeAsync(20_000);
    await stopped;
    expect(engine.status()).toMatchObject({ status: 'paused', pause_reason: 'finalize_failed' });
    expect(onPaused).toHaveBeenCalledWith('finalize_failed', 'platform_no_answer');
    unanswered.length = 0;
    if (when === 'after a restart') {
      engine.leave();
      await openAgain().load();
    }
    await vi.advanceTimersByTimeAsync(30_000);
    expect(onFinished).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ status: 'completed', last_error: '' }),
    );
  },
);
