// The time from the shortcut until the owner can type in the launcher, right after the start, with no window prepared.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { ownOrigin } from '../../app/src/shared/own-origin.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

const launches = 3;
/**
 * The page with which the launcher's is compared: a script from the same origin, which the browser shows as plain text.
 */
const barePage = `${ownOrigin}/theme.js`;

export async function measure(): Promise<Figure[]> {
  const launcher: number[] = [];
  const bare: number[] = [];
  for (let launch = 0; launch < launches; launch++) {
    launcher.push(await inFreshApp(timeToLetter));
    bare.push(await inFreshApp(timeToBareWindow));
  }
  const name = 'shortcut until the launcher takes a letter';
  return [{ name, unit: 'ms', value: median(launcher), ...times(1.5, median(bare)) }];
}

async function inFreshApp(time: (app: PracticeApp) => Promise<number>) {
  const app = await startPracticeApp();
  try {
    await app.page.locator('#messages :is(.msg, .start)').first().waitFor();
    return await time(app);
  } finally {
    await app.stop();
  }
}

/**
 * Measures until the launcher's first paint. Its markup gives the field the focus, so it takes letters from then on.
 */
async function timeToLetter(app: PracticeApp) {
  const pressed = Date.now();
  app.pressShortcut();
  const page = await app.pageOf('launcher');
  const painted = await firstPaint(page);
  await page.keyboard.press('a');
  if ((await page.locator('#launcher-text[autofocus]').inputValue()) !== 'a')
    throw new Error('The letter was lost');
  return painted - pressed;
}

async function timeToBareWindow({ process, context }: PracticeApp) {
  const asked = Date.now();
  process.send({ bareWindow: barePage });
  while (Date.now() - asked < 30_000) {
    const page = context.pages().find((one) => one.url() === barePage);
    if (page) return (await firstPaint(page)) - asked;
    await pause(20);
  }
  throw new Error('The bare window never came');
}

async function firstPaint(page: Page) {
  const painted = await page.waitForFunction(() => {
    const [paint] = performance.getEntriesByName('first-contentful-paint');
    return paint ? performance.timeOrigin + paint.startTime : 0;
  });
  return painted.jsonValue();
}
