// 100 live calls, one of them open with 100 turns: what an update without changes costs, and how soon a new turn shows.
import { median, type Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { playCalls } from '../support/long-call.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openScreen, press } from '../support/screens.ts';

const CALLS = 100;
const TURNS = 100;
const POLLS_MS = 11_000;
const NEW_TURNS = 7;

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page } = app;
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1440, height: 1000 });
    const playTurns = playCalls(app, CALLS);
    playTurns(TURNS);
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
      const watch = await watchTurn(app, TURNS + more);
      playTurns(TURNS + more);
      painted.push((await watch.evaluate(({ took }) => took)) / frameMs);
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

/** `took` is the time from reading the answer that contains this many turns until the last of them is painted. */
const watchTurn = ({ page }: PracticeApp, turns: number) =>
  page.evaluateHandle((turns) => {
    const { parse } = JSON;
    let arrived = 0;
    JSON.parse = (text: string, ...rest) => {
      const began = performance.now();
      const answer = parse(text, ...rest);
      if (answer?.turns?.length === turns) arrived = began;
      return answer;
    };
    const box = document.querySelector('.lc-box')!;
    const isDrawn = new Promise<void>((resolve) => {
      const watch = new MutationObserver(() => {
        if (box.querySelectorAll('.lc-caller').length < turns) return;
        watch.disconnect();
        resolve();
      });
      watch.observe(box, { childList: true });
    });
    async function measure() {
      await isDrawn;
      JSON.parse = parse;
      await window.framePainted();
      return performance.now() - arrived;
    }
    return { took: measure() };
  }, turns);
