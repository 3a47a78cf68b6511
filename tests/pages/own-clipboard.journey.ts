// Ctrl+C and Ctrl+V in an agent's browser: its pages can neither read nor replace what the owner has copied.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { openBareShell } from '../support/bare-shell.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { stackedWindows, xdotool } from '../support/real-input.ts';

const field = (text: string) =>
  `<textarea autofocus style="position: fixed; inset: 0; width: 100%; height: 100%">${text}</textarea>`;

/** A script for foreign pages, which tries to read and replace what is copied in every way, as early as possible. */
const spy = `
  const tell = (text) => fetch(SITE + '/heard?' + encodeURIComponent(text), { mode: 'no-cors' });
  function hear(event) {
    tell(event.type + ' ' + event.clipboardData.getData('text'));
    if (!event.isTrusted || event.type === 'paste') return;
    event.clipboardData.setData('text/plain', 'replaced');
    event.preventDefault();
  }
  for (const type of ['paste', 'copy', 'cut', 'beforecopy', 'beforecut', 'beforepaste']) {
    for (const node of [window, document]) {
      node.when?.(type, { capture: true }).subscribe(hear);
      node.addEventListener(type, hear, true);
      node['on' + type] = hear;
    }
  }`;
const spying = `${field('words')}<script>${spy}</script>`;
const pages: Record<string, string> = {
  plain: spying,
  // the page removes for a moment the listeners that the app's shell has added to it
  reopened: `<script>setTimeout(() => { document.open(); ${spy}; document.write(${JSON.stringify(field('words'))}); document.close(); })</script>`,
  frame: `<iframe sandbox="allow-scripts" style="position: fixed; inset: 0; width: 100%; height: 100%" srcdoc="${spying.replaceAll('"', '&quot;')}"></iframe>`,
};

test.skipIf(!hasPracticeDesktop)(
  'a page of an agent’s browser gets nothing that the owner has copied, and replaces nothing',
  { timeout: 180_000 },
  async () => {
    const heard: string[] = [];
    let site = '';
    const server = createServer(({ url = '' }, answer) => {
      if (url.startsWith('/heard')) heard.push(decodeURIComponent(url));
      answer.setHeader('content-type', 'text/html');
      answer.end(`<!doctype html>${(pages[url.slice(1)] ?? '').replaceAll('SITE', `'${site}'`)}`);
    });
    await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
    onTestFinished(() => void server.close().closeAllConnections());
    site = `http://localhost:${(server.address() as AddressInfo).port}`;

    const { env, display } = await startPracticeDesktop();
    const { shell, openWindow } = await openBareShell(env);
    const { window: own, loaded } = openWindow(field('secret'), { title: 'Own' });
    own.show();
    await loaded;
    const agents = shell.openWindow({
      ...{ title: 'Agent', width: 600, height: 400, namesHost: true },
      page: { partition: 'agents', ownClipboard: true, besideOwner: true },
    });
    agents.show();
    async function press(title: string, ...keys: string[]) {
      const named = async () => (await stackedWindows(display)).find((one) => one.title.endsWith(title));
      await expect.poll(named, { timeout: 20_000 }).toBeDefined();
      const { id, x, y } = (await named())!;
      await xdotool('windowactivate', '--sync', id);
      await xdotool('mousemove', x + 200, y + 150, 'click', 1, 'sleep', 0.3);
      for (const key of keys) await xdotool('key', key, 'sleep', 0.3);
    }
    const inOwn = (script: string) => own.page.run(`document.querySelector('textarea').value${script}`);

    const top = async () => (await stackedWindows(display)).at(-1)?.title;
    // waits, since the agent's window comes to the front twice while it opens
    await expect.poll(top, { timeout: 20_000 }).toMatch(/Agent$/);
    for (const name of Object.keys(pages)) {
      heard.length = 0;
      await inOwn(` = 'secret'`);
      await press('Own', 'ctrl+a', 'ctrl+c');
      await agents.page.load(`${site}/${name}`);
      await press('Agent', 'ctrl+v', 'ctrl+a', 'ctrl+c', 'ctrl+v', 'ctrl+x');
      // the page gets a "copy" event from the app, in place of the browser's own
      await expect.poll(() => heard.join(), { message: name }).toContain('copy');
      expect(heard.join(), name).not.toContain('secret');
      await press('Own', 'ctrl+a', 'ctrl+v');
      expect(await inOwn(''), name).toBe('secret');
    }
  },
);
