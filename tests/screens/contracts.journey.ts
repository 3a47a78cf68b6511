import { createCanvas, loadImage } from '@napi-rs/canvas';
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import { drawPage } from '../../practice-platform/contracts/pdf.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';

const SLOW = { timeout: 40_000 };

/** The signers sit at computers of their own. */
let outside: Browser | undefined;
afterAll(() => outside?.close());
async function signerOpens(link: string): Promise<Page> {
  outside ??= await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  const page = await outside.newPage();
  await page.goto(link);
  return page;
}

async function openContracts(app: Journey) {
  const contracts = await app.platform.area('contracts');
  const screen = await openScreen(app, 'contracts');
  await screen.getByText('Lia Stern').first().waitFor(SLOW);
  const paper = async (name: string) => ({
    name,
    mimeType: 'application/pdf',
    buffer: Buffer.from(await contracts.papers[name]!()),
  });
  /** Through the system's chooser, as the owner does. */
  async function upload(...names: string[]) {
    const choosing = app.page.waitForEvent('filechooser');
    await press(app, 'Upload a file');
    await (await choosing).setFiles(await Promise.all(names.map(paper)));
  }
  return { contracts, screen, upload };
}

/** What differs between two pictures of a page, as shares of it. */
async function changedArea(before: Buffer, after: Buffer) {
  const [one, other] = await Promise.all(
    [before, after].map(async (bytes) => {
      const picture = await loadImage(bytes);
      const pen = createCanvas(picture.width, picture.height).getContext('2d');
      pen.drawImage(picture, 0, 0);
      return pen.getImageData(0, 0, picture.width, picture.height);
    }),
  );
  const { width, height, data } = one!;
  const area = { left: 1, top: 1, right: 0, bottom: 0 };
  for (let at = 0; at < data.length; at += 4) {
    if (Math.abs(data[at]! - other!.data[at]!) < 60) continue;
    const x = ((at / 4) % width) / width;
    const y = Math.floor(at / 4 / width) / height;
    area.left = Math.min(area.left, x);
    area.right = Math.max(area.right, x);
    area.top = Math.min(area.top, y);
    area.bottom = Math.max(area.bottom, y);
  }
  return area;
}

test('a turned and cropped PDF is prepared, signed in the browser, and holds the answer inside its box', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const { contracts, screen, upload } = await openContracts(app);
  await press(app, 'New signing request');
  await upload('broken.pdf', 'empty.pdf', 'turned-and-cropped.pdf');
  await app
    .texts('.ns-toast.error')
    .toEqual([
      expect.stringContaining('Unable to read this PDF'),
      expect.stringContaining('This file is empty'),
    ]);
  const sheet = screen.locator('.ct-editor .ct-page');
  await sheet.locator('img:not([hidden])').first().waitFor(SLOW);

  // one field by the pointer, which is then dragged and resized; one by the keyboard alone
  await sheet.click({ position: { x: 60, y: 60 } });
  const box = screen.locator('.ct-box.selected');
  const rect = async () => (await box.boundingBox())!;
  const placed = await rect();
  await page.mouse.move(placed.x + 20, placed.y + 8);
  await page.mouse.down();
  await page.mouse.move(placed.x + 90, placed.y + 58, { steps: 5 });
  await page.mouse.up();
  expect((await rect()).x - placed.x).toBeCloseTo(70, -1);
  await box.press('Shift+ArrowRight');
  expect((await rect()).width).toBeGreaterThan(placed.width);
  await screen.getByLabel('Selected field type').first().selectOption('text');
  await sheet.focus();
  await page.keyboard.press('Enter');
  await app.texts('.ct-field-list .name').toEqual(['Signature', 'Text']);
  await box.press('ArrowDown');

  await press(app, 'Continue');
  await press(app, 'Create link to copy');
  await press(app, 'Create link to copy', 'dialog[open]');
  const link = await screen.locator('.ct-share input').inputValue(SLOW);
  const [sent] = contracts.contracts().slice(-1);
  expect(platform.requests('POST /api/contracts/envelopes/{id}/send')).toHaveLength(1);

  const signer = await signerOpens(link);
  await signer.locator('.sheet input[placeholder=Text]').fill('Noa Bar');
  await signer.locator('.typed').fill('Noa Bar');
  await signer.locator('#name').fill('Noa Bar');
  await signer.locator('#sign').click();
  await signer.locator('#done').waitFor(SLOW);
  await expect.poll(() => screen.locator('.ct-status').innerText(), SLOW).toContain('Signed by Noa Bar');

  const [document] = sent!.spec.documents;
  const [signed] = sent!.made;
  const before = await drawPage((await contracts.fileOf(document!))!, 0);
  const after = await drawPage(await signed!.bytes(), 0);
  const area = await changedArea(before, after);
  const boxes = sent!.spec.fields;
  const within = 0.01;
  expect(area.left).toBeGreaterThan(Math.min(...boxes.map(({ x }) => x)) - within);
  expect(area.top).toBeGreaterThan(Math.min(...boxes.map(({ y }) => y)) - within);
  expect(area.right).toBeLessThan(Math.max(...boxes.map(({ x, width }) => x + width)) + within);
  expect(area.bottom).toBeLessThan(Math.max(...boxes.map(({ y, height }) => y + height)) + within);
});
