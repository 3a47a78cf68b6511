// How many requests switching between conversations makes, and how much memory of the page it takes.
import { ofComposer } from '../support/composer.ts';
import { setTimeout as pause } from 'node:timers/promises';
import { readyConversations } from '../../practice-platform/index.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

const { of120, of600 } = readyConversations;

/** Time for the last requests to arrive, which the window makes without waiting for them. */
const afterwards = 500;

/** Requests that the app makes regularly, whatever the window does. Unlike the window's own, they name no agent. */
export const background = /^\/api\/(desktop\/|agents\/(approvals|attention|businesses\/waiting)$)/;

/** Requests of every refresh of the agents, which `sidebar.bench.ts` counts. */
const besideRoster = /\/(sidebar-layout|delegations\/live|whatsapp-routed-map)$/;

/** Requests that keep the list of conversations up to date: marking one as read, the list, and its groups. */
const ofList = /\/(conversations(\/[^/]+)?|sidebar-groups)$/;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.page.locator('#messages .start').waitFor();
    return [...(await requests(app)), await memory(app)];
  } finally {
    await app.stop();
  }
}

async function requests(app: PracticeApp): Promise<Figure[]> {
  const count = async (act: () => Promise<unknown>) => {
    await pause(afterwards);
    const before = app.platform.requests().length;
    await act();
    await pause(afterwards);
    return app.platform
      .requests()
      .slice(before)
      .filter(({ path, query }) => query.agent_id || !background.test(path))
      .filter(({ path }) => !ofComposer.test(path));
  };
  const settle = async () => {
    const all = await count(() => write(app, 'Good morning').then(() => answered(app)));
    const afterRun = all.slice(all.findLastIndex(({ path }) => path.endsWith('/events/stream')) + 1);
    // once a run has ended, the app first reads the messages; the open list of conversations is read during the run too
    const ofSettle = afterRun.slice(afterRun.findIndex(({ path }) => path.endsWith('/messages')));
    const own = ofSettle.filter(({ path }) => !besideRoster.test(path) && !ofList.test(path));
    return { own, ofList: ofSettle.filter(({ path }) => ofList.test(path)) };
  };

  const opening = await count(() => openAgent(app, of120.agentId));
  const plainSettle = await settle();
  await app.page.locator('#btn-artifacts').click();
  const settleWithGallery = await settle();
  await app.page.locator('.side-head > button').click();
  await app.page.locator('#btn-conversations').click();
  const settleWithList = await settle();
  return [
    { name: 'requests per opening of an agent', unit: '', value: opening.length, mark: { atMost: 6 } },
    { name: 'requests per settle', unit: '', value: plainSettle.own.length, mark: { atMost: 6 } },
    {
      name: 'requests that an opening or a settle makes twice',
      unit: '',
      value: repeated(opening) + repeated(plainSettle.own),
      mark: { atMost: 0 },
    },
    {
      name: 'requests per settle, the gallery open',
      unit: '',
      value: settleWithGallery.own.length,
      mark: { atMost: 6 },
    },
    {
      name: 'further requests per settle: the read mark',
      unit: '',
      value: plainSettle.ofList.length,
      mark: { atMost: 1 },
    },
    {
      name: 'requests per settle, the list of conversations open',
      unit: '',
      value: settleWithList.own.length + settleWithList.ofList.length,
      // the open list adds three requests: the read mark, the list and the groups, which the agent may have changed
      mark: { atMost: 9 },
    },
  ];
}

const repeated = (made: { path: string }[]) => made.length - new Set(made.map(({ path }) => path)).size;

async function memory(app: PracticeApp): Promise<Figure> {
  const tools = await app.context.newCDPSession(app.page);
  let opened = 0;
  /** The memory that the page uses, without garbage, after agents were opened this many times. */
  const after = async (openings: number) => {
    for (; opened < openings; opened++) await openAgent(app, (opened % 2 ? of120 : of600).agentId);
    await pause(afterwards);
    await tools.send('HeapProfiler.collectGarbage');
    const { usedSize, embedderHeapUsedSize } = await tools.send('Runtime.getHeapUsage');
    return (usedSize + embedderHeapUsedSize) / 1e6;
  };
  const early = await after(5);
  return { name: 'page memory after 50 openings', unit: 'MB', value: await after(50), ...times(1.2, early) };
}
