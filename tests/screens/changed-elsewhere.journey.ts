// Agents, colleagues and phones change things while the owner has them open.
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';

test('who comes back to the window sees what is there now, and keeps what they had begun', async () => {
  const app = await sharedApp();
  const { page } = app;
  const box = await openScreen(app, 'workspace');
  const [name, about] = [box.getByRole('textbox').nth(0), box.getByRole('textbox').nth(1)];
  await expect.poll(() => name.inputValue()).not.toBe('');
  await about.fill('Bread and cakes');
  const record = await app.qv2.screen.api('GET', '/api/auth/workspace');
  await app.qv2.screen.api('PUT', '/api/auth/workspace', { ...(record as object), name: 'Dana & Co' });
  await page.evaluate(() => void window.dispatchEvent(new Event('blur')));
  await pause(5500);
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  await expect.poll(() => name.inputValue()).toBe('Dana & Co');
  await expect.poll(() => about.inputValue()).toBe('Bread and cakes');
}, 60_000);

test('an employee’s new phone number undoes no raise, and a month is approved as it stands in sight', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  type Row = { id: string; name: string; phone: string; hourly_rate_cents: number };
  const all = async () =>
    (await qv2.screen.api('GET', '/api/time-clock/employees?status=all')) as { employees: Row[] };
  const dialog = page.getByRole('dialog');
  let box = await openScreen(app, 'timeclock', '/time-clock/employees');
  const [first] = (await all()).employees;
  await box.locator('tbody tr button', { hasText: first!.name }).first().click();
  await dialog.getByLabel('Phone').fill('+972501234567');
  const raise = { hourly_rate_cents: first!.hourly_rate_cents + 500 };
  await qv2.screen.api('PATCH', `/api/time-clock/employees/${first!.id}`, raise);
  await press(app, 'Save', 'dialog[open]');
  await dialog.waitFor({ state: 'detached' });
  const now = (await all()).employees.find(({ id }) => id === first!.id);
  expect(now).toMatchObject({ phone: '+972501234567', ...raise });

  const lock = 'POST /api/time-clock/periods/{period}/lock';
  box = await openScreen(app, 'timeclock', '/time-clock/timesheets');
  await press(app, 'Previous month');
  await box.locator('tbody tr').first().waitFor();
  await qv2.screen.api('PATCH', `/api/time-clock/employees/${first!.id}`, {
    hourly_rate_cents: raise.hourly_rate_cents + 500,
  });
  await press(app, 'Approve and lock month');
  await box.locator('[data-changed]').first().waitFor();
  expect(platform.requests(lock)).toHaveLength(0);
  await press(app, 'Approve and lock month');
  await expect.poll(() => platform.requests(lock)).toHaveLength(1);
}, 90_000);
