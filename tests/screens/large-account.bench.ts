// Each view of each screen in an account with a hundred times as much in its lists, beside the ordinary one.
import type { ScreenName } from '../../app/src/renderer/screens/names.ts';
import type { Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { answerAllCalls, builtScreens, leaveScreen, openScreen } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';
import { placesOf } from './walk/places.ts';

const TIMES = 100;

interface Cost {
  elements: number;
  /** Of the page's own work until the view stood still. */
  ms: number;
  longestTask: number;
}

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const figures: Figure[] = [];
  try {
    await app.mainView();
    for (const name of builtScreens()) {
      const small = await costs(app, name);
      const takeBack = answerAllCalls(app, { longer: TIMES });
      const large = await costs(app, name);
      takeBack();
      for (const [place, { elements, ms, longestTask }] of large) {
        const beside = small.get(place);
        if (!beside) continue;
        console.log(
          JSON.stringify([
            name,
            place,
            beside.elements,
            elements,
            Math.round(beside.ms),
            Math.round(ms),
            Math.round(longestTask),
          ]),
        );
      }
    }
    return figures;
  } finally {
    await app.stop();
  }
}

async function costs(app: PracticeApp, name: ScreenName) {
  const { page } = app;
  await reloadPage(app);
  await page.locator('#plan-card').waitFor();
  await page.waitForTimeout(1500);
  const tools = await page.context().newCDPSession(page);
  await tools.send('Performance.enable');
  const worked = async () =>
    (await tools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value *
    1000;
  const tasks = await page.evaluateHandle(() => {
    const seen: number[] = [];
    new PerformanceObserver((list) =>
      seen.push(...list.getEntries().map(({ duration }) => duration)),
    ).observe({
      type: 'longtask',
    });
    return seen;
  });
  const found = new Map<string, Cost>();
  let place = '';
  let before = await worked();
  const places = placesOf(
    page,
    name,
    () => page.waitForTimeout(50),
    (next) => (place = next),
  );
  async function visit() {
    for (let last = -1; ;) {
      const now = await worked();
      if (now - last < 15) break;
      last = now;
      await page.waitForTimeout(500);
    }
    const elements = await page.locator('#embed-host *').count();
    const longestTask = await tasks.evaluate((seen) => Math.max(0, ...seen.splice(0)));
    const now = await worked();
    found.set(place, { elements, ms: now - before, longestTask });
    before = await worked();
    console.log(name, place, elements, Math.round(now), Math.round(longestTask));
  }
  await openScreen(app, name);
  await places.eachTab(visit);
  await places.eachFurtherView(visit);
  await leaveScreen(app);
  await tools.detach();
  return found;
}
