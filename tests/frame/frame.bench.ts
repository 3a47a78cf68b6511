// The panes of the main view: how smoothly they follow a drag and the window's size, and that they do no work at rest.
import { offerTestScreens } from '../support/test-screens.ts';
import { canvasOf, withTestCanvas } from '../support/canvas.ts';
import { openAgent } from '../support/chat.ts';
import { median, type Figure } from '../support/figure.ts';
import { holdGrip, openBoth, openSidePane, widthOf } from '../support/frame.ts';
import { liesOn, placedPages, resizeWindow } from '../support/placed-pages.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { reloadPage } from '../support/sidebar.ts';

const countedMs = 2000;
/** Milliseconds between two reads of the agents, and between two reads of the access requests. */
const refreshes = [30_000, 20_000];

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp({ env: withTestCanvas() });
  try {
    await openAgent(app, 'agent-omar');
    return [await dragging(app), await placing(app), await idleTimers(app)];
  } finally {
    await app.stop();
  }
}

async function dragging(app: PracticeApp): Promise<Figure> {
  const { page } = app;
  await openSidePane(app);
  const idle = await framesPerSecond(app);

  const letGo = await holdGrip(app, '#side-pane > .grip', 0);
  const edge = (await page.locator('#side-pane').boundingBox())?.x ?? 0;
  let value: number | undefined;
  void framesPerSecond(app).then((counted) => (value = counted));
  // like a real mouse, which reports more often than the screen is drawn and doesn't wait for the page
  for (let step = 0; value === undefined; step++) {
    void page.mouse.move(edge - Math.abs((step % 100) - 50) * 4, 300);
    await new Promise((resolve) => setTimeout(resolve, 8));
  }
  await letGo();
  await page.locator('.side-head > button').click();
  const name = 'dragging the side pane’s edge with 120 messages on screen';
  return { name, unit: 'fps', value, beside: idle, mark: { atLeast: 0.9 * idle } };
}

function framesPerSecond({ page }: PracticeApp) {
  return page.evaluate(async (lasts) => {
    const began = await new Promise(requestAnimationFrame);
    let frames = 1;
    while ((await new Promise(requestAnimationFrame)) - began < lasts) frames++;
    return (frames * 1000) / (performance.now() - began);
  }, countedMs);
}

/** The time from a change of the window's size until the team canvas, a page of its own, lies in its new place. */
async function placing(app: PracticeApp): Promise<Figure> {
  await app.page.locator('#btn-team-live').click();
  await canvasOf(app);
  const took = [];
  for (let round = 0; round < 9; round++) {
    const before = await widthOf(app, '#embed-host');
    const began = performance.now();
    await resizeWindow(app, round % 2 ? 1300 : 1100, round % 2 ? 800 : 700);
    await until(async () => (await placedPages(app))[0]?.width !== before && liesOn(app, '#embed-host'));
    took.push(performance.now() - began);
  }
  const name = 'placed page on its new place after a change of the window’s size';
  return { name, unit: 'ms', value: median(took), mark: { atMost: 100 } };
}

async function until(holds: () => Promise<boolean>) {
  const deadline = performance.now() + 5000;
  while (!(await holds()))
    if (performance.now() > deadline) throw new Error('The page never came to its place');
}

/** Counts timers after every pane was used and the live team was closed. A simulated clock makes this quick. */
async function idleTimers(app: PracticeApp): Promise<Figure> {
  const { page } = app;
  await app.context.clock.install();
  await page.addInitScript(noteFiredTimers);
  await reloadPage(app);
  await offerTestScreens(app);
  await openBoth(app);
  await page.locator('#btn-team-live').click();
  await page.locator('.team-feed-item').first().waitFor();
  await page.locator('#btn-social').click();
  await openSidePane(app);
  await page.mouse.move(0, 0);
  await page.clock.runFor(10_000);
  await page.evaluate('firedTimers.length = 0');
  await page.clock.runFor(60_000);
  const fired = await page.evaluate<number[]>('firedTimers');
  if (!fired.length) throw new Error('The timers were not counted');
  const value = fired.filter((delay) => !refreshes.includes(delay)).length;
  return {
    name: 'timers in an idle minute, but for the refreshes of agents and requests',
    unit: '',
    value,
    mark: { atMost: 0 },
  };
}

/** Runs in the page, before its own script. */
function noteFiredTimers() {
  const firedTimers: number[] = [];
  const noting =
    (set: Window['setTimeout']) =>
    (run: () => void, delay = 0) =>
      set(() => {
        firedTimers.push(delay);
        run();
      }, delay);
  Object.assign(window, {
    firedTimers,
    setTimeout: noting(window.setTimeout),
    setInterval: noting(window.setInterval),
  });
}
