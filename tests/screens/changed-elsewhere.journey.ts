// Agents, colleagues and phones change things while the owner has them open.
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openScreen } from '../support/screens.ts';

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
