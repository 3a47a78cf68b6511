// How long an agent waits for an action on the owner's computer that needs no approval.
import { setTimeout as pause } from 'node:timers/promises';
import { median, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';

const runs = 21;

/** Measures how long the platform waits for the app's report that an address was opened. */
export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const waits: number[] = [];
  try {
    await app.mainView();
    await app.qv2.permissionsAddRule({ effect: 'allow', kind: 'open_url' });
    for (let run = 0; run < runs; run++) {
      await pause(100); // the app's next poll has reached the platform by then
      const listedAt = performance.now();
      const { outcome } = app.platform.queueAction({
        kind: 'open_url',
        payload: { url: 'https://mill.example/' },
      });
      const { status, error } = await outcome;
      if (status !== 'completed') throw new Error(`The action came back as ${status}: ${error}`);
      waits.push(performance.now() - listedAt);
    }
  } finally {
    await app.stop();
  }
  return [
    {
      name: 'listed action to finished effect, no card',
      unit: 'ms',
      value: median(waits),
      mark: { atMost: 50 },
    },
  ];
}
