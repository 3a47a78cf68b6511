// The team canvas with 80 agents, 20 of them at work: whether it moves smoothly, and how little it does while no agent
// works or nobody looks at it.
import type { Page } from 'playwright-core';
import type { Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { dispatch, openLiveTeam, openPalette } from '../support/live-team.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openLargeBusiness } from '../support/sidebar.ts';

const countedMs = 3000;
const minute = 60_000;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await openLargeBusiness(app);
    const stopWork = atWork(app);
    const canvas = await openLiveTeam(app);
    await canvas.locator('.s-working').first().waitFor();
    const figures = [...(await frames(canvas)), ...(await quietPoll(canvas))];
    stopWork();
    playRest(app);
    await canvas.waitForTimeout(12_000); // runs that have just ended fade out
    figures.push(...(await restingMinute(canvas)), ...(await unseenMinute(app, canvas)));
    return figures;
  } finally {
    await app.stop();
  }
}

const agentId = (index: number) => `agent-hotel-${index}`;
const rows = (busy: number) => ({
  agents: Array.from({ length: 80 }, (_, index) => ({
    agent: { id: agentId(index) },
    working_now_count: index && index <= busy ? 1 : 0,
    events: [],
  })),
});

function atWork({ platform }: PracticeApp) {
  const delegations = Array.from({ length: 10 }, (_, index) => ({
    id: `bench-${index}`,
    parent_agent_id: agentId(index + 1),
    delegate_name: index % 2 ? 'Market scan' : 'Boaz Costa',
    goal: 'Confirm the group booking',
    status: 'running',
    created_at: new Date().toISOString(),
  }));
  const played = [
    platform.answer('GET /api/agents/operations', { body: rows(20) }),
    platform.answer('GET /api/agents/delegations', { body: { delegations } }),
  ];
  return () => played.forEach((takeBack) => takeBack());
}

function playRest({ platform }: PracticeApp) {
  platform.answer('GET /api/agents/operations', { body: rows(0) });
  platform.answer('GET /api/agents/delegations', { body: { delegations: [] } });
}

const framesPerSecond = (canvas: Page) =>
  canvas.evaluate(async (lasts) => {
    const began = await new Promise(requestAnimationFrame);
    let count = 1;
    while ((await new Promise(requestAnimationFrame)) - began < lasts) count++;
    return (count * 1000) / (performance.now() - began);
  }, countedMs);

async function frames(canvas: Page): Promise<Figure[]> {
  const show = (shown: boolean) =>
    canvas.evaluate((isShown) => (document.getElementById('app')!.hidden = !isShown), shown);
  await show(false);
  const empty = await framesPerSecond(canvas);
  await show(true);
  const figures: Figure[] = [];
  const note = (name: string, value: number) =>
    figures.push({ name, unit: 'fps', value, beside: empty, mark: { atLeast: 0.8 * empty } });

  for (const [view, shape] of [['Team', 'Departments'], ['Team', 'Org chart'], ['Map']]) {
    await canvas.getByRole('button', { name: view!, exact: true }).click();
    if (shape) await canvas.getByRole('button', { name: shape }).click();
    await canvas.waitForTimeout(1500);
    const name = `frames of the ${shape?.toLowerCase() ?? 'map'} with 20 agents at work`;
    note(name, await framesPerSecond(canvas));
    if (shape !== 'Departments') note(`${name}, while panning`, await whilePanning(canvas));
  }
  return figures;
}

/** A point where dragging moves the view itself, not a card. */
const emptyGround = (canvas: Page) =>
  canvas.evaluate(() => {
    const others = '.wc, .node, .w-owner, button, #toolbar, #zoom';
    for (let y = innerHeight - 30; y > 200; y -= 10)
      for (let x = innerWidth - 100; x > 220; x -= 10)
        if (!document.elementFromPoint(x, y)?.closest(others)) return [x, y] as const;
    throw new Error('Cards stand everywhere');
  });

