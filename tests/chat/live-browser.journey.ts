import { expect, test } from 'vitest';
import { openAgent, write } from '../support/chat.ts';
import { gate } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';

const pictures = 'GET /api/agent-media/live/{name}';
const takeovers = 'POST /api/agents/{agent}/browser/takeover';
const inputs = 'POST /api/agents/{agent}/browser/input';

const bodies = (app: Journey, route: string) => app.platform.requests(route).map(({ body }) => body);

async function watchBen(message: string) {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  await write(app, message);
  await app.text('#live-status').toBe('Watching live');
  return app;
}

test('the owner takes control of the agent’s browser, clicks and types, and returns it by the button or by leaving', async () => {
  const app = await watchBen('#browse');
  const { page } = app;
  const frame = page.locator('#live-frame');
  await frame.click();

  app.platform.answer(takeovers, { status: 500, times: 1 });
  await page.locator('#btn-takeover').click();
  await page.locator('#live-status.failure').waitFor();
  await page.locator('#btn-takeover').click();
  await app.text('#live-status').toBe('You’re in control');

  await frame.click();
  await page.keyboard.type('ryee');
  for (const key of ['Backspace', 'Enter', 'Backspace', 'Escape']) await page.keyboard.press(key);
  await page.mouse.wheel(0, 100);
  await expect
    .poll(() => bodies(app, inputs))
    .toEqual([
      { type: 'click', x: expect.closeTo(640, -1), y: expect.closeTo(400, -1) },
      { type: 'type', text: 'rye' },
      { type: 'key', key: 'Enter' },
      { type: 'key', key: 'Backspace' },
      { type: 'key', key: 'Escape' },
      { type: 'scroll', direction: 'down' },
    ]);
  const shown = async () => atob((await frame.getAttribute('src'))?.split(',')[1] ?? '');
  await expect.poll(shown).toContain('>ry<');

  await page.locator('#btn-takeover').click();
  await app.text('#btn-takeover').toBe('Take control');
  await page.locator('#btn-takeover').click();
  await page.locator('#live-keys').waitFor();
  app.platform.answer(takeovers, { status: 500, times: 1 });
  await openAgent(app, 'agent-iris');
  await page.locator('#side-pane').waitFor({ state: 'hidden' });
  expect(bodies(app, takeovers)).toEqual([true, true, false, true, false].map((on) => ({ on })));

  await openAgent(app, 'agent-ben');
  await app.text('#live-status').toBe('Watching live');
  await expect.poll(() => page.locator('#live-keys').isVisible()).toBe(false);

  // signing out also gives the browser back to the agent, and doesn't wait for the platform's answer
  await page.locator('#btn-takeover').click();
  await page.locator('#live-keys').waitFor();
  const silence = gate();
  app.platform.answer(takeovers, { until: silence.opened });
  await page.locator('#btn-settings').click();
  await page.locator('#btn-disconnect').click();
  await page.locator('dialog').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('#auth-card').waitFor({ timeout: 20_000 });
  silence.open();
  expect(bodies(app, takeovers).slice(5)).toEqual([{ on: true }, { on: false }]);
});

test('the view says when its picture is old, refused or the last one, and leaves another tab in front', async () => {
  const app = await watchBen('#computer frozen');
  const { page } = app;
  await expect.poll(() => page.locator('#btn-takeover').isVisible()).toBe(false);
  await page.locator('#live-browse.stale').waitFor({ timeout: 20_000 });
  await app.text('#live-age').toMatch(/^No updates for \d+s$/);

  const allow = app.platform.answer(pictures, { status: 403 });
  await app.text('#live-note').toBe('You don’t have permission to view this image.');
  await expect.poll(() => page.locator('#live-frame').isVisible()).toBe(false);
  allow();
  await page.locator('#live-frame').waitFor();

  await page.locator('#btn-live-close').click();
  await page.locator('#live-browse:not(.stale) #live-frame').waitFor(); // the agent's next step opens the view again

  await page.locator('#btn-work').click();
  const step = await page.locator('#activity-text').innerText();
  await app.text('#activity-text').not.toBe(step);
  await app.text('.side-tab.on').toBe('This task');

  await page.locator('#btn-cancel-run').click();
  await page.locator('.side-tab[data-tab=browser]').click();
  await app.text('#live-status').toBe('Finished');
  await expect.poll(() => page.locator('#live-frame').isVisible()).toBe(true);
});
