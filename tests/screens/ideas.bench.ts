// How smoothly a thousand ideas scroll.
import { setTimeout as pause } from 'node:timers/promises';
import type { Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen } from '../support/screens.ts';
import { watch } from '../support/smoothness.ts';

const IDEAS = 1000;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    (await platform.area('ideas')).holdIdeas(IDEAS);
    const idle = await watch(page, () => pause(2000));

    const box = await openScreen(app, 'ideas');
    while ((await box.locator('.idea-card').count()) < IDEAS) {
      await box.evaluate((box) => box.scrollTo(0, box.scrollHeight));
      await pause(100);
    }
    const scrolled = await watch(page, () =>
      box.evaluate(async (box) => {
        // as fast as a spun mouse wheel scrolls
        for (let frame = 0; frame < 240; frame++) {
          box.scrollTop = frame * 80;
          await new Promise(requestAnimationFrame);
        }
      }),
    );
    const mark = { atLeast: 0.9 * idle.frames };
    return [
      { name: '1,000 ideas, scrolled', unit: 'frames/s', value: scrolled.frames, beside: idle.frames, mark },
    ];
  } finally {
    await app.stop();
  }
}
