// A browser for somebody other than the owner, such as a visitor.
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, onTestFinished } from 'vitest';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';

let outside: Browser | undefined;
afterAll(() => outside?.close());

/** Opens a page that closes when the test ends. */
export async function openAsVisitor(address: string): Promise<Page> {
  outside ??= await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  const page = await outside.newPage();
  onTestFinished(() => page.close());
  await page.goto(address);
  return page;
}
