// Start, memory and bridge, beside a bare window of the same browser.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { measureBareWindow, memoryOf, settling } from '../support/bare-window.ts';
import { bridgeCalls } from '../support/bridge-calls.ts';
import { median, share, times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeOptions } from '../support/practice-app.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';

const runs = 7;

export async function measure(): Promise<Figure[]> {
  const platform = await startPracticePlatform();
  const computer = makePracticeComputer();
  const results: Awaited<ReturnType<typeof measureOnce>>[] = [];
  for (let run = 0; run <= runs; run++) results.push(await measureOnce({ platform, computer }));
  results.shift(); // the first start of a profile sets it up
  await platform.stop();
  computer.remove();

  const of = (name: keyof (typeof results)[number]) => median(results.map((result) => result[name]));
  return [
    {
      name: 'start to the first usable view',
      unit: 'ms',
      value: of('firstView'),
      ...times(2.5, of('barePaint')),
    },
    {
      name: 'memory with the main view open',
      unit: 'MB',
      value: of('memory'),
      ...times(1.7, of('bareMemory')),
    },
    { name: 'bridge, small call: median', unit: 'ms', value: of('call'), mark: { atMost: 2 } },
    { name: 'bridge, small call: 95 % under', unit: 'ms', value: of('slowCall'), mark: { atMost: 5 } },
    { name: 'bridge, 20 MB of bytes up', unit: 'ms', value: of('bytes'), mark: { atMost: 1000 } },
  ];
}

async function measureOnce(ground: Required<Pick<PracticeOptions, 'platform' | 'computer'>>) {
  const bare = await measureBareWindow(ground.computer);
  const started = Date.now();
  const app = await startPracticeApp(ground);
  await app.mainView();
  await pause(settling);
  const firstView = (await paintTime(app.page)) - started;
  const memory = memoryOf(app.process.pid!);
  const calls = await bridgeCalls(app.page, { count: 500 });
  const bytes = median(await bridgeCalls(app.page, { count: 1, bytes: 20_000_000 }));
  await app.stop();
  const [call, slowCall] = [median(calls), share(0.95, calls)];
  return { barePaint: bare.firstPaint, bareMemory: bare.memory, firstView, memory, call, slowCall, bytes };
}

/** When the largest part of the page was painted. */
function paintTime(page: Page): Promise<number> {
  return page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const read = (list: PerformanceObserverEntryList) =>
          resolve(performance.timeOrigin + list.getEntries().at(-1)!.startTime);
        new PerformanceObserver(read).observe({ type: 'largest-contentful-paint', buffered: true });
      }),
  );
}
