import { execFile } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { describe, expect, test } from 'vitest';
import { ownOrigin, ownPageAddress } from '../../app/src/shared/own-origin.ts';
import { openApp, type Journey } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { processesOn } from '../support/processes.ts';
import { xdotool } from '../support/real-input.ts';
import { openScreen } from '../support/screens.ts';
import { openSection } from '../support/settings.ts';

const keys = { control: 0xffe3, shift: 0xffe1, space: 0x20, f5: 0xffc2 };

/** The command lines of all processes that run on this app's profile. */
const processesOf = ({ computer }: Journey) => processesOn(computer.profile).map(({ command }) => command);

function launchAgain({ computer }: Journey) {
  const env = { ...process.env, ...computer.env, QV_DESKTOP_USERDATA: computer.profile };
  return promisify(execFile)(process.execPath, ['.local/build/main.mjs'], { env });
}

describe.skipIf(!hasPracticeDesktop)('on a desktop', () => {
  test('closing hides the window, or minimises it without a tray; a second launch brings it back', async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    await app.mainView();
    await expect.poll(desktop.windows).toMatchObject([{ title: 'Zevovozo', maximised: true, focused: true }]);
    const [{ id } = { id: 0 }] = await desktop.windows();
    await app.page.evaluate(() => Object.assign(globalThis, { isSamePage: true }));
    await desktop.press(keys.f5);

    for (const bringBack of [() => launchAgain(app), desktop.tray.click]) {
      desktop.pressCloseButton(id);
      await expect.poll(desktop.windows).toEqual([]);
      await expect.poll(() => app.page.evaluate(() => document.hidden)).toBe(true);
      await bringBack();
      await expect.poll(() => app.page.evaluate(() => document.hidden)).toBe(false);
      await expect.poll(desktop.windows).toMatchObject([{ id, maximised: true, focused: true }]);
    }

    desktop.tray.stop();
    const closeAgain = async () => {
      // until the app has noticed that the tray is gone, closing the window hides it instead of minimising it
      if ((await desktop.windows()).length) desktop.pressCloseButton(id);
      else await launchAgain(app);
      return desktop.windows();
    };
    await expect.poll(closeAgain, { interval: 500 }).toMatchObject([{ id, minimised: true }]);
    await launchAgain(app);
    await expect.poll(desktop.windows).toMatchObject([{ id, minimised: false, focused: true }]);
    await expect.poll(() => app.page.evaluate(() => 'isSamePage' in globalThis)).toBe(true);
  });

  test('an owner who brings back a minimized or closed window can type at once, and sees the latest data', async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: { ...desktop.env, DRIVEN_REAL_FOCUS: '1' } });
    await app.mainView();
    const box = await openScreen(app, 'workspace');
    const [name, about] = [box.getByRole('textbox').nth(0), box.getByRole('textbox').nth(1)];
    await expect.poll(() => name.inputValue()).not.toBe('');
    await about.fill('Bread');
    const [{ id } = { id: 0 }] = await desktop.windows();
    const workspace = '/api/auth/workspace';
    const record = (await app.qv2.screen.api('GET', workspace)) as object;

    for (const [putAway, bringBack, said] of [
      [() => xdotool('windowminimize', id), () => xdotool('windowactivate', id), 'Bread and cakes'],
      [() => desktop.pressCloseButton(id), desktop.tray.click, 'Bread and cakes and tea'],
    ] as const) {
      await putAway();
      await expect.poll(() => app.page.evaluate(() => document.hidden)).toBe(true);
      await app.qv2.screen.api('PUT', workspace, { ...record, name: said });
      // a window that was hidden for less than this doesn't read its data again
      await new Promise((resolve) => setTimeout(resolve, 2500));
      await bringBack();
      await expect.poll(desktop.windows).toMatchObject([{ id, focused: true }]);
      await xdotool('type', said.slice((await about.inputValue()).length));
      await expect.poll(() => about.inputValue()).toBe(said);
      await expect.poll(() => name.inputValue()).toBe(said);
    }
  });

  test('a window that is closed while it appears can be opened from the tray', async () => {
    const desktop = await startPracticeDesktop();
    const opening = openApp({ env: desktop.env });
    const press = async () => {
      const windows = await desktop.windows();
      for (const { id } of windows) desktop.pressCloseButton(id);
      return windows.length;
    };
    await expect.poll(press, { timeout: 30_000 }).toBe(1);
    await expect.poll(press).toBe(0);
    await desktop.tray.click();
    await expect.poll(desktop.windows).toMatchObject([{ maximised: true, focused: true }]);
    await (await opening).mainView();
  });

  test('a hidden start shows no window; the shortcut toggles the launcher; "Quit" leaves nothing behind', async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env, args: ['--hidden'] });
    await app.mainView();
    await expect.poll(desktop.windows).toEqual([]);

    await desktop.press(keys.control, keys.shift, keys.space);
    await expect.poll(desktop.windows).toMatchObject([{ onTop: true, focused: true, maximised: false }]);
    await desktop.press(keys.control, keys.shift, keys.space);
    await expect.poll(desktop.windows).toEqual([]);

    await desktop.tray.click();
    await expect.poll(desktop.windows).toMatchObject([{ maximised: true, focused: true, onTop: false }]);

    expect(processesOf(app)).not.toEqual([]);
    await desktop.tray.choose('Quit');
    expect(await app.ended).toBe(0);
    await expect.poll(() => processesOf(app)).toEqual([]);
  });

  test('Hebrew mirrors the window and renames the tray at once; it stays, as do theme and session', async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env, signedOut: true });
    const { page, platform, computer } = app;
    const labels = async () => (await desktop.tray.menu()).map(({ label }) => label);

    await page.locator('#login-email').fill('dana@practice.example');
    await page.locator('#lang-select-connect').selectOption('he');
    await page.locator('html[dir=rtl]').waitFor();
    await expect.poll(labels).toContain('יציאה');
    await page.locator('#login-password').fill('practice');
    await page.locator('#btn-login-password').click();
    await openSection(app, 'appearance');
    await page.locator('button[data-theme-choice=light]').click();
    await app.quit();
    expect(readFileSync(join(computer.profile, 'session.bin'), 'latin1')).not.toContain('practice-session');

    const again = await openApp({ env: desktop.env, platform, computer, signedOut: true });
    await again.mainView();
    await again.page.locator('html[lang=he][dir=rtl][data-theme=light]').waitFor();
    await expect.poll(labels).toContain('יציאה');
    expect(await themeWhenBodyBegins(again)).toBe('light');
  });
});

