import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { practiceDocument } from '../../practice-platform/documents/index.ts';
import { saveAs } from '../support/chooser.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { openLiveTeam, openSchool } from '../support/live-team.ts';

test('all that the agents made is there by kind and search, opens or is saved, and one failed read hides nothing else', async () => {
  const app = await sharedApp();
  await openSchool(app);
  const { platform } = app;
  platform.answer('GET /api/agent-artifacts', { status: 500, times: 1 });
  const canvas = await openLiveTeam(app);
  const press = (name: string) => canvas.getByRole('button', { name, exact: true }).first().click();
  const tiles = canvas.locator('.out-tile');
  await press('Deliverables');
  await expect.poll(() => tiles.count()).toBeGreaterThan(20);
  const page = {
    kind: 'site',
    url: 'https://page.example/',
    title: 'New page',
    ts: new Date().toISOString(),
  };
  const answer = holdNext(app, 'GET /api/agent-artifacts', { body: { artifacts: [page] } });
  await press('Refresh');
  await tiles.nth(3).focus();
  const focused = () => canvas.evaluate(() => document.activeElement?.ariaLabel);
  const chosen = await focused();
  answer();
  await tiles.getByText('New page').waitFor();
  await expect.poll(focused).toBe(chosen);
  await press('Refresh');
  await expect.poll(() => tiles.count()).toBe(28);
  await press('Images');
  await expect.poll(() => tiles.count()).toBe(11);
  await expect.poll(() => canvas.locator('.out-thumb img.in').count()).toBeGreaterThan(3);
  // pictures just below the visible ones load too, before the owner scrolls to them
  await canvas.locator('#out').evaluate((grid) => (grid.style.blockSize = '360px'));
  await press('Refresh');
  await press('All');
  await press('Images');
  const below = () =>
    canvas
      .locator('#out')
      .evaluate((grid) =>
        [...grid.querySelectorAll('.out-thumb img.in')].some(
          (picture) => picture.getBoundingClientRect().top > grid.getBoundingClientRect().bottom,
        ),
      );
  await expect.poll(below).toBe(true);
  await canvas.locator('#out').evaluate((grid) => grid.removeAttribute('style'));
  for (const [kind, title, shown] of [
    ['Images', 'Sign-ups by week.png', 'img'],
    ['Video and audio', 'Lesson one.webm', 'video'],
    ['Video and audio', 'Welcome message.wav', 'audio'],
  ] as const) {
    await press(kind);
    await press(title);
    await canvas.locator(`.viewer ${shown}[src^="blob:"]`).waitFor();
    await canvas.keyboard.press('Escape');
    await canvas.locator('.viewer').waitFor({ state: 'detached' });
  }
  await press('All');
  const place = join(app.computer.home, 'Weekly report.docx');
  await press('Weekly report.docx');
  expect(await saveAs(app, place)).toBe('Weekly report.docx');
  await expect
    .poll(() => existsSync(place) && readFileSync(place))
    .toEqual(practiceDocument('Weekly report.docx'));
  await press('Landing page draft');
  await expect.poll(() => app.computer.opened()).toEqual([expect.stringContaining('/draft.html?preview=1')]);
  await canvas.locator('#q').fill('weekly');
  await expect.poll(() => tiles.count()).toBe(1);
}, 60_000);
