// How fast the social hub's calendar is with 600 posts on 8 networks.
import { setTimeout as pause } from 'node:timers/promises';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterClick } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen, openTab } from '../support/screens.ts';
import { openLargeBusiness } from '../support/sidebar.ts';
import { watch } from '../support/smoothness.ts';

const WORK_MS = 2500;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    await openLargeBusiness(app);
    await openScreen(app, 'social');
    const { page } = app;
    const { frames: beside } = await watch(page, () => pause(WORK_MS));
    await openTab(app, 'gantt');
    await page.locator('.shown .gantt-chip').nth(5).waitFor({ state: 'attached', timeout: 30_000 });
    await pause(1000);
    return [
      ...(await clicks(app)),
      await panning(app, beside),
      await loads(app),
      await dragging(app, beside),
    ];
  } finally {
    await app.stop();
  }
}

async function clicks({ page }: PracticeApp): Promise<Figure[]> {
  const frames = async (name: string, selectors: string[]) => {
    const taken = [];
    for (const selector of selectors) {
      taken.push(await framesAfterClick(page, selector));
      await pause(400);
    }
    return { name, unit: 'frames', value: median(taken), mark: { atMost: 2 } };
  };
  const next = '.gantt-move button:nth-child(2)';
  const view = (at: number) => `.gantt-bar .segmented button:nth-child(${at})`;
  return [
    await frames('the next week of the calendar', [next, next, next]),
    await frames('another view of the calendar', [view(4), view(3), view(2)]),
  ];
}

/** Drags the calendar back and forth, holding it at an empty cell. */
async function pull({ page }: PracticeApp, ms: number, reach = 400) {
  const cell = page.locator('.shown .gantt-row:last-child .gantt-cell').nth(3);
  await cell.scrollIntoViewIfNeeded();
  const { x, y, height } = (await cell.boundingBox())!;
  const [left, top] = [x + 8, y + height - 3];
  await page.mouse.move(left, top);
  await page.mouse.down();
  for (const until = Date.now() + ms; Date.now() < until;) {
    await page.mouse.move(left - reach, top, { steps: 20 });
    await page.mouse.move(left, top, { steps: 20 });
  }
  await page.mouse.up();
}

const atFrameRate = (name: string, value: number, beside: number): Figure => ({
  ...{ name, unit: 'frames/s', value, beside },
  mark: { atLeast: 0.9 * beside },
});

async function panning(app: PracticeApp, beside: number) {
  await app.page.locator('.gantt-bar .segmented button:nth-child(3)').click();
  await pause(500);
  const { frames } = await watch(app.page, () => pull(app, WORK_MS));
  return atFrameRate('panning two weeks', frames, beside);
}

async function loads(app: PracticeApp): Promise<Figure> {
  const asked = () =>
    ['calendar', 'recommendations'].map(
      (name) => app.platform.requests(`GET /api/content/${name}`).length,
    ) as [number, number];
  await pause(1000);
  const before = asked();
  const { page } = app;
  await page.locator('.gantt-bar .segmented button:nth-child(2)').click();
  await pause(1000);
  const [posts, suggestions] = asked();
  // scrolls over 30 days without a pause, as a mouse wheel does, with one event in each frame
  await page.locator('.gantt-box').evaluate(async (box) => {
    for (let day = 0; day < 30; day++) {
      box.dispatchEvent(new WheelEvent('wheel', { deltaX: 120, bubbles: true }));
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  });
  await pause(1500);
  const value = Math.max(asked()[0] - posts, asked()[1] - suggestions);
  return {
    name: `loads of posts during a pan over 30 days (after ${posts - before[0]} for the view)`,
    ...{ unit: 'loads', value, mark: { atMost: 1 } },
  };
}

async function dragging({ page }: PracticeApp, beside: number) {
  const chip = page.locator('.shown .gantt-chip[draggable=true]').first();
  await chip.scrollIntoViewIfNeeded();
  const { x, y } = (await chip.boundingBox())!;
  await page.mouse.move(x + 10, y + 10);
  await page.mouse.down();
  await page.mouse.move(x + 40, y + 20, { steps: 4 });
  const { frames } = await watch(page, async () => {
    for (const until = Date.now() + WORK_MS; Date.now() < until;) {
      await page.mouse.move(x + 200, y + 60, { steps: 15 });
      await page.mouse.move(x + 20, y + 20, { steps: 15 });
    }
  });
  await page.keyboard.press('Escape');
  await page.mouse.up();
  return atFrameRate('dragging a post over the calendar', frames, beside);
}
