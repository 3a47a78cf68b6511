// Those who sign a contract, each in a browser outside the app.
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll } from 'vitest';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import { SLOW } from './contracts.ts';

/** They sit at computers of their own. */
let outside: Browser | undefined;
afterAll(() => outside?.close());

export async function signerOpens(link: string): Promise<Page> {
  outside ??= await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  const page = await outside.newPage();
  await page.goto(link);
  return page;
}

/** Types a name into every signature and signs. */
export async function signs(signer: Page, name: string) {
  await signer.locator('#name').waitFor(SLOW);
  for (const box of await signer.locator('.typed').all()) await box.fill(name);
  await signer.locator('#name').fill(name);
  await signer.locator('#sign').click();
  await signer.locator('#done').waitFor(SLOW);
}
