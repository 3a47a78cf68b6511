import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

const LONG = { timeout: 30_000 };
const lose = ({ platform }: Journey, route: string) => platform.answer(route, { lost: true, times: 1 });

test('an employee and a launch whose answers were lost are there once, and the screen goes on', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await page.setViewportSize({ width: 1900, height: 1000 });
  const clock = await openScreen(app, 'timeclock');
  await clock.locator('nav').getByRole('link', { name: 'Employees' }).click();
  await press(app, 'Add employee');
  await page.keyboard.type('Lena Neu');
  lose(app, 'POST /api/time-clock/employees');
  await page.keyboard.press('Enter');
  await page.getByText('Employee added').first().waitFor(LONG);
  await clock.getByText('Lena Neu').first().waitFor(LONG);
  expect(platform.requests('POST /api/time-clock/employees')).toHaveLength(1);

  const box = await openScreen(app, 'outreach', '/audiences/workflows');
  await press(app, 'Send the menu');
  await openTab(app, 'launch');
  await box.getByRole('combobox', { name: 'List', exact: true }).selectOption({ index: 1 });
  await page.locator('.journey-panel input[type=checkbox]').first().check();
  const launch = 'POST /api/audience/workflows/{journey}/launch';
  lose(app, launch);
  await page.locator('.journey-panel').getByRole('button', { name: 'Launch' }).click();
  await press(app, 'Launch', 'dialog[open]');
  await page.locator('.ns-toast', { hasText: 'Workflow launched' }).waitFor(LONG);
  expect(platform.requests(launch)).toHaveLength(1);
});

test('what a phone agent may do was saved once, and a secret that never arrived is said to be lost', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openScreen(app, 'phone');
  await box.locator('[data-tab=service]').click(LONG);
  await box.getByText('Describe the outcome you want').waitFor(LONG);
  await page.getByText('Advanced settings · sources').click();
  await box.getByLabel('Source name').fill('Where is my bread?');
  const service = 'PUT /api/voice-flows/profiles/{profile}/service';
  lose(app, service);
  await press(app, 'Save & enable');
  await app.text('.voice-told').toContain('enabled');
  expect(platform.requests(service)).toHaveLength(1);

  await openTab(app, 'connections');
  await box.getByLabel('Personal notebook').waitFor(LONG);
  await openTab(app, 'webhook');
  await box.getByLabel('HTTPS destination').fill('https://crm.example/leads');
  lose(app, 'PUT /api/voice-flows/profiles/{profile}/webhook');
  await press(app, 'Save connection');
  await box.getByText('its new signing secret never arrived').waitFor(LONG);
  await press(app, 'Save connection');
  await box.getByLabel('Signing secret', { exact: true }).waitFor(LONG);
});
