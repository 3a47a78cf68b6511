// From an agent's request to its card on screen. The first card of a launch has to open its window.
import { median, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

const launches = 3;

export async function measure(): Promise<Figure[]> {
  const times = { first: [] as number[], later: [] as number[], longest: [] as number[] };
  for (let launch = 0; launch < launches; launch++) {
    const app = await startPracticeApp();
    await app.mainView();
    times.first.push(await timeToCard(app, 'Hello'));
    times.later.push(await timeToCard(app, 'Hello again'));
    times.longest.push(await timeToCard(app, 'Fresh bread at seven. '.repeat(9000)));
    await app.stop();
  }
  const row = (name: string, values: number[]) => ({
    name,
    unit: 'ms',
    value: median(values),
    mark: { atMost: 1000 },
  });
  return [
    row('request to its card, the first of a launch', times.first),
    row('request to its card, later ones', times.later),
    row('request to its card, 198,000 characters', times.longest),
  ];
}

async function timeToCard({ platform, pageOf }: PracticeApp, text: string) {
  const started = performance.now();
  const { outcome } = platform.queueAction({ kind: 'clipboard_write', payload: { text } });
  const sheet = await pageOf('approval-sheet');
  await sheet.waitForFunction(() => document.querySelector('#sheet-subject'));
  const time = performance.now() - started;
  await sheet.locator('.ask-deny').click();
  await outcome;
  await sheet.locator('#sheet').waitFor({ state: 'hidden' });
  return time;
}
