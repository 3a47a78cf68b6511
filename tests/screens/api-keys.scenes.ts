import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

export const scenes: Scene[] = [
  {
    name: 'api-keys-new-key',
    prepare: async () => {},
    async atEachSize(app) {
      const box = await openScreen(app, 'api_keys');
      await box.locator('.acc-new').click();
      await app.page.keyboard.press('Enter');
      await box.locator('.ns-secret').waitFor();
      await box.locator('.acc-new').click();
    },
  },
];
