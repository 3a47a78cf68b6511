// Four pictures of every business screen: full, empty, waiting and failed. Views deeper in a screen have their own
// scenes.
import type { ScreenName } from '../../app/src/renderer/screens/names.ts';
import type { PlayedAnswer } from '../../practice-platform/index.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { answerAllCalls, becomeSecondOwner, builtScreens, openScreen } from '../support/screens.ts';

function scenesOf(name: ScreenName): Scene[] {
  const scene = (state: string, shows: string, before?: (app: PracticeApp) => unknown): Scene => ({
    name: `screen-${name}-${state}`,
    async prepare(app) {
      await before?.(app);
      await openScreen(app, name);
    },
    // a change of language reloads the screen, so this waits until its content is back
    async atEachSize({ page }) {
      await page.waitForTimeout(300);
      await page
        .locator(`#embed-host[data-screen]${shows}`)
        .waitFor({ timeout: 5000 })
        .catch(() => {
          console.warn(`${name} doesn't look ${state}`);
        });
    },
  });
  const playing = (answer: PlayedAnswer) => (app: PracticeApp) => answerAllCalls(app, answer);
  const loaded = ':not(:has(:is(.load-note:not([hidden]), .web-placeholder)))';
  return [
    scene('full', loaded),
    scene('empty', loaded, async (app) => {
      (await app.platform.area('libraries')).empty();
      await becomeSecondOwner(app);
    }),
    scene('waiting', '', playing({ never: true })),
    scene('failed', ':has([role=alert])', playing({ status: 500 })),
  ];
}

export const scenes = builtScreens().flatMap(scenesOf);
