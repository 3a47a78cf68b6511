// How much a command that prints 10 MB slows the page down, and how much memory it leaves.
import { setTimeout as pause } from 'node:timers/promises';
import { watch } from '../support/smoothness.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

const name = 'a command prints 10 MB into the strip';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page } = app;
  try {
    await app.qv2.permissionsSetMode('bypass');
    await openAgent(app, 'agent-omar');
    await write(app, '#steps'); // loads what the first run of an agent always loads, which mustn't count
    await answered(app);
    const before = await heapOf(app);
    const idle = await watch(page, () => pause(2000));

    await write(app, '#print');
    await page.locator('#work-strip').waitFor();
    const printing = await watch(page, () => printed(app));
    await page.getByText('That was 10 MB of output.').waitFor();
    await answered(app);
    return [
      {
        name: `${name}: frames`,
        unit: '/s',
        value: printing.frames,
        beside: idle.frames,
        mark: { atLeast: 0.9 * idle.frames },
      },
      {
        name: `${name}: the page's memory afterwards`,
        unit: 'MB',
        value: await heapOf(app),
        ...times(1.1, before),
      },
    ];
  } finally {
    await app.stop();
  }
}

/**
 * Resolves once the app has reported the commands to the platform. Doesn't wait for an element, since looking for it in
 * every frame would slow down the page that is measured.
 */
async function printed({ platform }: PracticeApp) {
  const reports = () =>
    platform.requests().filter(({ body }) => JSON.stringify(body ?? '').includes('Packed parcel'));
  for (let waited = 0; reports().length < 3; waited += 100) {
    if (waited > 60_000) throw new Error('The three commands were not reported');
    await pause(100);
  }
}

async function heapOf({ context, page }: PracticeApp): Promise<number> {
  await pause(1000);
  const tools = await context.newCDPSession(page);
  await tools.send('HeapProfiler.collectGarbage');
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
  await tools.detach();
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 1e6;
}
