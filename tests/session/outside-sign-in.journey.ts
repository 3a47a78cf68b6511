import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { gate } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';

const READ = 'GET /api/connections/instances';
/** A little longer than the app waits before it reads the accounts again. */
const ONE_POLL = 3500;

/** Finishes a sign-in on the practice platform's control page. */
async function finishSignIn({ platform }: Journey, provider: string, given: string) {
  const controlPage = await (await fetch(platform.address)).text();
  const [, id = ''] = controlPage.split(`<b>${provider}</b>`)[1]?.match(/name="id" value="([^"]+)"/) ?? [];
  const body = new URLSearchParams({ id, given });
  await fetch(`${platform.address}/control/finish-errand`, { method: 'POST', body });
}

test('a sign-in counts only once a new account appears; it is shared with the agent that asked, and a sign-out cancels an open one', async () => {
  const app = await sharedApp();
  const { platform, computer, qv2 } = app;
  const states = await app.listen('onOAuthState');
  const place = { agentId: 'agent-ben', conversationId: 'talk' };
  const requestId = platform.addWaiting({ type: 'access', text: 'Calendar', ...place });

  const attempt = await qv2.oauthStart({ provider: 'calendar', requestId, ...place });
  expect(attempt).toMatchObject({ status: 'waiting', request_id: requestId, agent_id: 'agent-ben' });
  expect(computer.opened()).toEqual(['https://sign-in.practice.example/calendar']);
  // the sign-in hasn't succeeded yet: the calendar that was connected before doesn't count
  expect(await qv2.oauthCheck(attempt.attempt_id)).toEqual(attempt);

  const comeBack = platform.goAway();
  await pause(ONE_POLL);
  expect(await qv2.oauthCheck(attempt.attempt_id)).toEqual({ ...attempt, check_error: expect.any(String) });
  comeBack();
  expect(await states()).toEqual([attempt]);

  await finishSignIn(app, 'calendar', 'Deliveries');
  await expect.poll(states).toHaveLength(2);
  const { requests } = await qv2.listRequests('agent-maya', 'talk');
  const added = requests[0]?.available_instances.find(({ label }) => label === 'Deliveries')?.id ?? '';
  expect(await states()).toEqual([
    attempt,
    { ...attempt, status: 'connected', instance_id: added, label: 'Deliveries' },
  ]);
  await qv2.grantRequest('agent-ben', requestId, added);
  expect(await qv2.instanceGrants(added)).toMatchObject({ agent_ids: ['agent-ben'] });

  await qv2.connectOauth('composio:boards');
  const loadedAnew = app.page.waitForEvent('load');
  await app.page.evaluate('void qv2.disconnect()');
  await loadedAnew;
  const statesAfterwards = await app.listen('onOAuthState');
  const reads = platform.requests(READ).length;
  platform.addAccount('composio:boards');
  await pause(ONE_POLL);
  expect(platform.requests(READ)).toHaveLength(reads);
  expect([await statesAfterwards(), await qv2.oauthList()]).toEqual([[], []]);
});

test('services are still listed if some sources fail, and two settings changed at once are both saved', async () => {
  const { platform, qv2 } = await sharedApp();
  const switchOff = (source: string) =>
    platform.answer(`GET /api/connections/${source}`, { status: 503, body: { detail: `No ${source} now` } });
  const whole = await qv2.listConnectors();
  switchOff('apps');
  const { connectors, incomplete } = await qv2.listConnectors();
  expect([whole.incomplete, incomplete]).toEqual([false, true]);
  const others = whole.connectors.filter(({ provider }) => !provider.startsWith('composio:'));
  const listed = (one: { provider: string }) => others.some(({ provider }) => provider === one.provider);
  expect(connectors.filter(listed)).toHaveLength(others.length);
  expect(connectors.filter((one) => !listed(one))).toMatchObject([
    { provider: 'composio:notes', oauth_available: false, instances: [{ id: 'connection-notes' }] },
  ]);
  ['instances', 'imap/presets', 'connectors'].forEach(switchOff);
  await expect(qv2.listConnectors()).rejects.toThrow('No connectors now [qv:503:]');

  platform.answer('PUT /api/agents/approval-notify-prefs', { delay: 200, times: 1 });
  const choices = { channels: ['whatsapp'], email: 'dana@home.example' };
  await Promise.all([
    qv2.settingsSetNotify({ channels: choices.channels }),
    qv2.settingsSetNotify({ email: choices.email }),
  ]);
  expect(await qv2.settingsNotify()).toMatchObject(choices);
});

