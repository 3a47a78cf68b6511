// How long the app's start and a page's calls to the main process take, and how much memory the app uses, compared with
// a bare window of the same browser and with an empty page in a window that only `app/src/shell` opens.
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { measureBareWindow, settling } from '../support/bare-window.ts';
import { bridgeCalls } from '../support/bridge-calls.ts';
import { median, share, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { preparePlainStart } from '../support/plain-start.ts';

const runs = 7;
const slowAnswer = 150;

export async function measure(): Promise<Figure[]> {
  const platform = await startPracticePlatform();
  const computer = makePracticeComputer();
  const plainStart = preparePlainStart();

  async function measureOnce() {
    const bare = await measureBareWindow(computer);
    const empty = await plainStart.measure(platform, computer, join(plainStart.build, 'empty-window.mjs'));
    const { firstView, memory } = await plainStart.measure(platform, computer);
    const answerAtOnce = platform.answer('* /api/{path*}', { delay: slowAnswer });
    const { firstView: slowView } = await plainStart.measure(platform, computer);
    answerAtOnce();

    const app = await startPracticeApp({ platform, computer });
    await app.mainView();
    await pause(settling);
    const calls = await bridgeCalls(app.page, { count: 500 });
    const bytes = median(await bridgeCalls(app.page, { count: 1, bytes: 20_000_000 }));
    await app.stop();
    const [call, slowCall] = [median(calls), share(0.95, calls)];
    return {
      barePaint: bare.firstPaint,
      emptyView: empty.firstView,
      bareMemory: bare.memory,
      firstView,
      slowView,
      memory,
      call,
      slowCall,
      bytes,
    };
  }

  const results: Awaited<ReturnType<typeof measureOnce>>[] = [];
  for (let run = 0; run <= runs; run++) results.push(await measureOnce());
  results.shift(); // the first start sets the profile up, so it doesn't count
  plainStart.remove();
  await platform.stop();
  computer.remove();

  const of = (name: keyof (typeof results)[number]) => median(results.map((result) => result[name]));
  return [
    {
      name: 'start to the first usable view',
      unit: 'ms',
      value: of('firstView'),
      ...times(1.3, of('emptyView')), // most of the time is the start of the browser, which an empty page needs too
    },
    {
      name: 'the same shell with an empty page',
      unit: 'ms',
      value: of('emptyView'),
      ...times(2.2, of('barePaint')),
    },
    {
      name: `the same with a platform that answers after ${slowAnswer} ms`,
      unit: 'ms',
      value: of('slowView'),
      beside: of('firstView'),
      mark: { atMost: of('firstView') + slowAnswer },
    },
    {
      name: 'memory with the main view open',
      unit: 'MB',
      value: of('memory'),
      ...times(1.5, of('bareMemory')),
    },
    { name: 'bridge, small call: median', unit: 'ms', value: of('call'), mark: { atMost: 2 } },
    { name: 'bridge, small call: 95 % under', unit: 'ms', value: of('slowCall'), mark: { atMost: 5 } },
    { name: 'bridge, 20 MB of bytes up', unit: 'ms', value: of('bytes'), mark: { atMost: 1000 } },
  ];
}
