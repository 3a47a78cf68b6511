// The app's shell (`app/src/shell`) removes abilities from foreign pages with scripts that have to run first.
// `QV_ROUNDS=100` tests for longer.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { ViewOptions } from '../../app/src/shell/types.ts';
import { openBareShell } from '../support/bare-shell.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { serveEveryFrame } from './every-frame.ts';

const rounds = Number(process.env['QV_ROUNDS'] ?? 2);
const timeout = 60_000 + rounds * 6000;

/**
 * Each press tries another way to open a window, in which the functions that the shell removes would still be there.
 */
const windowsPage = `<!doctype html><title></title><button style="position: fixed; inset: 0; width: 100%">Open</button><script>
  const link = document.body.appendChild(Object.assign(document.createElement('a'), { href: 'about:blank', target: 'named', rel: 'opener' }));
  const ways = [
    () => open(), () => open('about:blank', 'small', 'popup,width=200,height=200'), () => open('/frame'),
    () => open('javascript:1'), () => (link.click(), open('', 'named')), () => documentPictureInPicture.requestWindow(),
  ];
  document.querySelector('button').onclick = async () => {
    const found = await Promise.try(ways.shift()).catch(() => null);
    document.title = [document.title, found ? 'window' : 'none'].join(' ');
  };
</script>`;

const guarded: Record<string, ViewOptions> = {
  'an agent’s browser': { partition: 'agents', ownClipboard: true, besideOwner: true },
  'a captured application': { partition: 'source', barrier: { script: 'capture-barrier.js' } },
};

test.each(Object.entries(guarded))(
  'in %s, the shell’s scripts run before those of any frame',
  async (_name, page) => {
    const { shell } = await openBareShell(hasPracticeDesktop ? (await startPracticeDesktop()).env : {});
    const window = shell.openWindow({ title: 'Frames', width: 900, height: 700, page });
    window.show({ focus: false });
    await window.page.load(await serveEveryFrame(rounds));
    const told = () => window.page.run(`document.querySelector('output').textContent`);
    await expect.poll(told, { timeout }).toContain('early');
    const { started, ...found } = JSON.parse(String(await told()));
    if (process.env['QV_ROUNDS']) console.log(started);
    expect(found).toEqual({ missing: [], early: {} });
  },
  timeout + 60_000,
);

test('a page of an agent’s browser can never open a window, and the agent is told what it tried to open', async () => {
  const server = createServer(({ url }, answer) => {
    answer.setHeader('content-type', url === '/typed' ? ['application/pdf', 'text/html'] : 'text/html');
    answer.end(windowsPage);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close().closeAllConnections());
  const site = `http://localhost:${(server.address() as AddressInfo).port}`;
  const { shell } = await openBareShell(hasPracticeDesktop ? (await startPracticeDesktop()).env : {});
  const page = guarded['an agent’s browser']!;
  const window = shell.openWindow({ title: 'Windows', width: 900, height: 700, page });
  const wanted: string[] = [];
  window.page.guard({ mayNavigate: () => true, wantsWindow: (address) => void wanted.push(address) });
  window.show({ focus: false });
  await window.page.load(site);
  for (let press = 1; press <= 6; press++) {
    await window.page.input({ type: 'click', x: 450, y: 350 });
    await expect.poll(() => window.page.title).toBe('none '.repeat(press).trim());
  }
  expect(wanted).toContain(`${site}/frame`);

  // this page is sent with two content types, of which the browser uses the last
  await window.page.load(`${site}/typed`);
  await window.page.input({ type: 'click', x: 450, y: 350 });
  await expect.poll(() => window.page.title).toBe('none');
});
