import type { Scene } from '../support/scene.ts';
import { openScreen, rowButton } from '../support/screens.ts';

export const scenes: Scene[] = [
  {
    name: 'webhooks-log',
    prepare: async () => {},
    async atEachSize(app) {
      const box = await openScreen(app, 'webhooks');
      await rowButton(app, 'order board', 'log').click();
      await box.locator('.webhook-log li').first().waitFor();
    },
  },
];
