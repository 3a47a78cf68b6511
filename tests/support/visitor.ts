// Somebody else, in a browser of their own.
import { chromium, type Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';

/** Until the test ends. */
export async function openAsVisitor(address: string): Promise<Page> {
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.goto(address);
  return page;
}
