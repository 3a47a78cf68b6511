import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveAs } from '../support/chooser.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { answerAllCalls, leaveScreen, openScreen, press } from '../support/screens.ts';

const GENERATE = 'POST /api/video-studio/generate';
const QUOTE = 'POST /api/video-studio/quote';
const cards = '.vd-card';
/** These tests have many steps, which take long on a busy machine. */
const long = { timeout: 180_000 };

async function inStudio(app: Journey) {
  await openScreen(app, 'video');
  await expect.poll(() => app.page.locator(cards).count()).toBe(12);
  return app;
}

/** The button that creates the video. Its name ends in the price. */
const create = ({ page }: Journey) => page.locator('.vd-form button.primary');

test(
  'a balance that is too low holds the button until the checkout is paid; the clip plays, can be sought in and is saved',
  long,
  async () => {
    const app = await sharedApp();
    const { page, platform, computer } = app;
    const video = await platform.area('video');
    video.setBalance(50);
    await inStudio(app);
    await page.getByRole('textbox', { name: 'Prompt' }).fill('A loaf is cut, close-up');
    await leaveScreen(app);
    await inStudio(app); // the form still has the prompt
    await app.text('.vd-quote').toContain('Add $0.70 to create this video.');
    await expect.poll(() => create(app).isDisabled()).toBe(true);
    expect(platform.requests('GET /api/video-studio/clips/{name}')).toEqual([]);

    await press(app, '$10');
    await expect.poll(() => platform.finishErrand('checkout')).toBe(true);
    await expect.poll(() => create(app).isEnabled(), { timeout: 15_000 }).toBe(true);
    await create(app).dblclick();
    await expect.poll(() => page.locator(cards).count()).toBe(13);
    expect(platform.requests(GENERATE)).toHaveLength(1);
    await app.text('.vd-balance').toContain('$9.30');

    const made = page.locator(cards).first();
    await expect.poll(() => made.locator('video').count(), { timeout: 20_000 }).toBe(1);
    await made.click();
    const player = page.locator('dialog[open] video');
    const seek = () =>
      player.evaluate(async (clip: HTMLVideoElement) => {
        if (clip.readyState < 1) await new Promise((loaded) => (clip.onloadedmetadata = loaded));
        clip.currentTime = 5;
        await new Promise((sought) => (clip.onseeked = sought));
        return [Math.round(clip.duration), Math.round(clip.currentTime)];
      });
    expect(await seek()).toEqual([10, 5]);
    const place = join(computer.home, 'loaf.mp4');
    await Promise.all([
      page.locator('dialog[open]').getByRole('button', { name: 'Download' }).click(),
      saveAs(app, place),
    ]);
    await app.text('.ns-toast').toBe('Saved: 1');
    expect(readFileSync(place).subarray(4, 8).toString()).toBe('ftyp');
  },
);

test(
  'TikTok is connected in the browser, and the player notices; a post is followed until it has a link',
  long,
  async () => {
    const app = await inStudio(await sharedApp());
    const { page, platform } = app;
    await page.locator(`${cards}.done`).first().click();
    const dialog = page.locator('dialog[open]');
    await dialog.getByRole('button', { name: 'Connect TikTok' }).click();
    await expect.poll(() => platform.finishErrand('sign-in', 'tiktok')).toBe(true);
    await expect.poll(() => dialog.innerText(), { timeout: 15_000 }).toContain('Connected as @olivestreet');
    await dialog.getByLabel('Caption').fill('please fail');
    await dialog.getByRole('button', { name: 'Publish', exact: true }).click();
    await expect.poll(() => dialog.getByRole('alert').innerText()).toBe('TikTok didn’t accept this caption.');
    await dialog.getByLabel('Caption').fill('Fresh today');
    await dialog.getByRole('button', { name: 'Publish', exact: true }).click();
    await expect
      .poll(() => dialog.getByRole('button', { name: 'Open post' }).count(), { timeout: 25_000 })
      .toBe(1);
  },
);

test('a long video that was written clip by clip is used again; an avatar needs its voice', async () => {
  const app = await inStudio(await sharedApp());
  const { page, platform } = app;
  await page.locator(cards, { hasText: 'A day at Olive Street' }).click();
  await page.locator('dialog[open]').getByRole('button', { name: 'Make another like it' }).click();
  await expect.poll(() => page.getByLabel('Clip 2 (15–30s)').inputValue()).toContain('Neighbors line up');
  await app.text('.vd-quote').toContain('clips: 2');
  await create(app).click();
  await expect.poll(() => platform.requests('POST /api/video-studio/long-generate').length).toBe(1);
  expect(platform.requests('POST /api/video-studio/long-generate')[0]?.body).toMatchObject({
    prompt_mode: 'manual',
    duration: 30,
    segment_prompts: ['The oven is lit while the street sleeps', 'Neighbors line up for the last loaf'],
  });
  await app.text(cards).toContain('Clip 1 of 2');

  const quotes = platform.requests(QUOTE).length;
  await page.getByRole('button', { name: /HeyGen Avatar/ }).click();
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Good morning');
  await expect.poll(() => create(app).isEnabled()).toBe(true);
  await create(app).click();
  await expect.poll(() => platform.requests(GENERATE).length).toBe(1);
  expect(platform.requests(GENERATE)[0]?.body).toMatchObject({
    heygen_avatar_id: 'avatar-0',
    heygen_voice_id: 'voice-0',
  });
  // the app asks for the price at most twice: when the form is filled in, and before it makes the video
  expect(platform.requests(QUOTE).length).toBeLessThanOrEqual(quotes + 2);

  // "Make another like it" fills in that video's settings, also where the owner has just chosen others
  const captions = page.getByLabel('Captions');
  await captions.check({ force: true });
  await page
    .locator(`${cards}.done`, { hasText: /Good morning/ })
    .first()
    .click({ timeout: 60_000 });
  await page.locator('dialog[open]').getByRole('button', { name: 'Make another like it' }).click();
  await expect.poll(() => captions.isChecked()).toBe(false);
});

test('without access the owner sees the waitlist or a locked card, and during an outage a retry', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const video = await platform.area('video');
  video.openTo('waitlist');
  await openScreen(app, 'video');
  await expect.poll(() => page.getByLabel('Email', { exact: true }).inputValue()).toContain('@');
  await press(app, 'Join the waitlist');
  await app.text('#embed-host').toContain('You’re on the list');

  video.openTo('locked');
  await openScreen(app, 'graphics');
  await openScreen(app, 'video');
  await app.text('#embed-host').toContain('isn’t part of this account');
  await press(app, 'Back to the conversation');
  await expect.poll(() => page.locator('#embed-host').isVisible()).toBe(false);

  video.openTo('open');
  await openScreen(app, 'graphics');
  const comeBack = answerAllCalls(app, { status: 503 });
  await openScreen(app, 'video');
  await app.text('#embed-host [role=alert]').not.toBe('');
  comeBack();
  await press(app, 'Try again');
  await expect.poll(() => page.locator(cards).count()).toBe(12);
});
