import { expect, test, vi } from 'vitest';
import type { ScreenContext } from './context.ts';
import { lifeOf } from './life.ts';
import { acrossBusinesses, openOrder } from './open-order.ts';
import { refreshes } from './refreshing.ts';
import { rememberedAnswers } from './remembered-answers.ts';
import { askAboutWork, mayDropWork, mayRebuildScreens, type AtStake } from '../../shared/unsaved-work.ts';

const { shownInItsPlace } = vi.hoisted(() => ({ shownInItsPlace: vi.fn() }));
vi.mock('../../controls/late-failures.ts', () => ({ shownInItsPlace }));

const partFailed = vi.fn();

function visit(key: string, business = 'bakery', scope = (ctx: ScreenContext) => ctx, isOnlyHere?: boolean) {
  const leaving = new AbortController();
  const { signal } = leaving;
  const heard: unknown[] = [];
  const whose = { owner: 'dana', business, name: 'voice' } as const;
  const ground = {
    signal,
    partFailed,
    title: () => 'Voice studio',
    ...lifeOf(signal),
    ...rememberedAnswers(whose, signal),
  };
  const ctx = ground as unknown as ScreenContext;
  const order = openOrder<string>(scope(ctx), key, {
    isOnlyHere,
    changed() {},
    done: (answer) => void heard.push(answer),
    failed: (failure) => void heard.push(failure),
  });
  return { order, heard, leave: () => leaving.abort() };
}

test.each(['stays', 'is back before its end', 'is back after its end'])(
  'an order is placed once and its answer shown once when the owner %s',
  async (how) => {
    const first = visit(how);
    let arrive = (_: string) => {};
    const work = vi.fn(() => new Promise<string>((resolve) => (arrive = resolve)));
    const placed = first.order.place(work);
    const isLeft = how !== 'stays';
    if (isLeft) first.leave();
    let now = how === 'is back before its end' ? visit(how) : first;
    expect(now.order.isUnderWay()).toBe(true);
    await now.order.place(work);
    expect(work).toHaveBeenCalledTimes(1);

    const readAgain = vi.fn();
    const stop = refreshes.add(readAgain);
    arrive('speech');
    await placed;
    stop();
    expect(readAgain).toHaveBeenCalledTimes(how === 'is back before its end' ? 1 : 0);
    if (how === 'is back after its end') now = visit(how);
    await vi.waitFor(() => expect(now.heard).toEqual(['speech']));
    if (isLeft) expect(first.heard).toEqual([]);
    expect(now.order.isUnderWay()).toBe(false);
    now.leave();
    const later = visit(how);
    await new Promise((resolve) => setTimeout(resolve, 5));
    expect(later.heard).toEqual([]);
  },
);

test('each thing is ordered separately, and results that arrive after leaving are given to the next visit', async () => {
  const first = visit('secrets');
  const placed = ['till', 'archive'].map((of) => first.order.place(async () => `secret of ${of}`, of));
  first.leave();
  await Promise.all(placed);
  const { heard } = visit('secrets');
  await vi.waitFor(() => expect(heard).toEqual(['secret of till', 'secret of archive']));
});

test('a failure is shown by the open visit, or by the window if there is none', async () => {
  for (const isBack of [true, false]) {
    for (const told of [shownInItsPlace, partFailed]) told.mockClear();
    const first = visit('failing');
    let refuse = (_: string) => {};
    const placed = first.order.place(() => new Promise((_, reject) => (refuse = reject)));
    first.leave();
    const next = isBack ? visit('failing') : undefined;
    refuse('no credits');
    await placed;
    expect([shownInItsPlace, partFailed].map(({ mock }) => mock.calls.length)).toEqual(
      isBack ? [1, 0] : [0, 1],
    );
    expect([first.heard, next?.heard]).toEqual([[], isBack ? ['no credits'] : undefined]);
    next?.leave();
  }
});

test.each([
  ['a speech', (ctx: ScreenContext) => ctx, []],
  ['a key of the account', acrossBusinesses, ['done']],
])('%s comes where it belongs when another business was opened meanwhile', async (key, scope, heard) => {
  const first = visit(key, 'bakery', scope);
  let arrive = (_: string) => {};
  const placed = first.order.place(() => new Promise<string>((resolve) => (arrive = resolve)));
  first.leave();
  const next = visit(key, 'garden', scope);
  arrive('done');
  await placed;
  expect(next.heard).toEqual(heard);
});

test('closing the window asks about results that are stored nowhere else, until the owner has them', async () => {
  const asked = vi.fn(async (_: AtStake) => false);
  askAboutWork(asked);
  const first = visit('only here', 'bakery', undefined, true);
  let arrive = (_: string) => {};
  const placed = first.order.place(() => new Promise((resolve) => (arrive = resolve)));
  expect([await mayDropWork(), await mayRebuildScreens()]).toEqual([false, true]);
  expect(asked.mock.calls).toEqual([[{ unsaved: [], running: [], coming: ['Voice studio'], uncopied: [] }]]);

  first.leave();
  arrive('speech');
  await placed;
  expect(await mayDropWork()).toBe(false);
  const { heard } = visit('only here', 'bakery', undefined, true);
  await vi.waitFor(() => expect(heard).toEqual(['speech']));
  expect(await mayDropWork()).toBe(true);

  const film = visit('kept by the platform');
  const made = film.order.place(() => new Promise((resolve) => (arrive = resolve)));
  expect(await mayDropWork()).toBe(true);
  arrive('film');
  await made;
});
