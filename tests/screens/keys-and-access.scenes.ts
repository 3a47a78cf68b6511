import type { Scene } from '../support/scene.ts';
import { openScreen, rowButton } from '../support/screens.ts';

const dialogScene = (act: string, shows: string): Scene => ({
  name: `key-vault-${act}`,
  prepare: async () => {},
  async atEachSize(app) {
    await openScreen(app, 'keys');
    await app.page.getByText('••••7Qx2').waitFor();
    await rowButton(app, 'PAYMENTS', act).click();
    await app.page.locator(`dialog[open] ${shows}`).first().waitFor();
  },
});

export const scenes = [dialogScene('share', 'input'), dialogScene('uses', 'li')];
