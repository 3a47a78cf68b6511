// The contracts screen as its owner uses it.
import type { Page } from 'playwright-core';
import type { PracticeApp } from './practice-app.ts';
import { openScreen, press } from './screens.ts';

/** How long parts of the screen may take on a busy machine. */
export const SLOW = { timeout: 40_000 };

export async function openContracts(app: PracticeApp) {
  const contracts = await app.platform.area('contracts');
  const screen = await openScreen(app, 'contracts');
  await screen.getByText('Lia Stern').first().waitFor(SLOW);
  const paper = async (name: string) => ({
    name,
    mimeType: 'application/pdf',
    buffer: Buffer.from(await contracts.papers[name]!()),
  });

  /** Presses a button that asks for files, and gives the page these, as if the owner had chosen them. */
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
  const unfold = (title: string) => screen.locator('summary', { hasText: title }).first().click();
  const newest = () => contracts.contracts().at(-1)!;
  return { contracts, screen, choose, upload, open, unfold, newest };
}

/** In a signer's browser: types a name into every signature and signs. */
export async function signs(signer: Page, name: string) {
  await signer.locator('#name').waitFor(SLOW);
  for (const box of await signer.locator('.typed').all()) await box.fill(name);
  await signer.locator('#name').fill(name);
  await signer.locator('#sign').click();
  await signer.locator('#done').waitFor(SLOW);
}
