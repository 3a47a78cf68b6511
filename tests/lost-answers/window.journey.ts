import { expect, test } from 'vitest';
import { lose, repeatQuestion } from '../support/lost-answers.ts';
import { openPanel, press } from '../support/work-panels.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import {
  dispatch,
  fromMenu,
  loaded,
  openLiveTeam,
  openPalette,
  openSchool,
  toastsOf,
} from '../support/live-team.ts';
import { openLauncher } from '../support/notices.ts';
import { openScreen } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';
import { openList } from '../support/waiting.ts';

const START = 'POST /api/agents/{agent}/chat/start';

const sent = ({ platform }: Journey, route: string) => platform.requests(route).length;

test('chat: a message and a correction that arrived count as sent; one that didn’t arrive stays in the box', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openAgent(app, 'agent-ben');
  lose(app, START);
  await write(app, 'Pay invoice 8184');
  await answered(app);
  await expect.poll(() => page.locator('#input').inputValue()).toBe('');

  platform.answer(START, { cut: true, times: 1 });
  await write(app, 'Pay invoice 9000 #slow');
  await expect
    .poll(() => page.locator('#messages').innerText(), { timeout: 15_000 })
    .toContain('This didn’t reach');
  await page.locator('#input').press('Enter');
  await page.locator('#btn-cancel-run').waitFor();
  expect(sent(app, START)).toBe(3);

  const steer = 'POST /api/agents/{agent}/runs/{run}/steer';
  lose(app, steer);
  await write(app, 'Only half of it');
  await app.text('#activity').toContain('Correction sent.');
  await expect
    .poll(async () => [sent(app, steer), await page.locator('#composer-queue').innerText()])
    .toEqual([1, '']);
  await expect.poll(() => repeatQuestion(app).count()).toBe(0);
});

test('the Core and the live team follow a command whose answer was lost', async () => {
  const app = await sharedApp();
  await openScreen(app, 'core');
  await app.text('.core-status').toBe('Ready');
  lose(app, START);
  const box = app.page.locator('.core-form textarea');
  await box.fill('How was yesterday?');
  await box.press('Enter');
  await expect
    .poll(() => app.page.locator('#embed-host').innerText(), { timeout: 15_000 })
    .toContain('31 orders');

  await openSchool(app);
  const canvas = await openLiveTeam(app);
  lose(app, START);
  await openPalette(canvas);
  await dispatch(canvas, 'follow', 'Call everybody back');
  await expect.poll(toastsOf(canvas), { timeout: 15_000 }).toContain('is ready');
  expect(sent(app, START)).toBe(2);
});

test('live team: a command without an answer is resent as the same one, and typed again it is a new one', async () => {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const box = canvas.locator('#cmd textarea');
  /** Opens the command box. It puts the caret at the end of the text a moment after it appears. */
  async function open() {
    await fromMenu(canvas, 'agent-school-4', 'New task for this agent');
    await expect.poll(() => box.evaluate((field) => field === document.activeElement)).toBe(true);
  }
  /** Sends the message; it arrives, but the app can't find that out. */
  async function sendUnseen() {
    lose(app, START);
    const showAgain = app.platform.answer('GET /api/agents/{agent}/conversations/{rest*}', { status: 503 });
    await box.press('Enter');
    await expect.poll(toastsOf(canvas), { timeout: 15_000 }).toContain('No answer came');
    showAgain();
    await open();
    await expect.poll(() => box.inputValue()).toBe('Call everybody back');
  }
  await open();
  await box.fill('Call everybody back');
  await sendUnseen();
  await app.qv2.embedReload();
  await loaded(canvas);
  await open();
  await box.press('Enter');
  await expect.poll(() => canvas.evaluate(`localStorage['agentsLive.drafts'] ?? ''`)).toBe('');
  expect(sent(app, START)).toBe(1);

  await open();
  await box.fill('Call everybody back');
  await sendUnseen();
  expect(sent(app, START)).toBe(2);
  await box.fill('');
  await box.fill('Call everybody back');
  await box.press('Enter');
  await expect.poll(() => sent(app, START)).toBe(3);
  await expect.poll(() => repeatQuestion(app).count()).toBe(0);
}, 90_000);

