import { test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

test('if the answer is lost, an avatar’s copy and a case’s note are still shown as saved', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const lose = (route: string) => platform.answer(route, { lost: true, times: 1 });

  await openScreen(app, 'avatars');
  await press(app, 'Settings: Maya');
  await openTab(app, 'review');
  await page.getByText('Duplicate', { exact: true }).click();
  await page.getByLabel('Name of the copy').fill('Second Maya');
  lose('POST /api/avatars/{avatar}/duplicate');
  await press(app, 'Create copy');
  await app.text('.av-head').toContain('Second Maya');
  await press(app, 'Close');

  await page
    .locator('.av-card', { hasText: 'Maya' })
    .last()
    .getByRole('button', { name: /^Cases/ })
    .click();
  await page.locator('.av-case-head').first().click();
  await page.locator('.av-review textarea').fill('She orders on Monday.');
  lose('PUT /api/avatars/{avatar}/operations/{conversation}');
  await press(app, 'Save', '.av-review');
  await app.text('.av-review').toContain('Saved');
}, 60_000);
