import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { gate } from '../support/gate.ts';
import {
  becomeSecondOwner,
  leaveScreen,
  openScreen,
  openTab,
  press,
  returnToWindow,
} from '../support/screens.ts';

const CHECKOUT = 'POST /api/auth/billing/checkout';
const CHANGE = 'POST /api/auth/change-plan';
const SAID = '#embed-host .upgrade-say';
const card = (plan: string) => `.upgrade-card[data-plan=${plan}]`;

test('cards show the prices of both intervals, with offer and countdown; the finder marks the card that fits', async () => {
  const app = await sharedApp();
  const box = await openScreen(app, 'upgrade');
  await app.text(`${card('pro')} .upgrade-price`).toBe('$49 $25 per month');
  await app.text(`${card('pro')} .upgrade-offer`).toMatch(/^50% off for 3 months.*Ends in 2 days, 3 hours$/s);
  await app.text(`${card('business')} .upgrade-price`).toBe('$99 $79 per month');
  await box.locator(`${card('pro')} summary`).click();
  await expect.poll(() => box.locator('.upgrade-card details[open]').count()).toBe(6);
  await press(app, 'Annual');
  await app
    .text(`${card('pro')} .upgrade-prices`)
    .toMatch(/\$39 \$33 per month\s+\$396 per year\s+Then: \$470 per year/);
  await app.text(`${card('business')} .upgrade-prices`).toMatch(/\$79 \$63 per month\s+\$758 per year/);
  await expect.poll(() => box.locator('.upgrade-card details[open]').count()).toBe(6);

  await openTab(app, 'calc');
  await app.text('.upgrade-finder h2').toBe('Pro fits you');
  await box.getByLabel('My own domain').check();
  await app.text('.upgrade-finder h2').toBe('Business fits you');
  await box.getByLabel('Systems for my customers').check();
  await app.text('.upgrade-finder h2').toBe('Enterprise fits you');
  await expect
    .poll(() => box.getByLabel('Systems for my customers').evaluate((box) => box === document.activeElement))
    .toBe(true);
  await press(app, 'Show the plan');
  await app.text(`${card('enterprise')}.fit`).toContain('Fits your answers');

  await openTab(app, 'email');
  await app.texts('.upgrade-allowances .current td').toEqual(['10,000', '2 GB', 'Your plan']);
  await openTab(app, 'faq');
  await box.getByText('Can I use my own domain?').click();
  await app
    .text('#embed-host details[open]:has(summary:text("own domain"))')
    .toContain('from the Business plan on');
});

test('an upgrade shows the charge and opens one checkout; back in the window the new plan stands everywhere', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  await becomeSecondOwner(app);
  await openScreen(app, 'upgrade');
  const upgrade = page.locator(card('pro')).getByRole('button', { name: 'Upgrade to Pro' });
  await upgrade.dblclick();
  await app.text('dialog[open]').toMatch(/You’ll be charged\s+\$25 per month\s+From month 4: \$49 per month/);
  await page.locator('dialog[open]').getByRole('button', { name: 'Continue to payment' }).dblclick();
  await app.text(SAID).toContain('payment page is open');
  expect(computer.opened()).toEqual(['https://checkout.practice.example/Pro']);
  expect(platform.requests(CHECKOUT).map(({ body }) => body)).toEqual([
    { target_plan: 'pro', billing_interval: 'monthly' },
  ]);
  platform.finishErrand('checkout', 'Pro');
  await returnToWindow(app);
  await app.text(`${card('pro')}.current`).toContain('Current Plan');
  await app.text('#plan-card .plan-name').toBe('Pro');

  await openTab(app, 'credits');
  await page.locator('#embed-host [role=tabpanel]:not([hidden]) .primary').first().dblclick();
  await app.text('#embed-host [role=tabpanel]:not([hidden]) .acc-status').toContain('payment page is open');
  platform.finishErrand('checkout', '500 credits');
  await returnToWindow(app);
  await app.text('#plan-card .plan-credits').toBe('1,700 credits left');
  expect(computer.opened()).toHaveLength(2);
});

test('a downgrade opens the billing portal while a subscription runs, and nothing is sent if that can’t be found out', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const down = page.locator(card('pro')).getByRole('button', { name: 'Downgrade to Pro' });
  await openScreen(app, 'upgrade');
  platform.answer('GET /api/auth/billing/status', { status: 500, times: 1 });
  await down.click();
  await press(app, 'Change plan', 'dialog[open]');
  await page.locator(`${SAID} .ns-error`).waitFor();
  await down.click();
  await press(app, 'Change plan', 'dialog[open]');
  await app.text(SAID).toContain('billing page is open');
  expect(computer.opened()).toEqual(['https://billing-portal.practice.example/subscription']);
  expect(platform.requests(CHANGE)).toEqual([]);

  (await platform.area('billing')).declineCards(true);
  await page.locator(card('enterprise')).getByRole('button', { name: 'Upgrade' }).click();
  await press(app, 'Continue to payment', 'dialog[open]');
  await app.text(SAID).toContain('working payment method');
  await page.locator(SAID).getByRole('button', { name: 'Billing' }).click();
  await page.locator('[data-screen=plan]').waitFor();
});

test('who leaves while a payment page is slow to open, and comes back, opens no second one for another pack', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const buy = page.locator('#embed-host [role=tabpanel]:not([hidden]) .primary');
  await openScreen(app, 'upgrade');
  await openTab(app, 'credits');
  const slow = gate();
  platform.answer('POST /api/auth/billing/credit-checkout', { until: slow.opened });
  await buy.first().click();
  await leaveScreen(app);
  await openScreen(app, 'upgrade');
  await openTab(app, 'credits');
  await app.text('#embed-host [role=tabpanel]:not([hidden]) .primary').toContain('Opening');
  await buy.nth(1).click();
  await app.text('.ns-toast').toContain('still opening');
  slow.open();
  await app.text('#embed-host [role=tabpanel]:not([hidden]) .acc-status').toContain('payment page is open');
  expect(computer.opened()).toEqual(['https://checkout.practice.example/500%20credits']);
});
