import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MINUTE_MS } from '../../../../shared/durations.ts';
import type { ScreenContext } from '../../host/index.ts';
import { lifeOf } from '../../host/life.ts';
import { rememberedAnswers } from '../../host/remembered-answers.ts';
import { openHub, type Ways } from '../hub.ts';
import { connecting } from './connecting.ts';

const { openExternal } = vi.hoisted(() => ({ openExternal: vi.fn() }));
vi.mock('../../../shared/qv2.ts', () => ({ qv2: { openExternal } }));
vi.stubGlobal('document', { hidden: false });
beforeEach(() => {
  vi.useFakeTimers();
  openExternal.mockReset().mockResolvedValue({ ok: true });
});
afterEach(() => void vi.useRealTimers());

const account = (account_id: string, platform: string, status = 'connected') => ({
  account_id,
  platform,
  status,
});

/** Opens the sheet that connects accounts, with these answers of the platform. One Instagram account has expired. */
async function open(answers: Record<string, unknown> = {}) {
  const accounts = [account('olive', 'instagram'), account('lost', 'instagram', 'expired')];
  const asked: string[] = [];
  async function ask(path: string) {
    asked.push(path.split('/').slice(-2).join('/'));
    const answer = answers[asked.at(-1)!];
    if (answer instanceof Error) throw answer;
    if (path.endsWith('/accounts')) return { accounts: [...accounts], slots: {} };
    return answer ?? { url: 'https://sign.in', state: 'kept' };
  }
  const { signal } = new AbortController();
  const whose = { owner: 'dana', business: 'bakery', name: 'social' } as const;
  const ctx = {
    ...lifeOf(signal),
    ...rememberedAnswers(whose, signal),
    ...{ signal, get: ask, api: (_method: string, path: string) => ask(path) },
  } as unknown as ScreenContext;
  const sheet = connecting(ctx, openHub(ctx, {} as Ways), () => {});
  await sheet.read();
  asked.length = 0;
  const count = (what: string) => asked.filter((one) => one === what).length;
  return { ...sheet, accounts, count, pass: (ms: number) => vi.advanceTimersByTimeAsync(ms) };
}

test.each([
  { arrives: account('new', 'tiktok'), isIt: false },
  { arrives: account('new', 'instagram'), isIt: true },
  { arrives: account('lost', 'instagram'), isIt: true },
])('a sign-in to Instagram ends with $arrives: $isIt', async ({ arrives, isIt }) => {
  const { connect, accounts, pass, state } = await open();
  await connect('instagram');
  accounts.splice(1, 1, arrives);
  await pass(3000);
  expect([state.note, state.busyWith]).toEqual(isIt ? ['Account connected', ''] : ['', 'instagram']);
});

test('the owner’s return frees the sheet once they have really been away, and the sign-in is still watched', async () => {
  const { connect, accounts, returned, pass, state } = await open();
  await connect('instagram');
  await pass(1000);
  returned();
  expect(state.busyWith).toBe('instagram');
  await pass(1000);
  returned();
  expect(state.busyWith).toBe('');
  accounts.push(account('new', 'instagram'));
  await pass(3000);
  expect(state.note).toBe('Account connected');
});

test.each([
  { name: 'kept', handsBack: 1 },
  { name: '', handsBack: 0 },
])('after a quarter of an hour a sign-in named "$name" is given up', async ({ name, handsBack }) => {
  const { connect, pass, state, count } = await open({
    'oauth/url': { url: 'https://sign.in', state: name },
  });
  await connect('instagram');
  await pass(15 * MINUTE_MS);
  expect(state.busyWith).toBe('instagram');
  await pass(6000);
  expect([state.busyWith, count('oauth/cancel')]).toEqual(['', handsBack]);
});

test('a browser that stays shut leaves its address to the owner’s own press', async () => {
  const { connect, openByHand, state } = await open();
  openExternal.mockResolvedValueOnce({ ok: false });
  await connect('instagram');
  expect([state.busyWith, state.blocked?.address]).toEqual(['', 'https://sign.in']);
  await openByHand();
  expect([state.busyWith, state.blocked]).toEqual(['instagram', undefined]);
});

test('without a free place one is bought: the accounts are read five more times after the return', async () => {
  const { connect, buySlot, isBusy, returned, pass, state, count } = await open({
    'oauth/url': new Error('Full [qv:402:]'),
    'slots/checkout': { checkout_url: 'https://pay.here' },
  });
  await connect('instagram');
  expect(state).toMatchObject({ busyWith: '', trouble: 'Every account slot is taken.' });
  await buySlot();
  expect(isBusy()).toBe(true);
  const before = count('content/accounts');
  returned();
  expect(isBusy()).toBe(false);
  await pass(20_000);
  expect(count('content/accounts') - before).toBe(6);

  // the owner returns before the browser has confirmed that the page is open
  openExternal.mockImplementationOnce(async () => (returned(), { ok: true }));
  await buySlot();
  expect(isBusy()).toBe(false);

  await buySlot();
  await pass(10 * MINUTE_MS + 6000);
  expect(isBusy()).toBe(false);

  openExternal.mockResolvedValueOnce({ ok: false });
  await buySlot();
  expect([isBusy(), state.trouble]).toEqual([false, 'Something went wrong. Please try again.']);
});
