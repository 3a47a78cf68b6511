// How fast the social hub is: playing a video that has many comments, updates without changes, and large uploads.
import { truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';
import { openLargeBusiness } from '../support/sidebar.ts';
import { watch } from '../support/smoothness.ts';

const COMMENTS = 100;
const ITEM = '/api/content/items/item-oven';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const { versions } = (await app.qv2.screen.api('GET', ITEM)) as { versions: { id: string }[] };
    for (let at = 0; at < COMMENTS; at++)
      await app.qv2.screen.api('POST', `${ITEM}/comments`, {
        ...{ body: `Comment ${at}`, version_id: versions[0]!.id, t_seconds: at / 5 },
      });
    await openScreen(app, 'social');
    await app.page.locator('.hub-card', { hasText: 'Meet the new oven' }).click();
    await app.page
      .locator('.review-marker')
      .nth(COMMENTS - 1)
      .waitFor({ timeout: 20_000 });

    const figures = [await playing(app), await builtAnew(app, 'a review with 100 comments')];
    figures.push(await uploading(app));
    await openLargeBusiness(app);
    await openScreen(app, 'social');
    await app.page.locator('.hub-card').nth(60).waitFor({ state: 'attached' });
    return [...figures, await builtAnew(app, 'a board with 500 items')];
  } finally {
    await app.stop();
  }
}

async function playing({ page }: PracticeApp): Promise<Figure> {
  const alone = await page.locator('.review-media video').evaluateHandle(async (shown: HTMLVideoElement) => {
    const video = Object.assign(document.createElement('video'), { src: shown.src, muted: true, loop: true });
    shown.after(video);
    shown.style.display = 'none';
    await video.play();
    return video;
  });
  const { frames: beside } = await watch(page, () => pause(3000));
  await alone.evaluate((video) => {
    (video.previousElementSibling as HTMLElement).style.display = '';
    video.removeAttribute('src');
    video.load();
    video.remove();
  });
  await page.getByRole('button', { name: 'Play', exact: true }).click();
  await pause(500);
  const { frames: value } = await watch(page, () => pause(3000));
  return {
    ...{ name: `playing a video with ${COMMENTS} markers`, unit: 'frames/s', value, beside },
    mark: { atLeast: 0.9 * beside },
  };
}

/** The number of elements that the page adds when it has read everything again and nothing has changed. */
async function builtAnew({ page, platform }: PracticeApp, where: string): Promise<Figure> {
  const added = await page.locator('.hub').evaluateHandle((hub) => {
    const seen = { count: 0 };
    new MutationObserver((all) => {
      for (const { addedNodes } of all)
        seen.count += [...addedNodes].filter((node) => node instanceof Element).length;
    }).observe(hub, { childList: true, subtree: true });
    return seen;
  });
  const asked = () => platform.requests('GET /api/content/{rest*}').length;
  const before = asked();
  await page.locator('#btn-embed-reload').click();
  while (asked() < before + 3) await pause(50);
  await pause(1000);
  const value = await added.evaluate(({ count }) => count);
  return {
    name: `built anew by a load without news: ${where}`,
    unit: 'elements',
    value,
    mark: { atMost: 0 },
  };
}

async function uploading(app: PracticeApp): Promise<Figure> {
  const small = await growthOf(app, 40);
  const value = await growthOf(app, 200);
  return {
    name: 'growth of the page during an upload of 200 MB, beside 40 MB',
    ...{ unit: 'MB', value, beside: small, mark: { atMost: 1.5 * small } },
  };
}

async function growthOf({ page, context, computer, platform }: PracticeApp, megabytes: number) {
  const file = join(computer.home, `upload-${megabytes}.mp4`);
  await writeFile(file, '');
  await truncate(file, megabytes * 1e6);
  const tools = await context.newCDPSession(page);
  async function memory() {
    await tools.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
    return (usedSize + backingStorageSize) / 1e6;
  }
  const before = await memory();
  const sent = () => platform.requests('PUT /api/content/uploads/{upload}').length;
  const whole = sent() + Math.ceil((megabytes * 1e6) / (4 * 1024 * 1024));
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: 'Upload version' }).click(),
  ]);
  await chooser.setFiles(file);
  let most = before;
  while (sent() < whole) most = Math.max(most, await memory());
  await page.getByRole('button', { name: 'Upload version', disabled: false }).waitFor();
  return most - before;
}
