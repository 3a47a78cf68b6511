// The live team with a lot to show: how smoothly an agent's card is dragged with the circles that show its tasks,
// whether the regular requests stay on time while the page is busy, and how much the page does while a long thread is
// open.
import type { Page } from 'playwright-core';
import type { Figure } from '../support/figure.ts';
import {
  card,
  director,
  fromMenu,
  loaded,
  openLiveTeam,
  openSchool,
  openTeamOnSite,
} from '../support/live-team.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openLargeBusiness } from '../support/sidebar.ts';

const counted = 3000;

async function withApp(measureIt: (app: PracticeApp) => Promise<Figure[]>): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    return await measureIt(app);
  } finally {
    await app.stop();
  }
}

export const measure = async (): Promise<Figure[]> => [
  ...(await withApp(draggedCircles)),
  ...(await withApp(pollsBeside)),
  ...(await withApp(restingThread)),
];

async function draggedCircles(app: PracticeApp): Promise<Figure[]> {
  await openLargeBusiness(app);
  const canvas = await openLiveTeam(app);
  const agentId = 'agent-hotel-1';
  const now = Date.now();
  const rows = Array.from({ length: 24 }, (_, at) => {
    const [x, y] = [Math.cos(at / 3.8) * 260, Math.sin(at / 3.8) * 260];
    return {
      id: `bench${at}`,
      a: agentId,
      r: `run${at}`,
      l: `Task ${at}`,
      i: 'doc',
      x,
      y,
      p: 1,
      t: now,
      s: 'done',
      d: now,
    };
  });
  await canvas.evaluate((stored) => localStorage.setItem('agentsLive.orbs', stored), JSON.stringify(rows));
  await app.qv2.embedReload();
  await canvas.locator('.orb').nth(23).waitFor({ state: 'attached' });
  await canvas.getByRole('button', { name: 'Grid' }).click();
  await canvas.waitForTimeout(1500);
  const value = await whileDragging(canvas, agentId);
  await canvas.getByRole('button', { name: 'Tasks around' }).click();
  const beside = await whileDragging(canvas, agentId);
  const name = 'frames while a card with 24 circles is dragged';
  return [{ name, unit: 'fps', value, beside, mark: { atLeast: 0.8 * beside } }];
}

async function whileDragging(canvas: Page, agentId: string) {
  const { x, y } = (await card(canvas, agentId).boundingBox())!;
  await canvas.mouse.move(x + 30, y + 30);
  await canvas.mouse.down();
  let value: number | undefined;
  void canvas
    .evaluate(async (lasts) => {
      const began = await new Promise(requestAnimationFrame);
      let count = 1;
      while ((await new Promise(requestAnimationFrame)) - began < lasts) count++;
      return (count * 1000) / (performance.now() - began);
    }, counted)
    .then((frames) => (value = frames));
  let move: Promise<unknown> = Promise.resolve();
  for (let step = 0; value === undefined; step++) {
    const [dx, dy] = [Math.abs((step % 80) - 40) * 3, Math.abs((step % 60) - 30) * 3];
    move = canvas.mouse.move(x + 30 + dx, y + 30 + dy);
    await new Promise((resolve) => setTimeout(resolve, 8));
  }
  await move;
  await canvas.mouse.up();
  return value;
}

/** The median time between two requests for what the agents are doing. */
async function period({ platform }: PracticeApp, during: () => Promise<unknown>) {
  const times: number[] = [];
  let known = platform.requests('GET /api/agents/operations').length;
  const watch = setInterval(() => {
    const count = platform.requests('GET /api/agents/operations').length;
    if (count > known) times.push(performance.now());
    known = count;
  }, 20);
  await during();
  clearInterval(watch);
  const gaps = times.slice(1).map((time, at) => time - times[at]!);
  return gaps.sort((one, other) => one - other)[gaps.length >> 1] ?? Infinity;
}

async function pollsBeside(app: PracticeApp): Promise<Figure[]> {
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const wait = () => canvas.waitForTimeout(14_000);
  const beside = await period(app, wait);
  const figure = (name: string, value: number): Figure => ({
    name: `the operations poll ${name}`,
    unit: 'ms',
    value,
    beside,
    mark: { atMost: 1.5 * beside },
  });

  const artifacts = Array.from({ length: 240 }, (_, at) => ({
    kind: 'image',
    title: `Picture ${at}`,
    url: `/api/uploads/core/bench-${at}.png`,
    ts: new Date().toISOString(),
  }));
  const takeBack = app.platform.answer('GET /api/agent-artifacts', { body: { artifacts } });
  const tiles = await period(app, async () => {
    await canvas.getByRole('button', { name: 'Deliverables' }).click();
    await wait();
  });
  takeBack();
  await canvas.getByRole('button', { name: 'Team', exact: true }).click();

  await fromMenu(canvas, director, 'Agent settings');
  await canvas.getByRole('button', { name: 'Standing tasks' }).click();
  const long = await period(app, async () => {
    for (const at of [0, 1, 2]) await canvas.getByRole('button', { name: 'Run now' }).nth(at).click();
    await canvas.keyboard.press('Escape');
    await canvas.evaluate(() => {
      const data = new DataTransfer();
      for (const name of ['slow-1.txt', 'slow-2.txt', 'slow-3.txt']) data.items.add(new File(['x'], name));
      for (const id of ['agent-school-2', 'agent-school-3', 'agent-school-4'])
        document
          .querySelector(`.wc[data-id="${id}"]`)!
          .dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true }));
    });
    await wait();
  });
  return [figure('beside 240 deliverables', tiles), figure('beside three runs and three readings', long)];
}

async function restingThread(app: PracticeApp): Promise<Figure[]> {
  app.platform.addSchool();
  await app.mainView(); // the app opens other windows only after its main view has loaded
  const site = await loaded(await openTeamOnSite(app));
  await card(site, 'agent-school-10').click();
  await site.getByRole('button', { name: 'Show the conversation' }).click();
  await site.locator('.cv-row').nth(40).waitFor();
  await site.waitForTimeout(3000);
  const value = await site.evaluate(async () => {
    let made = 0;
    const observer = new MutationObserver((records) => (made += records.length));
    observer.observe(document.querySelector('.cv-body')!, { subtree: true, childList: true });
    await new Promise((resolve) => setTimeout(resolve, 14_000));
    observer.disconnect();
    return made;
  });
  return [{ name: 'an unchanged thread of 120 messages: rows drawn', unit: '', value, mark: { atMost: 0 } }];
}
