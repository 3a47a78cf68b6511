import { expect, test } from 'vitest';
import { SCREENS } from '../../app/src/renderer/screens/registry.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { builtScreens, openScreen } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';
import { formsOf, LONG, walkTyping } from './walk/typing.ts';

const screens = builtScreens().filter((name) => SCREENS[name].paths);

test.each(screens)('what was typed in %s is there when it is drawn anew', LONG, async (name) => {
  const app = await sharedApp();
  const place = {
    open: () => openScreen(app, name),
    leave: () => drawAnew(app),
    box: '#embed-host',
    ...formsOf(name),
  };
  expect(await walkTyping(app, place)).toEqual([]);
});

/** Reloads the screen, since one that is only left stays in memory. If an editor asks first, reloads the whole page. */
async function drawAnew(app: Journey) {
  await app.page.evaluate(`document.getElementById('btn-embed-reload').click()`);
  if (await app.page.locator('dialog.confirm-dialog[open]').count()) await reloadPage(app);
}
