// How soon the map of the large business is painted, and what an update without news costs.
import { median, type Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openLargeBusiness } from '../support/sidebar.ts';
import { quickBeats } from '../support/waiting.ts';
import { beatsElsewhere, businessLine, openAllBusinesses, openOverview, watchChanges } from './overviews.ts';
import { press } from '../support/work-panels.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp({ env: quickBeats });
  try {
    app.platform.addOtherBusinesses();
    await openLargeBusiness(app);
    const openings = [];
    for (let round = 0; round < 7; round++) openings.push(await framesUntilPainted(app));
    const none = { unit: 'changes', mark: { atMost: 0 } };
    return [
      {
        name: 'overview of 80 agents and 120 handoffs, answer until painted',
        unit: 'frames',
        value: median(openings),
        mark: { atMost: 6 },
      },
      {
        ...none,
        name: 'changes to the overview by three polls without news',
        value: await changesByPolls(app),
      },
      {
        ...none,
        name: 'changes to all businesses by three beats without news',
        value: await changesByBeats(app),
      },
    ];
  } finally {
    await app.stop();
  }
}

async function framesUntilPainted(app: PracticeApp) {
  const watch = await app.page.evaluateHandle(() => ({
    took: new Promise<number>((resolve, reject) => {
      setTimeout(reject, 20_000, new Error('The overview’s answer was not seen'));
      // the functions by which the page calls the main process can't be wrapped, so this notices the answer when the
      // page parses it
      const { parse } = JSON;
      JSON.parse = (text, reviver) => {
        if (String(text).includes('"roster":')) {
          JSON.parse = parse;
          const came = performance.now();
          void window.framePainted().then(() => resolve(performance.now() - came));
        }
        return parse(text, reviver);
      };
    }),
  }));
  await openOverview(app);
  return (await watch.evaluate(({ took }) => took)) / frameMs;
}

async function changesByPolls({ page }: PracticeApp) {
  const changes = await watchChanges(page.locator('.overview-content'));
  for (let poll = 0; poll < 3; poll++) {
    await press(page.locator('.overview-head'), 'Refresh');
    await page.locator('.overview-head [aria-disabled=false]').waitFor();
  }
  return changes();
}

async function changesByBeats(app: PracticeApp) {
  const panel = await openAllBusinesses(app);
  await businessLine(app, 'Bakery').locator('.biz-head').click();
  const changes = await watchChanges(panel);
  await beatsElsewhere(app, 3);
  return changes();
}