/** The theme at the moment when the page gets its body. Nothing has been painted before that. */
async function themeWhenBodyBegins({ page }: Journey) {
  await page.addInitScript(() => {
    const watcher = new MutationObserver(() => {
      if (!document.body) return;
      watcher.disconnect();
      Object.assign(globalThis, { firstTheme: { name: document.documentElement.dataset['theme'] } });
    });
    watcher.observe(document, { childList: true, subtree: true });
  });
  await page.evaluate(() => location.reload());
  const seen = await page.waitForFunction(() => Reflect.get(globalThis, 'firstTheme') as { name?: string });
  return (await seen.jsonValue()).name;
}

test('settings that were cut in half are set aside, and the app starts with its defaults', async () => {
  const first = await openApp();
  await first.mainView();
  await first.quit();
  const { platform, computer } = first;
  const file = join(computer.profile, 'config.json');
  const half = readFileSync(file, 'utf8').slice(0, 60);
  writeFileSync(file, half);

  const app = await openApp({ platform, computer });
  await app.mainView();
  await app.qv2.setLanguage('fr');

  const aside = readdirSync(computer.profile).filter((name) => name.startsWith('config.json.broken'));
  expect(aside.map((name) => readFileSync(join(computer.profile, name), 'utf8'))).toEqual([half]);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ ui_language: 'fr', owner_id: 'owner-dana' });
});

test('other sites can’t open in the app’s window, and nobody else can load its pages', async () => {
  const app = await openApp();
  const { page, platform, computer } = app;
  await app.mainView();
  await page.evaluate(() => Object.assign(globalThis, { isSamePage: true }));
  const opened = await app.listen('onOpenAgent');

  await page.evaluate((address) => void (location.href = `${address}/moved`), platform.address);
  await expect.poll(computer.opened).toEqual([`${platform.address}/moved`]);
  await page.evaluate((address) => void window.open(`${address}/window`), platform.address);
  await expect.poll(computer.opened).toContain(`${platform.address}/window`);
  expect(platform.requests().map(({ path }) => path)).not.toContain('/moved');

  const file = join(computer.home, 'dropped.html');
  writeFileSync(file, '<p>dropped</p>');
  const browser = await app.context.newCDPSession(page);
  const drag = { x: 600, y: 300, data: { items: [], files: [file], dragOperationsMask: 1 } };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await browser.send('Input.dispatchDragEvent', { type, ...drag });
  }

  await app.qv2.launcherOpenMain('agent-ben');
  await expect.poll(opened).toEqual(['agent-ben']); // the page still gets the app's messages
  await expect
    .poll(() => page.evaluate(() => [location.href, 'isSamePage' in globalThis]))
    .toEqual([ownPageAddress('main-window'), true]);
  expect(computer.opened()).toHaveLength(2);

  const inFrame = await page.evaluate(() => {
    const { contentWindow } = document.body.appendChild(document.createElement('iframe'));
    return ['qv2', 'qvSend'].filter((name) => name in contentWindow!);
  });
  expect(inFrame).toEqual([]);

  const port = /127\.0\.0\.1:(\d+)/.exec(processesOf(app).join())?.[1];
  const statusOf = (host: string, cookie = '') =>
    new Promise((resolve, reject) => {
      const request = { host: '127.0.0.1', port, path: '/main-window/index.html', headers: { host, cookie } };
      get(request, (answer) => resolve(answer.resume().statusCode)).on('error', reject);
    });
  const { host } = new URL(ownOrigin);
  expect(await statusOf(host)).toBe(403);
  expect(await statusOf(host, `qv_launch=${'0'.repeat(48)}`)).toBe(403);
  expect(await statusOf(`127.0.0.1:${port}`)).toBe(403);
});
