import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';
import { cardOf, openBlockedRun, openPanel, press } from '../support/work-panels.ts';

test('the log of runs shows each tool with its outcome, and why a run was blocked', async () => {
  const app = await sharedApp();
  await openPanel(app, 'btn-truth');
  await app.text('#workspace-body').toBe('Open a conversation to see what ran in it.');

  const run = (await openBlockedRun(app)).locator('.logged-run').first();
  await expect.poll(() => run.locator('.run-pill.waiting').innerText()).toBe('Blocked');
  await expect
    .poll(() => run.locator('.run-tools .good').innerText())
    .toMatch(/sheets\.read\s+ok\s+sheet=Café prices · rows=34/);
  await expect.poll(() => run.locator('.run-tools .bad').innerText()).toMatch(/website\.publish\s+refused/);
  await expect
    .poll(() => run.locator('p.failure').innerText())
    .toBe('Why it stopped: The website connection isn’t shared with Omar.');
  await expect
    .poll(() => run.locator('.run-reply').innerText())
    .toMatch(/^Prices\nThe new prices are ready,/);
});

test('the credits of each period are what the agents used; a period that fails shows no figures of another', async () => {
  const app = await sharedApp();
  const panel = await openPanel(app, 'btn-credits');
  for (const [period, used] of [
    ['Today', 120],
    ['All time', 2412],
    ['7 days', 680],
  ] as const) {
    await press(panel, period);
    await app.texts('.stat-value:visible').toEqual(['3,480', used.toLocaleString('en')]);
    const rows = (await panel.locator('[data-list=by_agent] .card-standing').allInnerTexts()).map((text) =>
      parseFloat(text.replace(',', '')),
    );
    expect(rows.reduce((sum, credits) => sum + credits)).toBe(used);
    expect(rows).toEqual(rows.toSorted((one, other) => other - one));
  }
  await expect.poll(() => panel.innerText()).not.toMatch(/[$€₪]|weekly summary/);

  const { run_id } = (await app.qv2.runTrigger('agent-maya', 'trigger-order')) as { run_id: string };
  app.platform.endRun(run_id);
  await press(panel, 'Budgets');
  await cardOf(app, 'Ben').locator('input').waitFor();
  await openPanel(app, 'btn-credits');
  await app.texts('.stat-value').toEqual(['3,480', '684']);

  app.platform.answer('GET /api/agents/spend-log', { status: 500 });
  await press(panel, 'Today');
  await panel.locator('.fail-note').waitFor();
  await expect.poll(() => panel.locator('.stat-value:visible').count()).toBe(0);
});

test('a cap is set, changed and removed; its bar follows the threshold; what is out of range sends nothing', async () => {
  const app = await sharedApp();
  const panel = await openPanel(app, 'btn-budgets');
  const sent = () => app.platform.requests('PUT /api/agents/budgets').map(({ body }) => body);
  const level = (name: string) =>
    expect.poll(() => cardOf(app, name).locator('.meter').getAttribute('data-level'));
  await level('Olive Street Bakery').toBe('fine');
  await level('Iris').toBe('warning');
  await level('Ben').toBe('full');

  const omar = cardOf(app, 'Omar');
  const threshold = panel.locator('.budget-threshold input');
  async function enter(field: typeof threshold, value: string) {
    await field.fill(value);
    await field.press('Enter');
  }
  await enter(omar.locator('input'), '0');
  await enter(threshold, '100');
  await app
    .texts('.write-why')
    .toEqual(['Enter a limit of 1 credit or more.', 'Enter a percentage from 10 to 99.']);
  expect(sent()).toEqual([]);

  await enter(omar.locator('input'), '1499.6');
  await omar.getByText('80 of 1,500 credits').waitFor();
  await expect.poll(() => threshold.inputValue()).toBe('100');
  await enter(omar.locator('input'), '80');
  await level('Omar').toBe('full');
  await press(omar, 'Remove limit');
  await omar.getByText('No limit').waitFor();
  await enter(threshold, '90');
  await level('Iris').toBe('fine');
  expect(sent()).toEqual([
    ...[1500, 80, null].map((monthly_credits) => ({ scope: 'agent', id: 'agent-omar', monthly_credits })),
    { scope: 'business', id: 'business-bakery', monthly_credits: 4000, warn_pct: 90 },
  ]);
});

test('the threshold is saved in its own business, also when another is opened before the cap was read', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const panel = await openPanel(app, 'btn-budgets');
  await cardOf(app, 'Ben').waitFor();
  const read = 'GET /api/agents/budgets';
  const reads = platform.requests(read).length;
  let answer = () => {};
  platform.answer(read, { until: new Promise<void>((go) => (answer = go)), times: 1 });
  await panel.locator('.budget-threshold input').fill('90');
  await panel.locator('.budget-threshold input').press('Enter');
  await expect.poll(() => platform.requests(read).length).toBe(reads + 1);
  await switchTo(app, 'Levi Garden Design');
  answer();
  const saved = () => platform.requests('PUT /api/agents/budgets');
  await expect
    .poll(saved)
    .toMatchObject([
      { businessId: 'business-bakery', body: { id: 'business-bakery', monthly_credits: 4000, warn_pct: 90 } },
    ]);
});
