// How soon the page paints what the owner did, counted in frames.
import type { Page } from 'playwright-core';
import { median } from './figure.ts';

declare global {
  interface Window {
    /** Resolves when the next frame has been painted. Only pages with the test driver have this function. */
    framePainted(): Promise<void>;
  }
}

export const frameMs = 1000 / 60;

export const framesAfterClick = (page: Page, selector: string) =>
  framesAfter(page, { type: 'click' }, () => page.locator(selector).click());

export const framesAfterKey = (page: Page, key: string) =>
  framesAfter(page, { type: 'keydown', key }, () => page.keyboard.press(key));

/** Presses a letter with Ctrl held, and counts the frames from the letter on. */
export const framesAfterShortcut = (page: Page, key: string) =>
  framesAfter(page, { type: 'keydown', key }, () => page.keyboard.press(`Control+${key}`));

/** The median number of frames for each letter typed into a search. */
export async function framesPerLetter(page: Page, search: string, word: string) {
  await page.getByRole('searchbox', { name: search }).focus();
  const frames = [];
  for (const letter of word) {
    frames.push(await framesAfterKey(page, letter));
    await page.waitForTimeout(100);
  }
  return median(frames);
}

/** The number of frames from the event's time stamp to the end of the first paint after it. */
async function framesAfter(page: Page, awaited: { type: string; key?: string }, act: () => Promise<void>) {
  const watch = await page.evaluateHandle(
    ({ type, key }) => ({
      took: new Promise<number>((resolve) => {
        function hear(event: Event) {
          if ((event as KeyboardEvent).key !== key) return;
          window.removeEventListener(type, hear, true);
          void window.framePainted().then(() => resolve(performance.now() - event.timeStamp));
        }
        window.addEventListener(type, hear, true);
      }),
    }),
    awaited,
  );
  await act();
  return (await watch.evaluate(({ took }) => took)) / frameMs;
}
