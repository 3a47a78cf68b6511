// How long it takes to open a conversation and to finish a run, compared with the browser's time for the same rows as
// ready-made HTML.
import type { Page } from 'playwright-core';
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import { timeAt } from '../../practice-platform/server/routes.ts';
import { loadAllEarlier, write } from '../support/chat.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

const runs = 11;
const { of120, of600, hebrew } = readyConversations;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page } = app;
  try {
    await app.mainView();
    const openings = {
      of120: [] as number[],
      of600: [] as number[],
      html: [] as number[],
      steps: [] as number[],
    };
    for (let run = 0; run < runs; run++) {
      openings.of600.push(await timeOpening(page, of600));
      openings.of120.push(await timeOpening(page, of120));
      openings.html.push(await timeReadyMade(page));
      openings.steps.push(await timeOpeningWithSteps(app));
    }

    await open(page, hebrew);
    await open(page, of120);
    const few = await timeSettles(page);
    await open(page, of600);
    await loadAllEarlier(app);
    await page.locator('#messages').evaluate((pane) => (pane.scrollTop = pane.scrollHeight));
    const many = await timeSettles(page);

    const opening = median(openings.of120);
    return [
      { name: 'opening 120 messages', unit: 'ms', value: opening, ...times(2, median(openings.html)) },
      {
        name: 'opening a conversation of 600',
        unit: 'ms',
        value: median(openings.of600),
        ...times(1.3, opening),
      },
      {
        name: 'opening 120 messages with 40 runs of steps',
        unit: 'ms',
        value: median(openings.steps),
        ...times(1.5, opening),
      },
      {
        name: 'a settle that adds one reply, after reading 600 messages',
        unit: 'ms',
        value: many.time,
        ...times(2, few.time),
      },
      { name: 'rows that this settle builds', unit: '', value: many.built, mark: { atMost: 1 } },
    ];
  } finally {
    await app.stop();
  }
}

async function open(page: Page, { agentId, conversationId }: typeof of120) {
  await page.locator(`#agent-list [data-agent="${agentId}"]`).click();
  await page.locator(`[data-message-id^="${conversationId}-"]`).last().waitFor();
}

async function timeOpening(page: Page, conversation: typeof of120) {
  await open(page, hebrew);
  const timed = await stopwatch(page, `${conversation.conversationId}-`);
  await open(page, conversation);
  return (await timed()).time;
}

/**
 * The time to paint the messages, plus the time to paint the agent's steps, which arrive later with the activity log.
 */
async function timeOpeningWithSteps({ page, platform, qv2 }: PracticeApp) {
  const { agentId, conversationId } = of120;
  const { messages = [] } = await qv2.listMessages(agentId, conversationId);
  const requests = messages.filter(({ role }) => role === 'user').slice(-40);
  const runs = requests
    .reverse()
    .map(({ created_at }, at) => runOfSteps(`with-steps-${at}`, Date.parse(`${created_at}Z`)));
  const endAnswer = platform.answer(
    `GET /api/agents/${agentId}/conversations/${conversationId}/activity-log`,
    { body: { runs } },
  );
  await open(page, hebrew);
  const steps = await stopwatch(page, 'with-steps-');
  const opening = await stopwatch(page, `${conversationId}-`);
  await open(page, of120);
  await page.locator('.work-steps').nth(39).waitFor();
  endAnswer();
  return (await opening()).time + (await steps()).time;
}

function runOfSteps(run_id: string, began: number) {
  const events = Array.from({ length: 12 }, (_, at) => ({
    type: at % 2 ? 'tool_completed' : 'tool_started',
    message: `Reading the orders of day ${Math.floor(at / 2) + 1}.`,
    at: timeAt(began + at * 1000),
  }));
  return { run_id, created_at: timeAt(began), finished_at: timeAt(began + 30_000), events };
}

async function timeReadyMade(page: Page) {
  const html = await page.locator('.transcript-rows').innerHTML();
  await open(page, hebrew);
  await page.locator('.transcript-rows').evaluate((rows) => rows.replaceChildren());
  const timed = await stopwatch(page, 'ready-made');
  await page.locator('.transcript-rows').evaluate((rows, html) => {
    JSON.parse('"ready-made"');
    rows.innerHTML = html;
    rows.closest('#messages')!.scrollTop = Number.MAX_SAFE_INTEGER;
  }, html);
  return (await timed()).time;
}

async function timeSettles(page: Page) {
  const settles = [];
  for (let run = 0; run < runs; run++) {
    const timed = await stopwatch(page, 'run:settled');
    await write({ page }, `How is order ${run}?`);
    settles.push(await timed());
  }
  return {
    time: median(settles.map(({ time }) => time)),
    built: Math.max(...settles.map(({ built }) => built)),
  };
}

/**
 * The page's work from reading a message that holds `sign` until its rows are painted. The wait for the display's next
 * frame isn't counted, since it doesn't depend on the app.
 */
async function stopwatch(page: Page, sign: string) {
  const watch = await page.evaluateHandle((sign) => {
    const rows = document.querySelector('.transcript-rows')!;
    const parse = JSON.parse;
    const result = new Promise<{ time: number; built: number }>((resolve) => {
      JSON.parse = (text: string, reviver) => {
        if (text.includes(sign)) {
          JSON.parse = parse;
          time(resolve);
        }
        return parse(text, reviver);
      };
    });

    function time(tell: (measured: { time: number; built: number }) => void) {
      const started = performance.now();
      new MutationObserver((changes, observer) => {
        observer.disconnect();
        rows.getBoundingClientRect();
        const laidOut = performance.now() - started;
        const added = changes.flatMap(({ target, addedNodes }) => (target === rows ? [...addedNodes] : []));
        requestAnimationFrame(() => {
          const frameBegan = performance.now();
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () =>
            tell({ time: laidOut + performance.now() - frameBegan, built: added.length });
          port2.postMessage(null);
        });
      }).observe(rows, { childList: true, subtree: true });
    }
    return { result };
  }, sign);
  return () => watch.evaluate(({ result }) => result);
}
