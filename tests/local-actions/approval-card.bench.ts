// The time from an agent's request until the card that asks the owner for approval is on screen. The first such card
// after a launch has to open its window.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Qv2 } from '../../app/src/shared/channels.ts';
import { ARM_DELAY_MS } from '../../app/src/shared/records/approval.ts';
import { median, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

const launches = 3;
/** Lines of a file of 25 MB, all of which change. */
const LINES = 900_000;

export async function measure(): Promise<Figure[]> {
  const times = {
    first: [] as number[],
    later: [] as number[],
    longest: [] as number[],
    large: [] as number[],
    still: [] as number[],
  };
  for (let launch = 0; launch < launches; launch++) {
    const app = await startPracticeApp();
    await app.mainView();
    times.first.push(await timeToCard(app, 'Hello'));
    times.later.push(await timeToCard(app, 'Hello again'));
    times.longest.push(await timeToCard(app, 'Fresh bread at seven. '.repeat(9000)));
    const change = await largeChange(app);
    times.large.push(change.toCard);
    times.still.push(change.longestStill);
    await app.stop();
  }
  const row = (name: string, values: number[], atMost = 1000) => ({
    name,
    unit: 'ms',
    value: median(values),
    mark: { atMost },
  });
  return [
    row('request to its card, the first of a launch', times.first),
    row('request to its card, later ones', times.later),
    row('request to its card, 198,000 characters', times.longest),
    row('request to its card, a change of 25 MB', times.large, 2000),
    row('the longest that the window stands still meanwhile', times.still, 500),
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

/** Measures how long the window waits for the main process while that prepares the card of a very large change. */
async function largeChange({ platform, computer, page, qv2 }: PracticeApp) {
  const text = (word: string) =>
    Array.from({ length: LINES }, (_, index) => `${word} ${index} of the long list\n`).join('');
  const path = join(computer.home, 'list.txt');
  writeFileSync(path, text('old'));
  const content = text('new');
  const stills = await page.evaluateHandle(() => {
    const found = { longest: 0, last: performance.now() };
    const { qv2 } = globalThis as unknown as { qv2: Qv2 };
    const look = async () => {
      await qv2.permissionsGet();
      found.longest = Math.max(found.longest, performance.now() - found.last);
      found.last = performance.now();
      setTimeout(() => void look(), 10);
    };
    void look();
    return found;
  });
  const started = performance.now();
  const { outcome } = platform.queueAction({
    kind: 'write_file',
    payload: { path, content, overwrite: true },
    agent_id: 'agent-maya',
  });
  while (!(await qv2.approvalState()).item) await pause(5);
  await qv2.approvalFocus();
  await page.locator('.local-card .ask-subject').waitFor();
  const toCard = performance.now() - started;
  const { item } = await qv2.approvalState();
  await pause(ARM_DELAY_MS);
  await qv2.approvalAnswer(item?.id ?? '', { choice: 'deny' });
  await outcome;
  return { toCard, longestStill: await stills.evaluate(({ longest }) => longest) };
}
