// How soon the panels for permissions and activity appear, and how often the log is read while agents work.
import { readFile } from 'node:fs/promises';
import { median, times, type Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { goToPanel, logFile, writeLog } from '../support/local-panels.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    fillLog(app);
    const [permissions, activity, rows, parsing]: [number[], number[], number[], number[]] = [[], [], [], []];
    for (let round = 0; round < 11; round++) {
      permissions.push((await opening(app, 'btn-permissions')).framePainted / frameMs);
      const { framePainted, filled } = await opening(app, 'btn-activity');
      activity.push(framePainted / frameMs);
      rows.push(filled);
      parsing.push(await readAndParse(logFile(app)));
    }
    const twoFrames = { unit: 'frames', mark: { atMost: 2 } };
    return [
      { name: 'click until the permissions panel is painted', value: median(permissions), ...twoFrames },
      { name: 'click until the frame of local activity is painted', value: median(activity), ...twoFrames },
      {
        name: 'local activity with a full log, click until its rows are painted',
        unit: 'ms',
        value: median(rows),
        ...times(3, median(parsing)),
      },
      {
        name: '20 actions within a second, local activity open',
        unit: 'reads',
        value: await readsInBurst(app),
        mark: { atMost: 2 },
      },
    ];
  } finally {
    await app.stop();
  }
}

/** Fills the activity log with 5 MB of rows about files that an agent wrote. */
function fillLog(app: PracticeApp) {
  const rows = Array.from({ length: 9700 }, (_, index) => {
    const path = `/home/owner/Documents/Bakery/orders/order-${index}.md`;
    const facts = { saved_path: path, resolved_path: path, created_new: true, sha256_after: 'f'.repeat(64) };
    return {
      kind: 'write_file',
      subject: path,
      answer: 'automatic',
      decided_by: 'edits inside a work folder are accepted',
      ...facts,
    };
  });
  writeLog(app, rows);
}

async function readAndParse(file: string) {
  const start = performance.now();
  for (const line of (await readFile(file, 'utf8')).split('\n')) if (line) JSON.parse(line);
  return performance.now() - start;
}

/** Milliseconds from opening the panel to its first frame, and to the first frame after it has read its data. */
async function opening({ page }: PracticeApp, id: string) {
  const took = await page.evaluate(async (id) => {
    const { destinations } = window as unknown as { destinations: { go(id: string): unknown } };
    const start = performance.now();
    const painted = () => window.framePainted().then(() => performance.now() - start);
    const read = destinations.go(id);
    const framePainted = painted();
    await read;
    return { filled: await painted(), framePainted: await framePainted };
  }, id);
  await page.locator('#btn-workspace-back').click();
  return took;
}

/** The panel writes the line about new rows after every read, so this counts how often that line is written. */
async function readsInBurst(app: PracticeApp) {
  await goToPanel(app, 'btn-activity');
  const reads = await app.page.locator('.activity-news').evaluateHandle((line) => {
    const seen = { count: 0 };
    new MutationObserver((changes) => (seen.count += changes.length)).observe(line, { childList: true });
    return seen;
  });
  const origin = { agent_name: 'Maya', run_id: '', conversation_id: '' };
  for (let index = 0; index < 20; index++) {
    app.tellWindow('actions:done', { id: `action-${index}`, kind: 'notify', status: 'completed', ...origin });
    await app.page.waitForTimeout(35);
  }
  await app.page.waitForTimeout(2500);
  return reads.evaluate(({ count }) => count);
}
