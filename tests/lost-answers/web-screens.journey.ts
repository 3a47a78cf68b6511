import { expect, test, vi } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { lose } from '../support/lost-answers.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

/** Each test opens several screens, which takes long on a busy machine. */
vi.setConfig({ testTimeout: 180_000 });

const LONG = { timeout: 30_000 };

test('an employee and a workflow launch whose answers were lost exist once, and the screen continues', async () => {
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
  // the name was saved, so the app no longer keeps it as unfinished text
  const kept = 'Object.keys(localStorage).filter((key) => key.startsWith("typed:"))';
  await expect.poll(() => page.evaluate(kept)).toEqual([]);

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

test('phone agents: capabilities whose answer was lost are saved once, and a secret that never arrived is reported as lost', async () => {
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
  await app.text('.web-told').toContain('enabled');
  expect(platform.requests(service)).toHaveLength(1);

  await openTab(app, 'connections');
  await box.getByLabel('Personal notebook').waitFor(LONG);
  await openTab(app, 'webhook');
  await box.getByLabel('HTTPS destination').fill('https://crm.example/leads');
  lose(app, 'PUT /api/voice-flows/profiles/{profile}/webhook');
  await press(app, 'Save connection');
  await box.getByText('its new signing secret never arrived').waitFor(LONG);
  await press(app, 'Save connection');
  await box.locator('.ns-secret code').waitFor(LONG);
});

test('a list, a contact, a reply rule, an event connection and a paid assessment exist once after a lost answer, without a question', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await page.setViewportSize({ width: 1900, height: 1000 });
  const box = await openScreen(app, 'outreach', '/audiences/lists');
  await press(app, 'New list');
  await box.getByLabel('New list name').fill('Friday');
  await press(app, 'Empty list for later');
  lose(app, 'POST /api/audience/lists');
  await press(app, 'Create and open list');
  await box.locator('option:checked', { hasText: 'Friday' }).waitFor({ state: 'attached', ...LONG });
  await openScreen(app, 'outreach', '/audiences/contacts');
  await press(app, 'Add contact');
  await page.locator('dialog[open]').getByLabel('Email').fill('anna@x.example');
  lose(app, 'POST /api/audience/contacts');
  await page.keyboard.press('Enter');
  await page.locator('dialog[open]').waitFor({ state: 'detached', ...LONG });

  await openScreen(app, 'outreach', '/audiences/settings');
  await openTab(app, 'replies');
  await press(app, 'New rule');
  const dialog = page.locator('dialog[open]');
  await dialog.getByLabel('Rule name').fill('Enough');
  await dialog.getByLabel('Words or phrases').fill('enough');
  await dialog.getByLabel('Action').selectOption('unsubscribe');
  lose(app, 'POST /api/audience/reply-rules');
  await press(app, 'Save rule', 'dialog[open]');
  await box.getByRole('row', { name: /Enough/ }).waitFor(LONG);

  await openTab(app, 'events');
  await box.getByLabel('Connection name').fill('Till');
  await box.getByLabel('Target list').selectOption({ index: 1 });
  lose(app, 'POST /api/event-connections');
  await press(app, 'Save connection draft');
  await box.getByText('its secret didn’t arrive').waitFor(LONG);
  await press(app, 'Rotate secret (invalidates the previous one)');
  await box.getByLabel('Connection secret').waitFor(LONG);

  await openScreen(app, 'phone');
  await openTab(app, 'leads');
  await page.locator('.voice-leads .web-row').first().click(LONG);
  lose(app, 'POST /api/voice-flows/leads/{lead}/analyze');
  await press(app, 'Assess using saved criteria');
  // the button's name depends on whether the lead has a next step, which changes during the day
  await page.getByRole('button', { name: /^(Replace next-step|Use in follow-up) draft/ }).click(LONG);
  expect(platform.requests('POST /api/voice-flows/leads/{lead}/analyze')).toHaveLength(1);
});
