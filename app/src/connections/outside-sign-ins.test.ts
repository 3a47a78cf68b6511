import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openChannels } from '../../../tests/support/open-channels.ts';
import { withBusiness } from '../platform/business-scope.ts';
import type { OAuthAttempt } from '../shared/records/connection.ts';
import { makeOutsideSignIns } from './outside-sign-ins.ts';

const READ = 'GET /api/connections/instances';
const never = 60_000;
const usualTimes = { betweenChecks: 5, forOneCheck: never, untilDeadline: never, heldAfterwards: never };

async function openSignIns(times: Partial<typeof usualTimes> = {}) {
  const { platform, shell } = await openChannels();
  const sent: OAuthAttempt[] = [];
  const signIns = makeOutsideSignIns((view) => sent.push(view), { ...usualTimes, ...times });
  onTestFinished(signIns.clearAll);
  const reads = () => platform.requests(READ).length;
  return {
    ...signIns,
    platform,
    desktop: shell.desktop,
    sent,
    statuses: () => sent.map(({ status }) => status),
    reads,
    async moreReads(count: number) {
      const wanted = reads() + count;
      await expect.poll(reads).toBeGreaterThanOrEqual(wanted);
    },
  };
}

test.each([
  [' Calendar ', 'calendar', 'GET /api/connections/oauth/calendar/start'],
  ['gmail_composio', 'gmail_composio', 'POST /api/connections/gmail/connect'],
  ['composio:notes', 'composio:notes', 'POST /api/connections/apps/notes/connect'],
  ['composio_notes', 'composio:notes', 'POST /api/connections/apps/notes/connect'],
])('"%s" is proven by the first account that is new', async (given, provider, start) => {
  const { startOAuth, platform, sent, statuses, moreReads } = await openSignIns();
  expect(await startOAuth({ provider: given })).toMatchObject({ provider, status: 'waiting' });
  expect(platform.requests(start)).toHaveLength(1);
  await moreReads(2);
  expect(statuses()).toEqual(['waiting']);

  const id = platform.addAccount(provider, 'First');
  platform.addAccount(provider, 'Second');
  await expect
    .poll(() => sent.slice(1))
    .toMatchObject([{ status: 'connected', instance_id: id, label: 'First' }]);
});

test("the flag of the whole account proves it only by turning on, and another provider's account never", async () => {
  const { startOAuth, checkOAuth, platform } = await openSignIns({ betweenChecks: never });
  const first = await startOAuth({ provider: 'drive' });
  platform.addAccount('drive');
  expect(await checkOAuth(first.attempt_id)).toMatchObject({
    status: 'connected',
    instance_id: '',
    label: 'drive',
  });

  const second = await startOAuth({ provider: 'drive' });
  expect(await checkOAuth(second.attempt_id)).toEqual(second);
  platform.answer(READ, { body: { instances: [{ id: 'new', provider: 'shop' }] } });
  expect(await checkOAuth(second.attempt_id)).toEqual(second);
});

test('a check reads in the business of the start', async () => {
  const { startOAuth, checkOAuth, platform } = await openSignIns({ betweenChecks: never });
  const { attempt_id } = await withBusiness('business-bakery', () =>
    startOAuth({ provider: 'shop', input: 'a&b' }),
  );
  await withBusiness('business-garden', () => checkOAuth(attempt_id));
  expect(platform.requests().map(({ businessId, query }) => [businessId, query])).toEqual([
    ['business-bakery', { provider: 'shop' }],
    ['business-bakery', { input: 'a&b' }],
    ['business-bakery', { provider: 'shop' }],
  ]);
});

test('nothing opens without a provider, the accounts of before and an https address', async () => {
  const { startOAuth, listOAuth, platform, desktop } = await openSignIns();
  await expect(startOAuth({ provider: ' ' })).rejects.toThrow('provider is required');
  platform.answer(READ, { status: 500, times: 1 });
  await expect(startOAuth({ provider: 'shop' })).rejects.toMatchObject({ status: 500 });
  platform.answer('GET /api/connections/oauth/shop/start', { body: { auth_url: 'http://shop.example' } });
  await expect(startOAuth({ provider: 'shop' })).rejects.toThrow('the server returned no https auth_url');
  expect([listOAuth(), desktop.openedAddresses]).toEqual([[], []]);
});

test('a browser that does not open, and a cancel while it opens, end it without a poll', async () => {
  const { startOAuth, cancelOAuth, listOAuth, desktop, statuses, reads } = await openSignIns();
  const opening = vi.spyOn(desktop, 'openAddress').mockRejectedValueOnce(new Error('No browser'));
  expect(await startOAuth({ provider: 'shop' })).toMatchObject({
    status: 'open_failed',
    error: 'No browser',
  });
  opening.mockImplementationOnce(async () => void cancelOAuth(listOAuth()[1]!.attempt_id));
  expect(await startOAuth({ provider: 'shop' })).toMatchObject({ status: 'cancelled' });
  await pause(50);
  expect([statuses(), reads()]).toEqual([['open_failed', 'cancelled'], 2]);
});

test('only a read that succeeds ends it by time; a dead connection is a failed read; later it is forgotten', async () => {
  const times = { untilDeadline: -1, forOneCheck: 200, heldAfterwards: 20 };
  const { startOAuth, checkOAuth, cancelOAuth, listOAuth, platform, statuses, moreReads } =
    await openSignIns(times);
  const { attempt_id } = await startOAuth({ provider: 'shop' });
  const answerAgain = platform.answer(READ, { never: true });
  await moreReads(2);
  expect(await checkOAuth(attempt_id)).toMatchObject({
    status: 'waiting',
    check_error: expect.stringMatching(/time/),
  });
  expect(statuses()).toEqual(['waiting']);

  answerAgain();
  await expect.poll(listOAuth).toEqual([]);
  expect(statuses()).toEqual(['waiting', 'timeout']);
  expect([await checkOAuth(attempt_id), cancelOAuth(attempt_id)]).toEqual([
    { status: 'unknown' },
    { status: 'unknown' },
  ]);
});

test('the first ending stands', async () => {
  const { startOAuth, checkOAuth, cancelOAuth, platform, statuses } = await openSignIns({
    betweenChecks: never,
  });
  const cancelled = (await startOAuth({ provider: 'shop' })).attempt_id;
  const proven = (await startOAuth({ provider: 'shop' })).attempt_id;
  platform.addAccount('shop');

  const checking = checkOAuth(cancelled);
  const view = cancelOAuth(cancelled);
  expect(await checking).toEqual(view);
  await Promise.all([checkOAuth(proven), checkOAuth(proven)]);
  expect(statuses()).toEqual(['waiting', 'waiting', 'cancelled', 'connected']);
  expect(cancelOAuth(proven)).toMatchObject({ status: 'connected' });
});

test('after a sign-out a start that was under way opens nothing, and none begins before the next sign-in', async () => {
  const { startOAuth, clearAll, open, listOAuth, platform, desktop, sent, moreReads } = await openSignIns();
  platform.answer(READ, { never: true, times: 1 });
  const starting = startOAuth({ provider: 'shop' });
  await moreReads(1);
  clearAll();
  expect(await starting).toMatchObject({ status: 'cancelled' });
  expect(await startOAuth({ provider: 'shop' })).toMatchObject({ status: 'cancelled' });
  expect([sent, listOAuth(), desktop.openedAddresses, platform.requests().length]).toEqual([[], [], [], 1]);

  open();
  expect(await startOAuth({ provider: 'shop' })).toMatchObject({ status: 'waiting' });
});
