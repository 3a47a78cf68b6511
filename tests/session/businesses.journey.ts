import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { openHands } from '../support/hands.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';

const agentNames = '#agent-list [data-agent] .name';

test('another business shows its own agents, and is still open after a restart', async () => {
  const app = await openApp();
  await app.mainView();
  await app.texts(agentNames).toContain('Ben');

  await switchTo(app, 'Levi Garden Design');
  await app.texts(agentNames).toEqual([expect.stringContaining('Ruth'), 'Sofia', 'Adam']);

  await app.quit();
  const asked = app.platform.requests().length;
  const again = await openApp({ platform: app.platform, computer: app.computer });
  await again.texts(agentNames).toContain('Sofia');
  await again.text('#business-switcher .name').toBe('Levi Garden Design');
  await expect.poll(() => app.platform.requests('GET /api/time-clock/access').length).toBeGreaterThan(1);
  const businesses = app.platform.requests().map(({ businessId }) => businessId || '');
  expect(new Set(businesses.slice(asked))).toEqual(new Set(['', 'business-garden']));
});

test('a sign-in that was cut off is completed at the next start, with the business chosen before', async () => {
  const app = await sharedApp();
  const { page, computer } = app;
  await switchTo(app, 'Levi Garden Design');
  await app.texts(agentNames).toContain('Sofia');

  computer.changeSettings({ owner_id: '' });
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  await app.texts(agentNames).toContain('Sofia');
});

test('a call that still waits when the owner switches is answered for the business it was asked in', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const route = 'GET /api/agents/operations';
  const asked = platform.requests(route).length;
  platform.answer(route, { delay: 1500, times: 1 });
  const waiting = app.qv2.operations();
  await expect.poll(() => platform.requests(route)).toHaveLength(asked + 1);

  await switchTo(app, 'Levi Garden Design');
  await app.texts(agentNames).toContain('Sofia');

  expect((await waiting).agents?.map(({ agent }) => agent.name)).toContain('Ben');
  const businesses = platform.requests(route).map(({ businessId }) => businessId);
  expect(businesses.slice(asked)).toEqual(['business-bakery', 'business-garden']);
  await app.texts(agentNames).not.toContain('Ben');
});

test('the menu of businesses stays open when the business chosen before opens', async () => {
  const app = await sharedApp();
  const openGarden = holdNext(app, 'GET /api/agents/businesses');
  await switchTo(app, 'Levi Garden Design');
  await app.page.locator('#business-switcher > button').click();
  openGarden();
  await app.texts(agentNames).toContain('Sofia');
  await app.page.getByRole('menuitemradio', { name: 'Olive Street Bakery' }).click();
  await app.texts(agentNames).toContain('Ben');
});

test('if the businesses can’t be read, the owner can try again, and isn’t shown the sign-in form', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  platform.answer('GET /api/agents/businesses', { status: 503, times: 2 });
  await page.evaluate(() => location.reload());

  await app.text('#business-switcher [role=alert]').toContain('is having trouble');
  await expect.poll(() => page.locator('#auth-card').isVisible()).toBe(false);
  await page.locator('#business-switcher').getByRole('button', { name: 'Try again' }).click();
  await app.texts(agentNames).toContain('Ben');
  const lastAsked = () => platform.requests('GET /api/agents/mailbox').at(-1)?.businessId;
  await expect.poll(lastAsked).toBe('business-bakery');
});

test('a request on this computer leads to the business of its agent', async () => {
  const app = await openHands();
  await switchTo(app, 'Levi Garden Design');
  await app.texts(agentNames).toContain('Sofia');

  app.open('https://bakery.example/');
  await (await app.card('bakery.example')).press('Deny');
  await app.text('#business-switcher .name').toBe('Olive Street Bakery');
  await app.text('#chat-title').toContain('Maya');
});
