// Tests channels that mostly pass calls on to the platform: the code they share, and what single ones do beyond that.
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform, type PracticePlatform } from '../../../practice-platform/index.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { route } from '../shared/platform-path.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerAgentChannels } from './agents.ts';
import { registerBusinessChannels } from './businesses.ts';
import { registerComposerListChannels } from './composer-lists.ts';
import { registerPassThroughChannels } from './pass-through-rows/index.ts';
import { GET, passThrough } from './pass-through.ts';
import { registerRunChannels } from './runs.ts';
import { registerTaskAndMailChannels } from './tasks-and-mail.ts';

const shell = makeShellInMemory();
let platform: PracticePlatform;
let now = 0;

beforeAll(async () => {
  platform = await startPracticePlatform();
  process.env.QV_DESKTOP_PLATFORM = platform.address;
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  openSessionSecret(shell.app.folder('profile'), shell.secrets);
  saveSessionSecret(platform.sessionToken('dana@practice.example'));
  saveConfig({ owner_id: 'owner-dana' });
  registerBusinessChannels();
  registerPassThroughChannels();
  registerAgentChannels();
  registerRunChannels();
  registerTaskAndMailChannels();
  registerComposerListChannels(() => now);
  await shell.ask('business:select', 'business-bakery');
});
afterAll(() => platform.stop());

const play = (route: string, body: unknown, status = 200) =>
  onTestFinished(platform.answer(route, { status, body }));
const lastRequest = () => platform.requests().at(-1);

test('only the listed refusals are an older platform, and a time limit holds', async () => {
  const own = makeShellInMemory();
  useShell(own);
  onTestFinished(() => useShell(shell));
  passThrough({
    'sidebar:groups': () =>
      GET(route`/groups`, { older: { on: [405, '404 Not Found'], answer: { groups: [] } } }),
    'sidebar:get': () => GET(route`/layout`, { timeoutMs: 20 }),
  });
  const refusedWith = (status: number, detail: string) => {
    play('GET /groups', { detail }, status);
    return own.ask('sidebar:groups');
  };
  expect(await refusedWith(405, 'No')).toEqual({ groups: [], unsupported: true });
  expect(await refusedWith(404, 'Not Found')).toEqual({ groups: [], unsupported: true });
  await expect(refusedWith(404, 'Group not found')).rejects.toThrow(
    /404.*Group not found|Group not found.*404/,
  );
  await expect(refusedWith(500, 'Not Found')).rejects.toThrow('500');

  platform.answer('GET /layout', { never: true });
  await expect(own.ask('sidebar:get')).rejects.toThrow('in time');
});

test('what a page leaves out or overdoes is put right before it leaves the computer', async () => {
  play('* /api/{rest*}', {});
  const sent = async (asking: Promise<unknown>) => asking.then(lastRequest);
  const groups = Array.from({ length: 31 }, (_, at) => ({
    id: `${at}`,
    name: 'n'.repeat(100),
    colour: 'red',
  }));
  const bodies: [ask: () => Promise<unknown>, body: unknown][] = [
    [() => shell.ask('agents:manager'), undefined],
    [() => shell.ask('triggers:run', 'a', 't'), {}],
    [() => shell.ask('sidebar:save', null), { layout: {} }],
    [
      () => shell.ask('sidebar:set-groups', groups),
      { groups: groups.slice(0, 30).map(({ id }) => ({ id, name: 'n'.repeat(60) })) },
    ],
    [() => shell.ask('composer:set-depth', 'a'), { depth: 'normal' }],
    [() => shell.ask('wa:link-owner', 'a', ''), {}],
    [() => shell.ask('skills:grants', 's'), { agent_ids: [] }],
    [
      () => shell.ask('agents:create', { name: ' Gil ', status: 'draft' } as { name: string }),
      {
        app_id: 'local',
        name: 'Gil',
        role: '',
        persona: '',
        status: 'active',
        metadata: { created_from: 'desktop_app' },
      },
    ],
    [() => shell.ask('budgets:set', 'agent', 'a', 0), { scope: 'agent', id: 'a', monthly_credits: null }],
    [
      () => shell.ask('budgets:set', 'agent', 'a', 9.6, 5),
      { scope: 'agent', id: 'a', monthly_credits: 10, warn_pct: 10 },
    ],
    [
      () => shell.ask('budgets:set', 'business', 'b', -3, 150),
      { scope: 'business', id: 'b', monthly_credits: null, warn_pct: 99 },
    ],
  ];
  for (const [ask, body] of bodies) expect((await sent(ask()))?.body, String(ask)).toEqual(body);

  const words = 'a &'.repeat(66) + 'b';
  expect((await sent(shell.ask('agents:search', 'a', `${words}😀 more`)))?.query).toEqual({
    limit: '12',
    q: words,
  });
  expect((await sent(shell.ask('approvals:list', '')))?.query).toEqual({ status: 'pending', limit: '30' });

  const before = lastRequest();
  await expect(shell.ask('goals:delete', 'a', '..')).rejects.toThrow('not an id');
  for (const [scope, id, credits] of [
    ['account', 'a', 1],
    ['agent', 'a/b', 1],
    ['agent', 'a', 'many'],
  ]) {
    const asked = shell.ask('budgets:set', scope as 'agent', id as string, credits as number);
    await expect(asked).rejects.toThrow('Invalid budget');
  }
  expect(lastRequest()).toBe(before);
});

