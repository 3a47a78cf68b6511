import { beforeEach, expect, test, vi } from 'vitest';

const stored = new Map<string, string>();
const reload = vi.fn();
vi.stubGlobal('location', { reload });
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
  removeItem: (key: string) => stored.delete(key),
});

/** Loads the module again, as a reload of the page does. */
async function freshPage() {
  vi.resetModules();
  reload.mockClear();
  return import('./account.ts');
}
beforeEach(() => stored.clear());

test('another account than the last one starts on a fresh page, once', async () => {
  const first = await freshPage();
  expect([first.noteAccount('ann'), first.noteAccount('ann')]).toEqual([true, true]);
  const clear = vi.fn();
  first.onAccountEnd(() => Promise.reject(new Error('refused')));
  first.onAccountEnd(clear);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(first.noteAccount('ben')).toBe(false);
  await first.clearAndReload();
  expect([clear.mock.calls.length, reload.mock.calls.length, stored.size]).toEqual([1, 1, 0]);

  const second = await freshPage();
  expect(second.noteAccount('ben')).toBe(true);
  expect(reload).not.toHaveBeenCalled();
});
