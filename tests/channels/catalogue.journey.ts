import { join } from 'node:path';
import { expect, test } from 'vitest';
import { requests } from '../../app/src/shared/channels.ts';
import { readyConversations } from '../../practice-platform/index.ts';
import { withTestCanvas } from '../support/canvas.ts';
import { openHands } from '../support/hands.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { callTheOthers, callThosePassedOn, signIn } from '../support/plausible-calls.ts';
import { bridgeOf } from '../support/practice-app.ts';

/**
 * Calls that this test leaves out. Some end the session or the app. The `switching` calls need an application to
 * capture, which only the tests in `tests/switching` start.
 */
const neverCalled = [/^(disconnect|quit|updateApply|updateNow)$/, /^switching\./];

/** The names of all calls, such as "listTasks" or "screen.api". */
const members = Object.entries(requests).flatMap(([name, row]) =>
  'channel' in row ? name : Object.keys(row).map((inner) => `${name}.${inner}`),
);

test(
  'each call of the bridge has an answer, and one that is passed on makes a single valid request',
  { timeout: 180_000 },
  async () => {
    // The session exists in the main process alone: the window stays at its sign-in form and makes no calls itself.
    const app = await openApp({
      signedOut: true,
      env: { QV_DESKTOP_WATCH_MS: '600000', ...withTestCanvas() },
    });
    const { platform } = app;
    expect(app.unanswered, 'These channels stand in the table, and nothing answers them').toEqual([]);
    const called = new Set<string>();
    const received = () =>
      platform.requests().filter(({ path }) => !/^\/api\/desktop\/(actions|devices)\//.test(path));
    const watching = (check?: (member: string, made: string[]) => void) =>
      bridgeOf(app.page, async (member, call) => {
        called.add(member);
        const before = received().length;
        const answer = await call().catch((failure: Error) => expect.fail(`${member}: ${failure.message}`));
        check?.(
          member,
          received()
            .slice(before)
            .map(({ method, path }) => `${method} ${path}`),
        );
        expect(answer ?? {}, member).not.toHaveProperty('unsupported');
        return answer;
      });

    await app.page.locator('#auth-card').waitFor();
    const firstBeats = [await app.listen('onAttentionChanged'), await app.listen('onBusinessesWaiting')];
    await signIn(watching());
    for (const heard of firstBeats) await expect.poll<Promise<unknown[]>>(heard).not.toEqual([]);
    app.computer.changeSettings({ realtime_origin: platform.address });

    await callThosePassedOn(
      watching((member, made) => expect(made, member).toHaveLength(1)),
      app,
    );
    await callTheOthers(watching(), app);

    const addresses = platform
      .requests()
      .map(({ path, query }) => `${decodeURIComponent(path)}?${Object.values(query)}`);
    expect(addresses.filter((address) => /undefined|\bnull\b|\[object|\/\/|\/\?/.test(address))).toEqual([]);
    expect(platform.unknownRoutes()).toEqual([]);
    const uncalled = members.filter(
      (member) => !called.has(member) && !neverCalled.some((names) => names.test(member)),
    );
    expect(uncalled.join(' '), `plausible-calls.ts lacks: ${uncalled.join(' ')}`).toBe('');
  },
);

test('with an older platform, the lists it doesn’t know are empty; a record that is gone still fails', async () => {
  const { qv2, platform } = await sharedApp();
  const { agentId, conversationId } = readyConversations.of120;
  await expect(qv2.rewindConversation(agentId, conversationId, 'gone')).rejects.toThrow(
    'Message not found [qv:404:]',
  );

  const unsupported = true;
  for (const status of [404, 405]) {
    platform.answer('* /api/agents/{rest*}', { status });
    expect(await qv2.searchAllConversations('rye')).toEqual({ hits: [], unsupported });
    expect(await qv2.archivedConversations()).toEqual({ conversations: [], unsupported });
    expect(await qv2.sidebarGroups()).toEqual({ groups: [], unsupported });
    expect(await qv2.liveDelegations()).toEqual({ delegations: [], unsupported });
    expect(await qv2.rewindConversation(agentId, conversationId, 'any')).toEqual({ unsupported });
    await expect(qv2.listTasks(agentId)).rejects.toThrow(`[qv:${status}:]`);
  }
  await expect(qv2.attention()).rejects.toThrow('[qv:405:]');
  platform.answer('* /api/agents/{rest*}', { status: 404 });
  expect(await qv2.searchConversations(agentId, 'rye')).toEqual({ hits: [], unsupported });
  expect(await qv2.attention()).toEqual({ requests: [], questions: [], unsupported });
});

test('apps stay listed without their pictures and in the business they were asked in; only links and shares open', async () => {
  const { qv2, platform, computer } = await sharedApp();

  // the app has to wait for a token before it can request the list of apps, and the owner opens another business
  // meanwhile
  const token = 'GET /api/auth/session-token';
  platform.answer(token, { delay: 1500, times: 1 });
  const listing = qv2.listApps();
  await expect.poll(() => platform.requests(token)).toHaveLength(1);
  await qv2.businessSelect('business-garden');
  expect((await qv2.upcomingTasks()).tasks?.[0]).toMatchObject({ agent_name: 'Ruth' });
  expect(await listing).toHaveLength(3);
  expect(platform.requests('GET /api/apps')).toMatchObject([{ businessId: 'business-bakery' }]);

  void qv2.appThumbnail('stalled').catch(() => {}); // this picture never arrives, and mustn't delay the others
  const pictures = await Promise.all(
    ['app-orders', '4mib', 'drawing', 'elsewhere'].map((id) => qv2.appThumbnail(id)),
  );
  expect(pictures).toEqual([
    { status: 'ok', data_url: expect.stringMatching(/^data:image\/png;base64,iVBOR/) },
    { status: 'unavailable' },
    { status: 'refused' },
    { status: 'unavailable' },
  ]);
  expect(platform.requests().filter(({ second }) => second)).toEqual([]);

  const link = 'https://mill.example/?ref=a&b';
  for (const address of [
    'file:///etc/passwd',
    'mailto:a@b.example',
    'javascript:1',
    ' https://mill.example',
  ]) {
    expect(await qv2.openExternal(address)).toEqual({
      ok: false,
      error: 'only http(s) links open outside the app',
    });
    expect(await qv2.openShare('email', 'Try it', address)).toBe(false);
  }
  expect([
    await qv2.openShare('x', 'Try it', 'http://mill.example'),
    await qv2.openShare('fax', 'Try it', link),
  ]).toEqual([false, false]);
  expect(await qv2.openExternal('HTTPS://mill.example/')).toEqual({ ok: true });
  for (const target of ['whatsapp', 'email', 'linkedin', 'x']) {
    expect(await qv2.openShare(target, 'Try it', link, 'Tea & cake')).toBe(true);
  }
  const message = { to: 'lia@cafe.example?cc=all@mill.example', subject: 'To sign', body: 'Here:\n' + link };
  expect(await qv2.shareMessage('email', message)).toBe(true);
  expect(await qv2.shareMessage('whatsapp', message)).toBe(true);
  expect(await qv2.shareMessage('x', message)).toBe(false);
  const shared = encodeURIComponent(link);
  expect(computer.opened()).toEqual([
    'https://mill.example/',
    `https://api.whatsapp.com/send?text=Try%20it%20${shared}`,
    `mailto:?subject=Tea%20%26%20cake&body=Try%20it%20${shared}`,
    `https://www.linkedin.com/sharing/share-offsite/?url=${shared}`,
    `https://x.com/intent/post?text=Try%20it%20${shared}`,
    `mailto:lia@cafe.example%3Fcc%3Dall@mill.example?subject=To%20sign&body=Here%3A%0A${shared}`,
    `https://api.whatsapp.com/send?text=Here%3A%0A${shared}`,
  ]);
});

test('switching the command guard applies to the next action, and the platform hears of each change once', async () => {
  const app = await openHands();
  const { qv2, platform } = app;
  const heartbeats = () => platform.requests('POST /api/desktop/devices/{id}/heartbeat');
  await expect.poll(() => platform.requests('GET /api/desktop/actions/pending')).not.toEqual([]);
  const before = heartbeats().length;
  const heard = await app.listen('onPermissionsChanged');
  const policy = await qv2.permissionsSetMode('bypass');
  const command = `rm -rf ${join(app.computer.home, 'old-orders')}`;

  await qv2.setFeature('command_guard', false);
  expect(await app.ask('run_command', { command }).report()).toMatchObject({ status: 'completed' });
  await qv2.setFeature('command_guard', true);
  const guarded = app.ask('run_command', { command });
  await (await app.card('old-orders')).press('Deny');
  expect(await guarded.report()).toMatchObject({ status: 'denied' });

  await expect.poll(heartbeats).toHaveLength(before + 3);
  expect(await heard()).toEqual([policy, policy, policy]);
  expect((await qv2.featuresList()).features).toContainEqual(
    expect.objectContaining({ name: 'command_guard', enabled: true, decided_by: 'owner' }),
  );
});
