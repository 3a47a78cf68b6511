import { openAgent } from '../support/chat.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { switchTo } from '../support/sidebar.ts';

/**
 * Opens the menu after two frames: the page learns of a new window size only with the next frame, and then closes its
 * menus.
 */
async function openMenu({ page }: PracticeApp) {
  await page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
  await page.keyboard.press('Escape');
  await page.locator('#btn-nav').click();
}

async function openApps({ page }: PracticeApp, shown: string) {
  await page.locator('#btn-apps-home').click();
  await page.locator(`#side-apps ${shown}`).first().waitFor();
}

export const scenes: Scene[] = [
  { name: 'places-menu', prepare: openMenu, atEachSize: openMenu },
  {
    name: 'places-menu-from-folded-sidebar',
    async prepare(app) {
      await app.page.locator('#btn-side-fold').click();
      await openMenu(app);
      await app.page.locator('.nav-advanced').click();
    },
    atEachSize: openMenu,
  },
  {
    name: 'palette',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await app.page.keyboard.press('Control+k');
    },
  },
  { name: 'shortcut-sheet', prepare: ({ page }) => page.keyboard.press('F1') },
  {
    name: 'apps-list',
    async prepare(app) {
      await switchTo(app, 'Levi Garden Design');
      await app.page.locator('[data-agent=agent-adam]').waitFor();
      await openApps(app, '.side-app');
    },
  },
  {
    name: 'apps-list-empty',
    async prepare(app) {
      app.platform.answer('GET /api/apps', { body: [] });
      await openApps(app, '.no-apps');
    },
  },
];
