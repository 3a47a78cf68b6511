// How fast typing is in the search for outside services and in the search of My Apps.
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openSixtyApps } from './connections.ts';
import { openPanel } from '../support/work-panels.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    return [
      {
        name: 'a letter typed into the search of 500 services',
        unit: 'frames',
        value: await framesForLetter(app),
        mark: { atMost: 2 },
      },
      {
        name: 'five letters typed into My Apps, pictures asked for twice',
        unit: 'pictures',
        value: await picturesAskedTwice(app),
        mark: { atMost: 0 },
      },
    ];
  } finally {
    await app.stop();
  }
}

/** Times typing a letter that hides nearly all cards, and deleting it, which shows them again. */
async function framesForLetter(app: PracticeApp) {
  app.platform.addManyServices();
  await (await openPanel(app, 'btn-connections')).getByRole('searchbox').focus();
  const [hiding, showing]: [number[], number[]] = [[], []];
  for (const letter of 'zxqjzxqjz') {
    hiding.push(await framesAfterKey(app.page, letter));
    showing.push(await framesAfterKey(app.page, 'Backspace'));
  }
  return Math.max(median(hiding), median(showing));
}

async function picturesAskedTwice(app: PracticeApp) {
  const panel = await openSixtyApps(app);
  await panel.locator('img').first().waitFor();
  await panel.getByRole('searchbox').pressSequentially('quote', { delay: 150 });
  await panel.getByRole('searchbox').fill('');
  await app.page.waitForTimeout(500);
  const asked = app.platform.requests('GET /api/apps/{app}/thumbnail.png').map(({ path }) => path);
  return asked.length - new Set(asked).size;
}
