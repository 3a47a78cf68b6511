// How fast the audience screen is with 2,500 contact lists, and what a regular request without news costs in a long
// conversation.
import type { Figure } from '../support/figure.ts';
import { median } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';
import { watch } from '../support/smoothness.ts';

const LISTS = 2500;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1900, height: 1000 });
    const idle = await watch(page, () => page.waitForTimeout(2000));

    (await platform.area('audience')).fillLists(LISTS);
    const box = await openScreen(app, 'outreach', '/audiences/lists');
    await box.locator('tbody tr').nth(9).waitFor();
    await page.waitForTimeout(500);
    const scrolled = await watch(page, async () => {
      await page.mouse.move(1500, 600);
      for (let notch = 0; notch < 120; notch++) {
        await page.mouse.wheel(0, 400);
        await page.waitForTimeout(16);
      }
    });
    await box.evaluate((element) => element.scrollTo(0, 0));
    await box.getByRole('searchbox').click();
    const typed: number[] = [];
    for (const letter of 'customers') typed.push(await framesAfterKey(page, letter));

    // a conversation of 500 messages, all of them loaded
    await openScreen(app, 'outreach', '/audiences/conversations?conversation=conversation-2');
    const earlier = box.getByRole('button', { name: 'Earlier messages' });
    await earlier.waitFor();
    while (await earlier.count()) {
      const before = await box.locator('.aud-message').count();
      await earlier.click();
      await page.waitForFunction((count) => document.querySelectorAll('.aud-message').length > count, before);
    }
    await page.waitForTimeout(1000); // names of the last messages for screen readers are added while the page is idle
    const media = () => platform.requests('GET /api/audience/whatsapp/messages/{name}').length;
    const polls = () => platform.requests('GET /api/audience/whatsapp/replies').length;
    const [mediaBefore, pollsBefore] = [media(), polls()];
    const drawn = await page.evaluateHandle(() => {
      const changes: MutationRecord[] = [];
      const observer = new MutationObserver((more) => changes.push(...more));
      const list = document.querySelector('.aud-scroll ol')!;
      observer.observe(list, { childList: true, subtree: true, characterData: true, attributes: true });
      return changes;
    });
    while (polls() === pollsBefore) await page.waitForTimeout(500);
    await page.waitForTimeout(500);
    return [
      {
        name: `${LISTS} lists: a letter typed in the search`,
        unit: 'frames',
        value: median(typed),
        mark: { atMost: 2 },
      },
      {
        name: 'those lists, scrolled, beside the empty page',
        unit: '%',
        value: (scrolled.frames / idle.frames) * 100,
        mark: { atLeast: 90 },
      },
      {
        name: 'a poll without news in a thread of 500 messages: changes to its messages',
        unit: 'changes',
        value: await drawn.evaluate((changes) => changes.length),
        mark: { atMost: 0 },
      },
      {
        name: 'the same: media fetched',
        unit: 'files',
        value: media() - mediaBefore,
        mark: { atMost: 0 },
      },
    ];
  } finally {
    await app.stop();
  }
}