test('the archive holds the archived agents, but never the manager', async () => {
  const gone = { id: 'gone', status: 'archived' };
  const manager = { ...gone, id: 'lead', metadata: { is_agent_manager: true } };
  play('GET /api/agents', { agents: [manager, gone, { id: 'here', status: 'active' }], total: 3 });
  expect(await shell.ask('agents:archived')).toEqual({ agents: [gone] });
});

test('nothing but "approve" approves, in the open business or for the whole account', async () => {
  play('POST /api/agents/approvals/{id}/{action}', {});
  await shell.ask('approvals:decide', 'a1', 'Approve' as 'approve', undefined, false);
  expect(lastRequest()).toMatchObject({
    path: '/api/agents/approvals/a1/reject',
    body: { execute: false, note: '' },
    businessId: 'business-bakery',
  });
  await shell.ask('approvals:decide', 'a1', 'approve', 'Go', true);
  expect(lastRequest()).toMatchObject({
    path: '/api/agents/approvals/a1/approve',
    body: { execute: true, note: 'Go' },
    businessId: '',
  });
});

test('the work that goes on is gathered across agents, newest first, and an agent that fails is named', async () => {
  play('GET /api/agents/a/runs', {
    runs: [
      { id: 'old', status: 'queued', created_at: '2026-01-01' },
      { id: 'done', status: 'completed' },
    ],
  });
  play('GET /api/agents/b/runs', {
    runs: [{ id: 'new', status: 'awaiting_approval', created_at: '2026-02-01' }],
  });
  const idle = ['agent-maya', 'agent-ben', 'agent-iris', 'agent-noa'];
  expect(await shell.ask('runs:running', ['a', '', 'a', ...idle, 'gone', 'b'])).toMatchObject({
    runs: [
      { id: 'new', agent_id: 'b' },
      { id: 'old', agent_id: 'a' },
    ],
    failed: ['gone'],
  });
});

test('the marketing agent is the first one that is not archived', async () => {
  const archived = { id: 'old', role: 'marketing', status: 'archived' };
  play('GET /api/agents', {
    agents: [archived, { id: 'sales', role: 'sales' }, { id: 'new', role: ' Marketing ' }],
  });
  expect(await shell.ask('agents:marketing')).toEqual({ id: 'new', name: '' });
  play('GET /api/agents', { agents: [archived] });
  expect(await shell.ask('agents:marketing')).toBeNull();
});

