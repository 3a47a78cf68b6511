import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, press, returnToWindow } from '../support/screens.ts';

const POLLED = { timeout: 40_000 };
const DANA = 'owner-dana';

const inDialog = (app: Journey, name: string) => press(app, name, 'dialog.vn-numbers');
const dialogOf = ({ page }: Journey) => page.locator('dialog.vn-numbers');
const answer = ({ page }: Journey, name: string) =>
  page.locator('dialog[open]').last().getByRole('button', { name, exact: true }).click();
const rowOf = (app: Journey, number: string) => dialogOf(app).locator('tr', { hasText: number });
const alert = (app: Journey) => app.text('dialog.vn-numbers [role=alert]');

/** Opens the dialog with phone numbers and balance by the path that other parts of the window use. */
async function openNumbers(app: Journey) {
  await app.page.setViewportSize({ width: 1440, height: 1000 });
  await openScreen(app, 'phone', '/voice-agents?numbers=1');
  await dialogOf(app).waitFor();
  return app.platform.area('phone');
}

const movements = (app: Journey) => app.texts('dialog.vn-numbers tbody td:nth-child(2)');
const balance = (app: Journey) =>
  expect.poll(() => dialogOf(app).locator('.web-stat strong').first().innerText(), POLLED);

test('a number that the balance doesn’t cover leads to a payment, which shows when the owner comes back', async () => {
  const app = await sharedApp();
  const { platform } = app;
  (await platform.area('phone')).setBalance(DANA, 100);
  await openNumbers(app);
  await inDialog(app, 'Get a number');
  await inDialog(app, 'Find numbers');
  const buy = dialogOf(app).getByRole('button', { name: /^Buy .* for \$2\.00 a month$/ });
  await buy.waitFor();
  await expect.poll(() => buy.isDisabled()).toBe(true);
  const short = dialogOf(app).locator('.vn-short');
  await expect
    .poll(() => short.innerText())
    .toContain('Your balance, $1.00, does not cover the first month, $2.00.');
  await short.getByRole('button', { name: 'Add balance' }).click();

  await balance(app).toBe('$1.00');
  await inDialog(app, 'Add $20');
  await app.text('dialog.vn-numbers [role=status]').toContain('Continue in your browser.');
  expect(platform.finishErrand('checkout')).toBe(true);
  await returnToWindow(app);
  await balance(app).toBe('$21.00');
  await movements(app).toContain('Minutes pack');

  await inDialog(app, 'Add $50');
  await app.text('dialog.vn-numbers [role=status]').toContain('Continue in your browser.');
  expect(platform.refuseErrand('checkout')).toBe(true);
  await returnToWindow(app);
  await inDialog(app, 'Refresh');
  await balance(app).toBe('$21.00');
});

test('a number is bought after one question, once, also when the answer is lost; a slow one becomes active by itself', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const phone = await openNumbers(app);
  phone.setBalance(DANA, 3000);
  await inDialog(app, 'Get a number');
  const offers = dialogOf(app).locator('.vn-offers').first();
  await offers.getByText('Germany · Not available yet').waitFor();
  await offers.getByLabel('United Kingdom · Local').check();
  await dialogOf(app).getByText('The number: $2.50 a month').waitFor();
  await offers.getByLabel('United States · Local').check();
  await dialogOf(app).getByLabel('Digits it should contain').fill('01-7*');
  await inDialog(app, 'Find numbers');
  await dialogOf(app).getByLabel('+12125550174').check();
  const buy = () => dialogOf(app).getByRole('button', { name: /^Buy / }).click();

  phone.playPurchase('unanswered');
  await dialogOf(app).getByRole('button', { name: /^Buy / }).focus();
  await app.page.keyboard.down('Enter');
  await app.page.getByRole('button', { name: 'Buy number' }).waitFor();
  // the key is still held down: its repeated presses must not answer the question that has appeared
  await app.page.keyboard.down('Enter');
  await app.page.keyboard.up('Enter');
  await app.text('dialog[open] .modal-message, dialog[open]:last-of-type p').toContain('$2.00 is charged');
  await answer(app, 'Cancel');
  expect(platform.requests('POST /api/voice-flows/numbers')).toHaveLength(0);
  await buy();
  await answer(app, 'Buy number');
  await alert(app).toContain('Refresh the list to see where it stands');
  await buy();
  await answer(app, 'Buy number');
  await app.text('dialog.vn-numbers [role=status]').toContain('is yours.');
  const ids = platform.requests('POST /api/voice-flows/numbers').map(({ body }) => Object(body).request_id);
  expect([ids.length, new Set(ids).size]).toEqual([2, 1]);
  await rowOf(app, '+12125550174').getByText('Active').waitFor();
  expect(phone.balanceOf(DANA)).toBe(2800);

  phone.playPurchase('refused');
  await inDialog(app, 'Get a number');
  await inDialog(app, 'Find numbers');
  await buy();
  await answer(app, 'Buy number');
  await alert(app).toBe('The phone provider refused to sell this number. Nothing was charged.');
  phone.playPurchase('slow');
  await buy();
  await answer(app, 'Buy number');
  await app.text('dialog.vn-numbers [role=status]').toContain('has not confirmed');
  const bought = dialogOf(app).locator('tbody tr').first();
  await bought.getByText('Buying').waitFor();
  await bought.getByText('Renews on').waitFor(POLLED);
});

