import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { press } from '../support/cards.ts';
import { gate, holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { reloadPage, switchTo } from '../support/sidebar.ts';
import { beats, openFullList, openList, quickBeats } from '../support/waiting.ts';

const attention = 'GET /api/agents/attention';
const approvals = 'GET /api/agents/approvals';
const decisions = 'POST /api/agents/approvals/{id}/{decision}';
const grants = 'POST /api/agents/{agent}/action-requests/{id}/grant';
const dismissals = 'POST /api/agents/{agent}/action-requests/{id}/dismiss';

/**
 * Opens the list with the practice platform's sample approvals, requests and questions. The app rereads them all the
 * time.
 */
async function openBusyList() {
  const platform = await startPracticePlatform();
  onTestFinished(() => platform.stop());
  const ready = platform.addReadyWaiting();
  const app = await openApp({ platform, env: quickBeats });
  await app.page.locator('#messages .msg').first().waitFor();
  await app.text('#waiting-count').toBe('8');
  await openList(app);
  const item = (hasText: string) => app.page.locator('.waiting-item', { hasText });
  return { app, ready, item, page: app.page, platform };
}

const focused = ({ page }: Journey) =>
  expect.poll(() => page.evaluate(() => document.activeElement?.closest('.waiting-item')?.textContent));

async function showsConversation(app: Journey, task: string) {
  await app.page.locator('#messages .msg.user', { hasText: task }).waitFor();
}

test('everything that waits is counted and listed without waiting for a regular check, and each row leads to its place', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openFullList(app);
  await app.text('#waiting-count').toBe('8');
  await app.text('#agent-list [data-agent="agent-ben"]').toContain('Approval needed');
  await app.texts('.waiting-question .waiting-who').toEqual(['Omar', 'Maya · Clara']);
  await app.texts('.access-agents button').toEqual(['נועה', 'Ben', 'Iris']);
  await app.text('.access-reason').toContain('To add due dates for bills.');
  await press(page.locator('.waiting-list'), 'Show all');
  await app.text('.waiting-approval:has([aria-expanded])').toContain('Week 37');
  await press(page.locator('.waiting-list'), 'Show older requests (1)');
  await app
    .texts('.access-card .primary')
    .toEqual([expect.stringMatching(/^Connect/), expect.stringMatching(/^Reconnect .Notes/)]);

  for (const [row, task] of [
    ['.waiting-question .waiting-head', 'Make a sign'],
    ['.access-agents button >> nth=2', 'Plan the deliveries'],
    ['.waiting-approval .waiting-head', 'Pay the open bills'],
  ] as const) {
    await openList(app);
    await page.locator(row).first().press('Enter');
    await showsConversation(app, task);
  }
  await press(page.locator('.platform-approval'), 'Reject');
  await app.text('#waiting-count').toBe('7');

  await openList(app);
  await app.texts('.waiting-approval .waiting-who').toEqual(['Iris']);
  platform.queueAction({ kind: 'clipboard_read', agent_id: 'agent-clara', agent_name: 'Clara' });
  await app.text('.waiting-list > :first-child').toContain('Clara');
  await app.text('#waiting-count').toBe('8');
  await page.locator('#btn-nav').click();
  await app.text('#nav-waiting-count').toBe('8');
  await page.keyboard.press('Escape');
  await page.locator('.waiting-local .waiting-row').click();
  await page.locator('.local-card').waitFor();
});

