// Tests the shell (the part of the app that puts windows, a tray icon and notices on the owner's desktop) with the real
// browser and a real window manager.
import { execFile } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import type { Picture, ShellPage } from '../../app/src/shell/types.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { openBareShell } from '../support/bare-shell.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';

/** Red, green and blue at one point of a picture, each rounded to 0 or 1. */
function colourAt(page: ShellPage, { type, bytes }: Picture, x: number, y: number) {
  return page.run(`(async () => {
    const picture = Object.assign(new Image(), { src: 'data:${type};base64,${bytes.toString('base64')}' });
    await picture.decode();
    const context = new OffscreenCanvas(1, 1).getContext('2d');
    context.drawImage(picture, ${-x}, ${-y});
    return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)].map((part) => Math.round(part / 255)).join('');
  })()`);
}

test('without a display there is a clipboard and pictures are scaled, but there is no screen', async () => {
  const { shell, openWindow } = await openBareShell();
  const { window } = openWindow('<body style="background: blue">');
  window.show();
  const { clipboard, screens } = shell.desktop;
  for (const text of ['Grüße,\r\nשלום\n👋', '', 'x'.repeat(300_000)]) {
    await clipboard.writeText(text); // the first text is written while the browser still makes the window
    await expect.poll(() => clipboard.readText()).toBe(text);
  }
  expect([screens.displays(), await screens.cursor(), await screens.pictures({})]).toEqual([[], null, []]);

  const whole = await window.page.picture();
  const [small, same] = await Promise.all([
    shell.fitPicture(whole, { maxWidth: 100, maxHeight: 100, jpegQuality: 70 }),
    shell.fitPicture(whole, { maxWidth: 5000 }),
  ]);
  expect(same).toMatchObject({ type: 'image/png', width: whole.readUInt32BE(16) });
  expect(small).toMatchObject({ width: 100, height: Math.round((100 * same.height) / same.width) });
  expect(small.bytes.toString('hex', 0, 2)).toBe('ffd8');
  expect(await colourAt(window.page, small, 50, 30)).toBe('001');
  await expect(shell.fitPicture(Buffer.from('no picture'), {})).rejects.toThrow('could not be decoded');
});

test('if the browser of a killed launch still runs and ends the new one, the new one is started again', async () => {
  const sentAwayOnce = join(mkdtempSync(join(tmpdir(), 'browser-')), 'browser');
  const script = `[ -e "$0.once" ] || { touch "$0.once"; exit 0; }\nexec '${findBrowser()}' "$@"\n`;
  writeFileSync(sentAwayOnce, `#!/bin/sh\n${script}`, { mode: 0o755 });
  const { shell } = await openBareShell({ QV_BROWSER: sentAwayOnce });
  expect(shell.app.version).toContain('/');
});

test('an app whose browser cannot start ends, and leaves its profile to the next launch', async () => {
  const computer = makePracticeComputer();
  onTestFinished(computer.remove);
  const own = { QV_DESKTOP_USERDATA: computer.profile, QV_BROWSER: '/bin/false' };
  const env = { ...process.env, ...computer.env, ...own };
  const launch = promisify(execFile)(process.execPath, ['.local/build/main.mjs'], { env, timeout: 30_000 });
  await expect(launch).rejects.toMatchObject({ code: 1 });
});

test.skipIf(!hasPracticeDesktop)(
  'a panel appears in its place and on top, without interrupting the owner’s typing',
  async () => {
    const desktop = await startPracticeDesktop();
    const { shell, openWindow } = await openBareShell(desktop.env);
    const { screens } = shell.desktop;
    const { window: editor, loaded } = openWindow(
      '<body style="background: blue"><textarea autofocus></textarea>',
    );
    editor.maximise();
    await loaded;
    const typed = () => editor.page.run('document.querySelector("textarea").value.length');
    const press = () => desktop.press('a'.charCodeAt(0));
    await expect.poll(async () => (await press(), typed())).toBeGreaterThan(0);
    await press().then(() => desktop.press('b'.charCodeAt(0)));
    await expect.poll(() => editor.page.run('document.querySelector("textarea").value')).toMatch(/b$/);

    let presses = Number(await typed());
    let isTyping = true;
    const typing = (async () => {
      for (; isTyping; presses++) await press().then(() => new Promise((resolve) => setTimeout(resolve, 40)));
    })();
    const coloursAt = (x: number, y: number) =>
      expect.poll(async () => {
        const [picture] = await screens.pictures({ maxWidth: 640, jpegQuality: 80 });
        return colourAt(editor.page, picture!, x / 2, y / 2);
      });

    const { window: panel, loaded: panelLoaded } = openWindow('<body style="background: red">', {
      kind: 'panel',
      width: 440,
      height: 240,
    });
    panel.setBounds({ x: 824, y: 16 });
    panel.show({ focus: false });
    await panelLoaded;
    await coloursAt(1200, 200).toBe('100');
    await coloursAt(1200, 400).toBe('001');
    panel.hide();
    await coloursAt(1200, 200).toBe('001');
    panel.setBounds({ height: 500 });
    panel.show({ focus: false });
    await coloursAt(1200, 400).toBe('100');
    isTyping = false;
    await typing;

    await expect.poll(typed).toBe(presses);
    expect(await desktop.windows()).toMatchObject([{ focused: true }, { focused: false, onTop: true }]);
    expect(screens.displays()).toMatchObject([
      { primary: true, workArea: { x: 0, width: 1280, height: 900 } },
    ]);
    expect(await screens.cursor()).toEqual({ x: 640, y: 450 });
  },
);
