// How soon a linked page is in sight, and what many of them leave behind.
import { setTimeout as pause } from 'node:timers/promises';
import { elsewhere, onPlatform, pageAt } from '../support/linked-pages.ts';
import { placedPages } from '../support/placed-pages.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { offerLinks } from '../support/preview.ts';
import { memoryOf, settling } from './bare-window.ts';
import { median, times, type Figure } from './figure.ts';

const linkCount = 30;
const rounds = 5;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    // by turns on both sides of the border
    const links = Array.from({ length: linkCount }, (_, at) =>
      (at % 2 ? elsewhere : onPlatform)(app, `hello?${at}`),
    );
    await offerLinks(app, Object.fromEntries(links.map((link, at) => [`Page ${at}`, link])));
    const follow = (link: string) => untilInSight(app, `#messages a[href="${link}"]`);
    const memory = async () => (await pause(settling), memoryOf(app.process.pid!));

    let afterThree = 0;
    for (const [at, link] of links.entries()) {
      await app.qv2.previewHide();
      await follow(link);
      if (at === 2) afterThree = await memory();
    }
    const afterAll = await memory();

    const [link = ''] = links;
    const clicked = await medianOf(async () => {
      await app.qv2.previewGo('stop'); // the worst case: its view has still to be made
      return follow(link);
    });
    const backToTab = await medianOf(async () => {
      await app.page.locator('button[data-tab=made]').click();
      return untilInSight(app, 'button[data-tab=preview]');
    });
    const view = await pageAt(app, link);
    const bare = await medianOf(async () => {
      const started = performance.now();
      await view.goto(`${link}&${started}`);
      return performance.now() - started;
    });
    return [
      {
        name: 'click on a link to the visible page',
        unit: 'ms',
        value: clicked,
        beside: bare,
        mark: { atMost: bare + 350 },
      },
      { name: 'back to the tab of a loaded page', unit: 'ms', value: backToTab, mark: { atMost: 250 } },
      { name: `memory after ${linkCount} links`, unit: 'MB', value: afterAll, ...times(1.2, afterThree) },
    ];
  } finally {
    await app.stop();
  }
}

/** Milliseconds from a click on this element until a page lies over the window. */
async function untilInSight(app: PracticeApp, selector: string): Promise<number> {
  const until = async (isPlaced: boolean) => {
    const deadline = Date.now() + 20_000;
    while ((await placedPages(app)).length > 0 !== isPlaced) {
      if (Date.now() > deadline) throw new Error(`The page of ${selector} neither came nor went`);
      await pause(5);
    }
  };
  await until(false);
  const clicked = await app.page.locator(selector).evaluate((element: HTMLElement) => {
    const now = Date.now();
    element.click();
    return now;
  });
  await until(true);
  return Date.now() - clicked;
}

async function medianOf(timed: () => Promise<number>) {
  const durations: number[] = [];
  for (let round = 0; round < rounds; round++) durations.push(await timed());
  return median(durations);
}
