import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press, returnToWindow } from '../support/screens.ts';

const CANCEL = 'POST /api/auth/billing/cancel-subscription';
const SAID = '#embed-host .acc-status:not([hidden])';

test('the plan reads like the sidebar’s; each refusal of the portal has its sentence, and paying there settles it', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  // the sidebar has already read the plan, but has to show this change when the screen opens
  platform.setPlan({ attention: true, balance: 3100 });
  const billing = await platform.area('billing');
  const box = await openScreen(app, 'plan');
  await app.text('#embed-host .plan-current').toBe('Business');
  await app.text('#plan-card .plan-name').toBe('Business');
  await app.texts('#embed-host .acc-figure strong').toEqual(['3,100', '5,000', '1,900']);
  await app.text('#plan-card .plan-credits').toBe('3,100 credits left');
  await app.text('#embed-host').toMatch(/Payment due.*Renews \w+ \d+, \d+ · \$79 per month/s);

  for (const [refusal, sentence] of [
    ['no-customer', 'This account has no Stripe subscription yet.'],
    ['reset', 'The link between this account and Stripe was reset. Please choose a plan again.'],
    ['not-configured', 'Billing management is not available yet.'],
  ] as const) {
    billing.refusePortal(refusal);
    await press(app, 'Manage Subscription');
    await app.text(SAID).toBe(sentence);
  }
  await box.getByRole('button', { name: 'Choose a plan' }).waitFor();

  billing.refusePortal();
  await box.getByRole('button', { name: 'Update payment method' }).dblclick();
  await app.text(SAID).toBe('The billing page is open in your browser.');
  expect(computer.opened()).toEqual(['https://billing-portal.practice.example/subscription']);
  platform.finishErrand('billing-portal');
  await returnToWindow(app);
  await page.locator('#embed-host .plan-attention').waitFor({ state: 'detached' });

  await openTab(app, 'history');
  const line = (at: number) => `.plan-history li:nth-child(${at})`;
  await app.text(line(1)).toMatch(/^Business plan, monthly.*\$79\s+Paid/s);
  await app.text(line(3)).toContain('Payment failed');
  await expect.poll(() => box.locator(`${line(3)} .ns-badge`).getAttribute('class')).not.toContain('ok');
  await app.text(line(4)).toContain('After the offer: $79 per month. You can cancel any time');
});

test('a lost answer leaves the cancellation unconfirmed and sends no second one; a clear one says until when the plan runs', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  platform.answer(CANCEL, { cut: true, times: 1 });
  const box = await openScreen(app, 'plan');
  const cancel = box.getByRole('button', { name: 'Cancel renewal' });
  await cancel.dblclick();
  await page.locator('dialog[open] textarea').fill('Too many pans');
  await press(app, 'Cancel renewal', 'dialog[open]');
  await app.text(SAID).toContain('couldn’t confirm');
  await expect.poll(() => cancel.isDisabled()).toBe(true);
  await page.locator('#btn-embed-reload').click();
  await expect.poll(() => cancel.isDisabled()).toBe(true);
  expect(platform.requests(CANCEL).map(({ body }) => body)).toEqual([
    { confirm: true, reason: 'Too many pans' },
  ]);

  await leaveScreen(app);
  await openScreen(app, 'plan');
  let answer = () => {};
  platform.answer(CANCEL, { until: new Promise<void>((resolve) => (answer = resolve)), times: 1 });
  await cancel.click();
  await press(app, 'Cancel renewal', 'dialog[open]');
  await app.text(SAID).toBe('Canceling the renewal…');
  // the owner leaves before the platform has answered, comes back, and sees the result
  await leaveScreen(app);
  await openScreen(app, 'plan');
  await app.text(SAID).toBe('Canceling the renewal…');
  await expect.poll(() => cancel.isDisabled()).toBe(true);
  await press(app, 'Manage Subscription');
  const portal = 'The billing page is open in your browser.';
  await app.texts(SAID).toEqual([portal, 'Canceling the renewal…']);
  answer();
  await app
    .texts(SAID)
    .toEqual([
      portal,
      expect.stringMatching(/^The renewal is canceled\. Your plan runs until \w+ \d+, \d+\.$/),
    ]);
  await app.text('#embed-host .ns-badge').toBe('Canceled');
  await expect.poll(() => cancel.isVisible()).toBe(false);
});
