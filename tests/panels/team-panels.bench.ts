// How many rows "Running now" rebuilds when nothing has changed, and how smoothly a large mailbox appears.
import type { Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { holdNext } from '../support/gate.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { countScrolled } from '../support/screens.ts';
import { until } from '../support/until.ts';
import { mailRow } from './team-panels.ts';
import { openPanel } from '../support/work-panels.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    return [
      {
        name: '“Running now”, a refresh that brings nothing new',
        unit: 'rows built',
        value: await builtByRefresh(app),
        mark: { atMost: 0 },
      },
      {
        name: 'mailbox with 100 HTML mails of 100 KB, longest frame until all rows are painted',
        unit: 'frames',
        value: (await longestFrameOfMailbox(app)) / frameMs,
        mark: { atMost: 3 },
      },
    ];
  } finally {
    await app.stop();
  }
}

async function builtByRefresh(app: PracticeApp) {
  const { page, platform } = app;
  const route = 'GET /api/agents/agent-ben/runs';
  const runs = Array.from({ length: 15 }, (_, index) => ({ id: `run-${index}`, status: 'running' }));
  platform.answer(route, { body: { runs } });
  const body = await openPanel(app, 'btn-tasks');
  await body.locator('.panel-row').first().waitFor();
  const built = await page.evaluateHandle(() => {
    const seen = { count: 0 };
    const create = document.createElement.bind(document);
    document.createElement = (tag: string) => (tag === 'li' && seen.count++, create(tag));
    return seen;
  });
  const before = platform.requests(route).length;
  await until('the next refresh', () => platform.requests(route).length > before);
  await page.waitForTimeout(500);
  return built.evaluate(({ count }) => count);
}

async function longestFrameOfMailbox(app: PracticeApp) {
  const { page, platform } = app;
  const { receiveMail } = await platform.area('mailbox');
  const line =
    '<tr><td style="padding:8px;color:#333"><a href="#offer">Fresh <b>rye</b> flour</a></td><td>31.00</td></tr>';
  const html_body = `<table>${line.repeat(100_000 / line.length)}</table>`;
  for (let index = 0; index < 100; index++) receiveMail({ id: `heavy-${index}`, text_body: '', html_body });

  const answer = holdNext(app, 'GET /api/agents/mailbox');
  await page.locator('#btn-mail-entry').click();
  await page.locator('.mail-column .load-note').waitFor();
  const frames = await page.evaluateHandle(async () => {
    await window.framePainted();
    const seen = { longest: 0, last: performance.now() };
    requestAnimationFrame(function count() {
      const now = performance.now();
      Object.assign(seen, { longest: Math.max(seen.longest, now - seen.last), last: now });
      requestAnimationFrame(count);
    });
    return seen;
  });
  answer();
  // rows are drawn and get their previews as they come into view: waits for the topmost rows, then for the last ones
  const preview = (id: string) => page.waitForSelector(`[data-id=${id}] .mail-preview:not(:empty)`);
  await preview('heavy-92');
  while (!(await mailRow(app, 'heavy-0').count())) await countScrolled(page.locator('.mail-row'));
  await mailRow(app, 'heavy-0').evaluate((row) => row.scrollIntoView());
  await preview('heavy-0');
  return frames.evaluate(({ longest }) => longest);
}
