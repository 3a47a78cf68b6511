import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { ownPageAddress } from '../../app/src/shared/own-origin.ts';
import type { PageRequest, PageTrouble } from '../../app/src/shell/types.ts';
import { openBareShell } from '../support/bare-shell.ts';

const size = { width: 640, height: 480 };
const html = (markup: string) => new Response(markup, { headers: { 'content-type': 'text/html' } });

/** Another program on this computer, with a server that notes the requested paths. */
async function startSite() {
  const reached: string[] = [];
  const server = createServer(({ url = '', headers }, response) => {
    reached.push(url);
    if (url === '/away') response.writeHead(302, { location: '/forbidden/by-redirect' });
    else response.writeHead(200, { 'content-type': 'text/html' });
    response.end(
      url === '/frame' ? '<img src="/forbidden/in-frame">' : `<body>${headers.cookie ?? 'no cookie'}`,
    );
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  return { reached, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('each request of a hidden page is checked, its errors are reported, and its picture has the asked size', async () => {
  const [{ shell }, site] = await Promise.all([openBareShell(), startSite()]);
  const markup = `<!doctype html><title>Shop</title><body style="height: 2000px">
    <img src="missing.png"><img src="file:///etc/hostname"><img src="http://127.0.0.1:1/closed">
    <img src="${site.address}/forbidden/picture"><iframe src="${site.address}/frame"></iframe>
    <script>alert('hello'); console.error('No', 3); JSON.stringify = () => 'forged'; open('${site.address}/window'); broken()</script>`;
  const asked: PageRequest[] = [];
  const troubles: PageTrouble[] = [];
  async function mayRequest(request: PageRequest) {
    asked.push(request);
    await new Promise(setImmediate);
    return !request.address.includes('/forbidden');
  }

  await shell.withHiddenPage(
    { ...size, mayRequest, onTrouble: (one) => troubles.push(one) },
    async (page) => {
      const origin = await page.serve(({ url }) =>
        url.endsWith('.html') ? html(markup) : new Response('', { status: 404 }),
      );
      const address = `${origin}/shop.html`;
      expect(await page.load(address)).toEqual({ loaded: true, status: 200 });
      const expected: PageTrouble[] = [
        { kind: 'status', address: `${origin}/missing.png`, status: 404 },
        { kind: 'refused', address: 'file:///etc/hostname' },
        { kind: 'failed', address: 'http://127.0.0.1:1/closed', reason: 'ERR_UNSAFE_PORT' },
        { kind: 'refused', address: `${site.address}/forbidden/picture` },
        { kind: 'refused', address: `${site.address}/forbidden/in-frame` },
        { kind: 'console', message: 'No 3', source: address, line: 4 },
        {
          kind: 'console',
          message: 'Uncaught ReferenceError: broken is not defined',
          source: address,
          line: 4,
        },
      ];
      await expect.poll(() => new Set(troubles)).toEqual(new Set(expected));
      expect(asked.filter(({ kind }) => kind !== 'resource')).toEqual([
        { kind: 'page', address },
        { kind: 'frame', address: `${site.address}/frame` },
      ]);

      await page.run(`location.href = '${site.address}/away'`);
      await expect
        .poll(() => troubles.at(-1))
        .toEqual({ kind: 'refused', address: `${site.address}/forbidden/by-redirect` });
      expect(await page.run('JSON.stringify([document.title, innerWidth, Notification.permission])')).toBe(
        '["Shop",640,"denied"]',
      );
      await page.resize({ width: 640, height: 2000 });
      const picture = await page.picture();
      expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([640, 2000]);
      expect(site.reached).toEqual(['/frame', '/away']);
    },
  );
});

test('a hidden page shares no data with the app or another hidden page, and closes when its signal is aborted', async () => {
  const [{ shell }, site] = await Promise.all([openBareShell(), startSite()]);
  const served = await shell.withHiddenPage(size, async (first) => {
    const origin = await first.serve(() => html('private'));
    await first.setCookie(site.address, { name: 'mine', value: '1' });
    await first.load(site.address);
    expect(await first.run('document.body.innerText')).toBe('mine=1');
    expect(await first.load(ownPageAddress('main-window'))).toEqual({ loaded: true, status: 403 });
    expect(await first.load('file:///etc/hostname')).toMatchObject({ loaded: false });

    await shell.withHiddenPage(size, async (second) => {
      expect(await second.load(origin)).toEqual({ loaded: true, status: 403 });
      await second.load(site.address);
      expect(await second.run('document.body.innerText')).toBe('no cookie');
      expect(await second.load('http://127.0.0.1:1/')).toEqual({ loaded: false, reason: 'ERR_UNSAFE_PORT' });
    });
    await first.load(origin);
    return first.run('document.body.innerText');
  });
  expect(served).toBe('private');

  const stop = new AbortController();
  const endless = shell.withHiddenPage({ ...size, signal: stop.signal }, async (page) => {
    const origin = await page.serve(() => html('<script>for (;;);</script>'));
    const loading = page.load(origin);
    stop.abort(new Error('stopped'));
    return loading;
  });
  await expect(endless).rejects.toThrow('stopped');
});
