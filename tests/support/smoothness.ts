import type { Page } from 'playwright-core';

/** Frames per second and the longest task during `work`. The browser reports tasks from 50 ms on; 0 means none. */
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
