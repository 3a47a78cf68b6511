import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { drawPage } from '../../practice-platform/contracts/pdf.ts';
import { saveAs } from '../support/chooser.ts';
import { openContracts, signs, SLOW } from '../support/contracts.ts';
import { gate } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { leaveScreen, openScreen, press } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';
import { openAsVisitor } from '../support/visitor.ts';

/** The rectangle in which two pictures of a page differ, as fractions of the page's size. */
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

  // the first field is placed, dragged and resized by mouse, the second by keyboard alone
  await sheet.click({ position: { x: 60, y: 60 } });
  const box = screen.locator('.ct-box.selected');
  const rect = async () => (await box.boundingBox())!;
  const placed = await rect();
  await page.mouse.move(placed.x + 20, placed.y + 8);
  await page.mouse.down();
  await page.mouse.move(placed.x + 90, placed.y + 58, { steps: 5 });
  await page.mouse.up();
  await expect.poll(async () => (await rect()).x - placed.x).toBeCloseTo(70, -1);
  await box.press('Shift+ArrowRight');
  await expect.poll(async () => (await rect()).width).toBeGreaterThan(placed.width);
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

  const signer = await openAsVisitor(link);
  await signer.locator('.sheet input[placeholder=Text]').fill('Noa Bar');
  await signs(signer, 'Noa Bar');
  await expect.poll(() => screen.locator('.ct-status').innerText(), SLOW).toContain('Signed by Noa Bar');

  const [document] = sent!.spec.documents;
  const place = join(app.computer.home, 'signed.pdf');
  await Promise.all([press(app, 'Download signed document'), saveAs(app, place)]);
  await app.texts('.ns-toast').toContainEqual('Saved');
  const before = await drawPage((await contracts.fileOf(document!))!, 0);
  const after = await drawPage(readFileSync(place), 0);
  const area = await changedArea(before, after);
  const boxes = sent!.spec.fields;
  const within = 0.01;
  expect(area.left).toBeGreaterThan(Math.min(...boxes.map(({ x }) => x)) - within);
  expect(area.top).toBeGreaterThan(Math.min(...boxes.map(({ y }) => y)) - within);
  expect(area.right).toBeLessThan(Math.max(...boxes.map(({ x, width }) => x + width)) + within);
  expect(area.bottom).toBeLessThan(Math.max(...boxes.map(({ y, height }) => y + height)) + within);

  const evidence = join(app.computer.home, 'evidence.zip');
  await Promise.all([press(app, 'Download evidence package'), saveAs(app, evidence)]);
  await expect.poll(() => existsSync(evidence), SLOW).toBe(true);
  const entries = Object.entries(unzipSync(readFileSync(evidence)));
  expect(entries.filter(([, bytes]) => Buffer.from(bytes).toString('latin1', 0, 5) === '%PDF-')).toHaveLength(
    3,
  );
});

