import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { openScreen, profileFilesWith, rowButton } from '../support/screens.ts';
import { startReceiver } from '../support/webhook-receiver.ts';

const SUBSCRIPTIONS = '/api/agent-webhooks/subscriptions';
const ROW = '[data-sub]:first-child';
const NEWEST = '.webhook-log li';

test('a test arrives signed with the shown secret, then only with the new one; the log shows both ends', async () => {
  const app = await openApp();
  const { page, platform } = app;
  const receiver = await startReceiver();
  const act = (name: string) => rowButton(app, 'Till', name).and(page.locator(':not([aria-busy])')).click();
  async function takeSecret() {
    const secret = await page.locator('.ns-secret code').innerText();
    await page.getByRole('button', { name: 'Got it' }).click();
    expect(await page.content()).not.toContain(secret);
    return secret;
  }
  await app.mainView();
  const box = await openScreen(app, 'webhooks');

  await box.getByRole('button', { name: 'New webhook' }).click();
  await page.keyboard.type('the till');
  await box.getByRole('combobox').selectOption({ label: 'Ben' });
  await box.getByLabel('message.completed').check();
  await box.getByLabel('Description').fill('Till');
  await page.keyboard.press('Enter');
  await app.text('.ns-toast.error').toContain('Enter a full web address');
  await box.getByLabel('URL').fill(receiver.address);
  await page.keyboard.press('Enter');
  const first = await takeSecret();
  await app.text(ROW).toMatch(/^Till\s+Active.*Agent: Ben · Events: message.completed/s);

  await act('test');
  await app.text(NEWEST).toMatch(/^Delivered\s+ping\s+HTTP 200\s+Attempt 1 of 4/);
  await act('rotate');
  const second = await takeSecret();
  await act('test');
  await expect
    .poll(() => receiver.arrived.map(({ isSignedWith }) => [first, second].map(isSignedWith)))
    .toEqual([
      [true, false],
      [false, true],
    ]);

  receiver.stop();
  await act('test');
  await app.text(NEWEST).toMatch(/^Failed\s+ping\s+HTTP -.*ECONNREFUSED/s);
  await act('status');
  await app.text(ROW).toMatch(/^Till\s+Paused.*Recent deliveries/s);
  await app.text(`${ROW} :focus`).toBe('Resume');
  await page.locator('#btn-embed-task').click();
  await expect.poll(() => page.locator('#input').inputValue()).toContain(`Till · ${receiver.address}`);

  // a faulty platform also sends the secret with the list: the app must not store it
  platform.answer(`GET ${SUBSCRIPTIONS}`, {
    body: { subscriptions: [{ id: 1, description: 'Leaky', secret: second }] },
  });
  await act('delete');
  await page.locator('dialog[open] .danger').click();
  await app.text(ROW).toMatch(/^Leaky\s+Paused/);
  expect(platform.requests(`DELETE ${SUBSCRIPTIONS}/{id}`)).toHaveLength(1);
  // the browser writes what the app stores within some seconds, on a busy computer not always when it ends
  await expect.poll(() => profileFilesWith(app, 'Leaky'), { timeout: 40_000 }).not.toEqual([]);
  await app.quit();
  expect([first, second].flatMap((secret) => profileFilesWith(app, secret))).toEqual([]);
});

test('a late log stays out of another webhook, and a secret that doesn’t arrive is said', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const LOG = 'GET /api/agent-webhooks/deliveries';
  await openScreen(app, 'webhooks');
  const letAnswer = holdNext(app, LOG);
  await rowButton(app, 'order board', 'log').click();
  await expect.poll(() => platform.requests(LOG)).toHaveLength(1);
  await rowButton(app, 'Archive', 'log').click();
  await app.texts(`${NEWEST} .ns-badge`).toEqual(['Gave up', 'Delivered']);
  letAnswer();

  platform.answer(`POST ${SUBSCRIPTIONS}/{id}/rotate-secret`, { body: {}, delay: 300 });
  await rowButton(app, 'Archive', 'rotate').dblclick();
  await app.texts('.ns-toast').toEqual([expect.stringContaining('didn’t arrive')]);
  await expect.poll(() => platform.requests(`GET ${SUBSCRIPTIONS}`)).toHaveLength(2);
  await app.texts(`${NEWEST} .ns-badge`).toEqual(['Gave up', 'Delivered']);
  expect(platform.requests(`POST ${SUBSCRIPTIONS}/{id}/rotate-secret`)).toHaveLength(1);
});

test('a test that is being sent can’t be sent again from a newer list', async () => {
  const app = await sharedApp();
  const { platform } = app;
  await openScreen(app, 'webhooks');
  const TEST = `POST ${SUBSCRIPTIONS}/{id}/test`;
  const answer = holdNext(app, TEST);
  const button = app.page.locator(`${ROW} [data-act=test]`);
  const drawn = await button.elementHandle();
  await button.click();
  await expect.poll(() => platform.requests(TEST)).toHaveLength(1);
  await app.page.locator('#btn-embed-reload').click();
  await expect.poll(() => drawn!.evaluate(({ isConnected }) => isConnected)).toBe(false);
  await button.click();
  await expect.poll(() => button.getAttribute('aria-busy')).toBe('true');
  answer();
  await expect.poll(() => button.getAttribute('aria-busy')).toBe(null);
  expect(platform.requests(TEST)).toHaveLength(1);
});