test('each call is made with the session, for the business it was asked in', async () => {
  const { platform, qv2 } = await sharedApp();
  const [granted = '', dismissed = ''] = ['Calendar', 'Drive'].map((text) =>
    platform.addWaiting({ type: 'access', agentId: 'agent-ben', text }),
  );
  const routes = [
    '* /api/connections/{rest*}',
    'GET /api/agents/{agent}/action-requests',
    'POST /api/agents/{agent}/action-requests/{rest*}',
    ...['profile', 'usage', 'data-export'].map((name) => `* /api/auth/${name}`),
    ...['approval-notify-prefs', 'identity-settings', 'auto-approve-rules'].map(
      (name) => `* /api/agents/${name}`,
    ),
  ];
  const received = () => routes.flatMap((route) => platform.requests(route));
  const late = gate();
  for (const route of routes) platform.answer(route, { until: late.opened });

  const calls: [answer: Promise<unknown>, expected: unknown][] = [
    [qv2.listRequests('agent-maya'), { requests: [] }],
    [qv2.grantRequest('agent-ben', granted), { continuation: { queued: false } }],
    [qv2.dismissRequest('agent-ben', dismissed), { continuation: { queued: false } }],
    [qv2.listConnectors(), { incomplete: false }],
    [
      qv2.connectMcp({ url: 'http://nas.local', label: 'Stock' }),
      { instance: { label: 'Stock' }, tool_count: 3 },
    ],
    [qv2.instanceGrants('connection-orders'), { agent_ids: ['agent-maya'] }],
    [qv2.setInstanceGrants('connection-calendar', ['agent-noa']), { agent_ids: ['agent-noa'] }],
    [qv2.deleteInstance('connection-notes'), { ok: true }],
    [
      qv2.connectOauth('shop', 'bakery').then(({ attempt_id }) => qv2.oauthCancel(attempt_id)),
      { status: 'cancelled' },
    ],
    [qv2.settingsProfile(), { email: 'dana@practice.example', provider: 'email', hasPassword: true }],
    [qv2.settingsSetName(' Dana L. '), { name: 'Dana L.' }],
    [qv2.settingsUsage(), { planLabel: 'Business', used: 1840 }],
    [qv2.settingsSetDesktopNotify(false), false],
    [qv2.settingsNotify(), { emailDefault: 'dana@practice.example', desktop: false }],
    [qv2.settingsSetNotify({ channels: [] }), { channels: [], email: '' }],
    [qv2.settingsIdentity(), { emailDomain: expect.stringContaining('.practice.example') }],
    [qv2.settingsSetIdentity('Olive'), { companyName: 'Olive' }],
    [qv2.settingsAutoApprove(), expect.arrayContaining([expect.objectContaining({ tool: 'calendar.add' })])],
    [qv2.settingsAddAutoApprove({ tool: 'files.read', scope: 'all' }), true],
    [qv2.settingsRemoveAutoApprove({ tool: 'email.send', scope: 'agent', agentId: 'agent-ben' }), true],
    [qv2.settingsExports(), expect.any(Array)],
    [qv2.settingsStartExport(), { status: 'queued' }],
  ];
  // One call makes four requests, and one makes none, since its setting stays on this computer.
  await expect.poll(received).toHaveLength(calls.length + 3 - 1);
  await qv2.businessSelect('business-garden');
  late.open();

  const answers = await Promise.all(calls.map(([answer]) => answer));
  expect(answers).toMatchObject(calls.map(([, expected]) => expected));
  const ofTheOwner = /profile|data-export/; // paths of requests about the owner, which name no business
  const businessOf = (path: string) => (ofTheOwner.test(path) ? undefined : 'business-bakery');
  const expected = received().map(({ path }) => ({ cookie: true, businessId: businessOf(path) }));
  expect(received()).toMatchObject(expected);
  expect((await qv2.settingsAutoApprove()).map(({ tool }) => tool)).toEqual(['calendar.add', 'files.read']);
  const readable = JSON.stringify([answers, await qv2.oauthList()]);
  expect(readable).not.toContain(platform.sessionToken('dana@practice.example'));
});
