// What the shell (`app/src/shell`, which opens the app's windows and pages) can do with foreign pages, beyond what the
// preview and the viewers use.
import { expect, onTestFinished, test } from 'vitest';
import { ownPageAddress, teamOrigin } from '../../app/src/shared/own-origin.ts';
import type { ShellPage } from '../../app/src/shell/types.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { pagePath } from '../../practice-platform/pages/index.ts';
import { withMicrophone } from '../support/composer.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { openBareShell } from '../support/bare-shell.ts';

test('a hidden view that is larger than its window is pictured in full', async () => {
  const platform = await startPracticePlatform();
  onTestFinished(platform.stop);
  const { openWindow } = await openBareShell();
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
});

test('a view may use only the devices and the origin that it was given; a child window closes with its parent', async () => {
  const platform = await startPracticePlatform();
  onTestFinished(platform.stop);
  const computer = makePracticeComputer();
  onTestFinished(computer.remove);
  const { shell, openWindow } = await openBareShell(withMicrophone(computer));
  const { window } = openWindow('<body>');
  const answers = (page: ShellPage) =>
    expect.poll(() => page.run('document.body.innerText.split(/\\n+/).sort()'));

  const call = { partition: 'call', mediaFor: platform.address };
  const child = shell.openWindow({ title: 'Call', width: 400, height: 300, parent: window, page: call });
  child.show();
  await child.page.load(platform.address + pagePath('devices'));
  await answers(child.page).toEqual(['camera: granted', 'microphone: granted']);
  const refused = ['camera: NotAllowedError', 'microphone: NotAllowedError'];
  await child.page.load(platform.secondAddress + pagePath('devices'));
  await answers(child.page).toEqual(refused);
  const plain = child.addView({ partition: 'call' });
  plain.show({ x: 0, y: 0, width: 200, height: 200 });
  await plain.load(platform.address + pagePath('devices'));
  await answers(plain).toEqual(refused);

  shell.partition('team').serve(teamOrigin, () => new Response('The team'));
  const canvas = child.addView({ partition: 'team', bridge: { origin: teamOrigin, script: 'bridge.js' } });
  expect(await canvas.load(teamOrigin)).toMatchObject({ status: 200 });
  expect(await canvas.load(ownPageAddress('main-window'))).toMatchObject({ status: 403 });
  expect(await plain.load(teamOrigin)).toMatchObject({ status: 403 });

  window.destroy();
  await expect.poll(child.isDestroyed).toBe(true);
});
