import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { playCalls } from '../support/long-call.ts';
import { openScreen, press } from '../support/screens.ts';

const LONG = { timeout: 40_000 };

const live = ({ page }: Journey) => page.locator('dialog.lc-dialog');
const words = (app: Journey) => live(app).locator('.lc-caller');
const status = (app: Journey) =>
  expect.poll(() => live(app).locator('.lc-status > span').first().innerText(), LONG);

async function openAgents(app: Journey) {
  await app.page.setViewportSize({ width: 1440, height: 900 });
  const box = await openScreen(app, 'phone');
  await box.getByRole('button', { name: 'Live calls' }).waitFor();
}

test('a test call opens the live view, which follows it from step to step and keeps what came of it', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgents(app);
  await press(app, 'Call me for a test');
  await press(app, 'Call me now', 'dialog[open]');
  await live(app).getByText('TEST CALL').waitFor();
  const steps = new Set<string>();
  await expect
    .poll(async () => {
      for (const name of await live(app).locator('.voice-step.is-active').allInnerTexts()) steps.add(name);
      return steps.size;
    }, LONG)
    .toBeGreaterThan(1);
  await live(app).getByText('No active calls in view').waitFor(LONG);
  await expect.poll(() => words(app).count()).toBeGreaterThan(2);
  await live(app).locator('.lc-summary').getByText('Call ended').first().waitFor();
  // the agent's flow is shown during a live call, but can't be edited
  await live(app).locator('.graph-card').first().waitFor();
  await expect
    .poll(() =>
      live(app)
        .getByRole('button', { name: /^Connect / })
        .count(),
    )
    .toBe(0);

  await press(app, 'Decisions & actions', 'dialog.lc-dialog');
  const last = live(app).locator('.lc-turn').last();
  await last.getByText(/^Request saved /).waitFor();
  await expect.poll(() => last.locator('> .lc-value .lc-value').first().innerText()).toContain('receipt_id');
  await press(app, 'Collected data', 'dialog.lc-dialog');
  await live(app).getByText('Phone number', { exact: true }).last().waitFor();

  // another call shows only its own turns
  await live(app).locator('.lc-call[aria-pressed=false]').first().click();
  await live(app).getByText('CUSTOMER CALL').waitFor();
  await words(app).first().waitFor();
  await page.keyboard.press('Escape');
  await live(app).waitFor({ state: 'detached' });
});

test('the end of a conversation is followed unless the owner reads further up; an outage keeps the last picture', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const playTurns = playCalls(app, 2);
  playTurns(30);
  await openAgents(app);
  await press(app, 'Live calls');
  const box = live(app).locator('.lc-box');
  const fromEnd = () => box.evaluate((it) => Math.round(it.scrollHeight - it.scrollTop - it.clientHeight));
  await words(app).nth(29).waitFor();
  await expect.poll(() => fromEnd()).toBeLessThan(2);
  await box.evaluate((it) => it.scrollTo(0, 100));
  playTurns(31);
  await words(app).nth(30).waitFor(LONG);
  await expect.poll(() => box.evaluate((it) => it.scrollTop)).toBe(100);
  await box.evaluate((it) => it.scrollTo(0, it.scrollHeight));
  playTurns(32);
  await words(app).nth(31).waitFor(LONG);
  await expect.poll(() => fromEnd()).toBeLessThan(2);

  const comeBack = platform.goAway();
  await status(app).toBe('Updates interrupted — showing the last snapshot. Reconnecting…');
  await expect
    .poll(async () => [await words(app).count(), await live(app).locator('.lc-call').count()])
    .toEqual([32, 2]);
  comeBack();
  await status(app).toBe('Connected · updates every two seconds');

  await page.keyboard.press('Escape');
  await live(app).waitFor({ state: 'detached' });
  const asked = () => platform.requests().filter(({ path }) => path.includes('/live-calls')).length;
  await page.waitForTimeout(500); // requests already made have arrived by then
  const before = asked();
  await page.waitForTimeout(3000);
  expect(asked()).toBe(before);
});
