// The Core screen while agents work: its board, one thing on it enlarged, everything that was made, and the map of a
// business system.
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

async function openCore({ page }: PracticeApp) {
  await openScreen({ page }, 'core');
  await page.locator('.core-screen[data-mode=idle]').waitFor();
}

async function ask(app: PracticeApp, words: string) {
  await openCore(app);
  await app.page.locator('.core-form textarea').fill(words);
  await app.page.keyboard.press('Enter');
}

/** A scene that presses `button` again if the part that it opens is closed: a change of language reloads the screen. */
const reopening = (name: string, begin: (app: PracticeApp) => Promise<unknown>, button?: string): Scene => ({
  name,
  prepare: begin,
  async atEachSize({ page }) {
    await page.locator('.core-screen[data-mode=idle]').waitFor();
    if (button && (await page.locator('.core-large-view:visible').count()) === 0)
      await page.locator(button).click();
    await page.waitForTimeout(1500);
  },
});

const workDone = async (app: PracticeApp) => {
  await ask(app, 'Make me a page, posts and a film');
  await app.page.locator('.core-tile[data-state=done]').nth(3).waitFor({ timeout: 60_000 });
  await app.page.waitForTimeout(4000);
};

export const scenes: Scene[] = [
  reopening('core-board', workDone),
  reopening('core-large', workDone, '.core-tile[data-kind=social] .core-tile-view'),
  reopening('core-gallery', openCore, '[data-act=gallery]'),
  reopening('core-map', openCore, '[data-act=map]'),
  reopening('core-questions', async (app) => {
    await ask(app, 'Plan a campaign');
    await app.page.locator('.core-question').nth(1).waitFor();
  }),
];
