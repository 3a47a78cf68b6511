import type { Locator, Page } from 'playwright-core';

/**
 * Frames per second and the longest task during `work`. The browser reports only tasks of 50 ms or more; 0 means none.
 */
export async function watch(page: Page, work: () => Promise<unknown>) {
  const watcher = await page.evaluateHandle(() => {
    const began = performance.now();
    const tasks: PerformanceEntry[] = [];
    const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries()));
    observer.observe({ type: 'longtask' });
    let frames = 0;
    let next = requestAnimationFrame(function count() {
      frames++;
      next = requestAnimationFrame(count);
    });
    return {
      end() {
        cancelAnimationFrame(next);
        const durations = [...tasks, ...observer.takeRecords()].map(({ duration }) => duration);
        observer.disconnect();
        return {
          frames: (frames * 1000) / (performance.now() - began),
          longestTask: Math.max(0, ...durations),
        };
      },
    };
  });
  await work();
  return watcher.evaluate(({ end }) => end());
}

/** Frames per second and the longest task while a card of a graph is dragged in circles for two seconds. */
export async function watchDrag(page: Page, card: Locator) {
  const { x, y } = (await card.boundingBox())!;
  await page.mouse.move(x + 5, y + 5);
  await page.mouse.down();
  const dragged = await watch(page, async () => {
    for (let step = 0; step < 120; step++) {
      await page.mouse.move(x + 5 + Math.sin(step / 10) * 200, y + 5 + Math.cos(step / 10) * 100);
      await page.waitForTimeout(16);
    }
  });
  await page.mouse.up();
  return dragged;
}
