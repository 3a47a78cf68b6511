// Live calls with 100 rows beside a call of 100 turns: what a poll without news costs, and how soon a turn is painted.
import type { PracticeApp } from '../support/practice-app.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { median, type Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { openScreen, press } from '../support/screens.ts';

const CALLS = 100;
const TURNS = 100;
const POLLS_MS = 11_000;
const NEW_TURNS = 7;

const facts = {
  ...{ active: true, status: 'in_progress', status_pending: false, test: false, direction: 'inbound' },
  ...{ from_number: '+12125550103', to_number: '+12125550142' },
};
const step = (at: number) => ({
  ...{ id: `step-${at}`, title: `Step ${at}`, kind: 'conversation', instructions: 'Ask.', required: [] },
  ...{
    action: '',
    success_speech: '',
    exits: [{ target: `step-${at + 1}`, when: 'Then' }],
    x: 50,
    y: at * 190,
  },
});
const flow = {
  ...{ name: 'Order line', greeting: 'Hello.', start: 'step-0', fields: [], topics: [] },
  nodes: Array.from({ length: 12 }, (_, at) => step(at)).map((one, at) =>
    at < 11 ? one : { ...one, exits: [] },
  ),
};
const turn = (version: number) => ({
  ...{ version, created_at: '2026-03-01T10:00:00Z', input: `Words ${version}`, speech: 'Thank you.' },
  state: { node: 'step-3', facts: {}, evidence: {} },
});

function playCall({ platform }: PracticeApp, turns: number) {
  const body = {
    ...{ version: turns, document: flow, call: facts, transport: [], state: turn(1).state },
    turns: Array.from({ length: turns }, (_, at) => turn(at + 1)),
  };
  return platform.answer('GET /api/voice-flows/live-calls/{id}', { body });
}

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1440, height: 1000 });
    const calls = Array.from({ length: CALLS }, (_, at) => ({
      ...{ call_id: `call-${at}`, profile_name: `Order line ${at}`, ...facts },
    }));
    platform.answer('GET /api/voice-flows/live-calls', { body: { calls, has_more: true } });
    let takeBack = playCall(app, TURNS);
    await openScreen(app, 'phone');
    await press(app, 'Live calls');
    await page
      .locator('.lc-caller')
      .nth(TURNS - 1)
      .waitFor();
    await page.waitForTimeout(3000);

    const quiet = await page.locator('dialog.lc-dialog').evaluate(async (dialog, ms) => {
      const view = () => dialog.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform;
      const [before, changed] = [view(), new Set<Node>()];
      const watch = new MutationObserver((changes) => changes.forEach(({ target }) => changed.add(target)));
      watch.observe(dialog, { attributes: true, characterData: true, childList: true, subtree: true });
      await new Promise((over) => setTimeout(over, ms));
      watch.disconnect();
      return { changed: changed.size, moved: Number(view() !== before) };
    }, POLLS_MS);

    const painted: number[] = [];
    for (let more = 1; more <= NEW_TURNS; more++) {
      const took = untilPainted(app, TURNS + more);
      takeBack();
      takeBack = playCall(app, TURNS + more);
      painted.push((await took) / frameMs);
    }
    return [
      {
        name: 'live calls, polls with nothing new',
        unit: 'elements changed',
        value: quiet.changed,
        mark: { atMost: 0 },
      },
      { name: 'the same: the canvas moved', unit: 'times', value: quiet.moved, mark: { atMost: 0 } },
      {
        name: `a new turn in a call of ${TURNS}, from its arrival`,
        unit: 'frames',
        value: median(painted),
        mark: { atMost: 2 },
      },
    ];
  } finally {
    await app.stop();
  }
}

/** From the moment at which the page begins to read the answer. */
const untilPainted = ({ page }: PracticeApp, turns: number) =>
  page.evaluate(async (turns) => {
    const read = Response.prototype.json;
    let arrived = 0;
    Response.prototype.json = async function readTimed() {
      const began = performance.now();
      const answer = await read.call(this);
      if (answer.turns?.length === turns) arrived = began;
      return answer;
    };
    const box = document.querySelector('.lc-box')!;
    await new Promise<void>((resolve) => {
      const watch = new MutationObserver(() => {
        if (box.querySelectorAll('.lc-caller').length < turns) return;
        watch.disconnect();
        resolve();
      });
      watch.observe(box, { childList: true });
    });
    Response.prototype.json = read;
    await window.framePainted();
    return performance.now() - arrived;
  }, turns);
