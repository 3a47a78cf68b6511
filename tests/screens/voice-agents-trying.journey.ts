import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

const TURN = 'POST /api/voice-flows/runs/{run}/turn';

async function openAgent(app: Journey) {
  await app.page.setViewportSize({ width: 1600, height: 900 });
  return openScreen(app, 'phone');
}

test('a simulated conversation marks its step, counts a lost turn once, and saves a request that only simulations show', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openAgent(app);
  const activeStep = () => app.text('#embed-host .voice-step.is-active');
  const said = () => app.texts('#embed-host .voice-log .own');
  async function say(words: string) {
    await box.getByLabel('Test caller message').fill(words);
    await page.keyboard.press('Enter');
  }

  await press(app, 'Chat simulation');
  await activeStep().toContain('Welcome');
  await say('I would like two rye loaves');
  await activeStep().toContain('Pickup');
  await box.getByText('Collected details').click();
  await app
    .texts('#embed-host .voice-simulator .voice-points li')
    .toEqual(['Order: I would like two rye loaves']);

  (await platform.area('voice-agents')).loseNextAnswer();
  await say('next Tuesday');
  await box.getByRole('alert').waitFor();
  await said().toHaveLength(1);
  await page.keyboard.press('Enter');
  await said().toEqual(['I would like two rye loaves', 'next Tuesday']);
  const [, lost, repeated] = platform.requests(TURN).map(({ body }) => body);
  expect(repeated).toEqual(lost);

  await say('My name is Ada Lovelace');
  await said().toHaveLength(3);
  await say('+12125550177');
  await activeStep().toContain('Confirm the details');
  await say('yes');
  await box.getByText('Simulation request saved').waitFor();
  await app.text('#embed-host .voice-simulator h3').toBe('Test conversation · Completed');

  await openTab(app, 'history');
  const request = box.getByRole('heading', { name: 'Ada Lovelace' });
  await box.getByRole('heading', { name: 'Request inbox' }).waitFor();
  expect(await request.count()).toBe(0);
  await press(app, 'Simulations');
  await request.waitFor();
  await press(app, 'View conversation');
  await app.texts('#embed-host .voice-turns h3').toHaveLength(6); // the opening, and each turn once
  await press(app, 'Back to activity');
  await box.getByLabel('Request status').first().selectOption('won');
  await box.getByLabel('Filter by status').selectOption('won');
  await request.waitFor();
});
