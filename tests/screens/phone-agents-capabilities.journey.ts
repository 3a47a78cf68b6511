import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press, profileFilesWith } from '../support/screens.ts';

const LONG = { timeout: 40_000 };
const SERVICE = '/api/voice-flows/profiles/{profile}/service';
const PROPOSE = `POST ${SERVICE}/propose`;

async function openCapabilities(app: Journey) {
  const box = await openScreen(app, 'phone');
  await box.locator('[data-tab=service]').click(LONG);
  await box.getByText('Describe the outcome you want').waitFor(LONG);
  return box;
}

const told = (app: Journey) => app.text('.web-told');
const openAdvanced = (app: Journey) => app.page.getByText('Advanced settings · sources').click();

test('capabilities are proposed, applied, checked, saved for testing and enabled, and a token is never seen again', async () => {
  const app = await openApp();
  await app.mainView();
  const box = await openCapabilities(app);
  const { page, platform } = app;
  const saved = () => platform.requests(`PUT ${SERVICE}`).map(({ body }) => Object(body));

  await press(app, 'Sales & advice');
  await box.getByRole('checkbox', { name: 'Shift plan' }).check();
  await box.getByRole('button', { name: 'Suggest a setup' }).dblclick();
  const review = box.getByRole('region', { name: 'Review proposal' });
  await review.getByText('Available to every caller').waitFor();
  expect(platform.requests(PROPOSE)).toHaveLength(1);
  await press(app, 'Apply to draft');
  await review.waitFor({ state: 'detached' });
  await press(app, 'Check setup');
  await box.getByText('Configuration is ready for simulation.').waitFor();
  await press(app, 'Save draft for testing');
  await told(app).toContain('Draft saved for testing.');

  await openAdvanced(app);
  const limit = box.getByLabel('Maximum per action (ILS)').last();
  await limit.fill('10.07');
  await limit.press('Tab');
  await limit.fill('10.071');
  await box.getByText('The previous value is kept until corrected.').waitFor();
  await limit.press('Tab');
  await expect.poll(() => limit.inputValue()).toBe('10.07');
  await page.getByText('Connect business systems', { exact: true }).click();
  const token = box.getByLabel('Access token');
  await token.fill('rye-and-spelt-7781');
  await box.getByLabel('Enable capabilities in live calls').check();
  await press(app, 'Save & enable');
  await told(app).toContain('Capabilities saved and enabled.');
  expect(saved().at(-1).configuration.actions.at(-1).max_amount_minor).toBe(1007);
  expect(Object.values(saved().at(-1).tokens)).toEqual(['rye-and-spelt-7781']);
  await expect.poll(() => token.inputValue()).toBe('');
  await expect.poll(() => token.getAttribute('placeholder')).toContain('Configured');

  const receipt = box.locator('.voice-events > li', { hasText: '48 ILS' });
  await expect.poll(() => receipt.innerText()).toContain('Status review needed');
  await receipt.getByRole('button', { name: 'Check provider status' }).click();
  await receipt.getByText('Completed').waitFor();
  await app.quit();
  expect(profileFilesWith(app, 'rye-and-spelt-7781')).toEqual([]);
  expect(app.output()).not.toContain('rye-and-spelt-7781');
});

test('unsaved capabilities outlast the chat, another tab asks about them, and no answer for other settings is taken', async () => {
  const app = await sharedApp();
  const box = await openCapabilities(app);
  const { page } = app;
  await openAdvanced(app);
  const name = box.getByLabel('Source name');
  await name.fill('Where is my bread?');
  await leaveScreen(app);
  await openScreen(app, 'phone');
  await page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(() => name.inputValue()).toBe('Where is my bread?');

  await openTab(app, 'settings');
  await app.texts('dialog[open] h2').toEqual(['Discard unsaved follow-up edits?']);
  await press(app, 'Keep editing', 'dialog[open]');
  await page.locator('#btn-embed-reload').click();
  await openTab(app, 'service');
  await openAdvanced(app);
  await expect.poll(() => name.inputValue()).toBe('Where is my bread?');

  await press(app, 'Appointments');
  const letAnswer = holdNext(app, PROPOSE);
  await press(app, 'Suggest a setup');
  await name.fill('Where is my cake?');
  letAnswer();
  await box.getByText('Settings changed during preparation.').waitFor();
  const letPropose = holdNext(app, PROPOSE);
  await press(app, 'Suggest a setup');
  const goal = box.getByLabel('Choose an example or describe any other goal');
  await goal.fill('And the cakes');
  letPropose();
  const review = box.getByRole('region', { name: 'Review proposal' });
  await review.getByText('Book an appointment').waitFor();
  await expect.poll(() => goal.inputValue()).toBe('And the cakes');
  await name.fill('Where is my bread?');
  await review.getByText('Draft changed. Request an updated proposal.').waitFor();
  await expect.poll(() => review.getByRole('button', { name: 'Apply to draft' }).isDisabled()).toBe(true);

  // saved settings show at once when the owner comes back, even while the platform is slow
  await press(app, 'Save & enable');
  await told(app).toContain('Capabilities saved and enabled.');
  await leaveScreen(app);
  const letRead = holdNext(app, `GET ${SERVICE}`);
  await openScreen(app, 'phone');
  await expect.poll(() => name.inputValue()).toBe('Where is my bread?');
  letRead();
});

test('what was changed elsewhere meanwhile is never overwritten unseen', async () => {
  const app = await sharedApp();
  const box = await openCapabilities(app);
  await openAdvanced(app);
  const name = box.getByLabel('Source name');
  await name.fill('Where is my bread?');

  const elsewhere = (asked: { method: string; body?: object }) =>
    app.qv2.webScreenFetch({
      method: asked.method,
      path: '/api/voice-flows/profiles/voice-orders/service',
      headers: { 'content-type': 'application/json' },
      body: asked.body && { text: JSON.stringify(asked.body), type: 'application/json' },
    });
  const { body } = await elsewhere({ method: 'GET' });
  const { version, configuration } = JSON.parse(Buffer.from(Object.values(body)).toString());
  expect(await elsewhere({ method: 'PUT', body: { version, configuration, tokens: {} } })).toMatchObject({
    status: 200,
  });

  await press(app, 'Check provider status');
  await expect.poll(() => box.getByRole('button', { name: 'Check provider status' }).count()).toBe(1);
  await press(app, 'Save & enable');
  await told(app).toContain('This was changed somewhere else');
  await expect.poll(() => name.inputValue()).toBe('Where is my bread?');
});