test('launcher: a command that arrived counts as sent; if that can’t be found out, the owner is asked', async () => {
  const app = await sharedApp();
  const launcher = await openLauncher(app);
  const field = launcher.locator('#launcher-text');
  const status = (words: string) => launcher.locator('#launcher-status', { hasText: words }).waitFor();
  lose(app, START);
  await field.fill('Order flour');
  await field.press('Enter');
  await status('Sent.');

  app.platform.answer('GET /api/agents/{agent}/conversations', { status: 503 });
  lose(app, START);
  await field.fill('Order rye');
  await field.press('Enter');
  await status('No answer came.');
  await field.press('Enter');
  await repeatQuestion(app).getByRole('button', { name: 'Check first' }).click();
  await status('Not done again.');
  await expect.poll(async () => [sent(app, START), await field.inputValue()]).toEqual([2, 'Order rye']);
});

test('a new agent whose answer was lost is created once, and opens', async () => {
  const app = await sharedApp();
  lose(app, 'POST /api/agents');
  await app.page.locator('#btn-new-agent').click();
  await app.page.keyboard.type('Nina\n');
  await app.text('#chat-title').toBe('Nina');
  expect(sent(app, 'POST /api/agents')).toBe(1);
});

test('an approval whose answer was lost is shown as decided', async () => {
  const app = await sharedApp();
  app.platform.addWaiting({ type: 'approval', agentId: 'agent-ben', text: 'Pay the flour bill' });
  await reloadPage(app);
  await openList(app);
  const row = app.page.locator('.waiting-approval', { hasText: 'flour bill' });
  lose(app, 'POST /api/agents/approvals/{id}/{decision}');
  await press(row, 'Approve');
  await row.getByText('Decision sent.').waitFor();
  expect(sent(app, 'POST /api/agents/approvals/{id}/{decision}')).toBe(1);
});

test('if the answer to “Share” is lost, the account stays shared, can’t be denied, and its request ends', async () => {
  const app = await sharedApp();
  const grant = 'POST /api/agents/{agent}/action-requests/{request}/grant';
  await openAgent(app, 'agent-ben');
  await write(app, '#access');
  const card = app.page.locator('.request-card', { hasText: 'To schedule the deliveries' });
  await card.waitFor();
  const findAgain = app.platform.answer('GET /api/agents/{agent}/action-requests', { status: 503 });
  lose(app, grant);
  await press(card, 'Share');
  await card.getByText('No answer came.').waitFor();
  findAgain();
  await press(card, 'Deny');
  await card.getByText('Your first answer went through').waitFor();
  await expect.poll(() => card.getByRole('button').count()).toBe(0);
  expect(sent(app, 'POST /api/agents/{agent}/action-requests/{request}/{decision}')).toBe(1);
});

test('panels: a change that a list shows counts as done, and the owner is asked only about others', async () => {
  const app = await sharedApp();
  const { page } = app;
  const goals = await openPanel(app, 'btn-goals');
  const title = goals.getByLabel('New goal').last();
  lose(app, 'POST /api/agents/{agent}/goals');
  await title.fill('Call back');
  await title.press('Enter');
  const goal = goals.getByRole('listitem', { name: 'Call back', exact: true });
  await goal.waitFor();
  await expect.poll(() => title.inputValue()).toBe('');
  lose(app, 'POST /api/agents/{agent}/goals/{goal}/run-now');
  await press(goal, 'Run now');
  await goal.getByText('Started').waitFor();

  const step = 'POST /api/agents/flows/{flow}/steps';
  const flows = await openPanel(app, 'btn-flows');
  const flow = flows.getByRole('listitem', { name: 'Close the month', exact: true });
  lose(app, step);
  await flow.getByLabel('Add a step').fill('Pay the taxes');
  await press(flow, 'Add');
  await flow.getByText('No answer came.').waitFor();
  await press(flow, 'Add');
  await repeatQuestion(app).getByRole('button', { name: 'Check first' }).click();
  await flow.getByText('Not done again.').waitFor();
  expect(sent(app, step)).toBe(1);
  await expect.poll(() => page.locator('.flow-steps').last().innerText()).toContain('Pay the taxes');
});