async function whilePanning(canvas: Page) {
  const [x, y] = await emptyGround(canvas);
  await canvas.mouse.move(x, y);
  await canvas.mouse.down();
  let value: number | undefined;
  void framesPerSecond(canvas).then((counted) => (value = counted));
  for (let step = 0; value === undefined; step++) {
    void canvas.mouse.move(x - Math.abs((step % 100) - 50) * 4, y - Math.abs((step % 60) - 30) * 3);
    await new Promise((resolve) => setTimeout(resolve, 8));
  }
  await canvas.mouse.up();
  return value;
}

/** What the regular request for news costs the live team's page when nothing has changed. */
async function quietPoll(canvas: Page): Promise<Figure[]> {
  await canvas.waitForTimeout(6000); // the canvas comes to rest after the drag
  const { writes, took } = await canvas.evaluate(async () => {
    // with the clock stopped, texts such as "2 min ago" don't change
    const { now } = Date;
    const rest = now();
    Date.now = () => rest;
    let count = 0;
    const observer = new MutationObserver((records) => {
      // the dots on the lines between agents move all the time
      count += records.filter(
        ({ target }) => !(target as Element).closest?.('#edges') && (target as Element).id !== 'world',
      ).length;
    });
    observer.observe(document.body, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    });
    // times everything the page does with an answer, all of which runs before the browser's next task
    const durations: number[] = [];
    const read = Response.prototype.text;
    Response.prototype.text = async function text() {
      const body = await read.call(this);
      const began = performance.now();
      setTimeout(() => durations.push(performance.now() - began));
      return body;
    };
    await new Promise((resolve) => setTimeout(resolve, 9000));
    observer.disconnect();
    Response.prototype.text = read;
    Date.now = now;
    return { writes: count, took: durations.sort((a, b) => a - b)[durations.length >> 1] ?? Infinity };
  });
  const name = 'a poll that brings nothing new';
  return [
    { name: `${name}: writes to elements`, unit: '', value: writes, mark: { atMost: 0 } },
    { name: `${name}: work`, unit: 'ms', value: took, mark: { atMost: frameMs } },
  ];
}

/** Counts frames and requests from now on; the returned function reads the counts. */
async function countCalls(canvas: Page) {
  await canvas.evaluate(() => {
    const counted = Object.assign(window, { frameCalls: 0, fetched: 0 });
    const [frame, ask] = [window.requestAnimationFrame.bind(window), window.fetch.bind(window)];
    window.requestAnimationFrame = (run) =>
      frame((now) => {
        counted.frameCalls++;
        run(now);
      });
    window.fetch = (...call) => {
      counted.fetched++;
      return ask(...call);
    };
  });
  return () =>
    canvas.evaluate(() => {
      const { frameCalls, fetched } = window as unknown as { frameCalls: number; fetched: number };
      const animations = document.getAnimations().filter(({ playState }) => playState === 'running').length;
      return { frameCalls, fetched, animations };
    });
}

async function restingMinute(canvas: Page): Promise<Figure[]> {
  const read = await countCalls(canvas);
  await canvas.waitForTimeout(minute);
  const { fetched: requests, frameCalls: calls, animations } = await read();
  const name = 'a minute in which nobody works';
  return [
    { name: `${name}: requests`, unit: '', value: requests, mark: { atMost: 42 } },
    { name: `${name}: running animations`, unit: '', value: animations, mark: { atMost: 0 } },
    { name: `${name}: frame callbacks`, unit: '', value: calls, mark: { atMost: 120 } },
  ];
}

async function unseenMinute(app: PracticeApp, canvas: Page): Promise<Figure[]> {
  await openPalette(canvas);
  await dispatch(canvas, 'alma baron', '#slow');
  await app.qv2.embedHide();
  await canvas.waitForTimeout(1000);
  const read = await countCalls(canvas);
  await canvas.waitForTimeout(minute);
  const { fetched: requests, frameCalls: calls } = await read();
  const name = 'a minute out of sight with a running command';
  return [
    { name: `${name}: requests`, unit: '', value: requests, mark: { atMost: 0 } },
    { name: `${name}: frame callbacks`, unit: '', value: calls, mark: { atMost: 0 } },
  ];
}
