import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

/** A picture of a dialog that opens over a tab. `open` is the selector of the button that opens it. */
function sheetScene(
  name: string,
  tab: string,
  open: string,
  shows: string,
  prepare: Scene['prepare'],
): Scene {
  return {
    name: `connections-${name}`,
    prepare,
    async atEachSize(app) {
      const box = await openScreen(app, 'channels');
      await box.locator(`[data-tab=${tab}]`).click();
      await box.locator(open).filter({ visible: true }).first().click();
      await app.page.locator(`dialog[open] ${shows}`).first().waitFor();
    },
  };
}

const asItIs = async () => {};
const withAccount = (provider: string) => async (app: PracticeApp) =>
  void app.platform.addAccount(provider, 'Make');

export const scenes = [
  sheetScene('share', 'connectors', '[data-connection=connection-calendar] button', 'label', asItIs),
  sheetScene('folders', 'drive', '[data-act=folders]', '.conn-folders label', asItIs),
  sheetScene('facebook', 'facebook', '.conn-head .primary', '.conn-accounts label', withAccount('facebook')),
  sheetScene('report', 'connectors', '[data-provider=make] [data-tip]', 'li', withAccount('make')),
];