test('two sign in order and one gets a copy; questions, replaced links and failed mails are dealt with', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { contracts, screen, upload, newest } = await openContracts(app);
  await press(app, 'New signing request');
  await upload('catering-agreement.pdf');
  await press(app, 'Detect fields with AI');
  await screen.getByText('Reviewed · accept all fields').waitFor(SLOW);
  await press(app, 'Save draft');
  await app.texts('.ns-toast.error').toContainEqual(expect.stringContaining('Review and accept'));
  await press(app, 'Reviewed · accept all fields');
  await press(app, 'Continue');
  await press(app, 'Send to a specific customer');
  const fill = async (at: number, name: string, email: string, role?: string) => {
    const card = screen.locator('.ct-recipient').nth(at);
    await card.getByLabel('Full name').fill(name);
    await card.getByLabel('Email address').fill(email);
    if (role) await card.getByLabel('Role').selectOption(role);
  };
  await fill(0, 'Noa Bar', 'noa@bar.example');
  await press(app, 'Add recipient');
  await fill(1, 'Avi Paz', 'avi@bar.example', 'approver');
  await press(app, 'Add recipient');
  await fill(2, 'Books', 'books@bar.example', 'cc');
  await press(app, 'Preview invitation email');
  await app.text('dialog[open]').toContain('No email is sent');
  await press(app, 'Close', 'dialog[open]');
  contracts.mailsComeTo('unknown');
  await screen.getByRole('button', { name: 'Send signing invitations' }).dblclick();
  await press(app, 'Send signing invitations', 'dialog[open]');
  await screen.locator('.ct-share input').first().waitFor(SLOW);
  expect(platform.requests('POST /api/contracts/envelopes/{id}/send')).toHaveLength(1);

  // the platform can't tell whether the first mail was sent, so the app asks the owner before it sends another
  const retry = screen.locator('.ct-lines').getByRole('button', { name: 'Retry' });
  await retry.click(SLOW);
  await press(app, 'Retry', 'dialog[open]');
  await expect
    .poll(() => contracts.mails().filter(({ to }) => to === 'noa@bar.example'), SLOW)
    .toHaveLength(1);

  const { id } = newest();
  const first = contracts.linkOf(id);
  await screen.locator('.ct-people summary', { hasText: 'More actions' }).first().click();
  await press(app, 'Replace link and revoke previous links');
  await press(app, 'Replace link and revoke previous links', 'dialog[open]');
  await expect.poll(() => contracts.linkOf(id) !== first, SLOW).toBe(true);
  await (await openAsVisitor(first)).getByText('no longer opens').waitFor(SLOW);

  const approver = await openAsVisitor(contracts.linkOf(id, 1));
  await approver.getByText('isn’t your turn').waitFor(SLOW);
  const signer = await openAsVisitor(contracts.linkOf(id));
  await signer.locator('#question').fill('Is the price final?');
  await signer.locator('#ask').click();
  await signer.getByText('Is the price final?').waitFor(SLOW);
  await screen.locator('summary', { hasText: 'Signer requests' }).click();
  await screen.getByLabel('Reply to the signer').fill('Yes, it is.');
  await press(app, 'Save reply');
  await app.text('.ct-detail blockquote').toBe('Yes, it is.');

  contracts.signNow();
  await expect.poll(() => screen.locator('.ct-status').innerText(), SLOW).toContain('1 of 2 have signed.');
  await approver.reload();
  await approver.locator('#sign').waitFor(SLOW);
  await screen.locator('summary', { hasText: 'Manage contract' }).click();
  await press(app, 'Void request');
  await press(app, 'Confirm void', 'dialog[open]');
  await app.text('dialog[open] .failure').toBe('Enter a reason.');
  await app.page.locator('dialog[open] textarea').fill('The customer moved.');
  platform.answer('POST /api/contracts/envelopes/{id}/void', { lost: true, times: 1 });
  // the answer is lost, but the app finds out that the contract was voided
  await press(app, 'Confirm void', 'dialog[open]');
  await expect
    .poll(() => screen.locator('.ct-status').innerText(), SLOW)
    .toContain('The request was voided.');
  await (await openAsVisitor(contracts.linkOf(id, 1))).locator('#closed').waitFor(SLOW);
}, 120_000);

