// How the screens for making designs and apps keep up with a build of hundreds of pieces a second, and with typing.
import { setTimeout as pause } from 'node:timers/promises';
import type { Figure } from '../support/figure.ts';
import { framesPerLetter } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';
import { watch } from '../support/smoothness.ts';

const MESSAGES = 80;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const controls = await app.platform.area('studio');
    controls.holdStyles(300);
    controls.holdVersions(1000);

    const library = await openScreen(app, 'design');
    await library.locator('[data-style=ws_season_300]').waitFor({ state: 'attached' });
    const styles = await framesPerLetter(app.page, 'Search by style', 'season1');

    const building = await streamedBuild(app);
    await app.page.getByRole('tab', { name: 'Saved versions' }).click();
    await app.page.locator('.studio-version').nth(20).waitFor({ state: 'attached' });
    const versions = await framesPerLetter(app.page, 'Search the versions', 'request');

    const mark = { atMost: 2 };
    return [
      ...building,
      { name: 'a letter in the search of 300 styles', unit: 'frames', value: styles, mark },
      { name: 'a letter in the search of 1,000 versions', unit: 'frames', value: versions, mark },
    ];
  } finally {
    await app.stop();
  }
}

async function streamedBuild(app: PracticeApp): Promise<Figure[]> {
  const { page, platform } = app;
  const messages = Array.from({ length: MESSAGES }, (_, at) => ({
    role: at % 2 ? 'assistant' : 'user',
    content: `Message **${at}** about the page.\n\n- One point\n- Another point`,
  }));
  platform.answer('GET /api/session', { body: { messages } });
  await openScreen(app, 'studio');
  const rows = page.locator('.studio-messages > li');
  await rows.nth(MESSAGES - 1).waitFor();
  const idle = await watch(page, () => pause(2000));

  await page.locator('.studio-composer textarea').fill('Tell it in small pieces');
  await page.locator('.studio-composer textarea').press('Enter');
  await page.locator('.studio-live').getByText('heading').first().waitFor();
  const drawn = await rows.elementHandles();
  const streamed = await watch(page, () => pause(3000));
  const isSame = await Promise.all(drawn.map((row) => row.evaluate((node) => node.isConnected)));
  return [
    {
      name: `a build that streams below ${MESSAGES} messages`,
      unit: 'frames/s',
      value: streamed.frames,
      beside: idle.frames,
      mark: { atLeast: 0.9 * idle.frames },
    },
    {
      name: 'messages built again meanwhile',
      unit: 'messages',
      value: isSame.filter((stands) => !stands).length,
      mark: { atMost: 0 },
    },
  ];
}
