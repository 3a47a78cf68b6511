import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { speak } from '../support/frame.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openLargeBusiness, takeClock } from '../support/sidebar.ts';
import { benDelegates, mapCard, openOverview, startChat } from './overviews.ts';
import { press } from '../support/work-panels.ts';

const movingLines = ({ page }: Journey) =>
  page.locator('.map-drawing .moving').evaluate((lines) => lines.getAnimations({ subtree: true }).length);

test('the team with its lines; search and filter keep a match’s managers; details lead on', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await benDelegates(app);
  const panel = await openOverview(app);
  const lines = (kind: string) => panel.locator(`path.${kind}`).count();
  await expect
    .poll(async () => [await lines('reports'), await lines('handoff'), await movingLines(app)])
    .toEqual([2, 3, 1]);
  await expect.poll(() => panel.locator('.overview-warning').count()).toBe(0);

  await panel.getByRole('searchbox').fill('PURCH');
  await app.texts('.map-card .name').toEqual(['Ben', 'Iris']);
  await app.texts('.map-card.dimmed .name').toEqual(['Ben']);
  await panel.getByRole('searchbox').fill('nobody');
  await panel.getByText('No agents match').waitFor();
  await panel.getByRole('searchbox').fill('');
  await panel.getByRole('combobox').selectOption('waiting');
  await app.texts('.map-card .name').toEqual(['Ben', 'Omar']);
  await panel.getByRole('button', { name: /^Needs attention/ }).click();
  await app.texts('.overview-main .overview-line-title').toContain('Book the delivery van for Friday');
  await panel.getByRole('button', { name: /^Agents/ }).click();

  await mapCard(app, 'agent-iris').click();
  const details = panel.getByRole('complementary');
  await app.text('.overview-detail dl').toMatch(/Reports to\s+Ben/);
  await details.getByRole('button', { name: /→/ }).click();
  await app.text('.overview-detail h2:focus').toBe('Ben');
  await press(details, 'Close details');
  await app.text('.map-card:focus .name').toBe('Ben');
  await page.keyboard.press('Enter');
  await press(details, 'Manage team');
  await page.locator('.business-overview').waitFor({ state: 'detached' });
  await app.text('#workspace-body').toContain('Maya');
  await openOverview(app);
  await mapCard(app, 'agent-omar').click();
  await press(details, 'Open conversation');
  await app.text('#chat-title').toBe('Omar');
});

test('agents that report in a circle get a warning and are all shown; updates and an outage don’t move the map', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const nextPoll = await takeClock(app);
  await openLargeBusiness(app);
  const panel = await openOverview(app);
  await expect.poll(() => panel.locator('.map-card').count()).toBe(79);
  await app.text('.overview-notices').toBe('Reporting lines to check · 1');
  // cards out of sight aren't filled in, so they have no name
  await expect.poll(() => panel.locator('.map-card .name').count()).toBeLessThan(79);
  /** How far a part of the map lies beyond the visible part's right edge. */
  const beyond = (part: Locator) =>
    part.evaluate((it) => {
      const { right } = it.closest('.map-viewport')!.getBoundingClientRect();
      return Math.round(it.getBoundingClientRect().right - right);
    });
  // the details take room from the map, but the chosen card stays in sight
  const chosen = mapCard(app, 'agent-hotel-79');
  await chosen.click();
  await expect.poll(() => beyond(chosen)).toBeLessThanOrEqual(0);
  await chosen.locator('.name').waitFor();
  await panel.getByText('forms a loop').waitFor();

  const idle = await panel.locator('li:has(> .map-card[data-state=idle])').first().getAttribute('data-id');
  const card = mapCard(app, idle!);
  await press(panel, 'Zoom in');
  await card.focus();
  const view = () =>
    page.locator('.map-viewport').evaluate((viewport) => ({
      scroll: [viewport.scrollLeft, viewport.scrollTop, viewport.closest('#workspace-body')!.scrollTop],
      zoom: getComputedStyle(viewport.querySelector('.map-drawing')!).scale,
      focus: document.activeElement?.closest('li')?.dataset.id,
    }));
  const before = await view();
  expect(before).toMatchObject({ zoom: '0.45', focus: idle });

  const started = await startChat(app.qv2, idle!, '#slow 5000');
  await nextPoll();
  await expect.poll(() => card.getAttribute('data-state')).toBe('working');

  const comeBack = platform.goAway();
  await nextPoll();
  await app.text('.overview-freshness').toMatch(/^Offline · .*\d:\d\d/);
  await expect
    .poll(async () => [await card.getAttribute('data-state'), await movingLines(app)])
    .toEqual(['working', 0]);
  platform.endRun(Object(started).run_id);
  comeBack();
  await nextPoll();
  await app.text('.overview-freshness').toMatch(/^Up to date/);
  await expect.poll(() => card.getAttribute('data-state')).toBe('idle');
  await expect.poll(() => view()).toEqual(before);

  await page.locator('#btn-workspace-back').click();
  const asked = () =>
    platform.requests('GET /api/agents/operations').filter(({ query }) => query.limit).length;
  const polls = asked();
  await nextPoll();
  await app.qv2.businessList();
  expect(asked()).toBe(polls);
});

test('in Hebrew the map runs left to right, and its cards right to left', async () => {
  const app = await sharedApp();
  await openOverview(app);
  await speak(app, 'he');
  await app.text('.overview-metric').toContain('סוכנים');
  const [first, second] = [mapCard(app, 'agent-noa'), mapCard(app, 'agent-ben')];
  const x = async (part: typeof first) => (await part.boundingBox())!.x;
  await expect.poll(() => x(first)).toBeLessThan(await x(second));
  await expect.poll(() => x(second.locator('.avatar'))).toBeGreaterThan(await x(second.locator('.name')));
  await expect.poll(() => first.locator('.sub').innerText()).toBe('שירות לקוחות');
});
