import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';
import { readQr } from './qr-reader.ts';

const CALL = 'POST /api/agents/business-systems/{system}/call';

async function openMap(app: Journey) {
  const box = await openScreen(app, 'core');
  await app.text('.core-status').toBe('Ready');
  await app.page.locator('[data-act=map]').click();
  await app.texts('.core-people li').toHaveLength(6);
  return box;
}

test('a customer who fills in the page is announced, and can be moved to another stage', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openMap(app);
  const address = await readQr(app, '.core-map .core-qr svg');
  expect(address).toBe(`${platform.address}/practice/core/spring-cakes`);

  await fetch(`${address}/customers`, {
    method: 'POST',
    body: new URLSearchParams({ name: 'Lior Gal', phone: '+972521110000' }),
  });
  await app.text('.core-people li strong').toBe('Lior Gal');
  await app.texts('.core-note.done').toEqual(['New customer: Lior Gal']);

  const stage = page.locator('.core-people select').first();
  const takeBack = platform.answer('PUT /api/agents/business-systems/{system}/customers/{customer}', {
    status: 500,
  });
  await stage.selectOption('won');
  await app.texts('.ns-toast.error').toHaveLength(1);
  await expect.poll(() => stage.inputValue()).toBe('new');
  takeBack();
  await stage.selectOption('interested');
  await page.keyboard.press('Tab');
  await page.waitForTimeout(3000); // the app reads the lead again meanwhile, which must not undo the choice
  await expect.poll(() => stage.inputValue()).toBe('interested');
});

test('a call leads through the number’s proof and the consent, and then goes out once', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const { systems } = await platform.area('core');
  async function askToCall() {
    await openMap(app);
    await page.locator('.core-people li button', { hasText: 'Daniel Katz' }).click();
    await page.locator('[data-act=call]').click();
    await app.text('.core-phone-dialog').toMatch(/Verify your number/);
  }
  await askToCall();
  await press(app, 'Get a new number', '.core-phone-dialog');
  await page.locator('dialog.vn-numbers').waitFor();
  await page.keyboard.press('Escape');

  await askToCall();
  await page.locator('.core-phone input').fill('12');
  await page.keyboard.press('Enter');
  await app.text('.core-phone [role=alert]').toBe('Couldn’t read this number. Check it and try again.');
  await page.locator('.core-phone input').fill('+972 52 123 4567');
  await page.keyboard.press('Enter');
  await app.texts('.core-code b').toEqual(['4', '8', '2', '9']);
  systems.keyIn();
  await app.text('.core-phone-dialog').toMatch(/Allow calls\?/);
  await press(app, 'Allow calls', '.core-phone-dialog');
  await app.text('.ns-toast.ok').toMatch(/Calls are allowed|The call is on its way/);
  // the first two requests for a call were refused, since the owner's phone number wasn't verified yet
  await expect.poll(() => platform.requests(CALL).length).toBe(3);
  await app.texts('.core-phone-dialog').toEqual([]);
  await app.text('.core-people li:has-text("Daniel Katz") .core-steps').toMatch(/Ringing|On a call|Done/);
  expect(platform.requests(CALL)).toHaveLength(3);
});

test('the map opens by itself when the work on a system is done', async () => {
  const app = await sharedApp();
  await openScreen(app, 'core');
  await app.text('.core-status').toBe('Ready');
  await app.page.locator('.core-form textarea').fill('Build me a system for cake orders');
  await app.page.keyboard.press('Enter');
  await expect
    .poll(() => app.page.locator('.core-map .core-node').count(), { timeout: 45_000 })
    .toBeGreaterThan(3);
  await app.text('.core-large-head strong').toBe('Cake orders');
  await app.text('.core-map').toContain('Omar');
});
