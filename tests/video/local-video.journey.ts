import { copyFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { film } from '../../practice-platform/films/film-files.ts';
import { openAgent, write } from '../support/chat.ts';
import { openHands } from '../support/hands.ts';

test(
  'an agent looks into a clip and makes a video of it, which plays beside the conversation',
  { timeout: 240_000 },
  async () => {
    const app = await openHands();
    const { page, computer } = app;
    const footage = join(computer.home, 'clip.mp4');
    copyFileSync(await film('footage.mp4'), footage);
    await openAgent(app, 'agent-maya');
    await write(app, `#video ${footage} and upload it`);
    await (await app.card(footage)).press('Allow');
    const videos = join(computer.home, 'Videos', 'Zevovozo');
    const { sheet, press } = await app.card(`Fresh bread → ${videos}`);
    await expect
      .poll(() => sheet.innerText())
      .toMatch(/~\d+s · 16:9[^]*slow[^]*transcription[^]*uploaded[^]*clip\.mp4/);
    await press('Allow');

    const pane = page.locator('.video-pane');
    await pane.locator('progress').waitFor();
    const done = () => pane.locator('progress').evaluate((bar: HTMLProgressElement) => bar.value);
    await expect.poll(done, { timeout: 60_000 }).toBeGreaterThan(5);
    const player = pane.locator('video');
    await player.waitFor({ timeout: 180_000 });
    const playing = await player.evaluate(async (video: HTMLVideoElement) => {
      const heard = (event: string) =>
        new Promise((resolve) => video.addEventListener(event, resolve, { once: true }));
      video.muted = true;
      if (!video.readyState) await heard('loadedmetadata');
      const sought = heard('seeked');
      video.currentTime = 3;
      await sought;
      await video.play();
      await heard('timeupdate');
      return { length: video.duration, width: video.videoWidth, at: video.currentTime, failed: video.error };
    });
    expect(playing).toMatchObject({ width: 1280, failed: null });
    expect(playing.at).toBeGreaterThanOrEqual(3);
    expect(readdirSync(videos)).toEqual(['fresh-bread.mp4']);
    await pane.getByRole('button', { name: 'Show in folder' }).click();
    await expect.poll(() => computer.opened().join()).toContain(videos);
    await page.getByText('Your video is ready').waitFor();
    expect(readdirSync(join(computer.profile, 'video-jobs'))).toEqual([]);
  },
);
