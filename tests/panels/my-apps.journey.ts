import { expect, test } from 'vitest';
import { speak } from '../support/frame.ts';
import { sharedApp } from '../support/journey.ts';
import { reloadPage } from '../support/sidebar.ts';
import { openSixtyApps } from './connections.ts';
import { cardOf, openPanel, press } from '../support/work-panels.ts';

const names = '.app-card h3';

test('sixty apps are read once, searched, filtered and sorted, and the chosen view survives a reload', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const panel = await openSixtyApps(app);
  await app.texts('.side-app').toHaveLength(60);
  await panel.locator('.app-picture img').first().waitFor();
  expect(platform.requests('GET /api/apps')).toHaveLength(1);
  expect(platform.requests('GET /api/apps/{app}/thumbnail.png').length).toBeLessThan(15);

  await panel.getByRole('searchbox').fill(' QUOTE 1');
  await app.texts(names).toEqual(['Quote 1', 'Quote 10', 'Quote 11', 'Quote 12']);
  await press(panel, 'Published 20');
  await app.text('.apps-results p').toBe('2 of 60 apps');
  await panel.getByLabel('Sort by').selectOption('name');
  await panel.getByRole('searchbox').fill('nothing like it');
  await press(panel, 'Clear filters');
  await app.text('.apps-results p').toBe('60 of 60 apps');
  await app.text(names).toMatch(/^Before and after.* 1$/);

  await press(panel, 'List view');
  await page.locator('#btn-agents-home').click();
  await reloadPage(app);
  await openPanel(app, 'btn-apps');
  await expect.poll(() => page.locator('.app-cards').getAttribute('data-mode')).toBe('list');
  await expect.poll(() => panel.getByLabel('Sort by').inputValue()).toBe('recent');
});

test('an app’s pages open signed in, its address opens and is copied, and a begun message stays', async () => {
  const app = await sharedApp({ env: { QV_DESKTOP_APP_DOMAIN: 'apps.practice.example' } });
  const { page, platform, computer } = app;
  const panel = await openSixtyApps(app);
  await press(cardOf(app, 'Quote 1'), 'figures-1.levi-garden.example');
  await expect.poll(computer.opened).toEqual(['https://figures-1.levi-garden.example/']);
  await press(cardOf(app, 'Quote 4'), 'Copy');
  await cardOf(app, 'Quote 4').getByText('Copied').waitFor();
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toBe('https://figures-4.apps.practice.example');

  await panel.getByRole('searchbox').fill('Quote 10');
  const card = cardOf(app, 'Quote 10');
  for (const [within, name, path] of [
    [card, 'Preview', '/apps/app-garden-22/preview'],
    [card, 'Open editor', '/apps/app-garden-22/editor'],
    [card, 'Open', '/p/app-garden-22'],
    [panel, 'Manage your applications', '/my-apps'],
  ] as const) {
    await press(within, name);
    await expect.poll(() => platform.requests(`GET ${path}`)).toMatchObject([{ cookie: true }]);
  }
  expect(platform.unknownRoutes().filter((route) => !route.includes('favicon'))).toEqual([]);

  await press(card, 'Ask an agent');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('About the app "Quote 10": ');
  platform.answer('GET /api/apps', { body: [{ id: 'odd', published: true, published_url: 'file:///etc' }] });
  await openPanel(app, 'btn-apps');
  await press(panel, 'Clear filters');
  await press(panel, 'file:///etc');
  await app.text('.apps-failure').toBe('Couldn’t open the link in your browser.');
  await press(panel, 'Ask an agent');
  await expect.poll(() => page.locator('#input:focus').inputValue()).toBe('About the app "Quote 10": ');
});

test('in Hebrew, addresses and handles still run from left to right', async () => {
  const app = await sharedApp();
  await speak(app, 'he');
  for (const [id, selector] of [
    ['btn-apps', '.app-link'],
    ['btn-vault', '.panel-card .literal'],
    ['btn-connections', '.plugins-count'],
  ] as const) {
    const panel = await openPanel(app, id);
    const directions = (node: Element) =>
      [node.parentElement!, node].map((one) => getComputedStyle(one).direction);
    await expect.poll(() => panel.locator(selector).first().evaluate(directions)).toEqual(['rtl', 'ltr']);
  }
  await app.page.locator('#workspace-body').getByRole('searchbox').fill('תשלומים');
  await app.texts('.plugin-card:not([aria-hidden]) h3').toContain('Stripe');
});
