import { expect, test } from 'vitest';
import { newBusiness } from '../../practice-platform/businesses/new-business.ts';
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
