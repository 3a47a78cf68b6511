import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startPracticePlatform, type PracticePlatform } from '../../../practice-platform/index.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { loadConfig, openSettings, saveConfig } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerBusinessChannels } from './businesses.ts';
import { askForFirstView } from './first-view.ts';
import { registerPassThroughChannels } from './pass-through-rows/index.ts';

const shell = makeShellInMemory();
let platform: PracticePlatform;

beforeAll(async () => {
  platform = await startPracticePlatform();
  process.env.QV_DESKTOP_PLATFORM = platform.address;
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  openSessionSecret(shell.app.folder('profile'), shell.secrets);
  saveSessionSecret(platform.sessionToken('dana@practice.example'));
  registerBusinessChannels();
  registerPassThroughChannels();
});
afterAll(() => platform.stop());

beforeEach(async () => {
  saveConfig({ owner_id: 'owner-dana' });
  await shell.ask('business:select', 'business-bakery');
});

const selected = async () => (await shell.ask('business:list')).selected;
const agents = async () => (await shell.ask('agents:operations')).agents?.map(({ agent }) => agent.name);

test('a call still waiting when the owner opens another business is answered for the one it was asked in', async () => {
  platform.answer('GET /api/agents/operations', { delay: 50, times: 1 });
  const waiting = agents();
  await shell.ask('business:select', 'business-garden');
  expect(await waiting).toContain('Maya');
  expect(await agents()).toContain('Ruth');
  expect(await selected()).toBe('business-garden');
});

test('only a business of the signed-in owner can be opened', async () => {
  await expect(shell.ask('business:select', 'business-bicycles')).rejects.toThrow(/^business_not_found$/);

  platform.answer('GET /api/agents/businesses', { delay: 50, times: 1 });
  const late = shell.ask('business:select', 'business-garden');
  saveConfig({ owner_id: 'owner-tom' });
  await expect(late).rejects.toThrow('business_not_found');

  saveConfig({ owner_id: '' });
  await expect(shell.ask('business:select', 'business-garden')).rejects.toThrow('business_not_found');
  expect(Object.values(loadConfig().business_selections ?? {})).toEqual(['business-bakery']);
});

test('what concerns the whole account names no business, and no id leaves its route', async () => {
  const before = platform.requests().length;
  const { id } = await shell.ask('business:save', 'Bread & more');
  await shell.ask('business:save', 'Bread', id);
  await shell.ask('business:move', 'agent-ben', id);
  await shell.ask('business:file', id);
  await shell.ask('business:file-save', id, { about: 'Bread' });
  await shell.ask('business:matter-save', 'business-bakery', 'matter-oven', { title: 'A third oven' });
  const received = platform.requests().slice(before);
  expect(received.map(({ method, businessId }) => `${method} "${businessId}"`)).toEqual(
    ['POST', 'PATCH', 'PUT', 'GET', 'PATCH', 'PATCH'].map((method) => `${method} ""`),
  );

  await expect(shell.ask('business:file', '..')).rejects.toThrow('not an id');
  expect(platform.requests()).toHaveLength(before + received.length);
});

test('the overview belongs to the open business and has null for what the platform does not answer', async () => {
  platform.answer('GET /api/agents', { status: 500, times: 1 });
  expect(await shell.ask('business:overview')).toEqual({
    roster: null,
    operations: { agents: expect.any(Array) },
  });
  expect(platform.requests('GET /api/agents').at(-1)?.businessId).toBe('business-bakery');
});

test('what was asked ahead for the first view is not asked again by the page', async () => {
  const before = platform.requests().length;
  await askForFirstView();
  await expect.poll(() => platform.requests().length - before).toBe(8);
  await shell.ask('business:list');
  const { agent_id = '' } = await shell.ask('agents:manager');
  await Promise.all([
    shell.ask('agents:operations'),
    shell.ask('sidebar:get'),
    shell.ask('delegations:live'),
    shell.ask('wa:routed-map'),
    shell.ask('agents:conversations', agent_id),
  ]);
  expect(platform.requests().length - before).toBe(8);
});

test('of the first requests, only that for the conversations waits for an answer', async () => {
  let answerNow = () => {};
  const until = new Promise<void>((resolve) => (answerNow = resolve));
  const answerAsUsual = platform.answer('* /api/{path*}', { until });
  const before = platform.requests().length;
  const asked = askForFirstView();
  await expect.poll(() => platform.requests().length - before).toBe(7);
  answerAsUsual();
  answerNow();
  await asked;
  expect(platform.requests().slice(before + 7)).toMatchObject([
    { path: expect.stringMatching(/conversations/) },
  ]);
});