test('a slow decision is sent once even if the list changes meanwhile, and an answer goes to its own conversation', async () => {
  const { app, ready, item, page, platform } = await openBusyList();
  const nextAt = async () => (await item('standing order').boundingBox())?.y;
  const before = await nextAt();
  await item('Valley mill').locator('.waiting-row').click();
  await page.locator('.platform-approval').waitFor();
  await openList(app);

  platform.answer(decisions, { status: 500, times: 1 });
  await press(item('Valley mill'), 'Approve');
  await app.text('.waiting-approval .card-status.bad').toContain('is having trouble');

  const letDecisionEnd = holdNext(app, decisions);
  await item('Valley mill').getByRole('button', { name: 'Approve' }).press('Enter');
  await beats(app);
  await openList(app);
  const live = item('Valley mill').locator('.card-actions button:enabled');
  await expect.poll(() => live.count()).toBe(0);
  await app.text('.waiting-approval .card-status:not(:empty)').toBe('One moment…');
  expect(await nextAt()).toBe(before); // the row doesn't move while the owner may be pressing it
  await expect.poll(() => page.locator('.platform-approval fieldset button:enabled').count()).toBe(0);
  await item('Valley mill').locator('.waiting-head').focus();

  // a list of approvals that was read before the decision still arrives after it
  const stale = await app.qv2.listApprovals();
  letDecisionEnd();
  await app.text('#waiting-count').toBe('7');
  app.tellWindow('approvals:changed', { count: 2, approvals: stale.approvals ?? [] });
  await focused(app).toContain('standing order');
  await expect.poll(() => item('Valley mill').count()).toBe(0);
  expect(platform.requests(decisions).map(({ path }) => path)).toEqual(
    Array(2).fill(`/api/agents/approvals/${ready.bill.id}/approve`),
  );
  await expect.poll(() => page.locator('.platform-approval').count()).toBe(0);

  await item('street fair').locator('.input-choice').first().press('Enter');
  await app.text('#messages').toContain('I’ll go with');
  const [sent] = platform.requests('POST /api/agents/agent-maya/chat/start');
  expect(sent?.body).toMatchObject({
    message: 'Across from the bakery',
    conversation_id: ready.mission.conversationId,
    metadata: { team_mission_input_request_id: expect.stringMatching(/./) },
  });
  await app.text('#waiting-count').toBe('6');
});

test('a failing platform removes no row, and another business looks empty only once its list was read', async () => {
  const { app, item, page, platform } = await openBusyList();
  await item('Calendar').locator('.primary').focus();
  const scrolled = () => page.locator('#workspace-body').evaluate((body) => body.scrollTop);
  const before = await scrolled();
  const attentionBack = platform.answer(attention, { status: 500 });
  await beats(app);
  const approvalsBack = platform.answer(approvals, { cut: true });
  await beats(app);
  await focused(app).toContain('Calendar');
  await expect.poll(() => scrolled()).toBe(before);
  await page.locator('#btn-workspace-refresh').click();
  await beats(app);
  await expect.poll(() => page.locator('.waiting-item').count()).toBe(5);
  await app.text('#waiting-count').toBe('8');

  await switchTo(app, 'Levi Garden Design');
  await app.text('#chat-title').toContain('Ruth');
  await app.text('#waiting-count').toBe('');
  await openList(app);
  await page.locator('.waiting-list .fail-note').waitFor();

  const answered = gate();
  attentionBack();
  approvalsBack();
  platform.answer(attention, { until: answered.opened });
  await press(page.locator('.waiting-list'), 'Try again');
  await beats(app);
  await app.text('.waiting-list').toContain('Loading');
  answered.open();
  await app.text('.waiting-list').toContain('Nothing is waiting');
});

test('one sign-in serves all agents that asked for it, survives a reload, and is shared only by the list’s button', async () => {
  const { app, ready, item, page, platform } = await openBusyList();
  const card = item('Calendar');
  await card.locator('.access-agents button').first().click();
  await page.locator('.request-card').waitFor();
  await openList(app);

  await press(card, /^Connect/);
  await press(card, 'Cancel');
  await app.text('.access-card .card-status').toBe('Sign-in canceled.');
  await card.getByRole('button', { name: /^Connect/ }).press('Enter');
  await expect.poll(app.computer.opened).toHaveLength(2);
  await app.text('.access-card .card-status').toContain('Finish signing in');
  await beats(app);
  await page.keyboard.press('Tab');
  await app.text(':focus').toBe('Check now');
  const account = platform.addAccount('calendar', 'Team calendar');
  await page.keyboard.press('Enter');
  await app.text('.access-card .primary').toBe('Share with 3 agents');
  await beats(app);
  expect(platform.requests(grants)).toEqual([]);

  await reloadPage(app);
  await page.locator('#messages .msg').first().waitFor();
  await openList(app);
  await press(card, 'Share with 3 agents');
  await app.text('#waiting-count').toBe('5');
  const { agent_ids } = await app.qv2.instanceGrants(account);
  expect(agent_ids).toEqual(ready.calendar.map(({ agentId }) => agentId));

  await press(page.locator('.waiting-list'), /^Show older/);
  await press(item('Notes'), /^Reconnect/);
  await expect.poll(() => app.computer.opened().at(-1)).toContain('composio%3Anotes');
});

