// How the Business Brain keeps up: with a long recording, with typing in a search, and while sources are processed.
import type { PublishedQv2 } from '../../app/src/shared/channels.ts';
import { times, type Figure } from '../support/figure.ts';
import { card } from '../support/brain.ts';
import { framesPerLetter } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen, openTab } from '../support/screens.ts';
import { until } from '../support/until.ts';

const MIB = 1024 * 1024;
const PIECE = 8 * MIB;
const SIZE = 200 * MIB;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const brain = await app.platform.area('brain');
    brain.addManyNotebooks(1000);
    brain.addLongNotebook(500);
    const { page } = app;
    await openScreen(app, 'brain');
    await page.locator('.brain-card').nth(15).waitFor({ state: 'attached' });
    const notebooks = await framesPerLetter(page, 'Search notebooks', 'notes 7');
    await page.getByRole('searchbox', { name: 'Search notebooks' }).fill('Long notebook');
    await card(app, 'Long notebook').locator('.ns-card').click();
    await openTab(app, 'sources');
    await page.locator('.brain-source-list .list-row').nth(15).waitFor({ state: 'attached' });
    const sources = await framesPerLetter(page, 'Search sources', 'order 7');

    const mark = { atMost: 2 };
    return [
      { name: 'a letter in the search of 1,000 notebooks', unit: 'frames', value: notebooks, mark },
      { name: 'a letter in the search of 500 sources', unit: 'frames', value: sources, mark },
      ...(await quietPolls(app)),
      await largeUpload(app),
    ];
  } finally {
    await app.stop();
  }
}

/** What the app's regular requests cost while a source is being processed and nothing changes. */
async function quietPolls({ page, platform }: PracticeApp): Promise<Figure[]> {
  const POLL = 'GET /api/kb/notebooks/{notebook}/overview';
  const { ownBrain } = await platform.area('brain');
  ownBrain().notebooks.at(-1)!.sources[0]!.doneAt = Infinity;
  await page.locator('.brain-source-list .list-row').nth(1).click();
  await page.locator('#btn-embed-reload').click();
  const polls = () => platform.requests(POLL).length;
  const turns = async (count: number) => {
    const wanted = polls() + count;
    await until('the next polls', () => polls() >= wanted);
    await page.waitForTimeout(500);
  };
  await turns(2);
  const texts = () => platform.requests('GET /api/kb/documents/{document}/source-text').length;
  const textsBefore = texts();
  const built = await page.evaluateHandle(() => {
    const count = { elements: 0 };
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes) count.elements += addedNodes.length;
    }).observe(document.querySelector('#embed-host')!, { childList: true, subtree: true });
    return count;
  });
  await turns(3);
  const mark = { atMost: 0 };
  const { elements } = await built.jsonValue();
  return [
    { name: 'built by three polls without news', unit: 'elements', value: elements, mark },
    { name: 'asked for meanwhile', unit: 'source texts', value: texts() - textsBefore, mark },
  ];
}

/**
 * Times an upload, and for comparison hashing the same file and sending its pieces to the main process without the
 * screen.
 */
async function largeUpload({ page, platform }: PracticeApp): Promise<Figure> {
  await page.evaluate(
    ([size, piece]) => {
      const noise = crypto.getRandomValues(new Uint8Array(65_536));
      const part = new Uint8Array(piece);
      for (let at = 0; at < piece; at += noise.length) part.set(noise, at);
      Object.assign(window, { largeFile: new File(Array(size / piece).fill(part), 'long.mp3') });
    },
    [SIZE, PIECE] as const,
  );
  const alone = (notebook: string) =>
    page.evaluate(
      async ([notebook, size, piece]) => {
        const file = Reflect.get(window, 'largeFile') as File;
        const { screen } = (Reflect.get(window, 'qv2') as PublishedQv2).inBusiness('default');
        const begun = performance.now();
        await crypto.subtle.digest('SHA-256', await file.arrayBuffer());
        const about = {
          upload_id: String(begun),
          filename: file.name,
          total_size: size,
          total_chunks: size / piece,
        };
        for (let from = 0; from < size; from += piece) {
          const data = new Uint8Array(await file.slice(from, from + piece).arrayBuffer());
          await screen.upload(
            `/api/kb/notebooks/${notebook}/upload-chunk`,
            [{ field: 'chunk', name: file.name, data }],
            { ...about, chunk_index: from / piece },
            { 'X-App-Id': 'user_brain:owner-dana' },
          );
        }
        return performance.now() - begun;
      },
      [notebook, SIZE, PIECE] as const,
    );
  const dropped = async () => {
    const added = page.locator('.brain-progress', { hasText: /Added|Couldn/ });
    const before = await added.count();
    const begun = Date.now();
    await page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(Reflect.get(window, 'largeFile') as File);
      const zone = [...document.querySelectorAll('.brain-drop')].find((one) => one.checkVisibility())!;
      zone.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    });
    await added.nth(before).waitFor({ timeout: 300_000 });
    return Date.now() - begun;
  };
  const { id, sources } = (await platform.area('brain')).ownBrain().notebooks.at(-1)!;
  await page.getByRole('button', { name: 'Add sources' }).click();
  const beside = await alone(id);
  sources.pop(); // otherwise the next upload would be a duplicate
  const value = await dropped();
  return {
    name: 'a file of 200 MiB, from the drop until it has arrived',
    unit: 'ms',
    value,
    ...times(1.5, beside),
  };
}
