// How smooth the page stays while a long reply streams in, and when the owner returns to a chat whose run went on.
import { setTimeout as pause } from 'node:timers/promises';
import { answered, openAgent, write } from '../support/chat.ts';
import { median, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { watch } from '../support/smoothness.ts';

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
    await pause(4000); // a locator that waits would itself use every frame
    await answered(app);
  });

  await openAgent(app, 'agent-ben');
  await write(app, '#backlog');
  const whole = page.locator('.msg.pending .body > :last-child', { hasText: 'That’s the full report.' });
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
