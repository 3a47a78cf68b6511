// How much work the composer causes: for a letter typed beside a long conversation, while the window is at rest, and
// when an agent is opened.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { readyConversations } from '../../practice-platform/index.ts';
import { ofComposer } from '../support/composer.ts';
import { loadAllEarlier, openAgent } from '../support/chat.ts';
import { share, type Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

const { of120, of600 } = readyConversations;
/** Time in which the window finishes its work after an agent was opened or a key was pressed. */
const afterwards = 2000;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.page.locator('#messages .start').waitFor();
    return [...(await requests(app)), await letter(app), await idleTimers(app)];
  } finally {
    await app.stop();
  }
}

async function requests(app: PracticeApp): Promise<Figure[]> {
  const opening = async (agentId: string) => {
    await pause(afterwards);
    const before = app.platform.requests().length;
    await openAgent(app, agentId);
    await pause(afterwards);
    return app.platform
      .requests()
      .slice(before)
      .filter(({ path }) => ofComposer.test(path)).length;
  };
  const first = await opening(of120.agentId);
  await openAgent(app, of600.agentId);
  const again = await opening(of120.agentId);
  return [
    { name: 'further requests when an agent opens', unit: '', value: first, mark: { atMost: 4 } },
    { name: 'the same, again within 5 minutes', unit: '', value: again, mark: { atMost: 2 } },
  ];
}

async function letter(app: PracticeApp): Promise<Figure> {
  const { page } = app;
  await openAgent(app, of600.agentId);
  await loadAllEarlier(app);
  await page.locator('#input').focus();
  await pause(afterwards);
  const times = await timeKeys(
    page,
    'Please ask @clara how many orders are still open, and tell me by noon. '.repeat(2),
  );
  return {
    name: 'a letter beside 600 messages until it is painted, 95 %',
    unit: 'frames',
    value: share(0.95, times) / frameMs,
    mark: { atMost: 2 },
  };
}

/** For each letter, the time from the key event's time stamp to the end of the frame that shows the letter. */
async function timeKeys(page: Page, text: string) {
  const times = await page.evaluateHandle(() => {
    const all: number[] = [];
    const time = ({ timeStamp }: Event) =>
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => all.push(performance.now() - timeStamp);
        port2.postMessage(null);
      });
    window.addEventListener('keydown', time, { capture: true });
    return all;
  });
  await page.keyboard.type(text, { delay: 60 });
  return times.jsonValue();
}

/** Counts the page's timers in the browser's trace, since the page set some before the measurement began. */
async function idleTimers({ context, page }: PracticeApp): Promise<Figure> {
  await pause(afterwards + 5000); // by then the activity line is empty again
  const tools = await context.newCDPSession(page);
  const { frameTree } = await tools.send('Page.getFrameTree');
  let fired = 0;
  tools.on('Tracing.dataCollected', ({ value }) => {
    const events = value as unknown as { name: string; args?: { data?: { frame?: string } } }[];
    fired += events.filter(
      ({ name, args }) => name === 'TimerFire' && args?.data?.frame === frameTree.frame.id,
    ).length;
  });
  await tools.send('Tracing.start', { traceConfig: { includedCategories: ['devtools.timeline'] } });
  await pause(60_000);
  const complete = new Promise((resolve) => tools.once('Tracing.tracingComplete', resolve));
  await tools.send('Tracing.end');
  await complete;
  return { name: 'timers that fire in one idle minute', unit: '', value: fired, mark: { atMost: 10 } };
}
