// The contracts screen as its owner uses it, and the signers outside.
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll } from 'vitest';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import type { PracticeApp } from './practice-app.ts';
import { openScreen, press } from './screens.ts';

/** What the app works on may take this long on a busy machine. */
export const SLOW = { timeout: 40_000 };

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

export async function openContracts(app: PracticeApp) {
  const contracts = await app.platform.area('contracts');
  const screen = await openScreen(app, 'contracts');
  await screen.getByText('Lia Stern').first().waitFor(SLOW);
  const paper = async (name: string) => ({
    name,
    mimeType: 'application/pdf',
    buffer: Buffer.from(await contracts.papers[name]!()),
  });

  /** Through the system's chooser, as the owner does. */
  async function choose(button: string, ...files: { name: string; mimeType: string; buffer: Buffer }[]) {
    const choosing = app.page.waitForEvent('filechooser');
    await press(app, button);
    await (await choosing).setFiles(files);
  }
  const upload = async (...names: string[]) =>
    choose('Upload a file', ...(await Promise.all(names.map(paper))));

  /** Opens the contract with this signer or title. */
  async function open(text: string) {
    await screen.locator('.ct-link', { hasText: text }).first().click();
    await screen.locator('.ct-detail').waitFor(SLOW);
  }
  /** Unfolds a section. */
  const unfold = (title: string) => screen.locator('summary', { hasText: title }).first().click();
  const newest = () => contracts.contracts().at(-1)!;
  return { contracts, screen, choose, upload, open, unfold, newest };
}
