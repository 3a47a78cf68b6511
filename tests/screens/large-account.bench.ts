// What each view of each screen costs if all lists are a hundred times as long, compared with the ordinary account.
import type { ScreenName } from '../../app/src/renderer/screens/names.ts';
import { times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { answerAllCalls, builtScreens, leaveScreen, openScreen } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';
import { placesOf } from './walk/places.ts';

const LONGER = 100;
/** The page counts as at rest when it has worked less than this in half a second. */
const RESTING_MS = 25;
const MOST_WAITED_MS = 20_000;
/** Shorter times count as this long, since two openings of the same view may also differ by that much. */
const LEAST_MS = 150;
/** The number of elements in a window full of rows and cards. */
const FULL_WINDOW = 2000;

/** Requests of the window's chat. Their answers aren't made longer: `chat/` measures long conversations. */
const CHATS = ['messages', 'messages/page'].map(
  (last) => `GET /api/agents/{agent}/conversations/{conversation}/${last}`,
);

interface Cost {
  /** All elements of the window, also hidden ones, but not those of the chat and not the options of selects. */
  elements: number;
  /** How long the page was busy until the view was at rest, without the time in which it only waited. */
  ms: number;
  halt: number;
}

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const figures: Figure[] = [];
  try {
    await app.mainView();
    for (const name of builtScreens()) {
      const ordinary = await costsOf(app, name);
      const takeBack = answerAllCalls(app, { longer: LONGER });
      const ordinaryChats = CHATS.map((route) => app.platform.answer(route, {}));
      const large = await costsOf(app, name);
      for (const undo of [takeBack, ...ordinaryChats]) undo();
      figures.push(...worstOf(name, ordinary, large));
    }
    return figures;
  } finally {
    await app.stop();
  }
}

/** For each measurement, the view that is closest to the allowed value, or furthest above it. */
function worstOf(name: ScreenName, ordinary: Map<string, Cost>, large: Map<string, Cost>): Figure[] {
  const views = [...large].flatMap(([place, cost]) => {
    const beside = ordinary.get(place);
    return beside ? [{ place, cost, beside }] : [];
  });
  const worst = (of: (view: (typeof views)[number]) => number) =>
    views.reduce((one, other) => (of(other) > of(one) ? other : one));
  const at = (place: string) => [name, place].filter(Boolean).join(', ');

  const longest = worst(({ cost }) => cost.halt);
  const fullest = worst(({ cost, beside }) => cost.elements / Math.max(FULL_WINDOW, beside.elements));
  const slowest = worst(({ cost, beside }) => cost.ms / Math.max(LEAST_MS, beside.ms));
  return [
    {
      name: `${at(longest.place)}: longest halt`,
      unit: 'ms',
      value: longest.cost.halt,
      mark: { atMost: 200 },
    },
    {
      name: `${at(fullest.place)}: in the window`,
      unit: 'elements',
      value: fullest.cost.elements,
      ...times(2, Math.max(FULL_WINDOW, fullest.beside.elements)),
    },
    {
      name: `${at(slowest.place)}: until it rests`,
      unit: 'ms',
      value: slowest.cost.ms,
      ...times(2, Math.max(LEAST_MS, slowest.beside.ms)),
    },
  ];
}

async function costsOf(app: PracticeApp, name: ScreenName) {
  const { page } = app;
  await reloadPage(app);
  await page.locator('#plan-card').waitFor();
  await page.waitForTimeout(2000); // files that load after the start have arrived
  const tools = await page.context().newCDPSession(page);
  // counts the page's own time, without the time in which other programs had the processor
  await tools.send('Performance.enable');
  const tasks = await page.evaluateHandle(() => {
    const seen: number[] = [];
    const note = (list: PerformanceObserverEntryList) =>
      seen.push(...list.getEntries().map(({ duration }) => duration));
    new PerformanceObserver(note).observe({ type: 'longtask' });
    return seen;
  });
  async function worked() {
    const { metrics } = await tools.send('Performance.getMetrics');
    return metrics.find((one) => one.name === 'TaskDuration')!.value * 1000;
  }

  const found = new Map<string, Cost>();
  let place = '';
  let before = await worked();
  async function visit() {
    const end = Date.now() + MOST_WAITED_MS;
    let now = await worked();
    for (let last = 0; now - last > RESTING_MS && Date.now() < end; now = await worked()) {
      last = now;
      await page.waitForTimeout(500);
    }
    const halt = await tasks.evaluate((seen) => Math.max(0, ...seen.splice(0)));
    found.set(place, {
      elements: await page.locator(':not(#chat-pane *, option)').count(),
      ms: now - before,
      halt,
    });
    before = await worked();
  }
  const places = placesOf(
    page,
    name,
    () => page.waitForTimeout(50),
    (next) => (place = next),
  );
  await openScreen(app, name);
  await places.eachTab(visit);
  await places.eachFurtherView(visit);
  await leaveScreen(app);
  await tools.detach();
  return found;
}
