// How fast typing is in the avatars' screen: in a long text, and when searching many avatars or conversations.

import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey, framesPerLetter } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

const AVATARS = 60;
const CASES = 1000;
const LETTERS = 24_000;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const { page, platform } = app;
    const avatars = await platform.area('avatars');
    avatars.addMany(AVATARS - 5);
    avatars.addCalls('Maya', CASES);
    await openScreen(app, 'avatars');
    const cards = page.locator('.av-card');
    await cards
      .first()
      .getByRole('button', { name: /^Cases/ })
      .click();
    await page.locator('.av-work select').first().selectOption('90');
    await page.locator('.av-case').nth(49).waitFor({ state: 'attached' });
    const cases = await framesPerLetter(page, 'Search cases', 'rolls');
    const before = platform.requests('* /api/avatars/{rest*}').length;
    const library = await framesPerLetter(page, 'Search avatars', 'maya');
    const requests = platform.requests('* /api/avatars/{rest*}').length - before;

    await press(app, 'Settings: Maya');
    await openTab(app, 'behavior');
    const knowledge = page.locator('[name=knowledge]');
    await knowledge.fill('Rye bread. '.repeat(LETTERS / 11).slice(0, LETTERS - 20));
    await knowledge.press('End');
    const typed = [];
    for (const letter of 'flour') {
      typed.push(await framesAfterKey(page, letter));
      await page.waitForTimeout(100);
    }
    const mark = { atMost: 2 };
    return [
      { name: 'a letter in a knowledge text of 24,000', unit: 'frames', value: median(typed), mark },
      { name: `a letter in the search of ${AVATARS} avatars`, unit: 'frames', value: library, mark },
      { name: 'requests while searching them', unit: '', value: requests, mark: { atMost: 0 } },
      { name: `a letter in the search of ${CASES} cases`, unit: 'frames', value: cases, mark },
    ];
  } finally {
    await app.stop();
  }
}
