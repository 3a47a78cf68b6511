import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { card, director, fromMenu, openLiveTeam, openSchool, toastsOf } from '../support/live-team.ts';

async function openSettings() {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const press = (name: string) => canvas.getByRole('button', { name, exact: true }).click();
  const open = (agentId: string) => fromMenu(canvas, agentId, 'Agent settings');
  return { ...app, canvas, press, open, toasts: toastsOf(canvas) };
}

test('an agent is renamed and keeps its instructions; it is paused, resumed and deleted by a second press', async () => {
  const { canvas, platform, press, open, toasts } = await openSettings();
  await open('agent-school-4');
  await expect.poll(() => canvas.getByLabel('Name').isEnabled()).toBe(true);
  await canvas.getByLabel('Name').fill('Mira Sand');
  await press('Save');
  await expect.poll(() => card(canvas, 'agent-school-4').innerText()).toContain('Mira Sand');
  const changes = () => platform.requests('PUT /api/agents/{agent}').map(({ body }) => body);
  expect(changes()).toEqual([{ name: 'Mira Sand' }]);

  await open('agent-school-4');
  await press('Pause');
  await expect.poll(toasts).toContain('Email campaigns is paused');
  await press('Resume');
  await expect.poll(toasts).toContain('Email campaigns is working again');
  await press('Delete the agent');
  expect(changes()).toHaveLength(3);
  await press('Click again to delete');
  await card(canvas, 'agent-school-4').waitFor({ state: 'detached' });
});

test('a standing task that isn’t added yet is still there after the agent’s details were saved', async () => {
  const { canvas, press, open, toasts } = await openSettings();
  const what = canvas.getByPlaceholder(/What should .* do each time/);
  await open('agent-school-4');
  await press('Standing tasks');
  await what.fill('Count the letters');
  await press('Details');
  await expect.poll(() => canvas.getByLabel('Name').isEnabled()).toBe(true);
  await canvas.getByLabel('Name').fill('Mira Sand');
  await press('Save');
  await expect.poll(toasts).toContain('saved');
  await open('agent-school-4');
  await press('Standing tasks');
  await expect.poll(() => what.inputValue()).toBe('Count the letters');
});

test('a name that a colleague has changed too is replaced only once both were in sight, and their role stays', async () => {
  const { canvas, qv2, press, open } = await openSettings();
  const path = '/api/agents/agent-school-4';
  await open('agent-school-4');
  await expect.poll(() => canvas.getByLabel('Name').isEnabled()).toBe(true);
  await canvas.getByLabel('Name').fill('Mira Sand');
  await qv2.screen.api('PUT', path, { name: 'Mira Levi', role: 'Letters' });
  await press('Save');
  await canvas.getByText('Saved now: Mira Levi').waitFor();
  await expect.poll(() => canvas.getByLabel('Role').inputValue()).toBe('Letters');
  await press('Save');
  await expect.poll(() => card(canvas, 'agent-school-4').innerText()).toContain('Mira Sand');
  expect(await qv2.screen.api('GET', path)).toMatchObject({ name: 'Mira Sand', role: 'Letters' });
});

test('whom an agent reports to, which a colleague has changed too, is replaced only once both were in sight', async () => {
  const { canvas, platform, qv2, press, open } = await openSettings();
  await open('agent-school-4');
  await expect.poll(() => canvas.getByLabel('Name').isEnabled()).toBe(true);
  await canvas.getByLabel('Reports to').selectOption('agent-school-3');
  await qv2.screen.api('PUT', '/api/agents/agent-school-4/manager', { manager_agent_id: '' });
  const sent = () => platform.requests('PUT /api/agents/{agent}/manager').map(({ body }) => body);
  await press('Save');
  await canvas.getByText('Saved now: No one (reports to you)').waitFor();
  expect(sent()).toHaveLength(1);
  await press('Save');
  await expect.poll(sent).toEqual([{ manager_agent_id: '' }, { manager_agent_id: 'agent-school-3' }]);
});

test('standing tasks are listed, added, refused for a moment that has passed, run, paused and deleted', async () => {
  const { canvas, press, open, platform, toasts } = await openSettings();
  await open(director);
  await press('Standing tasks');
  const rows = canvas.locator('.ag-task');
  const row = (words: string) => rows.filter({ hasText: words });
  const act = (words: string, name: string) => row(words).getByRole('button', { name }).click();
  await expect.poll(() => rows.count()).toBe(5);
  await expect.poll(() => row('Sum up').innerText()).toContain('Every week (Sun Thu) at 16:00');

  const what = canvas.getByPlaceholder(/What should Amir Shalev do each time/);
  for (const kind of ['Every day', 'Every week', 'Every hour', 'Once']) {
    await what.fill(`Check it ${kind}`);
    await press(kind);
    await press('Add a standing task');
    await row(`Check it ${kind}`).waitFor();
  }
  await what.fill('Too late');
  await canvas.getByLabel('Date').fill('2020-01-01');
  await press('Add a standing task');
  await canvas.getByText('That time has already passed.').waitFor();
  expect(platform.requests('POST /api/agents/{agent}/tasks')).toHaveLength(4);

  await act('Check it Every day', 'Run now');
  await expect.poll(toasts).toContain('The task started');
  await act('Check it Once', 'Pause');
  await expect.poll(() => row('Check it Once').innerText()).toContain('Paused');
  await act('Check it Once', 'Delete');
  await act('Check it Once', 'Delete it?');
  await row('Check it Once').waitFor({ state: 'detached' });
  await press('Connections');
  await canvas.getByRole('link', { name: 'Connect a service' }).waitFor();
  await canvas.keyboard.press('Escape');
  await expect.poll(() => canvas.evaluate('document.activeElement.dataset.id')).toBe(director);
}, 60_000);
