import { expect, test, vi } from 'vitest';
import type { ScreenContext } from './context.ts';
import { lifeOf } from './life.ts';
import { paymentPage } from './payment-page.ts';
import { rememberedAnswers } from './remembered-answers.ts';

const toast = vi.fn();

function visit(business = 'bakery') {
  const leaving = new AbortController();
  const { signal } = leaving;
  const whose = { owner: 'dana', business, name: 'upgrade' } as const;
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

test.each(['bakery', 'garden'])(
  'who left while a payment page was opening, and is back in the %s, opens no second one for another pack',
  async (business) => {
    toast.mockClear();
    let open = () => {};
    const first = visit();
    const opening = first.open('500', () => new Promise((resolve) => (open = resolve)));
    first.leave();
    const next = visit(business);
    expect([next.isOpening(), next.isOpening('500'), next.isOpening('2000')]).toEqual([true, true, false]);
    const lead = vi.fn(async () => {});
    await next.open('2000', lead);
    expect(lead).not.toHaveBeenCalled();
    expect(toast).toHaveBeenCalledTimes(1);

    open();
    await opening;
    expect([first.heard, next.heard, next.isOpening()]).toEqual([[], ['opened'], false]);
    await next.open('2000', lead);
    expect(lead).toHaveBeenCalledTimes(1);
    next.leave();
  },
);

test('nothing is said of a page that opened while the owner was elsewhere, nor of one that had no need to', async () => {
  const first = visit();
  const opening = first.open('500', async () => {});
  first.leave();
  await opening;
  const later = visit();
  await later.open('500', async () => false);
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect([first.heard, later.heard]).toEqual([[], []]);
  await later.open('500', () => Promise.reject('no browser'));
  expect(later.heard).toEqual(['no browser']);
  later.leave();
});
