// How fast it is to drag a step and to type beside it, in a workflow of 100 steps, half of which show their message.
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen, press } from '../support/screens.ts';
import { watch, watchDrag } from '../support/smoothness.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page } = app;
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1900, height: 1000 });
    const idle = await watch(page, () => page.waitForTimeout(2000));

    const box = await openScreen(app, 'outreach', '/audiences/workflows');
    await press(app, 'Baking course by WhatsApp');
    const card = page.locator('.graph-card[aria-label="Pause 45"]');
    await card.waitFor();
    await page.waitForTimeout(1000);
    const dragged = await watchDrag(page, card);

    await box.getByLabel('Name', { exact: true }).last().click();
    const changed = await page.evaluateHandle(() => {
      const cards = new Set<Element>();
      const observer = new MutationObserver((changes) => {
        for (const { target } of changes) {
          const card = (target instanceof Element ? target : target.parentElement)?.closest('.graph-card');
          if (card) cards.add(card);
        }
      });
      const options = { childList: true, subtree: true, characterData: true };
      observer.observe(document.querySelector('.react-flow__nodes')!, options);
      return cards;
    });
    const typed: number[] = [];
    for (const letter of 'tomorrow') typed.push(await framesAfterKey(page, letter));
    await page.waitForTimeout(500);
    return [
      {
        name: 'a step dragged among 100, beside the empty page',
        unit: '%',
        value: (dragged.frames / idle.frames) * 100,
        mark: { atLeast: 90 },
      },
      {
        name: 'a letter typed in that workflow’s inspector',
        unit: 'frames',
        value: median(typed),
        mark: { atMost: 2 },
      },
      {
        name: 'the same: cards drawn again',
        unit: 'cards',
        value: await changed.evaluate((cards) => cards.size),
        mark: { atMost: 1 },
      },
    ];
  } finally {
    await app.stop();
  }
}
