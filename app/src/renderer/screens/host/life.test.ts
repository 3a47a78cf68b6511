import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { lifeOf } from './life.ts';

const page = { hidden: false };
vi.stubGlobal('document', page);
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a poll waits for its answer, pauses while the window is hidden, and ends when the screen is left, even during a request', async () => {
  const screen = new AbortController();
  const turn = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 250)));
  lifeOf(screen.signal).every(100, turn);
  await vi.advanceTimersByTimeAsync(440);
  page.hidden = true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(turn).toHaveBeenCalledTimes(1);

  page.hidden = false;
  await vi.advanceTimersByTimeAsync(100);
  screen.abort();
  await vi.advanceTimersByTimeAsync(250);
  expect([turn.mock.calls.length, vi.getTimerCount()]).toEqual([2, 0]);
});

test('nothing that is started after leaving the screen runs, and before that only the newest request counts', () => {
  const screen = new AbortController();
  const life = lifeOf(screen.signal);
  const begin = life.newest();
  const [older, newer] = [begin(), begin()];
  expect([older(), newer()]).toEqual([false, true]);

  screen.abort();
  const [target, heard] = [new EventTarget(), vi.fn()];
  life.later(1, heard);
  life.listen(target, 'focus', heard);
  target.dispatchEvent(new Event('focus'));
  vi.runAllTimers();
  expect([newer(), heard.mock.calls]).toEqual([false, []]);
});