describe('tasks and mail', () => {
  const mail = { to: ' a@b.example ', subject: 'Hi', body: ' Text' };

  test('what cannot be meant is refused without a call', async () => {
    const before = lastRequest();
    await expect(shell.ask('tasks:action', 'a', 't', 'delete' as 'stop')).rejects.toThrow(
      'unknown task action: delete',
    );
    await expect(shell.ask('mailbox:update', 'm', { is_read: false as true })).rejects.toThrow(
      'Nothing to change',
    );
    await expect(shell.ask('mailbox:update', 'm/1', { is_read: true })).rejects.toThrow('Invalid message');
    await expect(shell.ask('mailbox:send', 'a', { ...mail, body: ' \n' })).rejects.toThrow('are required');
    await expect(shell.ask('mailbox:send', 'a b', mail)).rejects.toThrow('Invalid message');
    expect(lastRequest()).toBe(before);
  });

  test('requests are built from named values, and a conflict is an answer', async () => {
    play('GET /api/agents/mailbox', {});
    await shell.ask('mailbox:list', '', { folder: 'spam' as 'all', search: ' a&b ' });
    expect(lastRequest()?.query).toEqual({ limit: '100', folder: 'all', search: 'a&b' });
    play('POST /api/agents/a/mailbox/send', {});
    await shell.ask('mailbox:send', 'a', { ...mail, bcc: 'x' } as typeof mail);
    expect(lastRequest()?.body).toEqual({ ...mail, to: 'a@b.example' });
    play('PUT /api/agents/a/tasks/t', {});
    await shell.ask('tasks:action', 'a', 't', 'resume');
    expect(lastRequest()?.body).toEqual({ status: 'active' });
    play('POST /api/agents/tasks/t/reactivate', { detail: 'Changed meanwhile' }, 409);
    expect(await shell.ask('tasks:reactivate', 't')).toEqual({
      ok: false,
      conflict: true,
      detail: 'Changed meanwhile',
    });
  });
});

describe("the composer's lists", () => {
  test('documents are read once a minute, a source that fails is left out, and no owner gets those of another', async () => {
    const notebooks = 'GET /api/agents/a/notebooks';
    play(notebooks, {
      available: [{ id: 'broken', app_id: 'x' }, { id: 'no-app' }, { id: 'n', title: 'Office', app_id: 'x' }],
    });
    play('GET /api/kb/notebooks/broken/documents', {}, 500);
    play('GET /api/kb/notebooks/n/documents', [
      { id: '1', filename: ' Prices.pdf ' },
      { id: '2' },
      { id: '3', title: 'Menu' },
    ]);
    play('GET /api/audience/contacts', {
      items: [{ id: 'c', first_name: 'Pri', last_name: 'Ya', phone: '1' }, { id: 'd' }],
    });
    expect(await shell.ask('composer:mentions', ' PRI', 'a')).toEqual({
      docs: [{ id: '1', title: 'Prices.pdf', notebook: 'Office' }],
      contacts: [{ id: 'c', name: 'Pri Ya', detail: '1' }],
    });
    play('GET /api/audience/contacts', {}, 500);
    expect(await shell.ask('composer:mentions', '', 'a')).toMatchObject({ docs: [{}, {}], contacts: [] });
    expect(platform.requests(notebooks)).toHaveLength(1);
    now += 60_001;
    await shell.ask('composer:mentions', '', 'a');
    expect(platform.requests(notebooks)).toHaveLength(2);

    saveConfig({ owner_id: 'owner-tom' });
    onTestFinished(() => void saveConfig({ owner_id: 'owner-dana' }));
    expect((await shell.ask('composer:mentions', '')).docs).toEqual([]);
  });

  test('skills are kept only when there are some', async () => {
    play('GET /api/agents/a/common-actions', {}, 500);
    play('GET /api/agents/connections-overview', {}, 500);
    expect(await shell.ask('composer:skills', 'a', 'en')).toEqual({ abilities: [], services: [] });
    play('GET /api/agents/a/common-actions', {
      items: [{ label: 'Sum', prompt: 'Add up', icon: 'plus' }, { label: 'No prompt' }],
    });
    play('GET /api/agents/connections-overview', {
      agents: [{ id: 'a', connections: [{ provider: 'mail' }, { label: 'mail', provider: 'post' }, {}] }],
    });
    const skills = {
      abilities: [{ label: 'Sum', prompt: 'Add up', icon: 'plus' }],
      services: [{ label: 'mail', provider: 'mail' }],
    };
    expect(await shell.ask('composer:skills', 'a', 'en')).toEqual(skills);
    const before = lastRequest();
    expect(await shell.ask('composer:skills', 'a', 'en')).toEqual(skills);
    expect(lastRequest()).toBe(before);
  });
});
