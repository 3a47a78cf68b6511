// How fast contracts are: dragging, placing and selecting a field in a long document, and regular reads without news.
import { setTimeout as pause } from 'node:timers/promises';
import { openContracts, SLOW } from '../support/contracts.ts';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { press } from '../support/screens.ts';
import { watch } from '../support/smoothness.ts';

const PICTURES = 'GET /api/contracts/files/{file}';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const { contracts, open, screen } = await openContracts(app);
    const list = await idleRead(app, 'GET /api/contracts/workspaces/{wid}/envelopes');
    await open('Lia Stern');
    await screen.locator('.ct-page img:not([hidden])').first().waitFor(SLOW);
    const detail = await idleRead(app, 'GET /api/contracts/envelopes/{id}');
    await press(app, 'Back to list');
    contracts.addLong();
    await screen.getByLabel('Search contracts').fill('long agreement');
    await open('Long reader');
    await press(app, 'Edit and send');
    return [list, detail, ...(await longDocument(app))];
  } finally {
    await app.stop();
  }
}

/** Nodes that an update adds to the screen when nothing has changed. */
async function idleRead({ page, platform }: PracticeApp, route: string): Promise<Figure> {
  const isRead = async () => {
    const reads = platform.requests(route).length;
    while (platform.requests(route).length === reads) await pause(100);
    await pause(500);
  };
  await isRead(); // the screen may still be reading, since it has just opened
  await page.evaluate(() => {
    const added = { nodes: 0 };
    Object.assign(window, { added });
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes) added.nodes += addedNodes.length;
    }).observe(document.querySelector('.contracts')!, { childList: true, subtree: true });
  });
  await isRead();
  const built = await page.evaluate(() => (window as unknown as { added: { nodes: number } }).added.nodes);
  return { name: `nodes built by an idle ${route}`, unit: 'nodes', value: built, mark: { atMost: 0 } };
}

async function longDocument({ page, platform }: PracticeApp): Promise<Figure[]> {
  const boxes = page.locator('.ct-editor .ct-box');
  await page.locator('.ct-editor .ct-page img:not([hidden])').first().waitFor(SLOW);
  await pause(1500);
  const asked = () => platform.requests(PICTURES).length;
  const atOpening = asked();

  const selecting = [];
  for (const at of [0, 1, 2, 3]) {
    await boxes.nth(at).focus();
    selecting.push(await framesAfterKey(page, 'Enter'));
  }
  const placing = [];
  for (let times = 0; times < 3; times++) {
    await page.locator('.ct-editor .ct-page').first().focus();
    placing.push(await framesAfterKey(page, 'Enter'));
  }
  const again = asked() - atOpening;

  const idle = await watch(page, () => pause(2000));
  const box = page.locator('.ct-box.selected');
  await box.scrollIntoViewIfNeeded();
  const { x, y } = (await box.boundingBox())!;
  await page.mouse.move(x + 10, y + 6);
  await page.mouse.down();
  const dragged = await watch(page, async () => {
    for (let step = 0; step < 120; step++) {
      await page.mouse.move(x + 10 + (step % 60), y + 6 + (step % 20));
      await pause(12);
    }
  });
  await page.mouse.up();
  return [
    { name: 'pages asked for at the opening of 40', unit: 'pages', value: atOpening, mark: { atMost: 5 } },
    { name: 'a field selected among 200', unit: 'frames', value: median(selecting), mark: { atMost: 2 } },
    { name: 'a field placed among 200', unit: 'frames', value: median(placing), mark: { atMost: 2 } },
    { name: 'pictures asked for again meanwhile', unit: 'pictures', value: again, mark: { atMost: 0 } },
    {
      name: 'a field dragged in 40 pages with 200 fields',
      unit: 'frames/s',
      value: dragged.frames,
      beside: idle.frames,
      mark: { atLeast: 0.9 * idle.frames },
    },
  ];
}
