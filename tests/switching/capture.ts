// What the owner does to start and to pause a capture, which saves the screens of another web application.
import type { Page } from 'playwright-core';
import { barAddress } from '../../app/src/shared/records/capture.ts';
import { practiceClerk } from '../../practice-platform/old-app/application.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { until } from '../support/until.ts';

type App = Pick<PracticeApp, 'context' | 'page'>;

export const LONG = { timeout: 60_000 };

export async function pageAt({ context }: App, start: string): Promise<Page> {
  const find = () => context.pages().find((page) => page.url().startsWith(start));
  await until(`a page at ${start}`, find);
  return find()!;
}

export async function openPanel({ page }: App) {
  await page.keyboard.press('Control+K');
  await page.keyboard.type('Rebuild an app');
  await page.keyboard.press('Enter');
  await page.locator('#sw-address, .sw-buttons button').first().waitFor(LONG);
}

export async function enter(app: App, address: string) {
  await app.page.fill('#sw-address', address);
  await app.page.click('.sw-form button');
  return { bar: await pageAt(app, barAddress), source: await pageAt(app, new URL(address).origin) };
}

/** Sets a field's value by script: typed keys go to the page that has the focus, which Playwright can't move. */
const put = (page: Page, field: string, text: string) =>
  page
    .locator(`[name=${field}]`)
    .evaluate((input, value) => void ((input as HTMLInputElement).value = value), text);

export async function signIn(source: Page, then: string) {
  await put(source, 'user', practiceClerk.name);
  await put(source, 'password', practiceClerk.password);
  await source.click('main button');
  await put(source, 'otp', practiceClerk.code);
  await source.click('main button');
  await source.getByText('Nine orders').waitFor();
  await source.evaluate((address) => void (location.href = address), then);
  await source.waitForURL(then);
}

export const start = (bar: Page) => bar.locator('#bar-primary:enabled').click(LONG);

/** Pauses the capture while it is reading a page. */
export async function pauseScan(bar: Page) {
  await bar.locator('#bar-status', { hasText: /Scanning|Waiting/ }).waitFor(LONG);
  await bar.locator('#bar-primary', { hasText: 'Pause' }).click();
}