test('if “Deny all” fails for some agents, the next try includes only those', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const { calendar } = await openFullList(app);
  const card = page.locator('.access-card');
  platform.answer(dismissals.replace('{agent}', 'agent-ben'), { status: 500, times: 1 });
  await press(card, 'Deny all');
  await app.text('.access-card .card-status.bad').toContain('is having trouble');
  await app.texts('.access-agents button').toEqual(['Ben']);

  await card.getByRole('button', { name: 'Deny' }).press('Enter');
  await app.text(':focus').toBe('Show older requests (1)');
  await app.text('#waiting-count').toBe('5');
  const asked = platform.requests(dismissals).map(({ path }) => path.split('/')[5]);
  expect(asked).toEqual([...calendar, calendar[1]].map(({ id }) => id));
});

test('a sign-in that runs out or never opens says so and frees its card', async () => {
  const app = await sharedApp();
  await openFullList(app);
  for (const status of ['timeout', 'open_failed'] as const) {
    await press(app.page.locator('.access-card'), /^Connect/);
    await app.text('.access-card .primary').toBe('Check now');
    const [attempt] = await app.qv2
      .oauthList()
      .then((all) => all.toSorted((a, b) => b.started_at - a.started_at));
    app.tellWindow('oauth:state', { ...attempt!, status });
    await app.text('.access-card .card-status.bad').toMatch(/\w/);
    await app.text('.access-card .primary').toMatch(/^Connect/);
  }
});

test('however many approvals wait, all can be listed, and one that is named has its card in its conversation', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const store = await app.qv2.listConversations('agent-ben');
  const conversationId = store.conversations?.[0]?.id ?? '';
  const add = (text: string) =>
    platform.addWaiting({ type: 'approval', agentId: 'agent-ben', text, conversationId });
  for (let at = 1; at <= 230; at++) add(`Bill ${at}`);
  const named = { agent_id: 'agent-ben', conversation_id: conversationId, _human: 'Pay the miller' };
  const id = add(named._human);

  app.tellWindow('open-approval', { id, ...named });
  await app.text('.platform-approval:focus').toContain('Pay the miller');
  const cards = page.locator('.platform-approval:not(.resolved)');
  await expect.poll(() => cards.count()).toBe(31);
  await press(cards.first(), 'Reject');
  await cards.filter({ hasText: 'Bill 31' }).waitFor();

  await reloadPage(app);
  await openList(app);
  const rows = page.locator('.waiting-approval');
  await expect.poll(() => rows.count()).toBe(100);
  await press(page.locator('.waiting-further'), 'Show more');
  await app.text('.waiting-item:focus-within .waiting-gist').toBe('Bill 102');
  await press(page.locator('.waiting-further'), 'Show more');
  await expect.poll(() => rows.count()).toBe(230);
  await expect.poll(() => page.locator('.waiting-further').count()).toBe(0);
  await rows.last().locator('.waiting-head').press('Enter');
  await app.text('.platform-approval:focus').toContain('Pay the miller');

  // from now on, the platform lists a hundred approvals at most, however many the app asks for
  const { approvals = [] } = await app.qv2.listApprovals('', 'en', 100);
  platform.answer('GET /api/agents/approvals', { body: { approvals } });
  await openList(app);
  await expect.poll(() => rows.count()).toBe(100);
  await press(page.locator('.waiting-further'), 'Show more');
  await app.text('.waiting-further').toContain('More approvals may be waiting.');
  app.tellWindow('open-approval', { ...named, id: 'unlisted', _human: 'Pay the baker' });
  await app.text('.platform-approval:focus').toContain('Pay the baker');
});
