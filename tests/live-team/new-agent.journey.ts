import { expect, test } from 'vitest';
import { newBusiness } from '../../practice-platform/businesses/new-business.ts';
import { gate } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { openLiveTeam, toastsOf } from '../support/live-team.ts';
import { reloadPage, switchTo } from '../support/sidebar.ts';

async function openNewBusiness() {
  const app = await sharedApp();
  app.platform.addNewBusiness();
  await reloadPage(app);
  await switchTo(app, newBusiness.name);
  const canvas = await openLiveTeam(app);
  const press = (name: string | RegExp) => canvas.getByRole('button', { name }).click();
  return { ...app, canvas, press, toasts: toastsOf(canvas) };
}

test('an empty business greets the owner; a sentence and some answers make an agent that waits for its first task', async () => {
  const { canvas, platform, press, toasts } = await openNewBusiness();
  await press(/Create my first agent/);
  await press(/^Customer service/);
  await canvas.getByLabel('What should this agent do for you?').fill('Answer orders');
  const goOn = platform.answer('POST /api/agents/generate', { status: 500, body: { detail: 'Too busy' } });
  await press('Continue');
  await canvas.getByText("Couldn't create the agent: Too busy").waitFor();
  goOn();
  await press('Continue');
  await canvas.getByLabel('Who will the agent talk to?').fill('Regulars');
  await canvas.keyboard.press('Enter');
  await canvas.getByLabel('Name', { exact: true }).fill('Nora');
  await press('Create the agent');
  await expect.poll(toasts).toContain('Nora is on the team. Give a first task.');
  await expect.poll(() => canvas.locator('#cmd').getAttribute('aria-label')).toBe('Command for Nora');
  await expect.poll(() => canvas.locator('.wc').getAttribute('class')).toContain('fresh');
  const [, last] = platform.requests('POST /api/agents/generate').map(({ body }) => Object(body));
  expect(last).toMatchObject({ prompt: 'Answer orders', answers: [{ q: 'What kind of agent?' }] });
  expect(Object(platform.requests('POST /api/agents').at(-1)?.body).metadata.behavior.type).toBe('public');
});

test('a template makes a whole team; one of the owner’s own reaches the manager with the owner’s words', async () => {
  const { canvas, press, text, page, toasts } = await openNewBusiness();
  await press(/Build a whole team/);
  await press(/^Clinic/);
  await press('Build the team');
  await expect.poll(toasts).toContain('3 agents joined the team');
  await expect.poll(() => canvas.locator('.wc.fresh').count()).toBe(3);

  await press('New agent');
  await press('A whole team');
  await press(/^A team written for my business/);
  await canvas.getByLabel('A few words about your business (optional)').fill('A studio for pottery');
  await press('Build the team');
  await text('#chat-title').toContain('Robin');
  await expect.poll(() => page.locator('#messages').innerText()).toContain('A studio for pottery');
  await expect.poll(() => canvas.locator('#totals').innerText(), { timeout: 20_000 }).toContain('6 agents');
}, 60_000);

test('a new agent that is listed late opens no box over the command that the owner writes meanwhile', async () => {
  const app = await openNewBusiness();
  const { canvas, platform, press, toasts } = app;
  const describe = async (name: string) => {
    await press(/^Customer service/);
    await canvas.getByLabel('What should this agent do for you?').fill(`Help ${name}`);
    await press('Continue');
    await canvas.getByLabel('Who will the agent talk to?').fill('Regulars');
    await canvas.keyboard.press('Enter');
    await canvas.getByLabel('Name', { exact: true }).fill(name);
  };
  const command = canvas.locator('#cmd');
  await press(/Create my first agent/);
  await describe('Nora');
  await press('Create the agent');
  await expect.poll(() => command.getAttribute('aria-label')).toBe('Command for Nora');
  await canvas.keyboard.press('Escape');

  await press('New agent');
  await describe('Ben');
  const { opened, open } = gate();
  platform.answer('GET /api/agents', { until: opened });
  await press('Create the agent');
  await canvas.locator('dialog[open]').waitFor({ state: 'hidden' });
  await canvas.locator('.wc').click({ button: 'right' });
  await canvas.getByRole('menuitem', { name: 'New task for this agent' }).click();
  await command.locator('textarea').fill('For Nora');
  open();
  await expect.poll(toasts).toContain('Ben is on the team. Give a first task.');
  await expect.poll(() => command.getAttribute('aria-label')).toBe('Command for Nora');
  await expect.poll(() => command.locator('textarea').inputValue()).toBe('For Nora');
}, 60_000);
