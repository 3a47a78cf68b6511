import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';

const row = (id: string) => `[data-system=${id}]`;

test('sixty systems are searched, narrowed and sorted; a person is invited, made a viewer and removed', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openScreen(app, 'systems');
  await app.text('.system-showing').toBe('63 of 63');
  await box.getByRole('searchbox').fill('watering');
  await app.text('.system-showing').toBe('12 of 63');
  await app.text('#embed-host [data-tab=published]').toMatch(/^Published\s+4$/);
  await box.getByRole('combobox', { name: 'Sort by' }).selectOption({ label: '24 hours' });
  await press(app, '▲ Ascending');
  const visits = await box.locator('.system-metrics b:first-child').allInnerTexts();
  const numbers = await box
    .locator('.system-row')
    .evaluateAll((rows) => rows.map((row) => Number(row.querySelector('.system-metrics b')?.textContent)));
  expect(visits.length).toBeGreaterThan(0);
  expect(numbers).toEqual(numbers.toSorted((one, other) => other - one));
  await box.getByText('Filters').click();
  await press(app, 'Clear');
  await app.text('.system-showing').toBe('63 of 63');

  const drawn = await box.locator(row('app-orders')).elementHandle();
  await box.locator(row('app-orders')).getByRole('button', { name: 'Sharing', exact: true }).last().click();
  const dialog = page.locator('dialog[open]');
  await dialog.getByLabel('Invite someone').fill('dana@practice.example');
  expect(await drawn!.evaluate(({ isConnected }) => isConnected)).toBe(true);
  await page.keyboard.press('Enter');
  await app.text('dialog[open] [role=alert]').toBe('You already own this system.');
  await dialog.getByLabel('Invite someone').fill('Tom@practice.example');
  await page.keyboard.press('Enter');
  await app.text('dialog[open] .ns-ok').toBe('Invitation sent');
  const person = dialog.locator('.share-person', { hasText: 'tom@practice.example' });
  await person.getByRole('combobox').selectOption('viewer');
  await app.text('dialog[open] .ns-ok').toBe('Role changed');
  await app.text(`${row('app-orders')} .panel-row-title`).toMatch(/Shared with 1\s*2 invited/);
  await person.getByRole('button', { name: 'Remove access' }).click();
  await person.waitFor({ state: 'detached' });
  await app.text(`${row('app-orders')} .panel-row-title`).toMatch(/Shared with 1\s*1 invited/);
  expect(platform.requests('PATCH /api/apps/{app}/share/collaborators/{person}')[0]?.body).toEqual({
    role: 'viewer',
  });

  await page.keyboard.press('Escape');
  await box.locator(`${row('app-orders')} button:focus`, { hasText: 'Sharing' }).waitFor();
  await box.getByRole('searchbox').fill('Street market');
  await box.locator(row('app-market')).getByRole('button', { name: 'Sharing', exact: true }).last().click();
  await app.text('dialog[open]').toContain('Only the owner can change');
  await expect.poll(() => dialog.getByRole('combobox').isDisabled()).toBe(true);
});

test('a new name of the workspace leaves its other fields as they were', async () => {
  const app = await sharedApp();
  const box = await openScreen(app, 'workspace');
  await expect.poll(() => box.getByLabel('Workspace name').inputValue()).toBe('Olive Street');
  await box.getByLabel('Workspace name').fill('Olive & Fig ');
  await press(app, 'Save');
  await app.text('#embed-host .acc-status').toBe('✓ Saved');
  expect(app.platform.requests('PUT /api/auth/workspace')[0]?.body).toEqual({
    name: 'Olive & Fig ',
    description: 'A bakery and two gardens, run by one family.',
    billing_email: 'books@practice.example',
    logo_url: '/api/apps/app-orders/logo.png',
    region: 'eu',
  });
});
