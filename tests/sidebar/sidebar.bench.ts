// What the sidebar of the largest business costs: rows built and requests made by a refresh, and typing in its search.
import { setTimeout as pause } from 'node:timers/promises';
import { median, type Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openLargeBusiness, takeClock } from '../support/sidebar.ts';
import { background } from './conversations.bench.ts';

/** Time for the answers of a refresh to arrive and to be drawn. */
const afterwards = 1500;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await openLargeBusiness(app);
    // the search comes first, since `refreshes` replaces the page's clock
    const letter = await search(app);
    return [...(await refreshes(app)), letter];
  } finally {
    await app.stop();
  }
}

async function refreshes(app: PracticeApp): Promise<Figure[]> {
  const { page, platform } = app;
  // reports all delegated work as ended, since the app makes more requests while it goes on
  const { delegations = [] } = await app.qv2.liveDelegations();
  const atRest = delegations.map((work) => ({ ...work, live_state: 'failed' }));
  platform.answer('GET /api/agents/delegations/live', { body: { delegations: atRest } });
  const refresh = await takeClock(app);
  await pause(afterwards);

  // counts rows as they are created, since even one that is thrown away costs time
  const made = await page.evaluateHandle(() => {
    const all: Element[] = [];
    const create = document.createElement.bind(document);
    document.createElement = (tag: string) => {
      const element = create(tag);
      all.push(element);
      return element;
    };
    return all;
  });
  async function once() {
    const before = platform.requests().length;
    await refresh();
    await pause(afterwards);
    const built = await made.evaluate(
      (all) => all.splice(0).filter((one) => one.matches('[data-row]')).length,
    );
    const requests = platform.requests().slice(before);
    return { built, requests: requests.filter(({ path }) => !background.test(path)).length };
  }

  const unchanged = await once();
  await app.qv2.updateAgent('agent-hotel-5', { role: 'Concierge' });
  const changed = await once();
  await page.locator('#agent-list').getByText('Concierge').waitFor();
  return [
    { name: 'rows built by a refresh without change', unit: '', value: unchanged.built, mark: { atMost: 0 } },
    { name: 'rows built when one agent changed', unit: '', value: changed.built, mark: { atMost: 1 } },
    { name: 'requests per refresh of the roster', unit: '', value: unchanged.requests, mark: { atMost: 4 } },
  ];
}

/** Measures how long the result of a typed letter takes to appear. "a" finds nearly all agents, in another order. */
async function search({ page }: PracticeApp): Promise<Figure> {
  const timeOf = (text: string) =>
    page.locator('#agent-search').evaluate(async (field: HTMLInputElement, value) => {
      await new Promise((resolve) => setTimeout(resolve, 150)); // as fast as people type
      await window.framePainted();
      const typed = performance.now();
      const painted = window.framePainted().then(() => performance.now());
      field.value = value;
      field.dispatchEvent(new Event('input'));
      return (await painted) - typed;
    }, text);
  const texts = ['a', 'al', 'a', ''];
  const times = texts.map((): number[] => []);
  for (let round = 0; round < 9; round++) {
    for (const [index, text] of texts.entries()) times[index]?.push(await timeOf(text));
  }
  const value = Math.max(...times.map(median)) / frameMs;
  return { name: 'a letter in the search of 80 agents', unit: 'frames', value, mark: { atMost: 2 } };
}
