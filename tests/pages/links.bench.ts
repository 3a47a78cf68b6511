// How soon a linked page is visible, and how much memory many of them take.
import { setTimeout as pause } from 'node:timers/promises';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import { openShell } from '../../app/src/shell/open-shell.ts';
import { memoryOf, settling } from '../support/bare-window.ts';
import { buildFolder } from '../support/build-folder.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { placedPages } from '../support/placed-pages.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { elsewhere, onPlatform } from './linked-pages.ts';
import { offerLinks } from './preview.ts';

const linkCount = 30;
const rounds = 5;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    // alternates between pages of the platform and of another site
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
      await app.qv2.previewGo('stop'); // the slowest case: the app has to make a new view for the page
      return follow(link);
    });
    const backToTab = await medianOf(async () => {
      await app.page.locator('button[data-tab=made]').click();
      return untilInSight(app, 'button[data-tab=preview]');
    });
    const bare = await inBareView(link);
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

/**
 * Milliseconds until a new view has loaded the page, with only the shell (`app/src/shell`, which opens windows and
 * pages), not the rest of the app.
 */
async function inBareView(link: string): Promise<number> {
  const computer = makePracticeComputer();
  const { shell, stop } = openShell({
    buildFolder,
    name: 'bare',
    title: 'Bare',
    browserProgram: findBrowser() ?? '',
    headless: true,
    ownChooser: async () => [],
  });
  try {
    shell.app.moveProfile(computer.profile);
    await shell.app.ready();
    const window = shell.openWindow({
      title: 'Bare',
      width: 1280,
      height: 840,
      page: { partition: 'ground' },
    });
    window.show();
    await window.page.load(link);
    return await medianOf(async () => {
      const started = performance.now();
      const view = window.addView({ partition: 'persist:bare' });
      view.show({ x: 0, y: 0, width: 480, height: 600 });
      await view.load(link);
      const took = performance.now() - started;
      view.remove();
      return took;
    });
  } finally {
    await stop();
    computer.remove();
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