test('every way out asks before an edited contract is lost, and a lost answer creates nothing twice', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { contracts, screen, open, unfold } = await openContracts(app);
  const title = screen.getByLabel('Contract title');
  const before = contracts.contracts().length;
  await open('Noga Harel');
  await screen.locator('.ct-body:focus').waitFor();
  await press(app, 'Edit and send');
  await title.fill('Three wedding cakes');
  for (const way of ['Back to contracts', 'New signing request']) {
    await press(app, way);
    await press(app, 'Cancel', 'dialog[open]');
  }
  await screen.getByLabel('Contract workspace').selectOption({ label: 'Staff agreements' });
  await press(app, 'Cancel', 'dialog[open]');
  await leaveScreen(app);
  await openScreen(app, 'contracts');
  await expect.poll(() => title.inputValue(SLOW), SLOW).toBe('Three wedding cakes');
  await reloadPage(app);
  await openScreen(app, 'contracts');
  await expect.poll(() => title.inputValue(SLOW), SLOW).toBe('Three wedding cakes');

  contracts.saveElsewhere();
  await press(app, 'Save draft');
  await press(app, 'Keep editing', 'dialog[open]');
  await expect.poll(() => title.inputValue()).toBe('Three wedding cakes');
  await press(app, 'Back to contracts');
  await press(app, 'Back to contracts', 'dialog[open]');
  await press(app, 'Back to list');

  // the platform saves a copy, but its answer is lost: the next try finds that copy and makes no second one
  await screen.getByRole('tab', { name: 'Templates' }).click();
  await press(app, 'Use template');
  await title.fill('Daily bread');
  await screen.getByRole('tab', { name: 'Recipients and delivery' }).click();
  await press(app, 'A unique link to copy');
  const create = 'POST /api/contracts/workspaces/{wid}/envelopes';
  platform.answer(create, { lost: true, times: 1 });
  await press(app, 'Save draft');
  await app.texts('.ns-toast.error').toContainEqual(expect.stringContaining('No answer came'));
  await press(app, 'Save draft');
  await app.text('.ct-notice').toContain('Draft saved.');
  expect([contracts.contracts().length - before, platform.requests(create).length]).toEqual([1, 2]);

  // setting a password changes the contract's revision, which the editor has to send along; the answer to the sending
  // is lost
  await press(app, 'Back to contracts');
  await unfold('Manage contract');
  await unfold('Additional document password');
  await screen.getByLabel('New password').fill('bread and salt');
  await press(app, 'Save password');
  await screen.getByRole('button', { name: 'Remove password' }).waitFor(SLOW);
  await press(app, 'Edit and send');
  await screen.getByRole('tab', { name: 'Recipients and delivery' }).click();
  const send = 'POST /api/contracts/envelopes/{id}/send';
  platform.answer(send, { lost: true, times: 1 });
  await press(app, 'Create link to copy');
  await press(app, 'Create link to copy', 'dialog[open]');
  const signer = await openAsVisitor(await screen.locator('.ct-share input').inputValue(SLOW));
  expect(platform.requests(send)).toHaveLength(1);
  await signer.locator('#password').fill('bread and salt');
  await signer.locator('#password').press('Enter');
  await signer.locator('#name').waitFor(SLOW);
});