test('an unpaid number is paid and another released, and a link opens the numbers over the open screen', async () => {
  const app = await sharedApp();
  const phone = await openNumbers(app);
  phone.setBalance(DANA, 1000);
  await rowOf(app, '+12125550171').getByRole('button', { name: 'Pay now' }).dblclick();
  await app.text('dialog.vn-numbers [role=status]').toContain('is paid and active again.');
  expect(phone.balanceOf(DANA)).toBe(800);

  const release = rowOf(app, '+12125550142').getByRole('button', { name: 'Release' });
  await release.click();
  await answer(app, 'Cancel');
  await release.click();
  await answer(app, 'Release');
  await app.text('dialog.vn-numbers [role=status]').toContain('was released.');
  await rowOf(app, '+12125550142').getByText('Released').waitFor();

  await dialogOf(app).locator('[data-tab=wallet]').click();
  await openNumbers(app);
  await rowOf(app, '+12125550171').getByText('Active').waitFor();
});

test('a saved card fills the balance that calls draw down, until it is declined', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const phone = await openNumbers(app);
  phone.setBalance(DANA, 3000);
  await dialogOf(app).locator('[data-tab=wallet]').click();
  const threshold = dialogOf(app).getByLabel(/^When the balance drops under/);
  await threshold.fill('1');
  await dialogOf(app)
    .getByText(/^The threshold must be between/)
    .waitFor();
  const save = dialogOf(app).getByRole('button', { name: 'Save a card with Stripe' });
  await expect.poll(() => save.isDisabled()).toBe(true);
  await dialogOf(app)
    .getByLabel(/^Save the card with this payment/)
    .check();
  await inDialog(app, 'Add $10');
  await alert(app).toContain('The threshold must be between');
  expect(platform.requests('POST /api/voice-calls/wallet/checkout')).toHaveLength(0);

  await threshold.fill('5');
  await save.click();
  await app.text('dialog.vn-numbers [role=status]').toContain('Continue in your browser.');
  platform.finishErrand('checkout');
  await returnToWindow(app);
  await dialogOf(app).getByText('Visa •••• 4242').waitFor(POLLED);

  // the address to which the payment page in the browser returns opens this dialog too
  await app.page.keyboard.press('Escape');
  const { pathname, search } = new URL(phone.returnedTo());
  await openScreen(app, 'phone', pathname + search);
  await app.text('dialog.vn-numbers [role=status]').toBe('Your card is saved, and auto top-up is on.');
  expect(platform.requests('POST /api/voice-calls/wallet/auto-recharge/confirm')).toHaveLength(1);

  phone.setBalance(DANA, 501);
  await (await platform.area('voice-agents')).customerCalls();
  expect(phone.balanceOf(DANA)).toBeGreaterThan(2400);
  await inDialog(app, 'Refresh');
  await balance(app).toMatch(/^\$24\./);
  await dialogOf(app)
    .getByText(/^Auto top-up \(.*4242/)
    .first()
    .waitFor();

  phone.declineCard(true);
  phone.setBalance(DANA, 100);
  await inDialog(app, 'Refresh');
  await dialogOf(app)
    .getByText(/^The last top-up failed .*The card was declined\. Auto top-up was turned off\./)
    .waitFor();
  await balance(app).toBe('$1.00');
});

test('a number on its way stays in sight: Escape or a look at the balance offers no second one', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  (await openNumbers(app)).setBalance(DANA, 3000);
  await inDialog(app, 'Get a number');
  await inDialog(app, 'Find numbers');
  let arrive = () => {};
  const until = new Promise<void>((go) => (arrive = go));
  platform.answer('POST /api/voice-flows/numbers', { until, times: 1 });
  await dialogOf(app)
    .getByRole('button', { name: /^Buy .* a month$/ })
    .click();
  await answer(app, 'Buy number');
  const buying = dialogOf(app).getByRole('button', { name: 'Buying…' });
  await buying.waitFor();
  await page.keyboard.press('Escape');
  const open = (name: string) => dialogOf(app).getByRole('tab', { name }).click();
  await open('Balance and payments');
  await open('Your phone numbers');
  await buying.waitFor();
  await open('Balance and payments');
  arrive();
  await balance(app).toBe('$28.00');
  await open('Your phone numbers');
  await app.text('dialog.vn-numbers [role=status]').toContain('is yours');
  await page.keyboard.press('Escape');
  await dialogOf(app).waitFor({ state: 'detached' });
});
