import { setImmediate as turn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { makeBrowserControl } from './browser-control.ts';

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
  return { asked, answer, control: makeBrowserControl({ takeover: ask, input: ask }, () => {}) };
}

test('actions go one after another, also past a failure, and scrolls that wait count as one', async () => {
  const { asked, answer, control } = slowBrowser();
  control.sendLiveInput({ type: 'click', x: 1, y: 1 });
  void control.setTakeover('ben', true);
  await answer();

  control.sendLiveInput({ type: 'type', text: 'rye' });
  for (const direction of ['up', 'up', 'down'] as const) control.sendLiveInput({ type: 'scroll', direction });
  control.sendLiveInput({ type: 'key', key: 'Enter' });
  control.sendLiveInput({ type: 'scroll', direction: 'up' });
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

test('letting go gives back control that is still being taken, and keeps none that could not be given back', async () => {
  const { asked, answer, control } = slowBrowser();
  void control.setTakeover('ben', true);
  void control.release();
  await answer();
  await answer();
  expect(asked.splice(0)).toEqual([
    ['ben', true],
    ['ben', false],
  ]);
  expect(control.isHeld()).toBe(false);

  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  void control.setTakeover('iris', true);
  await answer();
  expect(control.isHeld()).toBe(true);
  void control.release();
  await answer(new Error('offline'));
  expect(control.isHeld()).toBe(false);
  expect(logged).toHaveBeenCalledOnce();
  logged.mockRestore();
});
