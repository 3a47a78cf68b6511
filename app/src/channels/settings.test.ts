import { expect, test } from 'vitest';
import { openChannels } from '../../../tests/support/open-channels.ts';
import { saveSessionSecret } from '../settings/session-secret.ts';
import { saveConfig } from '../settings/settings-record.ts';

const NOTIFY = '/api/agents/approval-notify-prefs';

test('names are trimmed and cut; an empty one of the owner is not sent', async () => {
  const { ask, platform } = await openChannels();
  await expect(ask('settings:set-name', '  ')).rejects.toThrow(/^empty name$/);
  expect(platform.requests()).toEqual([]);
  expect(await ask('settings:set-name', ` ${'n'.repeat(130)}`)).toEqual({ name: 'n'.repeat(120) });
  expect(await ask('settings:profile')).toMatchObject({ name: 'n'.repeat(120) });
  expect(await ask('settings:set-identity', ' ')).toMatchObject({ companyName: '' });
  await expect(ask('settings:set-identity', 'מאפייה')).rejects.toThrow('Latin letters [qv:400:]');
});

test("usage has every field, and does without the agents' credits", async () => {
  const { ask, platform } = await openChannels();
  platform.answer('GET /api/agents/credits', { body: { balance: '12.5' } });
  const usage = await ask('settings:usage');
  expect(usage).toMatchObject({ total: 5500, daysToReset: 12, agentBalance: 12.5, agentIncluded: 0 });
  expect(usage.daily).toHaveLength(30);
  expect(usage.daily.at(-1)?.date).toBe(new Date().toISOString().slice(0, 10));

  expect(await ask('settings:usage', { agentCredits: false })).toMatchObject({ total: 5500 });
  expect(platform.requests('GET /api/agents/credits')).toHaveLength(1);

  platform.answer('GET /api/agents/credits', { status: 500 });
  platform.answer('GET /api/auth/usage', { body: { credits_total: 9, daily_usage: 'none' } });
  expect(await ask('settings:usage')).toEqual({
    ...{ planLabel: '', total: 9, used: 0, remaining: 0, daily: [] },
    ...{ daysToReset: null, agentBalance: null, agentIncluded: null },
  });
  platform.answer('GET /api/auth/usage', { body: { days_until_reset: 0 } });
  expect(await ask('settings:usage')).toMatchObject({ daysToReset: 0 });
  platform.answer('GET /api/auth/usage', { status: 503 });
  await expect(ask('settings:usage')).rejects.toThrow('[qv:503:]');
});

test('a notification choice keeps what was set elsewhere, and nothing is written without a read', async () => {
  const { ask, platform } = await openChannels();
  const prefs = {
    channels: ['pager', 'telegram'],
    email: 'a@b.example',
    telegram_chat_id: '7',
    telegram_agent_id: 'x',
  };
  platform.answer(`GET ${NOTIFY}`, { body: { prefs } });
  expect(await ask('settings:notify')).toMatchObject({
    channels: ['telegram'],
    telegramChatId: '7',
    desktop: true,
  });

  platform.answer(`GET ${NOTIFY}`, { status: 500, times: 1 });
  await expect(ask('settings:set-notify', { email: 'lost' })).rejects.toThrow('[qv:500:]');
  await ask('settings:set-notify', { email: ` ${'e'.repeat(250)}` });
  await ask('settings:set-notify', { channels: ['email', 'pager'] });
  expect(platform.requests(`PUT ${NOTIFY}`).map(({ body }) => body)).toEqual([
    { ...prefs, email: 'e'.repeat(200) },
    { ...prefs, channels: ['email'] },
  ]);
});

test('a save that waited does not reach the owner who signed in meanwhile', async () => {
  const { ask, platform } = await openChannels();
  let release = () => {};
  platform.answer(`GET ${NOTIFY}`, { until: new Promise<void>((resolve) => (release = resolve)) });
  const saving = ask('settings:set-notify', { email: 'dana@home.example' });
  await expect.poll(() => platform.requests()).toHaveLength(1);
  saveSessionSecret(platform.sessionToken('tom@practice.example'));
  release();
  await expect(saving).rejects.toThrow('signed out');
  expect(platform.requests(`PUT ${NOTIFY}`)).toEqual([]);
});

test("standing approvals come in the owner's language, those for all agents first", async () => {
  const { ask, platform } = await openChannels();
  const rules = 'GET /api/agents/auto-approve-rules';
  await ask('settings:add-auto-approve', { tool: 'files.read', scope: 'agent', agentId: 'agent-maya' });
  await expect(ask('settings:add-auto-approve', { tool: 'payments.charge', scope: 'all' })).rejects.toThrow(
    '[qv:400:]',
  );
  saveConfig({ ui_language: 'he' });
  expect(await ask('settings:auto-approve')).toEqual([
    { tool: 'calendar.add', label: 'הוספת פגישה', scope: 'all', agentId: '', agentName: '' },
    { tool: 'files.read', label: '', scope: 'agent', agentId: 'agent-maya', agentName: 'Maya' },
    { tool: 'email.send', label: 'שליחת אימייל', scope: 'agent', agentId: 'agent-ben', agentName: 'Ben' },
  ]);

  saveConfig({ ui_language: undefined });
  platform.answer(rules, { body: { rules: { all: ['', null], agents: { gone: ['t'] } } } });
  expect(await ask('settings:auto-approve')).toMatchObject([{ tool: 't', agentId: 'gone', agentName: '' }]);
  expect(platform.requests(rules).map(({ query }) => query)).toEqual([{ lang: 'he' }, {}]);
});

test('the three latest exports are shown', async () => {
  const { ask, platform } = await openChannels();
  const exports = ['1', '2', '3', '4'].map((requested_at) => ({ status: 'ready', requested_at }));
  platform.answer('* /api/auth/data-export', { body: { exports } });
  expect((await ask('settings:exports')).map(({ requested }) => requested)).toEqual(['1', '2', '3']);
  expect(await ask('settings:start-export')).toEqual({ status: 'queued' });
});
