import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startPracticePlatform, type PracticePlatform } from '../../../practice-platform/index.ts';
import type { NewWaiting } from '../../../practice-platform/waiting/waiting.ts';
import { ownerSettled } from '../foundation/event-hub.ts';
import { withBusiness } from '../platform/business-scope.ts';
import * as client from '../platform/client.ts';
import { sendRunNews } from '../runs/run-news.ts';
import { selectBusiness } from '../session/open-business.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { route } from '../shared/platform-path.ts';
import type { RunEvent } from '../shared/run-events.ts';
import { makeShellInMemory, type ShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { createWindow, deliverWindowMessages } from './main-window.ts';
import { announceRunNews } from './run-notices.ts';
import * as tray from './tray.ts';
import { startApprovalsWatcher, stopApprovalsWatcher } from './waiting-watcher.ts';

const period = 25_000;
const calls = vi.spyOn(client, 'api');
const trayCounts = vi.spyOn(tray, 'countServerWaiting');
let shell: ShellInMemory;
let platform: PracticePlatform;

const main = () => shell.windows[0]!;
const notices = () => shell.desktop.notices.shown.map(({ title, body }) => `${title}: ${body}`);
const lastHeard = (channel: string) => main().page.messages.findLast(([name]) => name === channel)?.[1];
const add = (type: NewWaiting['type'], text: string, agentId = 'agent-maya') =>
  platform.addWaiting({ type, text, agentId, conversationId: 'talk-1' });

/** Waits until every call of the watcher has been answered and its result handled. */
async function answered() {
  do await new Promise(setImmediate);
  while (calls.mock.settledResults.some(({ type }) => type === 'incomplete'));
}
async function start() {
  startApprovalsWatcher(period);
  await answered();
}
/** Waits for `count` periods. In four periods the watcher makes each kind of check at least once. */
async function beats(count = 4) {
  for (let beat = 0; beat < count; beat++) {
    vi.advanceTimersByTime(period);
    await answered();
  }
}

beforeAll(() => {
  deliverWindowMessages();
  announceRunNews();
});
beforeEach(async () => {
  platform = await startPracticePlatform();
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  useShell((shell = makeShellInMemory()));
  openSettings(shell.app.folder('profile'));
  openSessionSecret(shell.app.folder('profile'), shell.secrets);
  saveSessionSecret(platform.sessionToken('dana@practice.example'));
  saveConfig({ owner_id: 'owner-dana', api_base: platform.address });
  await selectBusiness('business-bakery');
  createWindow({ hidden: false });
});
afterEach(async () => {
  vi.unstubAllEnvs();
  stopApprovalsWatcher();
  vi.useRealTimers();
  await platform.stop();
});

test('what waited before is only counted; in front of the window only a new approval is announced, once', async () => {
  add('approval', 'old');
  add('question', 'old', 'agent-ruth');
  await start();
  const id = add('approval', 'Send **the offer**');
  add('question', 'Which day?');
  add('said', 'Done');
  await beats();
  main().blur();
  await beats();

  expect(notices()).toEqual(['Maya — approval needed: Send the offer']);
  expect(lastHeard('attention:changed')).toMatchObject({ approvals: 2, total: 3 });
  expect(shell.desktop.tray.tooltip).toBe('Zevovozo — 3 waiting for you');
  shell.desktop.notices.shown[0]?.onClick?.();
  expect(main().focused).toBe(true);
  // the whole approval: the window's own list may be too short for it
  expect(lastHeard('open-approval')).toMatchObject({
    id,
    agent_id: 'agent-maya',
    conversation_id: 'talk-1',
    _human: 'Send **the offer**',
  });

  ownerSettled.tell({ id });
  ownerSettled.tell({ conversationId: 'talk-1', missionRequestId: '' });
  expect(shell.desktop.tray.tooltip).toBe('Zevovozo — 1 waiting for you');

  stopApprovalsWatcher();
  expect(shell.desktop.tray.tooltip).toBe('Zevovozo Desktop');
});

test('with more approvals than are listed at once, an old one that moves up is no news', async () => {
  const hoursAgo = { created_at: new Date(Date.now() - 7_200_000).toISOString() };
  const addOld = (at: number) =>
    platform.addWaiting({ type: 'approval', text: `old ${at}`, agentId: 'agent-maya', more: hoursAgo });
  const old = Array.from({ length: 102 }, (_, at) => addOld(at));
  await start();
  for (const id of old.slice(0, 3)) await client.api('POST', route`/api/agents/approvals/${id}/reject`);
  add('approval', 'Send the offer');
  await beats(1);
  expect(notices()).toEqual(['Maya — approval needed: Send the offer']);

  addOld(103); // now 101 approvals wait, one more than the platform lists
  await beats();
  await selectBusiness('business-garden');
  await beats();
  expect(notices()).toHaveLength(1);
});

test('a new approval is announced also if the platform lists only the hundred oldest ones', async () => {
  const more = { created_at: new Date(Date.now() - 7_200_000).toISOString() };
  for (let at = 0; at < 100; at++)
    platform.addWaiting({ type: 'approval', text: `old ${at}`, agentId: 'agent-maya', more });
  await start();
  add('approval', 'Send **the offer**');
  await beats(8);
  expect(notices()).toEqual(['Maya — approval needed: Send the offer']);
});

test('an approval that no list has shown for minutes is announced once it appears, by whichever check sees it', async () => {
  vi.stubEnv('TZ', 'Asia/Jerusalem');
  const addEarlier = (text: string, minutes: number) => {
    const withoutZone = new Date(Date.now() - minutes * 60_000).toISOString().slice(0, -1);
    const more = { created_at: withoutZone };
    return platform.addWaiting({ type: 'approval', text, agentId: 'agent-maya', more });
  };
  const old = Array.from({ length: 150 }, (_, at) => addEarlier(`old ${at}`, 60));
  vi.spyOn(performance, 'now').mockReturnValueOnce(performance.now() - 10 * 60_000);
  await start();
  addEarlier('Send the offer', 5);
  await beats(2);
  expect(notices()).toEqual([]);
  for (const id of old.slice(0, 60)) await client.api('POST', route`/api/agents/approvals/${id}/reject`);
  await beats(9);
  expect(notices()).toEqual(['Maya — approval needed: Send the offer']);

  // the owner opens another business before the check of the first one has found the approval “Pay the miller”
  platform.answer('GET /api/agents/approvals', { status: 503 });
  add('approval', 'Pay the miller');
  await beats();
  await selectBusiness('business-garden');
  await beats(8);
  expect(notices().slice(1)).toEqual(['Maya · Olive Street Bakery: Pay the miller']);
});

test('with more approvals than are listed, one that came while a slow list was on its way is news', async () => {
  const addEarlier = (text: string, ms: number) =>
    platform.addWaiting({
      type: 'approval',
      text,
      agentId: 'agent-maya',
      more: { created_at: new Date(Date.now() - ms).toISOString() },
    });
  const old = Array.from({ length: 100 }, (_, at) => addEarlier(`old ${at}`, 7_200_000));
  const sent = performance.now() - 60_000;
  vi.spyOn(performance, 'now').mockReturnValueOnce(sent);
  await start();
  await client.api('POST', route`/api/agents/approvals/${old[0]!}/reject`);
  addEarlier('Send the offer', 30_000);
  await beats(1);
  expect(notices()).toEqual(['Maya — approval needed: Send the offer']);
});

test('what the owner has decided is no news, though late lists still name it', async () => {
  await start();
  for (const agent of ['agent-maya', 'agent-ruth'])
    ownerSettled.tell({ id: add('approval', 'Decided in its conversation', agent) });
  await beats(8);
  expect(notices()).toEqual([]);
});

test('a question that the owner answers while the first list with it is on its way is no news', async () => {
  await start();
  main().hide();
  const route = 'GET /api/agents/attention';
  const question = { id: 'day', agent_id: 'agent-maya', conversation_id: 'talk-1', question: 'Which day?' };
  let arrive = () => {};
  const until = new Promise<void>((resolve) => (arrive = resolve));
  platform.answer(route, { until, body: { questions: [question] }, times: 1 });
  const asked = platform.requests(route).length;
  vi.advanceTimersByTime(period);
  await vi.waitFor(() => expect(platform.requests(route).length).toBe(asked + 1));
  ownerSettled.tell({ conversationId: 'talk-1', missionRequestId: '' });
  arrive();
  await answered();
  expect(notices()).toEqual([]);
  expect(lastHeard('attention:changed')).toMatchObject({ questions: [], total: 0 });
});

test('with the window hidden every need is announced once, that of another business under its name', async () => {
  await start();
  main().blur();
  add('access', 'Mail');
  add('question', 'Which day?');
  add('approval', '# Pay the nursery', 'agent-ruth');
  add('said', 'The week is in');
  await beats();
  expect(notices()).toEqual([
    'Maya: A connection is needed: Mail',
    'Maya: Which day?',
    'Ruth · Levi Garden Design: Pay the nursery',
    'Maya · Olive Street Bakery: The week is in',
  ]);
  shell.desktop.notices.shown[2]?.onClick?.();
  expect(lastHeard('open-in-business')).toMatchObject({
    businessId: 'business-garden',
    agentId: 'agent-ruth',
    approval: { _human: '# Pay the nursery' },
  });

  await selectBusiness('business-garden');
  await answered();
  expect(lastHeard('approvals:changed')).toMatchObject({ count: 1 });
  await beats();
  expect(notices()).toHaveLength(4);
});

test('a followed run and the watcher announce the same thing once, whoever sees it first', async () => {
  const run = { agentId: 'agent-maya', conversationId: 'talk-1', runId: 'run-1' };
  const tell = (event: RunEvent, replay?: true) => sendRunNews('run:event', { ...run, event, replay });
  const approval = (id: string) =>
    tell({ event_type: 'approval_requested', message: 'by the run', metadata: { approval_id: id } });
  await start();
  main().blur();

  approval(add('approval', 'first'));
  add('question', 'Which day?');
  tell({ event_type: 'user_input_requested', message: 'Which day?' });
  tell({ event_type: 'user_input_requested', message: 'long ago' }, true);
  const second = add('approval', 'second');
  await beats(1);
  approval(second);
  add('question', 'And when?');
  await beats(1);
  const messages = [
    { role: 'assistant', content: '**Booked.**' },
    { role: 'user', content: 'Thanks' },
  ];
  sendRunNews('run:settled', { ...run, kind: 'terminal', messages });
  sendRunNews('run:settled', { ...run, kind: 'terminal', terminal_type: 'run_failed', messages });

  await expect
    .poll(notices)
    .toEqual([
      'Maya: by the run',
      'Maya: Which day?',
      'Maya — approval needed: second',
      'Maya: And when?',
      'Maya: Booked.',
    ]);
});

test('the notice of an answer leads into the business of its run, whichever is open by then', async () => {
  const place = { agentId: 'agent-maya', conversationId: 'talk-1' };
  const messages = [{ role: 'assistant', content: 'Booked.' }];
  main().blur();
  withBusiness('business-bakery', () =>
    sendRunNews('run:settled', { ...place, runId: 'run-1', kind: 'terminal', messages }),
  );
  await expect.poll(notices).toEqual(['Maya: Booked.']);
  const [notice] = shell.desktop.notices.shown;

  notice?.onClick?.();
  expect(lastHeard('open-conversation')).toEqual(place);
  await selectBusiness('business-garden');
  notice?.onClick?.();
  expect(lastHeard('open-in-business')).toMatchObject({ ...place, businessId: 'business-bakery' });
});

test.each([
  ['the watcher stopped', stopApprovalsWatcher],
  ['another owner came', () => saveConfig({ owner_id: 'owner-tom' })],
  ['another business was opened', () => saveConfig({ business_selections: {} })],
])('an answer is dropped when %s meanwhile', async (_name, change) => {
  add('approval', 'old');
  startApprovalsWatcher(period);
  change();
  await answered();
  expect(lastHeard('approvals:changed')).toBeUndefined();

  startApprovalsWatcher(period);
  await beats(1);
  expect(lastHeard('approvals:changed')).toMatchObject({ count: 1 });
  expect(notices()).toEqual([]);
});

test('approvals are counted on a platform that knows no questions, and after a failed beat', async () => {
  add('approval', 'old');
  platform.answer('GET /api/agents/attention', { status: 404 });
  platform.answer('GET /api/agents/approvals', { status: 503, times: 1 });
  await start();
  await beats(1);
  expect(lastHeard('attention:changed')).toEqual({ requests: [], questions: [], approvals: 1, total: 1 });
  expect(notices()).toEqual([]);
});

test('a failed reading of requests and questions is not "none", and what was old stays old', async () => {
  const attention = 'GET /api/agents/attention';
  add('question', 'old');
  main().hide();
  platform.answer(attention, { status: 500, times: 1 });
  await start();
  expect(lastHeard('approvals:changed')).toMatchObject({ count: 0 });
  expect(lastHeard('attention:changed')).toBeUndefined();

  await beats(1);
  platform.answer(attention, { status: 500 });
  await beats(1);
  expect(lastHeard('attention:changed')).toMatchObject({ total: 1 });
  expect(trayCounts).toHaveBeenLastCalledWith(1);
  expect(notices()).toEqual([]);

  await selectBusiness('business-garden');
  await answered();
  expect(trayCounts).toHaveBeenLastCalledWith(0);
});
