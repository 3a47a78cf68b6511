import { copyFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { canvasOf, handOverFeed, withTestCanvas } from '../support/canvas.ts';
import { openAgent } from '../support/chat.ts';
import { makeFolder } from '../support/folders.ts';
import { dragGrip, holdGrip, speak, widthOf } from '../support/frame.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { liesOn, placedPages, resizeWindow } from '../support/placed-pages.ts';
import { openScreen } from '../support/screens.ts';
import { switchTo } from '../support/sidebar.ts';
import { offerTestScreens, standingScreens } from '../support/test-screens.ts';

test('a screen beside the chat opens the agent that fits and names itself in a task', async () => {
  const app = await sharedApp();
  const { page } = app;
  await offerTestScreens(app);
  await expect.poll(() => page.locator('#btn-team-live').isVisible()).toBe(true);

  await page.locator('#btn-social').click();
  await app.text('#chat-title').toBe('Omar');
  await page.locator('#messages .msg').first().waitFor();
  await app.text('#embed-title:focus').toBe('Social hub');
  await page.locator('#input').fill('post this');
  await page.locator('#btn-embed-task').click();
  await page.locator('#btn-embed-task').click();
  await expect
    .poll(() => page.locator('#input:focus').inputValue())
    .toBe('About the “Social hub” screen (Recipes): post this');
  await page.locator('#btn-embed-reload').click();
  await openAgent(app, 'agent-ben');
  await app.text('#embed-host').toBe('Built 1 in en, refreshed');

  await page.locator('#btn-phone').click();
  await app.text('#chat-title').toBe('נועה');
  await switchTo(app, 'Levi Garden Design');
  await app.text('#chat-title').toBe('Sofia');
  await app.text('#embed-host').toBe('Built 3 in en');

  await app.qv2.updateAgent('agent-adam', { role: 'Gardener' });
  await switchTo(app, 'Olive Street Bakery');
  await app.text('#chat-title').toBe('נועה');
  await switchTo(app, 'Levi Garden Design');
  await app.text('#chat-title').toBe('Sofia');
  await page.locator('#btn-social').click();
  await app.text('#chat-title').toBe('Mia');

  await page.evaluate(`destinations.go('btn-agent-archive')`);
  await page.locator('#workspace').waitFor();
  await expect
    .poll(async () => [await standingScreens(app), await page.locator('.side-link.active').count()])
    .toEqual([0, 0]);
});

test('an agent that opens late beside a screen doesn’t take the focus, even if the pressed button has just gone', async () => {
  const app = await sharedApp();
  const { page } = app;
  const showNewest = holdNext(app, 'GET /api/agents/agent-omar/conversations');
  const box = await openScreen(app, 'outreach');
  await app.text('#chat-title').toBe('Omar');
  await box.getByRole('button', { name: 'New campaign' }).focus();
  await page.evaluate(`document.activeElement.style.display = 'none'`);
  await expect.poll(() => page.evaluate('document.activeElement === document.body')).toBe(true);
  showNewest();
  await page.locator('#messages .msg').first().waitFor();
  await expect.poll(() => page.locator('#input:focus').count()).toBe(0);
});

test('a screen of the whole area is built anew until an agent is chosen; one that fails tries again', async () => {
  const app = await sharedApp();
  const { page } = app;
  await offerTestScreens(app);
  await page.locator('#btn-core').click();
  await app.text('#embed-host').toBe('Built 1 in en');
  await switchTo(app, 'Levi Garden Design');
  await page.locator('#messages .start').waitFor({ state: 'attached' });
  await page.locator('[data-agent=agent-adam]').waitFor();
  await speak(app, 'he');
  await app.text('#embed-host:visible').toBe('Built 3 in he');
  await expect.poll(() => page.locator('#chat-pane:visible, #btn-embed-task:visible').count()).toBe(0);
  await speak(app, 'en');
  await openAgent(app, 'agent-adam');
  await expect
    .poll(async () => [await standingScreens(app), await page.locator('#embed-pane').isVisible()])
    .toEqual([0, false]);

  await page.locator('#btn-brain').click();
  await app.text('#embed-host [role=alert]').not.toMatch(/^$|module/);
  await page.locator('#embed-host').getByRole('button', { name: 'Try again' }).click();
  await app.text('#embed-host').toBe('Here after all');
  await page.locator('#btn-embed-close').press('Enter');
  await page.locator('#btn-brain:focus').waitFor();
});

test('the canvas keeps to its place and steps aside, and its feed leads to the agents', async () => {
  const app = await sharedApp({ env: withTestCanvas() });
  const { page } = app;
  const onItsPlace = () => expect.poll(() => liesOn(app, '#embed-host')).toBe(true);
  const aside = () => expect.poll(() => placedPages(app)).toEqual([]);
  await resizeWindow(app, 1440, 900);
  await page.locator('#btn-team-live').click();
  const canvas = await canvasOf(app);
  await onItsPlace();

  for (const cover of [
    () => page.locator('#btn-nav').click(),
    () => page.keyboard.press('Control+k'),
    () => page.keyboard.press('F1'),
  ]) {
    await cover();
    await aside();
    await page.keyboard.press('Escape');
    await onItsPlace();
  }

  const letGo = await holdGrip(app, '.column-grip', -40);
  await aside();
  await page.evaluate(() => document.body.appendChild(document.createElement('dialog')).showModal());
  await letGo();
  await expect
    .poll(async () => [await widthOf(app, '#chat-pane'), await placedPages(app)])
    .toEqual([357, []]);
  await page.keyboard.press('Escape');
  await onItsPlace();
  await dragGrip(app, '.column-grip', 400);
  await expect.poll(() => widthOf(app, '#embed-pane')).toBe(780);
  await onItsPlace();

  const list = page.locator('.team-feed-list');
  await handOverFeed(canvas, 30);
  await app.text('.team-feed-count').toBe('8');
  await list.evaluate((rows) => (rows.scrollTop = 400));
  await handOverFeed(canvas, 40);
  await app.text('.team-feed-count').toBe('10');
  await expect.poll(() => list.evaluate((rows) => rows.scrollTop)).toBe(400);
  await page.locator('.team-feed-item', { hasText: 'for Iris' }).first().click();
  await app.text('#chat-title').toBe('Iris');
  await dragGrip(app, '.team-feed > .grip', 0, -280);
  await expect.poll(() => list.boundingBox()).toMatchObject({ height: 90 });
  await handOverFeed(canvas, 0);
  await app.text('.team-feed-list').toBe('Nothing is happening right now');

  await speak(app, 'he');
  await app.text('.team-feed-names').toContain('←');
  await onItsPlace();
  const before = await widthOf(app, '#chat-pane');
  await app.qv2.focusPage('window'); // takes the keyboard focus from the live team's page
  await page.locator('.column-grip').press('ArrowRight');
  await expect.poll(() => widthOf(app, '#chat-pane')).toBe(before - 24);
  await onItsPlace();
  await page.locator('#btn-team-live').click();
  await aside();
  await expect.poll(() => page.locator('#team-feed').isVisible()).toBe(false);
});

test('a canvas that fails to load leaves its place to the sentence, and comes at the next try', async () => {
  const file = join(makeFolder({ 'page.html': '' }), 'page.html');
  const app = await openApp({ env: { DRIVEN_CANVAS_PAGE: file } });
  await app.page.locator('#btn-team-live').waitFor();
  rmSync(file);
  await app.page.keyboard.press('Control+Shift+T');
  await app.texts('#embed-host button').toEqual(['Try again', 'Back to conversation']);
  await expect.poll(() => placedPages(app)).toEqual([]);

  copyFileSync(withTestCanvas().DRIVEN_CANVAS_PAGE, file);
  await app.page.locator('#embed-host button').first().click();
  await canvasOf(app);
  await expect.poll(() => liesOn(app, '#embed-host')).toBe(true);
});
