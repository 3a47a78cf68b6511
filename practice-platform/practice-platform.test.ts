import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { startReceiver } from '../tests/support/webhook-receiver.ts';
import { practiceAccounts, startPracticePlatform, type PracticePlatform } from './index.ts';

let platform: PracticePlatform;
let cookie: string;

beforeEach(async () => {
  platform = await startPracticePlatform();
  cookie = `qve2_session=${platform.sessionToken(practiceAccounts[0]!.email)}`;
});
afterEach(() => platform.stop());

function send(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
  return fetch(platform.address + path, {
    method,
    headers: { cookie, 'content-type': 'application/json', ...headers },
    body: body === undefined ? undefined : JSON.stringify(body),
    redirect: 'manual',
  });
}

async function call(method: string, path: string, body?: unknown, headers?: Record<string, string>) {
  const response = await send(method, path, body, headers);
  if (!response.ok) throw new Error(`${method} ${path} answered ${response.status}`);
  return response.json();
}

async function startRun(agent: string, message: string, metadata = {}) {
  const { conversation, run_id } = await call('POST', `/api/agents/${agent}/chat/start`, {
    message,
    metadata,
  });
  const run = `/api/agents/${agent}/runs/${run_id}`;
  return { run, messages: `/api/agents/${agent}/conversations/${conversation.id}/messages` };
}

interface RunEvent {
  id: string;
  event_type: string;
  message: string;
  metadata: { sequence?: number };
}

/** Reads events until the platform closes the stream. */
async function follow(run: string, afterId = ''): Promise<RunEvent[]> {
  const stream = await send('GET', `${run}/events/stream?after_id=${afterId}&timeout_seconds=10`);
  return [...(await stream.text()).matchAll(/^data: (.+)$/gm)].map(([, data = '']) => JSON.parse(data));
}

test('an agent answers in pieces, and the conversation holds the reply when the run is over', async () => {
  const { run, messages } = await startRun('agent-ben', 'How was the week?');
  expect((await call('GET', messages)).active_run).toBeDefined();

  const events = await follow(run);
  const pieces = events.filter(({ event_type }) => event_type === 'assistant_stream_delta');
  expect(pieces.length).toBeGreaterThan(10);
  expect(pieces.map(({ metadata }) => metadata.sequence)).toEqual(pieces.map((_, index) => index + 1));
  expect(events.at(-1)?.event_type).toBe('run_completed');
  expect(await follow(run, events.at(-3)?.id)).toEqual(events.slice(-2));

  const settled = await call('GET', messages);
  expect(settled.active_run).toBeUndefined();
  expect(settled.messages).toMatchObject([
    { role: 'user', content: 'How was the week?' },
    { role: 'assistant', content: pieces.map(({ message }) => message).join('') },
  ]);
});

const errandKinds = ['clipboard_write', 'open_url'];

test('an agent asks something of the computer and tells what came of it', async () => {
  const handshake = { name: 'Desk', supported_kinds: errandKinds };
  const { device } = await call('POST', '/api/desktop/devices/register', handshake);
  const pending = call('GET', `/api/desktop/actions/pending?device_id=${device.id}&wait_seconds=10`);
  const { run } = await startRun('agent-noa', 'Call the mill', { device_id: device.id });

  const [action] = (await pending).pending;
  expect(action).toMatchObject({
    kind: 'clipboard_write',
    payload: { text: 'Call the mill' },
    agent_name: 'נועה',
  });
  const route = `/api/desktop/actions/${action.id}`;
  const { claim_token } = await call('POST', `${route}/claim`, { device_id: device.id });
  const other = (await call('POST', '/api/desktop/devices/register', {})).device;
  expect((await send('POST', `${route}/claim`, { device_id: other.id })).status).toBe(409);
  expect(await call('GET', `${route}/state`)).toEqual({ live: true });

  const report = { claim_token, status: 'denied', result: null, error: 'the owner declined' };
  await call('POST', `${route}/complete`, report);
  expect((await send('POST', `${route}/complete`, report)).status).toBe(409);

  const [next] = (await call('GET', `/api/desktop/actions/pending?device_id=${device.id}&wait_seconds=10`))
    .pending;
  const won = await call('POST', `/api/desktop/actions/${next.id}/claim`, { device_id: device.id });
  await call('POST', `/api/desktop/actions/${next.id}/complete`, {
    claim_token: won.claim_token,
    status: 'completed',
  });
  const said = (await follow(run)).map(({ message }) => message).join('');
  expect(said).toMatch(/the owner declined.*The page is open/s);
});

