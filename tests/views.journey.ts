// What the shell offers for foreign pages beyond what the preview and the viewers use.
import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../practice-platform/index.ts';
import { pagePath } from '../practice-platform/pages/index.ts';
import { openBareShell } from './support/bare-shell.ts';

test('an unseen view larger than its window is pictured whole; a window goes with its parent', async () => {
  const platform = await startPracticePlatform();
  onTestFinished(platform.stop);
  const { shell, openWindow } = await openBareShell();
  const { window, loaded } = openWindow('<body style="background: blue">', { width: 900, height: 600 });
  window.show();
  await loaded;

  const view = window.addView({ partition: 'pictures', muted: true, style: 'html { background: red }' });
  view.drawUnseen({ width: 1440, height: 900 });
  expect(await view.load(platform.address + pagePath('missing'))).toEqual({ loaded: true, status: 404 });
  expect(await view.load('http://localhost:1/')).toEqual({ loaded: false, reason: 'ERR_UNSAFE_PORT' });
  expect(await view.load(platform.address + pagePath('hello'))).toEqual({ loaded: true, status: 200 });
  expect(await view.run('[innerWidth, getComputedStyle(document.documentElement).backgroundColor]')).toEqual([
    1440,
    'rgb(255, 0, 0)',
  ]);
  const picture = await view.picture({ maxWidth: 960 });
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([960, 600]);

  const page = { partition: 'call', mediaFor: platform.address };
  const child = shell.openWindow({ title: 'Call', width: 400, height: 300, parent: window, page });
  await child.page.load(`${platform.address}/avatar/a1`);
  window.destroy();
  await expect.poll(child.isDestroyed).toBe(true);
});
