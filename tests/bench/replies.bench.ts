// How smooth the page stays while a long reply streams in, and while it catches up with a run.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { answered, openAgent, write } from '../support/chat.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { median, type Figure } from './figure.ts';

const runs = 3;

export async function measure(): Promise<Figure[]> {
  const results: Awaited<ReturnType<typeof measureOnce>>[] = [];
  for (let run = 0; run < runs; run++) {
    const app = await startPracticeApp();
    results.push(await measureOnce(app).finally(app.stop));
  }
  const of = (name: keyof (typeof results)[number]) => median(results.map((result) => result[name]));
  const idle = of('idleFrames');
  return [
    {
      name: 'a reply of 20,000 characters: frames',
      unit: '/s',
      value: of('replyFrames'),
      beside: idle,
      mark: { atLeast: 0.9 * idle },
    },
    {
      name: 'a reply of 20,000 characters: longest task',
      unit: 'ms',
      value: of('replyTask'),
      mark: { atMost: 50 },
    },
    {
      name: 'coming back to a run with 5,000 events: longest task',
      unit: 'ms',
      value: of('catchUpTask'),
      mark: { atMost: 50 },
    },
  ];
}

async function measureOnce(app: PracticeApp) {
  const { page } = app;
  await openAgent(app, 'agent-omar');
  await pause(500);
  const idle = await watch(page, () => pause(2000));
  const reply = await watch(page, async () => {
    await write(app, '#long');
    await pause(4000); // a locator that waits would itself work in every frame
    await answered(app);
  });

  await openAgent(app, 'agent-ben');
  await write(app, '#backlog');
  const whole = page.locator('.msg.pending .body > :last-child', { hasText: 'That is the whole report.' });
  await whole.waitFor();
  await openAgent(app, 'agent-iris');
  const catchUp = await watch(page, async () => {
    await openAgent(app, 'agent-ben');
    await whole.waitFor();
  });

  return {
    idleFrames: idle.frames,
    replyFrames: reply.frames,
    replyTask: reply.longestTask,
    catchUpTask: catchUp.longestTask,
  };
}

/** Frames per second and the longest task during `work`. The browser reports tasks from 50 ms on; 0 means none. */
export async function watch(page: Page, work: () => Promise<unknown>) {
  const watcher = await page.evaluateHandle(() => {
    const began = performance.now();
    const tasks: PerformanceEntry[] = [];
    const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries()));
    observer.observe({ type: 'longtask' });
    let frames = 0;
    let next = requestAnimationFrame(function count() {
      frames++;
      next = requestAnimationFrame(count);
    });
    return {
      end() {
        cancelAnimationFrame(next);
        const durations = [...tasks, ...observer.takeRecords()].map(({ duration }) => duration);
        observer.disconnect();
        return {
          frames: (frames * 1000) / (performance.now() - began),
          longestTask: Math.max(0, ...durations),
        };
      },
    };
  });
  await work();
  return watcher.evaluate(({ end }) => end());
}