test('stopping a run ends its stream and withdraws what it asked for', async () => {
  const { device } = await call('POST', '/api/desktop/devices/register', { supported_kinds: errandKinds });
  const asking = await startRun('agent-noa', 'Call the mill', { device_id: device.id });
  const slow = await startRun('agent-iris', 'Who is the cheapest?');
  const { pending } = await call(
    'GET',
    `/api/desktop/actions/pending?device_id=${device.id}&wait_seconds=10`,
  );

  for (const { run, messages } of [asking, slow]) {
    const events = follow(run);
    await call('POST', `${run}/cancel`, {});
    expect((await events).at(-1)?.event_type).toBe('run_cancelled');
    expect((await call('GET', messages)).active_run).toBeUndefined();
  }
  expect(await call('GET', `/api/desktop/actions/${pending[0].id}/state`)).toEqual({ live: false });
});

test('agents are those of the business in the header, and of no other account', async () => {
  const names = async (business?: string) => {
    const headers = business === undefined ? undefined : { 'x-business-id': business };
    const { agents } = await call('GET', '/api/agents/operations', undefined, headers);
    return agents.map(({ agent }: { agent: { name: string } }) => agent.name);
  };
  expect(await names()).toEqual(['Maya', 'נועה', 'Ben', 'Iris', 'Omar', 'Clara']);
  expect(await names('business-garden')).toEqual(['Ruth', 'Adam', 'Sofia']);
  await expect(names('business-bicycles')).rejects.toThrow('404');
  expect(platform.requests('GET /api/agents/operations').map(({ businessId }) => businessId)).toEqual([
    undefined,
    'business-garden',
    'business-bicycles',
  ]);
});

test('a played answer holds as often as asked, and a delay alone leaves the answer as it is', async () => {
  const status = async () => (await send('GET', '/api/auth/me')).status;
  const takeBack = platform.answer('GET /api/auth/{what}', { status: 503 });
  platform.answer('GET /api/auth/me', { status: 429, times: 1 });
  expect([await status(), await status(), await status()]).toEqual([429, 503, 503]);
  takeBack();

  platform.answer('GET /api/auth/me', { delay: 50 });
  const started = performance.now();
  expect(await status()).toBe(200);
  expect(performance.now() - started).toBeGreaterThan(45);

  platform.expireSession();
  expect(await status()).toBe(401);
});

test('a connection can be cut, and the platform can be away for a while', async () => {
  platform.answer('GET /api/auth/me', { cut: true, times: 1 });
  await expect(send('GET', '/api/auth/me')).rejects.toThrow();
  const comeBack = platform.goAway();
  await expect(send('GET', '/api/auth/me')).rejects.toThrow();
  comeBack();
  expect((await send('GET', '/api/auth/me')).status).toBe(200);
});

test('a reset leaves nothing of what happened, and a computer that polls goes on without a break', async () => {
  const conversations = () => call('GET', '/api/agents/agent-iris/conversations');
  const titles = async () =>
    (await conversations()).conversations.map(({ title }: { title: string }) => title);
  const atStart = await titles();
  const { device } = await call('POST', '/api/desktop/devices/register', { supported_kinds: errandKinds });
  const pending = call('GET', `/api/desktop/actions/pending?device_id=${device.id}&wait_seconds=10`);
  const { run } = await startRun('agent-iris', 'Who is the cheapest?');
  const stream = await send('GET', `${run}/events/stream`);
  platform.answer('GET /api/auth/me', { never: true });
  const held = send('GET', '/api/auth/me');
  await expect.poll(() => platform.requests('GET /api/auth/me')).toHaveLength(1);

  platform.reset();
  await Promise.all([expect(held).rejects.toThrow(), expect(stream.text()).rejects.toThrow()]);
  expect(platform.requests()).toMatchObject([{ path: '/api/desktop/actions/pending', open: true }]);
  expect(await titles()).toEqual(atStart);
  await startRun('agent-noa', 'Call the mill', { device_id: device.id });
  expect((await pending).pending).toMatchObject([{ kind: 'clipboard_write' }]);

  platform.expireSession();
  platform.goAway();
  await expect(send('GET', '/api/auth/me')).rejects.toThrow();
  platform.reset();
  await expect.poll(async () => (await send('GET', '/api/auth/me')).status).toBe(200);
});

test('with a folder a conversation outlives the platform, with what its run had said', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'practice-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  async function restart() {
    await platform.stop();
    platform = await startPracticePlatform({ folder });
  }
  await restart();
  const { messages } = await startRun('agent-ben', '#slow');
  await restart();
  expect(await call('GET', messages)).toMatchObject({
    messages: [{ content: '#slow' }, { content: expect.stringMatching(/^Piece 1\./) }],
  });
});

