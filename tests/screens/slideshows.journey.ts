import { readdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chooseFolder } from '../support/chooser.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';

const slides = '.ss-slide';
/** These tests have many steps, which take long on a busy machine. */
const long = { timeout: 180_000 };
const GENERATE = 'POST /api/creative-generator/generate-slideshow';

async function inMaker(app: Journey) {
  await openScreen(app, 'graphics');
  await openTab(app, 'slideshow');
  await app.text('.ss-history summary').toBe('Earlier slideshows (30)');
  return app;
}

test(
  'a script is edited by hand and by instruction, then drawn; a slide is rewritten and one inserted',
  long,
  async () => {
    const app = await inMaker(await sharedApp());
    const { page, platform } = app;
    await press(app, 'Write script');
    await app.text('.slideshows > .ck-told').toBe('Write what the slideshow is for.');
    await page.getByLabel('Goal', { exact: true }).fill('Keep bread fresh');
    // the answer is lost, but the app finds the script among the saved ones
    platform.answer(GENERATE, { lost: true, times: 1 });
    await press(app, 'Write script');
    await expect.poll(() => page.locator(`${slides} .ss-phone`).count()).toBe(6);
    expect(platform.requests(GENERATE)[0]?.body).toMatchObject({ script_only: true, slide_count: null });

    const second = page.locator(slides).nth(1);
    await second.getByRole('button', { name: 'Edit' }).click();
    await second.getByLabel('Slide text').fill('Not in the fridge. Ever.');
    const letSave = holdNext(app, 'POST /api/creative-generator/update-slideshow-script');
    await second.getByRole('button', { name: 'Save' }).click();
    await expect.poll(() => second.getByLabel('Slide text').isEditable()).toBe(false);
    letSave();
    await expect
      .poll(() => second.locator('.ss-phone p').allInnerTexts())
      .toEqual(['Not in the fridge.', 'Ever.']);
    await page.getByLabel('What should change on all slides?').fill('shorter');
    await press(app, 'Improve all');
    await expect.poll(() => second.innerText()).toContain('– shorter.');
    await leaveScreen(app);
    await inMaker(app);
    await expect.poll(() => second.innerText()).toContain('– shorter.');

    // texts that the owner is still editing are approved together with the others
    const third = page.locator(slides).nth(2);
    await third.getByRole('button', { name: 'Edit' }).click();
    await third.getByLabel('Slide text').fill('In a linen bag.');
    const fourth = page.locator(slides).nth(3);
    await fourth.getByRole('button', { name: 'Edit' }).click();
    await fourth.getByLabel('Slide text').fill('Or a clay pot.');
    await press(app, 'Approve and create images (6)');
    await expect.poll(() => page.locator(`${slides} img`).count()).toBe(6);
    await expect.poll(() => third.innerText()).toContain('In a linen bag.');
    await expect.poll(() => fourth.innerText()).toContain('Or a clay pot.');
    await second.getByLabel('What should change on this slide?').fill('Use a bread box');
    await second.getByRole('button', { name: 'Update' }).click();
    await expect.poll(() => second.innerText()).toContain('Use a bread box');
    await second.getByRole('button', { name: 'Add a slide after' }).click();
    await press(app, 'Add', 'dialog[open]');
    await expect.poll(() => page.locator(`${slides} img`).count()).toBe(7);
    await app.text('.ss-result h3').toBe('7/7 slides ready');
  },
);

test('an old slideshow is rated, loaded and made again; a refused rating is taken back', async () => {
  const app = await inMaker(await sharedApp());
  const { page, platform } = app;
  await page.locator('.ss-history summary').click();
  const item = page.locator('.ss-item').first();
  const rate = item.getByRole('button', { name: 'This one worked' });
  platform.answer('POST /api/creative-generator/slideshow-history/{id}/rate', { status: 500, times: 1 });
  await rate.click();
  await app.text('.slideshows > .ck-told').not.toBe('');
  await expect.poll(() => rate.getAttribute('aria-pressed')).toBe('false');
  await rate.click();
  await expect.poll(() => rate.getAttribute('aria-pressed')).toBe('true');
  await press(app, 'Show more');
  await expect.poll(() => page.locator('.ss-item').count()).toBe(35);

  await page.getByLabel('Goal', { exact: true }).fill('Half an idea');
  await item.getByRole('button', { name: 'Load', exact: true }).click();
  await press(app, 'Leave without saving', 'dialog[open]');
  await expect
    .poll(() => page.getByLabel('Goal', { exact: true }).inputValue())
    .toBe('Show how we bake at night');
  await expect.poll(() => page.locator(`${slides} img`).count()).toBe(4);
  await Promise.all([press(app, 'Save all'), chooseFolder(app, app.computer.home)]);
  await app.text('.ns-toast').toBe('Saved: 4');
  const saved = readdirSync(app.computer.home).filter((name) => name.endsWith('.png'));
  expect(saved.sort()).toEqual(['01.png', '02.png', '03.png', '04.png']);

  // the wish typed for a slide is still there when the slideshow is opened again
  const wish = page.locator(slides).nth(1).getByLabel('What should change on this slide?');
  await wish.fill('Show the crust');
  await reloadPage(app);
  await inMaker(app);
  await page.locator('.ss-history summary').click();
  await item.getByRole('button', { name: 'Load', exact: true }).click();
  await expect.poll(() => wish.inputValue()).toBe('Show the crust');
  await page.locator('.ss-history summary').click();
  await item.getByRole('button', { name: 'Create again' }).click();
  await expect.poll(() => platform.requests(GENERATE).length).toBe(1);
  expect(platform.requests(GENERATE)[0]?.body).toMatchObject({ script_only: false, slide_count: 4 });
});

