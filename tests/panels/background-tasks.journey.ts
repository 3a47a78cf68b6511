import { expect, test } from 'vitest';
import { openAgent, write } from '../support/chat.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { openLargeBusiness, takeClock } from '../support/sidebar.ts';
import { chooseTab, rowOf } from './team-panels.ts';
import { openPanel, press } from '../support/work-panels.ts';

const runs = 'GET /api/agents/{agent}/runs';
const cancel = 'POST /api/agents/{agent}/runs/{run}/cancel';
const reactivate = 'POST /api/agents/tasks/{id}/reactivate';

test('a live run is listed and opened, stays marked as stopping after a refresh, and disappears when it has ended', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await takeClock(app);
  await openAgent(app, 'agent-omar');
  await write(app, '#slow 600');
  await page.locator('#messages', { hasText: 'Piece 1.' }).waitFor();
  await openAgent(app, 'agent-ben');
  await openPanel(app, 'btn-tasks');
  const card = rowOf(app, 'Omar');
  const { conversations } = await app.qv2.listConversations('agent-omar');
  await app.text('.task-about').toBe(conversations?.[0]?.title);
  await press(card, 'Open');
  await app.text('#chat-title').toBe('Omar');

  await openPanel(app, 'btn-tasks');
  platform.answer(cancel, { body: { ok: true } });
  platform.answer(cancel, { status: 500, times: 1 });
  await press(card, 'Stop');
  await card.getByRole('alert').waitFor();
  await press(card, 'Stop');
  await app.text('#workspace .panel-row button:disabled').toBe('Stopping…');
  const before = platform.requests(runs).length;
  await page.clock.fastForward(6000);
  await expect.poll(() => platform.requests(runs).length).toBeGreaterThanOrEqual(before + 6);
  await app.text('#workspace .panel-row button:disabled').toBe('Stopping…');

  platform.endRun((await card.getAttribute('data-id'))!, 'run_cancelled');
  await page.locator('#btn-workspace-refresh').click();
  await page.getByText('Nothing is running right now.').waitFor();
});

test('agents whose runs couldn’t be read are counted, and not shown as idle', async () => {
  const app = await sharedApp();
  const recover = app.platform.answer(runs, { status: 500 });
  const body = await openPanel(app, 'btn-tasks');
  await app.text('.running-partial').toContain('6 agents');
  await expect.poll(() => body.innerText()).not.toContain('Nothing is running');
  recover();
  await openLargeBusiness(app);
  await openPanel(app, 'btn-tasks');
  // the app asks about some of the 80 agents only at its next update, and mustn't say that it couldn't read them
  await app.page.getByText('Nothing is running right now.').waitFor();
  await expect.poll(() => app.page.locator('.running-partial').isVisible()).toBe(false);
});

test('work mode’s row for a run without a conversation opens the live runs, whichever tab was last', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openPanel(app, 'btn-tasks');
  await chooseTab(app, 'Failed');
  app.platform.answer('GET /api/agents/agent-ben/runs', {
    body: { runs: [{ id: 'alone', status: 'running' }] },
  });
  await openAgent(app, 'agent-ben');
  await page.locator('#btn-work').click();
  await page.locator('.side-pane [data-key="alone"]').click();
  await app.text('#workspace [aria-selected=true]').toBe('Running now');
  await app.texts('#workspace .panel-row button').toEqual(['Stop']);
});

test('tasks are paused, activated, run and reactivated; one that changed sends nothing more', async () => {
  const app = await sharedApp();
  const { platform, qv2 } = app;
  await openPanel(app, 'btn-tasks');
  await chooseTab(app, 'Upcoming');
  await app.texts('.task-about').toEqual(['Summarize the week', expect.stringContaining('לשלוח')]);
  const summary = rowOf(app, 'Summarize the week');
  const status = async () => (await qv2.taskDetail('agent-maya', 'task-summary')).status;
  await press(summary, 'Pause');
  await expect.poll(status).toBe('paused');
  await press(summary, 'Activate');
  await expect.poll(status).toBe('active');
  await summary.getByRole('button', { name: 'Run now' }).dblclick();
  await summary.getByRole('button', { name: 'Started' }).waitFor();
  await chooseTab(app, 'Running now');
  await app.texts('.task-about').toEqual(['Summarize the week']);

  await chooseTab(app, 'Failed');
  await press(rowOf(app, 'Answer new reviews'), 'Repair and reactivate');
  await rowOf(app, 'Answer new reviews').getByRole('button', { name: 'Reactivated' }).waitFor();
  await qv2.reactivateTask('task-prices');
  const changed = rowOf(app, 'Compare supplier prices with');
  await press(changed, 'Reactivate');
  await app.text('.write-why').toContain('has changed');
  await expect.poll(() => changed.getByRole('button').isDisabled()).toBe(true);
  expect(platform.requests(reactivate)).toHaveLength(3);

  await chooseTab(app, 'Current agent');
  const tasks = 'GET /api/agents/agent-maya/tasks';
  const listOlder = holdNext(app, tasks);
  await app.page.locator('#btn-workspace-refresh').click();
  const answer = holdNext(app, reactivate);
  await press(rowOf(app, 'newsletter'), 'Allow another review');
  listOlder();
  await expect.poll(() => platform.requests(tasks).at(-1)?.open).toBe(false);
  answer();
  await rowOf(app, 'newsletter').getByRole('button', { name: 'Reactivated' }).waitFor();
  await expect.poll(() => rowOf(app, 'insurance').getByRole('button').allInnerTexts()).toEqual(['Run now']);
});

test('an agent’s screen opens signed in, and one that doesn’t open says so', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const screen = 'GET /agent-screens/orders';
  await openPanel(app, 'btn-screens');
  const recover = platform.answer(screen, { cut: true });
  await press(rowOf(app, 'orders'), 'Open');
  await rowOf(app, 'orders').getByRole('alert').waitFor();
  recover();
  await press(rowOf(app, 'orders'), 'Open');
  await app.page.locator('#workspace').waitFor({ state: 'hidden' });
  expect(platform.requests(screen).at(-1)?.cookie).toBe(true);
  expect(platform.unknownRoutes()).toEqual([]);
});

test('while the platform fails no panel looks empty, and each recovers', async () => {
  const app = await sharedApp();
  await openPanel(app, 'btn-tasks');
  await chooseTab(app, 'Upcoming');
  for (const [panel, route, row] of [
    ['btn-tasks', 'GET /api/agents/tasks/upcoming', '.panel-row'],
    ['btn-screens', 'GET /api/agent-screens', '.panel-row'],
    ['btn-mailbox', 'GET /api/agents/mailbox', '.mail-row'],
    ['btn-hierarchy', 'GET /api/agents/{agent}/team', '.org-node'],
  ] as const) {
    const recover = app.platform.answer(route, { status: 500 });
    const body = await openPanel(app, panel);
    await body.locator('.fail-note').waitFor();
    await expect.poll(() => body.innerText()).not.toMatch(/No \w+ (here )?yet/);
    recover();
    await press(body, 'Try again');
    await body.locator(row).first().waitFor();
  }
});
