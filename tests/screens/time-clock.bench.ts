// How soon the time clock reappears, and how fast a month with many employees is drawn.
import type { Figure } from '../support/figure.ts';
import { median } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

const EMPLOYEES = 200;
const ROUNDS = 7;
const ROWS = '#embed-host tbody tr, #embed-host .web-rows li';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page, platform } = app;
  try {
    await app.mainView();
    // shows the time clock once, then leaves it and comes back again and again while the platform doesn't answer
    await openScreen(app, 'timeclock', '/time-clock/employees');
    await page.locator(ROWS).first().waitFor();
    const answerAgain = platform.answer('* /api/time-clock/{rest*}', { never: true });
    const back: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await leaveScreen(app);
      await page.waitForTimeout(200);
      back.push((await page.evaluate(comeBack, ROWS)) / frameMs);
    }
    answerAgain();

    (await platform.area('time-clock')).fill(EMPLOYEES);
    const drawn: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await openScreen(app, 'timeclock', '/time-clock');
      // the table draws only the visible rows, so this measures until the 15th is painted
      const ms = page.evaluate(fromAnswerToPaint, `:is(${ROWS}):nth-child(15)`);
      await openScreen(app, 'timeclock', '/time-clock/timesheets');
      drawn.push((await ms) / frameMs);
    }
    return [
      {
        name: 'the time clock again, until its rows are painted',
        unit: 'frames',
        value: median(back),
        mark: { atMost: 2 },
      },
      {
        name: `a month of ${EMPLOYEES} employees, from the answer to its paint`,
        unit: 'frames',
        value: median(drawn),
        mark: { atMost: 6 },
      },
    ];
  } finally {
    await app.stop();
  }
}

/** Opens the time clock, and returns the milliseconds until the end of the first frame with its rows. */
async function comeBack(rows: string) {
  const start = performance.now();
  void Reflect.get(window, 'openEmbed')('timeclock');
  do await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
  while (!document.querySelector(rows));
  return performance.now() - start;
}

/** The time from the parsing of the answer until the last row is painted. */
function fromAnswerToPaint(lastRow: string) {
  return new Promise<number>((resolve) => {
    const { parse } = JSON;
    let start = 0;
    JSON.parse = (text: string, ...rest) => {
      if (text.startsWith('{"status"')) start = performance.now();
      return parse(text, ...rest);
    };
    new MutationObserver((_changes, watch) => {
      if (!start || !document.querySelector(lastRow)) return;
      watch.disconnect();
      JSON.parse = parse;
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
    }).observe(document.body, { childList: true, subtree: true });
  });
}
