// Whoever opens a view for the tenth time has no more in the page than at the second.
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { builtScreens, leaveScreen, openScreen } from '../support/screens.ts';

test.each(builtScreens())('nothing of %s stays behind', { timeout: 300_000 }, async (name) => {
  const app = await sharedApp();
  const { page } = app;
  const tools = await page.context().newCDPSession(page);
  await tools.send('Performance.enable');

  async function visits(times: number) {
    for (let visit = 0; visit < times; visit++) {
      const box = await openScreen(app, name);
      await box.locator('.load-note').first().waitFor({ state: 'hidden' });
      await page.waitForTimeout(200); // what follows its first answers
      await leaveScreen(app);
    }
    await page.waitForTimeout(500); // a last answer is on its way
    await tools.send('HeapProfiler.collectGarbage');
    const { metrics } = await tools.send('Performance.getMetrics');
    const count = (wanted: string) => metrics.find((one) => one.name === wanted)!.value;
    return { nodes: count('Nodes'), listeners: count('JSEventListeners') };
  }

  await visits(2);
  const before = await visits(2);
  const after = await visits(8);
  console.log(name, JSON.stringify({ before, after }));
  expect(after.listeners - before.listeners).toBeLessThan(8);
  expect(after.nodes - before.nodes).toBeLessThan(80);
});
