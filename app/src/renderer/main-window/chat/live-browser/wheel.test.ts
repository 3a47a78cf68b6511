import { setImmediate as turn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { makeWheel } from './wheel.ts';

/** A browser whose calls wait until the test answers them. */
function slowBrowser() {
  const asked: unknown[] = [];
  const open: { resolve(): void; reject(failure: Error): void }[] = [];
  function ask(agentId: string, what: unknown) {
    asked.push([agentId, what]);
    return new Promise<void>((resolve, reject) => open.push({ resolve, reject }));
  }
  async function answer(failure?: Error) {
    await turn();
    expect(open).toHaveLength(1);
    const call = open.pop()!;
    if (failure) call.reject(failure);
    else call.resolve();
    await turn();
  }
  return { asked, answer, wheel: makeWheel({ takeover: ask, input: ask }, () => {}) };
}

test('actions go one after another, also past a failure, and wheel turns that wait count as one', async () => {
  const { asked, answer, wheel } = slowBrowser();
  wheel.sendLiveInput({ type: 'click', x: 1, y: 1 });
  void wheel.setTakeover('ben', true);
  await answer();

  wheel.sendLiveInput({ type: 'type', text: 'rye' });
  for (const direction of ['up', 'up', 'down'] as const) wheel.sendLiveInput({ type: 'scroll', direction });
  wheel.sendLiveInput({ type: 'key', key: 'Enter' });
  wheel.sendLiveInput({ type: 'scroll', direction: 'up' });
  await answer(new Error('offline'));
  for (let left = 3; left; left--) await answer();
  expect(asked).toEqual([
    ['ben', true],
    ['ben', { type: 'type', text: 'rye' }],
    ['ben', { type: 'scroll', direction: 'down' }],
    ['ben', { type: 'key', key: 'Enter' }],
    ['ben', { type: 'scroll', direction: 'up' }],
  ]);
});

test('letting go gives back a wheel that is still being taken, and holds none that could not be given back', async () => {
  const { asked, answer, wheel } = slowBrowser();
  void wheel.setTakeover('ben', true);
  void wheel.letGo();
  await answer();
  await answer();
  expect(asked.splice(0)).toEqual([
    ['ben', true],
    ['ben', false],
  ]);
  expect(wheel.isHeld()).toBe(false);

  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  void wheel.setTakeover('iris', true);
  await answer();
  expect(wheel.isHeld()).toBe(true);
  void wheel.letGo();
  await answer(new Error('offline'));
  expect(wheel.isHeld()).toBe(false);
  expect(logged).toHaveBeenCalledOnce();
  logged.mockRestore();
});
