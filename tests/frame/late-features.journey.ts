import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { openApp, type Journey } from '../support/journey.ts';

const hasRule = ({ page }: Journey, selector: string) =>
  page.evaluate(
    (selector) =>
      [...document.styleSheets].some((sheet) =>
        [...sheet.cssRules].some((rule) => rule.cssText.includes(selector)),
      ),
    selector,
  );

test('keys pressed while the palette and the settings load reach them, and both open with their styles', async () => {
  // the app preloads features only once the agents are listed, which never happens here
  const platform = await startPracticePlatform();
  onTestFinished(() => platform.stop());
  platform.answer('GET /api/agents/operations', { never: true });
  const app = await openApp({ platform });
  const { page } = app;
  await page.locator('#agent-search').click();
  await expect
    .poll(async () => [await hasRule(app, '.palette-rows'), await hasRule(app, '#settings-pane')])
    .toEqual([false, false]);

  // sends all keys at once, without waiting for the page
  const tools = await app.context.newCDPSession(page);
  const keys = [
    { key: 'k', code: 'KeyK', modifiers: 2 },
    ...[...'settx'].map((key) => ({ key, text: key })),
    { key: 'Backspace', windowsVirtualKeyCode: 8 },
    { key: 'Enter', windowsVirtualKeyCode: 13 },
    ...[...'theme'].map((key) => ({ key, text: key })),
  ];
  await Promise.all(keys.map((key) => tools.send('Input.dispatchKeyEvent', { type: 'keyDown', ...key })));

  await expect.poll(() => page.locator('#settings-search').inputValue()).toBe('theme');
  await expect.poll(() => page.locator('#agent-search').inputValue()).toBe('');
  await expect
    .poll(async () => [await hasRule(app, '.palette-rows'), await hasRule(app, '#settings-pane')])
    .toEqual([true, true]);
});

test('a part that cannot be loaded is told to the owner, and the keys work again', async () => {
  const { page, mainView, text } = await openApp({ pageMayFail: true });
  await mainView();
  await page.route('**/split-view-*.js', (route) => route.abort());
  await page.evaluate(`void destinations.go('btn-split')`);
  await text('#notice-bar').toBe('Couldn’t open this. Restart the app, then try again.');
  await page.locator('#agent-search').pressSequentially('ma');
  await expect.poll(() => page.locator('#agent-search').inputValue()).toBe('ma');
});

test('when idle, the app loads the settings in advance, but not the split view', async () => {
  const app = await openApp();
  await expect.poll(() => hasRule(app, '.activity-bar')).toBe(true);
  await expect
    .poll(async () => [await hasRule(app, '#settings-pane'), await hasRule(app, '#split-input')])
    .toEqual([true, false]);
});
