import { expect, test, vi } from 'vitest';
import type { ScreenContext } from './context.ts';
import { lifeOf } from './life.ts';
import { paymentPage } from './payment-page.ts';
import { rememberedAnswers } from './remembered-answers.ts';

const { reportLateFailure } = vi.hoisted(() => ({ reportLateFailure: vi.fn() }));
vi.mock('../../controls/late-failures.ts', () => ({ reportLateFailure, shownInItsPlace() {} }));

const toast = vi.fn();
const opens = async () => {};

function visit(business = 'bakery', name: 'upgrade' | 'channels' = 'upgrade') {
  const leaving = new AbortController();
  const { signal } = leaving;
  const whose = { owner: 'dana', business, name };
  const ground = { signal, toast, title: () => 'Upgrade', partFailed() {} };
  const ctx = { ...ground, ...lifeOf(signal), ...rememberedAnswers(whose, signal) };
  const heard: unknown[] = [];
  const page = paymentPage(ctx as unknown as ScreenContext, 'credits', {
    changed() {},
    opened: () => void heard.push('opened'),
    failed: (failure) => void heard.push(failure),
  });
  return { ...page, heard, leave: () => leaving.abort() };
}

test.each([
  ['bakery', 'upgrade'],
  ['garden', 'upgrade'],
  ['bakery', 'channels'],
] as const)(
  'while a payment page is opening, the owner can’t open another one, even in another visit (%s, %s)',
  async (business, name) => {
    toast.mockClear();
    let open = () => {};
    const first = visit();
    const opening = first.open('500', () => new Promise<void>((resolve) => (open = resolve)), opens);
    first.leave();
    const next = visit(business, name);
    expect([next.isOpening(), next.isOpening('500'), next.isOpening('2000')]).toEqual([true, true, false]);
    const lead = vi.fn(opens);
    await next.open('2000', opens, lead);
    expect(lead).not.toHaveBeenCalled();
    expect(toast).toHaveBeenCalledTimes(1);

    open();
    await opening;
    expect([first.heard, next.heard, next.isOpening()]).toEqual([[], ['opened'], false]);
    await next.open('2000', opens, lead);
    expect(lead).toHaveBeenCalledTimes(1);
    next.leave();
  },
);

test('a failure is told even after the screen was left, but a page that opened isn’t', async () => {
  const first = visit();
  const opening = first.open('500', opens, opens);
  first.leave();
  await opening;
  const later = visit();
  await later.open('500', opens, async () => false);
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect([first.heard, later.heard]).toEqual([[], []]);
  const fails = () => later.open('500', opens, () => Promise.reject('no browser'));
  await fails();
  expect(later.heard).toEqual(['no browser']);
  const failing = fails();
  later.leave();
  await failing;
  expect(reportLateFailure.mock.calls).toEqual([['Upgrade', expect.any(String), 'no browser']]);
});

test('a payment page that takes over a minute is given up, and isn’t opened when it comes later', async () => {
  vi.useFakeTimers();
  try {
    const { open, heard, isOpening } = visit();
    let come = () => {};
    const lead = vi.fn(opens);
    const opening = open('500', () => new Promise<void>((resolve) => (come = resolve)), lead);
    await vi.advanceTimersByTimeAsync(59_000);
    expect(isOpening()).toBe(true);
    await vi.advanceTimersByTimeAsync(2000);
    await opening;
    expect(heard).toMatchObject([{ name: 'TimeoutError' }]);
    come();
    await open('2000', opens, opens);
    expect([lead.mock.calls, heard[1]]).toEqual([[], 'opened']);
  } finally {
    vi.useRealTimers();
  }
});
