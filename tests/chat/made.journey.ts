import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chartPicture } from '../../practice-platform/documents/chart-picture.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { cancelChooser, saveAs } from '../support/chooser.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openWritten } from '../support/written-conversation.ts';

const asked = (app: Journey, pattern: RegExp) =>
  app.platform.requests().flatMap(({ path }) => (pattern.test(path) ? path : []));

async function talk(message: string) {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  await write(app, message);
  await answered(app);
  return app;
}

test('a reply shows what its turn made; chips and the gallery open it beside the conversation', async () => {
  const app = await talk('#files');
  const { page } = app;
  await page.locator('.msg .md-image').waitFor();
  await page.locator('.md-made audio').waitFor();
  await page.locator('.msg video').evaluate((video: HTMLVideoElement) => video.play());
  await page.waitForFunction(() => document.querySelector('video')!.currentTime > 0);
  expect(asked(app, /chart/), 'named in the words and recorded').toHaveLength(1);

  await app.texts('.turn-chip').toEqual(['Files · 4', 'Browser · 2', 'Log · 6']);
  const chip = (name: string) => page.locator('.turn-chip', { hasText: name }).first();
  await chip('Files').click();
  await app.texts('[data-tab="files"] .art-title').toContain('Weekly report');
  await chip('Browser').click();
  await page.locator('.turn-page', { hasText: 'The mill’s prices' }).click();
  await expect.poll(app.computer.opened).toEqual([expect.stringContaining('/no-framing')]);
  await chip('Log').click();
  await app.texts('.turn-log.errors li').toEqual(['Asking the shop for its photos']);

  await app.text('#artifacts-badge').toBe('6');
  await page.locator('.side-tab[data-tab="made"]').click();
  const card = page.locator('[data-tab="made"] .artifact-card', { hasText: 'Orders by day' });
  await card.locator('img').waitFor();
  const saved = join(app.computer.home, 'orders.png');
  await card.getByText('Save as').click();
  await saveAs(app, saved);
  await card.getByText('Show in folder').waitFor();
  expect(readFileSync(saved)).toEqual(chartPicture());

  // when a run ends, its files are added to the gallery, and the older ones stay
  await write(app, '#badfiles');
  await app.text('#artifacts-badge').toBe('10');
  await expect.poll(() => page.locator('[data-tab="made"] .artifact-card').count()).toBe(10);
  await expect.poll(() => card.locator('.after-save').count()).toBe(2);

  await openAgent(app, 'agent-iris');
  await app.text('.side-body[data-tab="made"]').toContain('Nothing created yet');
  await app.texts('.side-tab').toEqual(['Created here', 'Browser']);
  await expect.poll(() => page.locator('#artifacts-badge').isVisible()).toBe(false);
  await openAgent(app, 'agent-ben');
  await app.texts('.turn-chip').toEqual(['Files · 4', 'Browser · 2', 'Log · 6', 'Files · 4']);
});

test('what can’t be shown, saved or listed says so, and a path that climbs is never asked for', async () => {
  const app = await talk('#badfiles');
  const { page } = app;
  await app
    .texts('.md-image-note')
    .toEqual([
      'You don’t have permission to view this image.',
      'Couldn’t find this image.',
      'Couldn’t find this image.',
    ]);
  const clip = page.locator('.md-media[data-kind="video"]');
  await clip.locator('media-frame').waitFor({ state: 'detached' });
  await clip.locator('.md-save').click();
  await cancelChooser(app);
  await page.locator('.md-save').first().click();
  await saveAs(app, join(app.computer.home, 'forbidden.png'));
  await app.text('#activity-text').toBe('Couldn’t save the file. You don’t have permission to do that.');

  const mend = app.platform.answer('GET /api/agent-artifacts', { status: 500 });
  await page.setViewportSize({ width: 819, height: 700 });
  await page.locator('#btn-artifacts').click();
  await page.locator('#workspace-body .fail-note').waitFor();
  mend();
  const signIns = asked(app, /auth\/me/).length;
  await page.locator('#workspace-body .fail-note button').click();
  await app.texts('.art-preview .md-image-note').toHaveLength(2);
  expect(asked(app, /auth\/me/)).toHaveLength(signIns);
  expect(asked(app, /%2e|\/api\/api\//i)).toEqual([]);

  app.platform.answer('GET /api/agent-artifacts', { status: 404 });
  await page.locator('#btn-workspace-refresh').click();
  await app.text('#workspace-body').toContain('isn’t available');
});

test('a picture or a clip that the network lost is tried again, in a reply and in the gallery', async () => {
  const app = await sharedApp();
  const { page } = app;
  const mend = app.platform.answer('GET /api/agent-media/{name}', { cut: true });
  await openAgent(app, 'agent-ben');
  await write(app, '#files');
  await answered(app);
  await page.locator('#btn-artifacts').click();
  const retries = page.locator('media-frame').getByRole('button', { name: 'Try again' });
  await expect.poll(() => retries.count()).toBe(3);

  const tries = asked(app, /chart/).length;
  await retries.first().press('Enter');
  await expect.poll(() => asked(app, /chart/).length).toBeGreaterThan(tries);
  await page.locator('media-frame button:focus:not([aria-busy])').waitFor();

  mend();
  for (const shown of ['.msg .md-image', '.msg video', '.art-preview img']) {
    await retries.first().click();
    await page.locator(shown).waitFor();
  }
});

test('videos load only near the visible part, one at a time, and are released with their rows', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openWritten(app, [
    '/api/uploads/stalled.mp4 /api/uploads/behind.webm',
    'A line.\n'.repeat(200),
    '/api/uploads/near.webm',
  ]);
  const address = await page.locator('video').evaluate((video: HTMLVideoElement) => video.src);
  expect(asked(app, /uploads/)).toEqual(['/api/uploads/near.webm']);

  await page.locator('#messages').evaluate((scroller) => (scroller.scrollTop = 0));
  await expect.poll(() => asked(app, /stalled/)).toHaveLength(1);
  await openAgent(app, 'agent-ben');
  const stillPlays = await page.evaluate((address) => {
    const player = new Audio(address);
    return new Promise(
      (resolve) => (player.onerror = player.onloadedmetadata = () => resolve(!player.error)),
    );
  }, address);
  expect(stillPlays).toBe(false);

  // a video that is still loading for the previous conversation doesn't delay the files of this one
  await write(app, '#files');
  await page.locator('video').waitFor();
  expect(asked(app, /behind/)).toEqual([]);
});
