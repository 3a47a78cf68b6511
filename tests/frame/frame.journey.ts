import { expect, test } from 'vitest';
import { offerTestScreens } from '../support/test-screens.ts';
import { openAgent } from '../support/chat.ts';
import { dragGrip, openBoth, openSidePane, speak, widthOf } from '../support/frame.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';

const paneGrip = '#side-pane > .grip';
const width = (app: Journey, selector: string) => expect.poll(() => widthOf(app, selector));

async function openSized(windowWidth: number, opening = sharedApp()) {
  const app = await opening;
  await app.page.setViewportSize({ width: windowWidth, height: 700 });
  await openAgent(app, 'agent-omar');
  return app;
}

test('the side pane is resized by mouse and keys, leaves room for the chat and keeps its width', async () => {
  const app = await openSized(1280, openApp());
  const { page } = app;
  await openSidePane(app);
  await width(app, '#side-pane').toBe(440);
  await dragGrip(app, paneGrip, -500);
  await width(app, '#chat-pane').toBe(380);
  await page.locator(paneGrip).press('ArrowRight');
  await width(app, '#side-pane').toBe(612);
  await page.locator(paneGrip).dblclick();
  await width(app, '#side-pane').toBe(440);

  await page.locator('.side-tab.on').press('ArrowRight');
  await app.text('.side-tab.on:focus').toBe(await page.locator('.side-tab[data-tab=browser]').innerText());
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('#input:focus').count()).toBe(1);

  // opening a panel closes the side pane only if the side pane shows the tab with the files that agents made
  await page.evaluate(`destinations.go('btn-conversation-archive')`);
  await page.locator('#workspace-title:focus').waitFor();
  await page.locator('.side-tab[data-tab=made]').click();
  await page.evaluate(`destinations.go('btn-agent-archive')`);
  await page.locator('#side-pane').waitFor({ state: 'hidden' });
  await page.locator('#btn-workspace-back').click();
  await page.locator('#input:focus').waitFor();

  await speak(app, 'he');
  await openSidePane(app);
  await dragGrip(app, paneGrip, 60);
  await page.locator(paneGrip).press('ArrowRight');
  await width(app, '#side-pane').toBe(524);

  await app.quit();
  const again = await openSized(1280, openApp({ platform: app.platform, computer: app.computer }));
  await openSidePane(again);
  await width(again, '#side-pane').toBe(524);
});

test('the folded sidebar shows pictures with names, its edge can be moved, and the side pane adapts', async () => {
  const app = await openSized(1100);
  const { page } = app;
  await offerTestScreens(app);
  await openSidePane(app);
  await dragGrip(app, '.side-grip', 100);
  await width(app, '#sidebar').toBe(364);
  await width(app, '#side-pane').toBe(356);
  await page.locator('.side-grip').press('ArrowLeft');
  await width(app, '#sidebar').toBe(348);

  await page.locator('#btn-side-fold').click();
  await width(app, '#sidebar').toBe(64);
  await width(app, '#side-pane').toBe(440);
  for (const [selector, name] of [
    ['[data-agent=agent-ben]', 'Ben'],
    ['#btn-social', 'Social hub'],
  ] as const) {
    await page.locator(`#sidebar ${selector}`).hover();
    await app.text('.ui-tooltip').toBe(name);
  }

  await speak(app, 'he');
  await page.locator('#btn-side-fold').press('Enter');
  await dragGrip(app, '.side-grip', -400);
  await page.locator('.side-grip').press('ArrowRight');
  await width(app, '#sidebar').toBe(464);
});

test('in a narrow window a screen can be closed, and gives way to a panel', async () => {
  const app = await openSized(900);
  const { page } = app;
  await offerTestScreens(app);
  for (const way of ['#btn-embed-close', '#btn-mail-entry']) {
    await page.locator('#btn-social').click();
    await page.locator('#embed-pane').waitFor();
    await page.locator(way).click();
    await page.locator('#embed-pane').waitFor({ state: 'hidden' });
  }
});

test('in a narrow window the pane opened last is shown, and the others return when there is room', async () => {
  const app = await openSized(900);
  const { page } = app;
  const inSight = () =>
    expect.poll(() =>
      page
        .locator('#view-main > :is(main, section):visible')
        .evaluateAll((panes) => panes.map(({ id }) => id).sort()),
    );
  await offerTestScreens(app);
  await openBoth(app);
  await page.keyboard.type('Half a thought');
  await openSidePane(app);
  await inSight().toEqual(['chat-pane', 'side-pane']);
  await page.keyboard.press('Control+Backslash');
  await inSight().toEqual(['chat-pane', 'split-pane']);

  await page.locator('#btn-social').click();
  await inSight().toEqual(['chat-pane', 'embed-pane']);
  await openSidePane(app);
  await inSight().toEqual(['chat-pane', 'side-pane']);
  await page.setViewportSize({ width: 1440, height: 700 });
  await inSight().toEqual(['chat-pane', 'embed-pane', 'side-pane']);
  await page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
  const fromEnd = (list: Element) => list.scrollHeight - list.scrollTop - list.clientHeight;
  await expect.poll(() => page.locator('#messages').evaluate(fromEnd)).toBeLessThan(2);
  await page.locator('#btn-embed-close').click();
  await inSight().toEqual(['chat-pane', 'side-pane', 'split-pane']);
  await expect.poll(() => page.locator('#split-input').inputValue()).toBe('Half a thought');
  await expect.poll(() => page.locator('#view-main').evaluate((all) => all.scrollWidth)).toBe(1440);
});
