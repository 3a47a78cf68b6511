import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';

const route = 'GET /api/apps';
const names = '.side-app .name';

async function openBusiness(app: Journey, name: string) {
  await switchTo(app, name);
  await app.text('#chat-title').toContain(name);
}

test('the apps tab lists the newest first, is searched by the one field, and opens a preview signed in', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const tab = page.locator('#btn-apps-home');

  platform.answer(route, { status: 503, times: 1 });
  await tab.click();
  await page.locator('#side-apps').getByRole('button', { name: 'Try again' }).click();
  await app.texts(names).toEqual(['Shift plan', 'Order ahead', 'Street market']);

  platform.answer(route, { status: 503, times: 1 });
  await tab.click();
  await expect.poll(() => platform.requests(route).map(({ open }) => open)).toEqual([false, false, false]);
  await page.locator('#agent-search[placeholder="Search apps..."]').fill('ben');
  await app.text('#side-apps').toBe('No results found');
  await page.keyboard.press('Enter');
  await page.locator('#agent-search').fill('friday');
  await app.texts(names).toEqual(['Street market']);
  await page.keyboard.press('Enter');
  await expect
    .poll(() => platform.requests('GET /apps/app-market/preview'))
    .toMatchObject([{ cookie: true }]);
  await app.text('#chat-title').toContain('Maya');
});

test('after a switch of business, no app of the previous one is shown, kept or still loaded', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await page.locator('#btn-apps-home').click();
  await app.texts(names).toHaveLength(3);

  const letGardenGo = holdNext(app, route);
  await openBusiness(app, 'Levi Garden Design');
  await app.text('#side-apps').toBe('Loading apps...');
  await expect.poll(() => platform.requests(route)).toHaveLength(2);

  platform.answer(route, { body: [], times: 1 });
  await openBusiness(app, 'Olive Street Bakery');
  await app.text('#side-apps').toContain('No apps yet');
  letGardenGo();
  await expect.poll(() => platform.requests(route).some(({ open }) => open)).toBe(false);
  await page.getByRole('button', { name: 'Create your first app' }).click();
  await expect.poll(() => page.locator('#input').inputValue()).toBe('Build a system: ');
  await expect.poll(() => page.locator(names).count()).toBe(0);
});