test('after a restart an answered question stays answered, and an open one still waits', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'practice-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  async function restart() {
    await platform.stop();
    platform = await startPracticePlatform({ folder });
    return platform.addReadyWaiting();
  }
  const { sign, mission } = await restart();
  const answer = { conversation_id: sign.conversationId, message: 'Fresh rye' };
  await call('POST', `/api/agents/${sign.agentId}/chat/start`, answer);
  await restart();
  const { messages } = await call(
    'GET',
    `/api/agents/${sign.agentId}/conversations/${sign.conversationId}/messages`,
  );
  expect(messages.slice(1, 3)).toMatchObject([{ status: 'completed' }, { content: 'Fresh rye' }]);
  expect((await call('GET', '/api/agents/attention')).questions).toMatchObject([
    { conversation_id: mission.conversationId },
  ]);
  expect((await call('GET', `/api/agents/${mission.agentId}/conversations`)).conversations).toContainEqual(
    expect.objectContaining({ id: mission.conversationId, live_state: 'waiting' }),
  );
});

test('a sign-in code gives a session once the owner approves it, on a page of the platform only', async () => {
  const { device_code, user_code } = await call('POST', '/api/agent-connect/start', {});
  const poll = () => call('GET', `/api/agent-connect/status?device_code=${device_code}`);
  const approval = { code: user_code, account: practiceAccounts[1]!.email };

  for (const foreign of ['https://elsewhere.example', 'null']) {
    expect((await send('POST', '/connect', approval, { origin: foreign })).status).toBe(403);
  }
  expect(await poll()).toEqual({ status: 'pending' });

  expect((await send('POST', '/connect', approval, { origin: platform.address })).status).toBe(303);
  expect(await poll()).toMatchObject({
    token: platform.sessionToken(approval.account),
    token_type: 'platform_session',
  });
});

test('every area opens, within the paths of its row and with routes of its own, and is new after a reset', async () => {
  (await platform.area('time-clock')).switchTo(false);
  expect(await call('GET', '/api/time-clock/access')).toEqual({ enabled: false });
  expect(await (await send('GET', '/')).text()).toContain('It is off.');
  platform.reset();
  expect(await call('GET', '/api/time-clock/access')).toEqual({ enabled: true });
});

test('the control page shows what others wrote as text', async () => {
  await startRun('agent-iris', '<img src=x>');
  const page = await (await send('GET', '/')).text();
  expect(page).toContain('&#60;img src=x&#62;');
  expect(page).not.toContain('<img');
});

test.each([
  ['bytes=8-9', 206, 'bytes 8-9/15', 'a.'],
  ['bytes=10-', 206, 'bytes 10-14/15', 'txt.\n'],
  ['bytes=-2', 206, 'bytes 13-14/15', '.\n'],
  ['bytes=15-', 416, 'bytes */15', expect.any(String)],
  ['lines=1-2', 200, null, 'This is a.txt.\n'],
])('a file is asked for with the range %s', async (range, ...expected) => {
  const answer = await send('GET', '/api/uploads/a.txt', undefined, { range });
  expect([answer.status, answer.headers.get('content-range'), await answer.text()]).toEqual(expected);
});

test('a webhook hears only what it asked for, is tried again, and is given up in the end', async () => {
  (await platform.area('webhooks')).retryAfter(1);
  const receiver = await startReceiver([500, 503]);
  const { subscription } = await call('POST', '/api/agent-webhooks/subscriptions', {
    target_url: receiver.address,
    agent_id: 'agent-ben',
    event_types: ['message.completed'],
  });
  const log = async () =>
    (await call('GET', `/api/agent-webhooks/deliveries?subscription_id=${subscription.id}`)).deliveries;
  const reply = (agent: string) =>
    platform.addConversation(agent, 'Flour', [{ role: 'assistant', content: 'Ordered.' }]);

  reply('agent-omar');
  reply('agent-ben');
  await expect
    .poll(log)
    .toMatchObject([{ status: 'delivered', attempts: 3, response_status: 200, last_error: '' }]);
  expect(receiver.arrived.map((one) => one.isSignedWith(subscription.secret))).toEqual([true, true, true]);

  receiver.stop();
  reply('agent-ben');
  await expect.poll(log).toMatchObject([{ status: 'dead', attempts: 4, response_status: 0 }, {}]);
  await call('PATCH', `/api/agent-webhooks/subscriptions/${subscription.id}`, { status: 'paused' });
  reply('agent-ben');
  expect(await log()).toHaveLength(2);
});
