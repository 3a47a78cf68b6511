// Scrolling back through years of messages: every batch costs the same, and rows far out of sight leave the page.
import type { CDPSession, Page } from 'playwright-core';
import { readyConversations, yearsOfTalk } from '../../practice-platform/index.ts';
import { openAgent } from '../support/chat.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';

const MESSAGES = 5000;
const PAGES = Math.ceil((MESSAGES - 120) / 60);
const COMPARED = 10;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    const { agentId } = readyConversations.of600;
    platform.addConversation(agentId, 'Years of orders', yearsOfTalk(MESSAGES));
    await openAgent(app, agentId);
    await page.waitForTimeout(2000);
    const tools = await page.context().newCDPSession(page);
    await tools.send('Performance.enable');

    const pages: Awaited<ReturnType<typeof readPage>>[] = [];
    const held = [];
    for (let at = 0; at < PAGES; at++) {
      pages.push(await readPage(page, tools));
      if (at === COMPARED - 1 || at === PAGES - 1) held.push(await heldNow(tools));
    }
    const [near, far] = held as [Held, Held];
    const ms = (some: typeof pages) => median(some.map((one) => one.ms));
    return [
      {
        name: 'a page at the beginning of 5,000 messages',
        unit: 'ms',
        value: ms(pages.slice(-COMPARED)),
        ...times(1.3, ms(pages.slice(0, COMPARED))),
      },
      { name: 'nodes there', unit: '', value: far.nodes, ...times(1.3, near.nodes) },
      { name: 'listeners there', unit: '', value: far.listeners, ...times(1.3, near.listeners) },
      // the texts of removed rows stay in memory, so that the owner can copy and read them without a network
      { name: 'memory there', unit: 'MB', value: far.megabytes, ...times(1.3, near.megabytes) },
    ];
  } finally {
    await app.stop();
  }
}

type Held = Awaited<ReturnType<typeof heldNow>>;

async function metricsOf(tools: CDPSession) {
  const { metrics } = await tools.send('Performance.getMetrics');
  return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
}

async function heldNow(tools: CDPSession) {
  await tools.send('HeapProfiler.collectGarbage');
  const { Nodes = 0, JSEventListeners = 0, JSHeapUsedSize = 0 } = await metricsOf(tools);
  return { nodes: Nodes, listeners: JSEventListeners, megabytes: JSHeapUsedSize / 1e6 };
}

/** The page's computing time from the press for older messages until the owner has scrolled through them. */
async function readPage(page: Page, tools: CDPSession) {
  const before = (await metricsOf(tools))['TaskDuration']!;
  await page.locator('#messages').evaluate(async (pane) => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const control = pane.querySelector<HTMLElement>('.earlier-control')!;
    pane.scrollTop = 0;
    await frame();
    const height = pane.scrollHeight;
    while (pane.scrollHeight === height) {
      control.click(); // ignored while older messages load, and necessary again if loading them failed
      await frame();
    }
    while (pane.scrollTop > 0) {
      pane.scrollTop -= 300;
      await frame();
    }
  });
  await page.waitForTimeout(100);
  return { ms: ((await metricsOf(tools))['TaskDuration']! - before) * 1000 };
}
