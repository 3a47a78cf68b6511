// What all web screens (business screens written in React) share, in a test screen:
// `tests/support/web-test-screen.tsx`.
import { expect, test } from 'vitest';
import { speak } from '../support/frame.ts';
import { sharedApp } from '../support/journey.ts';
import { leaveScreen, openScreen, press } from '../support/screens.ts';

const COUNT = 'GET /api/practice/count';

async function withWebScreen() {
  const app = await sharedApp();
  app.platform.answer(COUNT, { body: { count: 7 } });
  await app.page.evaluate(`
    SCREENS.core.paths = { home: '/test', routes: ['/test', '/test/:place'] };
    SCREENS.phone.paths = { home: '/voice-agents', routes: ['/voice-agents'] };
    screens.offer('core', loadWebScreen);
    screens.offer('phone', async () => ({ mount: (root, ctx) => root.append('Phone at ' + ctx.argument) }));
  `);
  return { app, box: await openScreen(app, 'core') };
}

test('links open other screens, the platform’s pages or the web, and an unknown path opens only once', async () => {
  const { app, box } = await withWebScreen();
  const { page, computer, platform } = app;
  const follow = (name: string) => box.getByRole('link', { name, exact: true }).click();
  await follow('Inside');
  await app.text('.place').toBe('/test/inside?q=1');
  await follow('https://example.org/');
  await expect.poll(computer.opened).toEqual(['https://example.org/']);

  // a path of no screen, and two below this screen's own path for which it has no view
  for (const path of ['/nobody/knows', '/test/a/b', '/test/a/b/c']) {
    platform.answer(`GET ${path}`, { body: '<title>Page</title>', headers: { 'content-type': 'text/html' } });
    await follow(path === '/test/a/b/c' ? 'Not mine' : path);
    await expect.poll(() => platform.requests(`GET ${path}`).length).toBe(1);
    await app.text('.place').toBe('/test/inside?q=1');
  }

  await follow('/voice-agents?numbers=1');
  await app.text('#embed-host').toBe('Phone at /voice-agents?numbers=1');
  await openScreen(app, 'core');
  await app.text('.place').toBe('/test/inside?q=1');
  await follow('/api-keys/new');
  await page.locator('#embed-host[data-screen=api_keys]').waitFor();
  await openScreen(app, 'core', '/test');
  await app.text('.place').toBe('/test');
  await press(app, 'Open');
  await page.getByRole('dialog').getByRole('link', { name: 'Keys' }).click();
  await page.locator('#embed-host[data-screen=api_keys]').waitFor();
  await expect.poll(() => page.locator('dialog[open]').count()).toBe(0);
});

test('a web screen that was left makes no requests and keeps what was typed; a hidden window pauses its polling', async () => {
  const { app, box } = await withWebScreen();
  const { page, platform } = app;
  const asked = () => platform.requests(COUNT).length;
  await app.text('.count').toBe('7');
  await expect.poll(asked).toBe(2);
  await press(app, 'Open');
  await page.getByRole('textbox', { name: 'Note' }).fill('Half a sen');
  await leaveScreen(app);
  await page.waitForTimeout(500); // requests already made have arrived by then
  const before = asked();
  await page.waitForTimeout(2500);
  await expect.poll(async () => [asked(), await page.locator('dialog[open]').count()]).toEqual([before, 0]);
  await openScreen(app, 'core');
  await expect.poll(() => page.getByRole('textbox', { name: 'Note' }).inputValue()).toBe('Half a sen');
  // the browser reports the dialog's closing only after the owner has come back: the app mustn't ask anything then
  await page.evaluate(`closeEmbed(); openEmbed('core')`);
  await expect.poll(() => page.getByRole('textbox', { name: 'Note' }).inputValue()).toBe('Half a sen');
  await page.keyboard.press('Escape');
  await press(app, 'Discard', 'dialog.confirm-dialog');
  await expect.poll(() => page.locator('dialog').count()).toBe(0);

  const list = box.getByLabel('List');
  await list.fill('a,, b,');
  await expect.poll(() => list.inputValue()).toBe('a,, b,');
  await list.blur();
  await expect.poll(() => list.inputValue()).toBe('a, b');

  const hide = (hidden: boolean) =>
    page.evaluate((hidden) => {
      Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    }, hidden);
  await hide(true);
  await page.waitForTimeout(500); // requests already made have arrived by then
  const atHiding = asked();
  await page.waitForTimeout(2500);
  expect(asked()).toBe(atHiding);
  await hide(false);
  await expect.poll(asked).toBeGreaterThan(atHiding);
});

test('a panel that can’t be loaded or drawn offers a retry, and the rest of the screen stays', async () => {
  const { app, box } = await withWebScreen();
  const { page } = app;
  const failed = async () => {
    await app.text('#embed-host [role=alert]').toBe('This part couldn’t be shown.');
    await app.text('.place').toBe('/test');
  };
  await failed();
  await press(app, 'Try again');
  await failed();
  await page.evaluate(() => void (document.documentElement.dataset.canDraw = 'yes'));
  await press(app, 'Try again');
  await app.text('.late').toBe('Here after all');
  await expect.poll(() => box.locator('[role=alert]').count()).toBe(0);
});

test('a web screen’s translations change no other text, and its own language and theme last until the window’s change', async () => {
  const { app } = await withWebScreen();
  const { page } = app;
  await speak(app, 'de');
  await app.text('.says').toBe('Schließen ltr dark');
  await app.text('#embed-host tbody td').toBe('Close');
  await press(app, 'Hebrew');
  await press(app, 'Theme');
  await app.text('.says').toBe('סגירה rtl light');
  const marks = () =>
    page.evaluate(() =>
      ['html', '.web-screen', '.web-portal'].map((part) => {
        const { dir, lang, dataset } = document.querySelector<HTMLElement>(part)!;
        return [dir, lang, dataset.theme];
      }),
    );
  await expect
    .poll(() => marks())
    .toEqual([
      ['ltr', 'de', 'dark'],
      ['rtl', 'he', 'light'],
      ['rtl', 'he', 'light'],
    ]);
  await page.evaluate(`desktopTheme.set('light')`);
  await app.text('.says').toBe('סגירה rtl light');
  await page.evaluate(`desktopTheme.set('dark')`);
  await speak(app, 'en');
  await app.text('.says').toBe('Close ltr dark');
});