test('an agreement is written in Hebrew, with a clause and a pasted table; a script goes nowhere, and nothing is lost', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const { screen } = await openContracts(app);
  await press(app, 'New signing request');
  await screen.getByRole('tab', { name: 'Recipients and delivery' }).click();
  await screen.getByLabel('Invitation and signing language').selectOption('he');
  await screen.getByRole('tab', { name: 'Prepare form' }).click();
  await press(app, 'Write or paste a contract');
  const dialog = page.locator('dialog[open]');
  const area = dialog.getByRole('textbox', { name: 'Agreement content' });
  await expect.poll(() => area.getAttribute('dir', SLOW)).toBe('rtl');
  await area.click();
  await page.keyboard.type('הסכם חדש');
  await page.keyboard.press('Escape');
  await app.text('dialog[open]:last-of-type').toContain('The text you wrote isn’t saved yet.');
  await press(app, 'Cancel', 'dialog[open]:last-of-type');
  await dialog.getByLabel('Insert from clause library').selectOption({ label: 'סודיות' });
  await area.evaluate((node) => {
    const carried = new DataTransfer();
    const table = '<table><tr><td>Bread</td><td style="color:red;font-weight: BOLD">12</td></tr></table>';
    carried.setData(
      'text/html',
      `${table}<script>window.taken = 1</script><img src=x onerror="window.taken = 1">`,
    );
    node.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData: carried, bubbles: true, cancelable: true }),
    );
  });
  await app.text('dialog[open]').toContain('Pasted tables are arranged as paragraphs.');
  await leaveScreen(app);
  await openScreen(app, 'contracts');
  await expect.poll(() => area.innerText(SLOW), SLOW).toContain('הסכם חדש');
  await press(app, 'Create document', 'dialog[open]');
  await app.text('dialog[open] .failure').toBe('Add a contract title.');
  await dialog.getByLabel('Contract title').fill('הסכם');
  const compose = 'POST /api/contracts/workspaces/{wid}/compose';
  const failure = gate();
  const takeBack = platform.answer(compose, { status: 503, until: failure.opened });
  await press(app, 'Create document', 'dialog[open]');
  const isHeld = () => area.evaluate((node) => !!node.closest('[inert]'));
  await expect.poll(isHeld).toBe(true);
  failure.open();
  await app.text('dialog[open] .failure').toContain('having trouble right now');
  await expect.poll(() => area.innerText()).toContain('הסכם חדש');
  await expect.poll(isHeld).toBe(false);
  takeBack();
  await press(app, 'Create document', 'dialog[open]');
  await screen.locator('.ct-page img:not([hidden])').first().waitFor(SLOW);
  const sent = String(Reflect.get(Object(platform.requests(compose).at(-1)!.body), 'text'));
  expect(sent).toMatch(/הצדדים ישמרו בסוד.*Bread.*12/s);
  expect(sent).not.toMatch(/script|taken|color|<td/);
  await expect.poll(() => page.evaluate('window.taken')).toBeUndefined();
});

test('choices, linked answers, conditions, a logo and a link reach the signer’s page', async () => {
  const app = await sharedApp();
  const { page } = app;
  const { screen, upload, choose } = await openContracts(app);
  await press(app, 'New signing request');
  await upload('catering-agreement.pdf');
  const sheet = screen.locator('.ct-editor .ct-page');
  await sheet.locator('img:not([hidden])').first().waitFor(SLOW);
  const inspector = screen.locator('.ct-inspector');
  async function place(type: string, label: string) {
    await screen.locator('.ct-place-bar select').first().selectOption(type);
    await sheet.focus();
    await page.keyboard.press('Enter');
    await inspector.getByLabel('Label', { exact: true }).fill(label);
  }
  await place('signature', 'Sign');
  await place('select', 'Days');
  await inspector.getByLabel('Option library').selectOption({ label: 'Delivery days' });
  await place('text', 'Name');
  await place('text', 'Name again');
  await inspector.locator('summary', { hasText: 'Advanced settings' }).click();
  await inspector.getByLabel('Reuse this recipient').selectOption({ index: 1 });
  await place('checkbox', 'With cake');
  await place('text', 'Which cake');
  await inspector.getByLabel('Show only when').selectOption({ label: 'With cake' });
  await press(app, 'Link');
  await screen.getByLabel('HTTPS').fill('https://bakery.example/terms');
  const logo = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  );
  await choose('Image', { name: 'logo.png', mimeType: 'image/png', buffer: logo });
  await press(app, 'Continue');
  await press(app, 'Create link to copy');
  await press(app, 'Create link to copy', 'dialog[open]');

  const signer = await openAsVisitor(await screen.locator('.ct-share input').inputValue(SLOW));
  const box = (label: string) => signer.locator(`.sheet [title="${label}"]`);
  await box('Days').selectOption('Friday only', SLOW);
  await box('Name').fill('Noa');
  await expect.poll(() => box('Name again').inputValue()).toBe('Noa');
  await expect.poll(() => box('Which cake').isVisible()).toBe(false);
  await box('With cake').check({ force: true });
  await expect.poll(() => box('Which cake').isVisible()).toBe(true);
  await expect
    .poll(() => signer.locator('.sheet a').getAttribute('href'))
    .toBe('https://bakery.example/terms');
  await expect.poll(() => signer.locator('.sheet img.fixed').count()).toBe(1);
});
