// Whether jobs of AI programs make the window wait.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { installStandIns } from '../support/practice-programs.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { platform, computer, qv2 } = app;

  async function run(task: string, cwd: string, wait_seconds: number) {
    const payload = { agent: 'claude', task, cwd, wait_seconds };
    const { status, error } = await platform.queueAction({ kind: 'agent_run', payload }).outcome;
    if (status !== 'completed') throw new Error(`The job came back as ${status}: ${error}`);
  }
  /** The median time of 150 calls to the main process, spread out so that some come while it is busy. */
  const bridgeCall = async () =>
    median(
      await app.page.evaluate<number[]>(`(async () => {
        const waits = [];
        for (let round = 0; round < 150; round++) {
          await new Promise((next) => setTimeout(next, 10));
          const start = performance.now();
          await qv2.workCommands();
          waits.push(performance.now() - start);
        }
        return waits;
      })()`),
    );

  try {
    await app.mainView();
    installStandIns(computer.programs);
    await qv2.permissionsSetMode('bypass');
    const large = join(computer.home, 'large');
    mkdirSync(large);
    for (let file = 0; file < 6000; file++) writeFileSync(join(large, `${file}.txt`), '');
    const idle = await bridgeCall();

    let isMeasuring = true;
    const listing = (async () => {
      while (isMeasuring) await run('Look.', large, 60);
    })();
    const whileListing = await bridgeCall();
    isMeasuring = false;
    await listing;

    await Promise.all([1, 2, 3, 4].map((job) => run('flood', join(computer.home, `job-${job}`), 1)));
    const whilePrinting = await bridgeCall();
    return [
      { name: 'bridge call while four AI jobs print', unit: 'ms', value: whilePrinting, ...times(2, idle) },
      {
        name: 'bridge call while 6,000 files are listed',
        unit: 'ms',
        value: whileListing,
        ...times(2, idle),
      },
    ];
  } finally {
    await app.stop();
  }
}
