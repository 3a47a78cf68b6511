// Opening a view ten times leaves no more elements and listeners in the page than opening it twice.
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { builtScreens, leaveScreen, openScreen } from '../support/screens.ts';
import { openPanel, panels } from '../support/work-panels.ts';
import { placesOf } from './walk/places.ts';

const MOST_ROUNDS = 4;

/**
 * Measures the page after more and more visits. Parts that load late make it larger only once, but leftovers do at each
 * visit.
 */
async function growsWith({ page }: PracticeApp, visit: () => Promise<unknown>) {
  const tools = await page.context().newCDPSession(page);
  await tools.send('Performance.enable');
  async function after(visits: number) {
    while (visits--) await visit();
    await page.waitForTimeout(500);
    await tools.send('HeapProfiler.collectGarbage');
    const { metrics } = await tools.send('Performance.getMetrics');
    return ['Nodes', 'JSEventListeners'].map((name) => metrics.find((one) => one.name === name)!.value);
  }
  const seen = [await after(2)];
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const now = await after(8);
    if (now.every((count, at) => count <= seen.at(-1)![at]!)) return [];
    seen.push(now);
  }
  return seen;
}

test.each(builtScreens())(
  'opening %s again and again leaves nothing behind in the page',
  { timeout: 300_000 },
  async (name) => {
    const app = await sharedApp();
    const painted = () => app.page.waitForTimeout(20);
    const places = placesOf(app.page, name, painted, () => {});
    async function visit() {
      const box = await openScreen(app, name);
      await places.eachTab(() => box.locator('.load-note').first().waitFor({ state: 'hidden' }));
      await leaveScreen(app);
    }
    expect(await growsWith(app, visit)).toEqual([]);
  },
);

/** The settings open over the window and stay in the page on purpose, so they aren't checked. */
const ownPanels = panels.filter((id) => id !== 'btn-settings');

test.each(ownPanels)(
  'opening the panel of %s again and again leaves nothing behind in the page',
  { timeout: 300_000 },
  async (id) => {
    const app = await sharedApp();
    async function visit() {
      const panel = await openPanel(app, id);
      await panel.locator('.load-note').first().waitFor({ state: 'hidden' });
      await app.page.locator('#btn-workspace-back').click();
    }
    expect(await growsWith(app, visit)).toEqual([]);
  },
);
