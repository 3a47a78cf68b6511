// How the build room keeps up: with a reply of 200 pieces a second, updates without changes, and typing in a search.
import { setTimeout as pause } from 'node:timers/promises';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';
import { watch } from '../support/smoothness.ts';

const LONG = 'room-long';
const MANY = 'room-launch';
const ROWS = '.wr-messages > li';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    return [...(await streamedReply(app)), await searchedDesk(app)];
  } finally {
    await app.stop();
  }
}

/** Opens the build room with this conversation, as if an earlier visit had left it open. */
async function openAt({ page }: PracticeApp, conversation: string) {
  await page.evaluate((id) => localStorage.setItem('ck:workroom:conv:owner-dana', id), conversation);
  await openScreen({ page }, 'workroom');
}

async function streamedReply(app: PracticeApp): Promise<Figure[]> {
  const { page, platform } = app;
  await openAt(app, LONG);
  const rows = page.locator(ROWS);
  await rows.nth(299).waitFor();
  await page.locator('.wr-head button').last().click();
  const idle = await watch(page, () => pause(2000));

  await page.locator('.wr-composer textarea').fill('Tell it in small pieces');
  await page.locator('.wr-composer textarea').press('Enter');
  await page
    .locator('.wr-replies')
    .getByText('icing')
    .or(page.locator('.wr-replies').getByText('own line'))
    .first()
    .waitFor();
  const drawn = await rows.elementHandles();
  const streamed = await watch(page, () => pause(3000));
  const isSame = await Promise.all(drawn.map((row) => row.evaluate((node) => node.isConnected)));
  await page.locator('.wr-replies > *').waitFor({ state: 'detached', timeout: 60_000 });

  await page.evaluate(() => {
    const added = { rows: 0 };
    Object.assign(window, { added });
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes) added.rows += addedNodes.length;
    }).observe(document.querySelector('.wr-column')!, { childList: true, subtree: true });
  });
  const reads = platform.requests('GET /api/tandrel/bootstrap').length;
  const area = await platform.area('workroom');
  area.tellNews(LONG);
  while (platform.requests('GET /api/tandrel/bootstrap').length === reads) await pause(50);
  await pause(500);
  const built = await page.evaluate(() => (window as unknown as { added: { rows: number } }).added.rows);

  return [
    {
      name: 'a reply that streams below 300 messages',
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
    { name: 'nodes built by a read that brings nothing', unit: 'nodes', value: built, mark: { atMost: 0 } },
  ];
}

async function searchedDesk(app: PracticeApp): Promise<Figure> {
  const { page, platform } = app;
  (await platform.area('workroom')).addResults(MANY, 200);
  await page.evaluate(() => {
    const review = { title: 'Reviewed', notes: 'Friendlier, please', status: 'reviewed' };
    const reviews = Object.fromEntries(
      Array.from({ length: 2000 }, (_, at) => [`https://a.example/${at}`, review]),
    );
    localStorage.setItem('qve.workroom.library.v1:owner-dana', JSON.stringify({ reviews }));
  });
  await page.evaluate('closeEmbed()');
  await openAt(app, MANY);
  await page.locator('.wr-tab', { hasText: 'Results' }).click();
  await page.locator('.wr-desk > li').nth(200).waitFor({ state: 'attached' });
  await page.getByRole('searchbox', { name: 'Search results' }).focus();
  const frames = [];
  for (const letter of 'image1') {
    frames.push(await framesAfterKey(page, letter));
    await pause(100);
  }
  return {
    name: 'a letter in the search of 200 results and 2,000 reviews',
    unit: 'frames',
    value: median(frames),
    mark: { atMost: 2 },
  };
}
