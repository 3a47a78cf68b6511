// What the owner has begun in a screen's forms is still there after the app has ended. Each screen takes a minute or
// two, so only five are tested, or those named in `QV_SCREENS=phone,brain`.
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { SCREENS, type ScreenName } from '../../app/src/renderer/screens/registry.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { openApp } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { builtScreens, leaveScreen, openScreen } from '../support/screens.ts';
import { formsOf, LONG, walkTyping } from './walk/typing.ts';

const usual: ScreenName[] = ['studio', 'voice', 'ideas', 'video', 'outreach'];
const screens = process.env.QV_SCREENS ? builtScreens() : usual;

test.each(screens)('what was begun in %s is there after Quit and after a kill', LONG, async (name) => {
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(() => platform.stop().then(computer.remove));
  const start = async () => {
    const app = await openApp({ platform, computer });
    await app.mainView();
    await app.page.setViewportSize({ width: 1440, height: 900 }); // in a narrower window the side panels begin closed
    return app;
  };
  let turns = 0;
  const place = {
    open: (app) => openScreen(app, name),
    async leave(app) {
      const turn = turns++ % 4;
      // a web screen (one written in React) keeps its open dialog when the owner leaves it. The dialog would cover the
      // views to test, so the app ends instead
      if (turn % 2 && !SCREENS[name].paths) return leaveScreen(app);
      if (turn) await app.quit();
      else {
        await pause(6000); // the browser writes its storage with a delay
        await app.kill();
      }
      return start();
    },
    box: '#embed-host',
    ends: true,
    ...formsOf(name),
  } satisfies Parameters<typeof walkTyping>[1];
  expect(await walkTyping(await start(), place)).toEqual([]);
});
