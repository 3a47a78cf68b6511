// How soon a list of a thousand systems (apps) reacts to a letter in its search, how smoothly it scrolls, and how soon
// the cards of the plans change from monthly to yearly while all comparisons are open.
import { setTimeout as pause } from 'node:timers/promises';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterClick, framesAfterKey } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';
import { watch } from '../support/smoothness.ts';

const SYSTEMS = 1000;
const ROUNDS = 9;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    const idle = await watch(page, () => pause(2000));
    (await platform.area('systems')).addSystems(SYSTEMS);
    const box = await openScreen(app, 'systems');
    await box.getByText('of 1,063').waitFor();

    await box.getByRole('searchbox').focus();
    const letters = [];
    for (let round = 0; round < ROUNDS; round++) {
      await pause(100);
      letters.push(await framesAfterKey(page, round % 2 ? 'Backspace' : 'p'));
    }
    await box.getByRole('searchbox').fill('');
    const scrolled = await watch(page, () =>
      box.evaluate(async (box) => {
        for (let frame = 0; frame < 240; frame++) {
          box.scrollTop = frame * 80;
          await new Promise(requestAnimationFrame);
        }
      }),
    );

    const upgrade = await openScreen(app, 'upgrade');
    await upgrade.locator('.upgrade-card summary').first().click();
    await upgrade.locator('.upgrade-card details[open]').nth(5).waitFor();
    const intervals = [];
    for (let round = 0; round < ROUNDS; round++) {
      await pause(100);
      const button = `#embed-host .segmented button:nth-child(${round % 2 ? 1 : 2})`;
      intervals.push(await framesAfterClick(page, button));
    }
    const soon = { atMost: 2 };
    return [
      {
        name: '1,000 systems: a letter until the list is painted',
        unit: 'frames',
        value: median(letters),
        mark: soon,
      },
      {
        name: '1,000 systems, scrolled',
        unit: 'frames/s',
        value: scrolled.frames,
        beside: idle.frames,
        mark: { atLeast: 0.9 * idle.frames },
      },
      {
        name: 'plans: monthly to yearly with all comparisons open',
        unit: 'frames',
        value: median(intervals),
        mark: soon,
      },
    ];
  } finally {
    await app.stop();
  }
}
