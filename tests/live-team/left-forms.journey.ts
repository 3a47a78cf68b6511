import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { school } from '../../practice-platform/index.ts';
import { sharedApp } from '../support/journey.ts';
import { card, fromMenu, openLiveTeam, openSchool } from '../support/live-team.ts';
import { switchTo } from '../support/sidebar.ts';

const agent = 'agent-school-4';

test('a decision, a standing task and a new agent are made once in their own business, and their forms are then empty', async () => {
  const app = await sharedApp();
  const { platform } = app;
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const press = (name: string) => canvas.getByRole('button', { name, exact: true }).click();
  const request = canvas.getByLabel('What should this agent do for you?');
  const task = canvas.getByPlaceholder(/each time/);
  const openTasks = async () => {
    await fromMenu(canvas, agent, 'Agent settings');
    await press('Standing tasks');
  };
  const changes = [
    'POST /api/agents/approvals/{id}/approve',
    'POST /api/agents/{agent}/tasks',
    'POST /api/agents',
  ];
  platform.addWaiting({ type: 'approval', agentId: 'agent-school-5', text: 'Pay the agency' });
  await press('New agent');
  await request.fill('Answer the parents');
  await press('Continue');
  await canvas.getByRole('textbox').first().fill('Everybody');
  await canvas.keyboard.press('Enter');
  await canvas.getByLabel('Name', { exact: true }).fill('Nora');

  for (const route of changes) platform.answer(route, { delay: 6000 });
  await press('Create the agent');
  await expect.poll(() => platform.requests(changes[2]).length).toBe(1);
  await switchTo(app, 'Levi Garden Design');
  await card(canvas, agent).waitFor({ state: 'detached' });
  await switchTo(app, school.name);
  await card(canvas, agent).waitFor();

  await openTasks();
  await task.fill('Count the pupils');
  await press('Add a standing task');
  await expect.poll(() => platform.requests(changes[1]).length).toBe(1);
  await switchTo(app, 'Levi Garden Design');
  await card(canvas, agent).waitFor({ state: 'detached' });
  await switchTo(app, school.name);
  await card(canvas, agent).waitFor();

  await canvas.locator('.wait-btn').click();
  const approve = canvas
    .locator('.wait-row.ap', { hasText: 'Pay the agency' })
    .getByRole('button', { name: 'Approve' });
  await approve.click();
  await expect.poll(() => platform.requests(changes[0]).length).toBe(1);
  await switchTo(app, 'Levi Garden Design');
  await card(canvas, agent).waitFor({ state: 'detached' });
  await pause(8000);
  await switchTo(app, school.name);
  await card(canvas, agent).waitFor();

  await press('New agent');
  await expect.poll(() => request.inputValue()).toBe('');
  await press('Close');
  await openTasks();
  await expect.poll(() => task.inputValue()).toBe('');
  await press('Close');
  await canvas.locator('.wait-btn').click();
  await pause(1000);
  await expect.poll(() => approve.count()).toBe(0);
  for (const route of changes)
    expect(platform.requests(route).map(({ businessId }) => businessId)).toEqual([school.id]);
}, 120_000);
