// How fast typing is in a campaign that can go to 1,000 contact lists, and in one with 24 messages.
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen, press } from '../support/screens.ts';

const LISTS = 1000;
const SENDS = 24;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1900, height: 1000 });
    (await platform.area('audience')).fillLists(LISTS);
    const box = await openScreen(app, 'outreach', '/audiences/campaigns');
    const goTo = (step: string) => box.locator('.cmp-steps').getByRole('button', { name: step }).click();
    const type = async (word: string) => {
      await page.waitForTimeout(1000);
      const frames: number[] = [];
      for (const letter of word) frames.push(await framesAfterKey(page, letter));
      return median(frames);
    };

    await press(app, 'New campaign');
    await box.locator('.cmp').getByRole('button', { name: 'Email' }).click();
    await goTo('Timing');
    await press(app, 'A sequence of sends');
    for (let at = 1; at < SENDS; at++) await press(app, 'Add send');
    await box
      .getByLabel('Send name (optional)')
      .nth(SENDS / 2)
      .click();
    const amongSends = await type('reminders');

    await goTo('Audience');
    await box.getByLabel(/^Newsletter/).check();
    await box.locator('.cmp-fields').getByRole('button', { name: 'Edit', exact: true }).last().click();
    await box.getByText('Filter by contact details').click();
    await box.getByLabel('Name, phone or email contains').click();
    const besideLists = await type('wholesale');
    return [
      {
        name: `a letter in the composer, among ${SENDS} sends`,
        unit: 'frames',
        value: amongSends,
        mark: { atMost: 2 },
      },
      {
        name: `the same, beside ${LISTS} lists`,
        unit: 'frames',
        value: besideLists,
        mark: { atMost: 2 },
      },
    ];
  } finally {
    await app.stop();
  }
}
