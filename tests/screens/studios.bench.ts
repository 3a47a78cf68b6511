// How fast the media studios are with much work: typing beside many concepts, making 100 images at once, and a long
// gallery.
import { setTimeout as pause } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen, openTab, press } from '../support/screens.ts';
import { watch } from '../support/smoothness.ts';

const CONCEPTS = 300;
const RUN = 100;
const VIDEOS = 80;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const idle = await watch(app.page, () => pause(2000));
    return [await typing(app), ...(await bulkRun(app, idle.frames)), ...(await gallery(app))];
  } finally {
    await app.stop();
  }
}

async function typing(app: PracticeApp): Promise<Figure> {
  const { page, platform } = app;
  (await platform.area('graphics')).holdConcepts(CONCEPTS);
  await openScreen(app, 'graphics');
  await press(app, 'Resume');
  await page
    .locator('.ck-columns .gr-card')
    .nth(CONCEPTS - 1)
    .waitFor({ state: 'attached' });
  await page.getByLabel('Campaign goal').focus();
  const frames = [];
  for (const letter of 'sourdough') {
    frames.push(await framesAfterKey(page, letter));
    await pause(100);
  }
  const name = `a letter in the goal, beside ${CONCEPTS} concepts`;
  return { name, unit: 'frames', value: median(frames), mark: { atMost: 2 } };
}

/** Counts how often something inside an existing card changes. */
const watchCards = (cards: Locator) =>
  cards.first().evaluateHandle((first) => {
    const seen = { count: 0 };
    new MutationObserver((all) => {
      const changed = new Set(all.map(({ target }) => (target as Element).closest('[data-id]')));
      seen.count += [...changed].filter((card) => card !== null).length;
    }).observe(first.parentElement!, { childList: true, subtree: true });
    return seen;
  });

async function bulkRun(app: PracticeApp, idle: number): Promise<Figure[]> {
  const { page } = app;
  await openTab(app, 'bulk');
  const bulk = page.locator('.ck-columns:visible');
  await bulk.getByLabel('Ideas').fill('All our breads');
  await bulk.getByLabel('Number of images').fill(String(RUN));
  await press(app, `Create images (${RUN})`, '.ck-columns:visible');
  const cards = bulk.locator('.gr-card');
  await cards.nth(RUN - 1).waitFor({ state: 'attached' });
  const changed = await watchCards(cards);
  const before = await bulk.locator('.gr-enlarge').count();
  const { frames } = await watch(page, () =>
    page.locator('#embed-host').evaluate(async (box) => {
      for (let frame = 0; frame < 240; frame++) {
        box.scrollTop = frame * 40;
        await new Promise(requestAnimationFrame);
      }
    }),
  );
  const arrived = (await bulk.locator('.gr-enlarge').count()) - before;
  const drawn = await changed.evaluate(({ count }) => count);
  return [
    {
      name: `a run of ${RUN}, scrolled`,
      unit: 'frames/s',
      value: frames,
      beside: idle,
      mark: { atLeast: 0.9 * idle },
    },
    // a card is drawn again when its image is begun and when the image arrives; the cards counted include some whose
    // image hasn't arrived yet
    {
      name: 'cards drawn for each image that arrived',
      unit: 'cards',
      value: drawn / Math.max(1, arrived),
      mark: { atMost: 3 },
    },
  ];
}

async function gallery(app: PracticeApp): Promise<Figure[]> {
  const { page, platform } = app;
  (await platform.area('video')).holdVideos(VIDEOS);
  await openScreen(app, 'video');
  const cards = page.locator('.vd-card');
  await cards.nth(5).waitFor();
  const changed = await watchCards(cards);
  const reads = () => platform.requests('GET /api/video-studio/jobs').length;
  const before = reads();
  await press(app, 'Refresh');
  while (reads() === before) await pause(50);
  await pause(1000);
  const fetched = platform.requests('GET /api/video-studio/clips/{name}').length;
  const drawn = await changed.evaluate(({ count }) => count);
  return [
    { name: `clips fetched by a gallery of ${VIDEOS}`, unit: 'clips', value: fetched, mark: { atMost: 0 } },
    { name: 'cards drawn by a poll without news', unit: 'cards', value: drawn, mark: { atMost: 0 } },
  ];
}
