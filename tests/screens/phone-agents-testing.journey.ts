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
    await box.locator('.voice-write textarea:focus').waitFor();
    await page.keyboard.type(words);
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
  await box.getByLabel('Test caller message').focus();
  await say('next Tuesday');
  await box.getByRole('alert').waitFor();
  await said().toHaveLength(1);
  await page.keyboard.press('Enter');
  await said().toEqual(['I would like two rye loaves', 'next Tuesday']);
  const [, lost, repeated] = platform.requests(TURN).map(({ body }) => body);
  expect(repeated).toEqual(lost);

  // a message arrives, but its answer is lost. When the owner then sends another text in its place, the app finds out
  // that the first one did arrive
  (await platform.area('voice-agents')).loseNextAnswer();
  await say('My name is Ada Lovelace');
  await box.getByRole('alert').waitFor();
  await page.keyboard.press('Control+a');
  await say('+12125550177');
  await app.text('#embed-host [role=alert]').toMatch(/^Your previous message did go through/);
  await said().toHaveLength(3);
  await openTab(app, 'step');
  await openTab(app, 'test');
  await box.getByLabel('Test caller message').press('Enter');
  await activeStep().toContain('Confirm the details');
  await say('yes');
  await box.getByText('Simulation request saved').waitFor();
  await app.text('#embed-host .voice-simulator h3').toBe('Test conversation · Completed');
  await app.text('#embed-host .voice-simulator :focus').toBe('New test conversation');

  await openTab(app, 'history');
  const request = box.getByRole('heading', { name: 'Ada Lovelace' });
  await box.getByRole('heading', { name: 'Request inbox' }).waitFor();
  await expect.poll(() => request.count()).toBe(0);
  await press(app, 'Simulations');
  await request.waitFor();
  await press(app, 'View conversation');
  await app.texts('#embed-host .voice-turns h3').toHaveLength(6); // the agent's greeting, and each message once
  await press(app, 'Back to activity');
  await box.getByLabel('Request status').first().selectOption('won');
  await box.getByLabel('Filter by status').selectOption('won');
  await request.waitFor();
});

test('the test call names what stands in its way, then its price, and is placed once; the call is read in the activity', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const box = await openAgent(app);
  const dialog = app.page.locator('dialog[open]');
  const why = () => app.text('dialog[open] .voice-warning p');
  const call = dialog.getByRole('button', { name: 'Call me now' });

  await openTab(app, 'settings');
  await box.getByLabel('Agent name').fill('Order desk');
  await press(app, 'Call me for a test');
  await why().toBe('Save your edits and review the revision before calling.');
  await press(app, 'Close', 'dialog[open]');
  await box.getByLabel('Agent name').fill('Order line');
  (await platform.area('voice-agents')).setPhone(false);
  await press(app, 'Call me for a test');
  await why().toBe('Verify your number in an agent’s phone settings on the Agents page.');
  await expect.poll(() => call.isDisabled()).toBe(true);
  await press(app, 'Close', 'dialog[open]');
  (await platform.area('voice-agents')).setPhone(true);

  await press(app, 'Call me for a test');
  await dialog
    .getByText(/^Price per minute: \$0\.\d+ · Billed per started 60 seconds · Up to \d+ minutes$/)
    .waitFor();
  await dialog.getByLabel('Test conversation engine').selectOption({ label: 'Realtime voice' });
  await call.dblclick();
  await dialog.getByRole('heading', { name: 'Live calls', exact: true }).waitFor(); // opens in place of this dialog
  const placed = platform.requests('POST /api/voice-flows/profiles/{profile}/call-me');
  expect(placed.map(({ body }) => body)).toEqual([
    { version: 7, caller_number: expect.stringMatching(/^\+/), conversation_engine: 'realtime' },
  ]);
  await press(app, 'Close', 'dialog[open]');

  // the call takes some seconds, and the app reads the list of calls whenever the tab is opened
  const saved = box.getByRole('heading', { name: 'Dana Levi' });
  async function savedCalls() {
    await openTab(app, 'settings');
    await openTab(app, 'history');
    await box.getByRole('heading', { name: 'Request inbox' }).waitFor();
    return saved.count();
  }
  await expect.poll(savedCalls, { timeout: 40_000, interval: 1000 }).toBe(1);
  await press(app, 'View conversation');
  await box.getByText('Turn 1 ·').waitFor();
});

test('a line is connected for incoming calls, and a customer’s call is read turn by turn', async () => {
  const app = await sharedApp();
  const box = await openAgent(app);
  await openTab(app, 'phone');
  const connect = box.getByRole('button', { name: 'Connect selected line for incoming calls' });
  await expect.poll(() => connect.isDisabled()).toBe(true);
  await press(app, 'Load phone lines');
  await box.getByLabel('Outgoing line').selectOption('+442079460123');
  await connect.click();
  await app.texts('#embed-host .voice-phone .voice-points li').toContain('+442079460123 · Connected');
  await (await app.platform.area('voice-agents')).customerCalls();

  await openTab(app, 'history');
  await box.getByRole('list', { name: 'Conversation log' }).getByRole('button').first().click();
  await box.getByText('Turn 2 ·').waitFor();
  await box.getByText('Details and their source').last().click();
  await expect.poll(() => box.locator('.voice-sources q').last().isVisible()).toBe(true);
});
