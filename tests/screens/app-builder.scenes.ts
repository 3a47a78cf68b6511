import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

const tab = (name: string, key: string, shows: string, click?: string): Scene => ({
  name: `studio-${name}`,
  prepare: async () => {},
  // a change of language reloads the screen, so this opens the tab again
  async atEachSize(app) {
    const box = await openScreen(app, 'studio');
    await box.locator('.studio-messages li').first().waitFor();
    await box.locator(`[data-tab=${key}]`).click();
    if (click) await box.locator(click).click();
    await box.locator(shows).first().waitFor();
  },
});

export const scenes: Scene[] = [
  tab('code', 'files', '.studio-code', '[data-path="pages/Home.jsx"]'),
  tab('versions', 'versions', '.studio-steps li', '.studio-version [aria-expanded]'),
  tab('publish', 'publish', '.studio-address'),
  {
    name: 'studio-building',
    async prepare(app) {
      const box = await openScreen(app, 'studio');
      await box.locator('.studio-messages li').first().waitFor();
      await box.locator('textarea').fill('A box for allergies, slowly');
      await box.locator('textarea').press('Enter');
    },
    async atEachSize({ page }) {
      await page.locator('.studio-live .ns-md > *').first().waitFor();
    },
  },
];