test(
  'a post is scheduled and published on TikTok; of two Instagram accounts one fails, and each line says so',
  long,
  async () => {
    const app = await inMaker(await sharedApp());
    const { page, platform } = app;
    await page.locator('.ss-history summary').click();
    await page.locator('.ss-item').first().getByRole('button', { name: 'Load', exact: true }).click();
    await press(app, 'Connect TikTok');
    await expect.poll(() => platform.finishErrand('sign-in', 'tiktok')).toBe(true);
    await page.getByRole('button', { name: 'Publish to TikTok' }).waitFor({ timeout: 15_000 });
    await app.text('.ss-boxes').toMatch(/TikTok\s+Account: \S*@olivestreet/);
    const mode = page.locator('.ss-boxes select').first();
    await mode.selectOption('schedule');
    await press(app, 'Schedule for TikTok');
    await app.text('.ss-boxes [role=alert]').toBe('Choose a time at least a minute from now.');
    await page.getByLabel('Date and time').first().fill('2099-03-01T10:00');
    await press(app, 'Schedule for TikTok');
    await app.text('.ss-boxes').toContain('Status: scheduled');
    await expect.poll(() => page.locator('.ss-boxes').innerText()).toContain('March 1, 2099');
    (await platform.area('slideshows')).publishScheduled();
    await page.getByRole('button', { name: 'Open post' }).waitFor({ timeout: 60_000 });

    // the plan's three account slots are in use, so the owner buys another
    await app.qv2.create.call('POST', '/api/connections/zernio/slots/checkout', { quantity: 1 });
    platform.finishErrand('checkout');
    await press(app, 'Connect Instagram via Zernio');
    await expect.poll(() => platform.finishErrand('sign-in', 'instagram', 'Market stall')).toBe(true);
    const second = page.locator('.ss-chip', { hasText: 'Market stall' });
    await second.waitFor({ timeout: 15_000 });
    await second.click();
    await press(app, 'Publish to Instagram');
    await app.text('.ss-boxes').toContain('Market stall: Instagram asks this account to sign in again.');
    await expect
      .poll(() => page.locator('.ss-boxes').innerText())
      .toContain('Olive Street Bakery: published');
    // the second click of a double click: it must not publish again, even if the first was answered quickly
    await page.getByRole('button', { name: 'Publish to Instagram' }).hover();
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    await press(app, 'Preview');
    await press(app, 'Close', 'dialog[open]');
    expect(
      platform.requests('POST /api/creative-generator/slideshow-history/{id}/social-publish').length,
    ).toBe(1);
  },
);

test('own photos become slides in their order; a file that is too large adds none', async () => {
  const app = await inMaker(await sharedApp());
  const { page, platform } = app;
  const draw = async (type: string, wide: number, high: number) => {
    const address = await page.evaluate(
      ([as, width, height]) =>
        Object.assign(document.createElement('canvas'), { width, height }).toDataURL(String(as)),
      [type, wide, high],
    );
    return Buffer.from(address.split(',')[1]!, 'base64');
  };
  const file = async (name: string, wide: number, high: number) => ({
    name,
    mimeType: 'image/png',
    buffer: await draw('image/png', wide, high),
  });
  const add = async (files: string | { name: string; mimeType: string; buffer: Buffer }[]) => {
    const choosing = page.waitForEvent('filechooser');
    await press(app, 'Add photos');
    await (await choosing).setFiles(files);
  };
  const huge = join(app.computer.home, 'huge.png');
  writeFileSync(huge, '');
  truncateSync(huge, 13 * 1024 * 1024);
  await add(huge);
  await app.text('.slideshows > .ck-told').toContain('too large');
  const held = {
    name: 'held.jpg',
    mimeType: 'image/jpeg',
    buffer: turned(await draw('image/jpeg', 400, 200)),
  };
  await add([await file('wide.png', 2880, 1440), await file('small.png', 300, 400), held]);
  await app.texts('.ss-photo').toHaveLength(3);
  await page.locator('.ss-photo').first().getByRole('button', { name: 'Move down' }).click();
  await expect.poll(() => page.locator('.ss-photo').first().innerText()).toContain('small.png');
  await page.getByLabel('Goal', { exact: true }).fill('Our week');
  await press(app, 'Create with images');
  await expect.poll(() => page.locator(`${slides} img`).count()).toBe(3);
  const sent = Object(platform.requests(GENERATE)[0]?.body);
  expect(sent).toMatchObject({ output_format: 'ig_portrait' });
  const sizes = await page.evaluate(
    (sources: string[]) =>
      Promise.all(
        sources.map(async (src) => {
          const image = Object.assign(new Image(), { src });
          await image.decode();
          return [image.naturalWidth, image.naturalHeight];
        }),
      ),
    sent.slide_images,
  );
  expect(sizes).toEqual([
    [300, 400],
    [1440, 720],
    [200, 400],
  ]);
});

/** Makes a photo like those that cameras take upright: stored on its side, with a note to turn it by 90 degrees. */
function turned(jpeg: Buffer): Buffer {
  const orientation = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0];
  const facts = Buffer.from([...Buffer.from('Exif\0\0MM\0*'), 0, 0, 0, 8, 0, 1, ...orientation, 0, 0, 0, 0]);
  const head = Buffer.from([0xff, 0xe1, 0, facts.length + 2]);
  return Buffer.concat([jpeg.subarray(0, 2), head, facts, jpeg.subarray(2)]);
}
