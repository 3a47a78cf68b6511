import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { windowMessages } from '../foundation/event-hub.ts';
import { followNetwork } from './network.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const refused = () => Promise.reject(new TypeError('fetch failed'));
const page = async () => new Response('<h1>Bad gateway</h1>', { status: 502 });
const refusal = async () => Response.json({ detail: 'busy' }, { status: 503 });

test('the window hears once that the platform is back, and not of its own refusals', async () => {
  const told = vi.fn();
  const stop = windowMessages.listen(told);
  let isBack = false;
  const ask = (answer: () => Promise<Response>) => followNetwork(answer(), look).catch(() => {});
  const look = vi.fn(() => ask(isBack ? refusal : page));
  await ask(refusal);
  await ask(refused);
  await vi.advanceTimersByTimeAsync(7000);
  expect([look.mock.calls.length, told.mock.calls.length]).toEqual([2, 0]);
  isBack = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect([look.mock.calls.length, told.mock.calls]).toEqual([3, [['platform:back', []]]]);
  stop();
});
