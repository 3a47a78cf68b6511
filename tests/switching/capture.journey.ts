// A capture from the address to the review, in the app, with an application that really writes.
import { expect, onTestFinished, test } from 'vitest';
import type { Page } from 'playwright-core';
import { barAddress } from '../../app/src/shared/records/capture.ts';
import { practiceClerk, startOldApplication } from '../../practice-platform/old-app/application.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { until } from '../support/until.ts';

async function startOld() {
  const application = await startOldApplication();
  onTestFinished(application.stop);
  return application;
}

async function pageAt({ context }: Journey, start: string): Promise<Page> {
  const find = () => context.pages().find((page) => page.url().startsWith(start));
  await until(`a page at ${start}`, find);
  return find()!;
}

async function openPanel({ page }: Journey) {
  await page.keyboard.press('Control+K');
  await page.keyboard.type('Rebuild an app');
  await page.keyboard.press('Enter');
  await page.locator('.sw-panel').waitFor();
}

async function enter(app: Journey, address: string) {
  await app.page.fill('#sw-address', address);
  await app.page.click('.sw-form button');
  return { bar: await pageAt(app, barAddress), source: await pageAt(app, new URL(address).origin) };
}

/** Typed keys go to the page that has the focus, which the driver can't move. */
const put = (page: Page, field: string, text: string) =>
  page.locator(`[name=${field}]`).evaluate((input, value) => void ((input as HTMLInputElement).value = value), text);

async function signIn(source: Page) {
  await put(source, 'user', practiceClerk.name);
  await put(source, 'password', practiceClerk.password);
  await source.click('main button');
  await put(source, 'otp', practiceClerk.code);
  await source.click('main button');
  await source.getByText('Nine orders').waitFor();
}

test('the owner signs in, starts, and finds every screen of a corner on the platform; nothing was written', async () => {
  const old = await startOld();
  const app = await sharedApp();
  await openPanel(app);
  const { bar, source } = await enter(app, `${old.address}/corner`);
  await bar.locator('#bar-primary:enabled').click();
  await expect.poll(() => bar.locator('#bar-error').innerText()).toContain('sign-in');
  await signIn(source);
  await source.goto(`${old.address}/corner`);
  const before = old.writes().length;
  await bar.locator('#bar-primary:enabled').click();
  await app.page
    .getByText('Only one screen captured')
    .or(app.page.getByText('Capture ready for review'))
    .or(app.page.getByText('Scan saved with gaps'))
    .first()
    .waitFor({ timeout: 50_000 });
  const [capture] = (await app.platform.area('captures')).captures();
  expect(capture?.status).toBe('completed');
  expect([...capture!.screens.values()].map(({ meta }) => meta['title'])).toEqual([
    'Prices – Northwharf Wholesale',
    'Contact – Northwharf Wholesale',
  ]);
  expect(old.writes().length).toBe(before);
});
