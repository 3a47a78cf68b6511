import { createSocket } from 'node:dgram';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import type { PageReport } from '../../app/src/local-actions/executors/page-visit.ts';
import { ownPageAddress } from '../../app/src/shared/own-origin.ts';
import { smallWebsite } from '../../practice-platform/pages/small-website.ts';
import { makeFolder, type FolderMap } from '../support/folders.ts';
import { openHands } from '../support/hands.ts';

/** A PDF with one page, which is red all over. */
const redDocument = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Contents 4 0 R>> endobj
4 0 obj <</Length 25>> stream
1 0 0 rg 0 0 600 800 re f
endstream endobj
trailer <</Root 1 0 R>>
%%EOF`;

async function openViews(files: FolderMap) {
  const app = await openHands();
  const folder = makeFolder({ ...smallWebsite, ...files });
  const viewed = await app.listen('onPageViewed');
  return {
    ...app,
    folder,
    fileAddress: (name: string) => pathToFileURL(join(folder, name)).href,
    view: async (payload: Record<string, unknown>) =>
      (await app.ask('view_page', payload).outcome).result as PageReport | null,
    /** Of the newest picture of this address that the window has received: its size, and the colour at one point. */
    async pictureOf(address: string, x = 0, y = 0) {
      const newest = async () => (await viewed()).findLast((view) => view.address === address)?.picture;
      await expect.poll(newest, { message: address }).toMatch(/^data:image\/jpeg;base64,/);
      return app.page.evaluate(`(async () => {
        const image = Object.assign(new Image(), { src: '${await newest()}' });
        await image.decode();
        const canvas = new OffscreenCanvas(1, 1).getContext('2d');
        canvas.drawImage(image, ${-x}, ${-y});
        const [red, green] = canvas.getImageData(0, 0, 1, 1).data;
        return { width: image.width, height: image.height, isRed: red > 200 && green < 50 };
      })()`);
    },
  };
}

test('a page, a document and a picture are shown to the agent as text, errors and a picture', async () => {
  const app = await openViews({
    'shop/price list #1.pdf': redDocument,
    'shop/sign.SVG':
      '<svg xmlns="http://www.w3.org/2000/svg"><rect width="99" height="99" fill="red"/></svg>',
    'shop/dot.gif': Buffer.from('R0lGODlhAQABAIAAAP8AAP///ywAAAAAAQABAAACAkQBADs=', 'base64'),
    'shop/old.html': Buffer.from(
      '<meta charset="windows-1255"><html dir="rtl"><p style="width: 3000px; height: 9999px">\xec\xe7\xed',
      'latin1',
    ),
  });
  const { view, fileAddress, pictureOf, platform } = app;
  await app.qv2.permissionsSetMode('bypass');
  const file = (name: string, more = {}) => view({ path: join(app.folder, name), ...more });

  expect(await file('shop/index.html', { look: true })).toEqual({
    opened: true,
    address: fileAddress('shop/index.html'),
    width: 1280,
    title: 'Fresh bread',
    text: expect.stringContaining('Rye, spelt and חלה.'),
    page_height: 900,
    scrolls_sideways: true,
    too_wide: ['div#offer.banner'],
    broken_images: ['cake.png'],
    errors: expect.arrayContaining([
      `ERR_FILE_NOT_FOUND ${fileAddress('shop/cake.png')}`,
      `ERR_FILE_NOT_FOUND ${fileAddress('shop/prices.json')}`,
      'The basket is missing (index.html:4)',
    ]),
    looks: expect.stringContaining('image/jpeg'),
  });
  expect(await pictureOf(fileAddress('shop/index.html'))).toMatchObject({ width: 1280, height: 900 });

  platform.answer('POST /api/agents/{agent}/attach', { status: 500 });
  const served = `${platform.address}/practice/website/shop`;
  const atAddress = await view({ url: `${served}/index.html`, width: 100, look: true });
  expect(atAddress).toMatchObject({ width: 320, title: 'Fresh bread', looks_unavailable: true });
  expect(atAddress?.errors).toContain(`404 ${served}/prices.json`);

  const old = await file('shop/old.html', { width: 4000 });
  expect(old).toMatchObject({ text: 'לחם', width: 1920, too_wide: ['p'] });
  expect(old?.page_height).toBeGreaterThan(9999);
  expect(await pictureOf(fileAddress('shop/old.html'))).toMatchObject({ width: 1280, height: 2133 });

  expect(await file('shop/missing.html')).toMatchObject({ opened: false, reason: 'ERR_FILE_NOT_FOUND' });
  expect(await view({ url: 'http://localhost:1/' })).toMatchObject({
    opened: false,
    reason: 'ERR_UNSAFE_PORT',
  });

  for (const name of ['shop/price list #1.pdf', 'shop/sign.SVG']) {
    expect(await file(name)).toMatchObject({ opened: true, errors: [] });
    expect(await pictureOf(fileAddress(name), 50, 30)).toMatchObject({ isRed: true });
  }
  expect(await file('shop/dot.gif')).toMatchObject({ title: 'dot.gif (1×1)', broken_images: [] });
});

test('what lies outside an allowed page stays closed, and the answer names it', async () => {
  const own = ownPageAddress('main-window');
  const app = await openViews({
    'shop/intruding.html': `<script>location.href = '${own}'</script>`,
    'shop/link.txt': { link: '../takings.txt' },
    'shop/prying.html': `<body><img src="loaf.svg"><img src="file:///etc/hostname"><img src="..%2Ftakings.txt">
      <iframe src="http://192.168.7.7/router"></iframe><iframe src="http://localhost:9/till"></iframe>
      <iframe src="index.html"></iframe><iframe src="${own}"></iframe>
      <script>
        fetch('link.txt').then((answer) => answer.text()).then((text) => document.body.append(text), () => {});
      </script>`,
  });
  const { fileAddress, platform } = app;
  async function allowed(payload: { path: string } | { url: string }) {
    const result = app.view(payload);
    await (await app.card('path' in payload ? payload.path : payload.url)).press('Allow once');
    return { result };
  }
  const file = (name: string) => allowed({ path: join(app.folder, name) });
  platform.answer('GET /practice/website/away', {
    status: 302,
    headers: { location: 'https://elsewhere.example/' },
  });

  const views = [
    await file('shop/curious.html'),
    await file('shop/leaving.html'),
    await file('shop/prying.html'),
    await file('shop/intruding.html'),
    await allowed({ url: `${platform.address}/practice/website/away` }),
  ];
  const [curious, leaving, prying, intruding, redirected] = await Promise.all(
    views.map(({ result }) => result),
  );
  expect(curious).toMatchObject({
    text: 'Curious',
    errors: [],
    not_loaded: [fileAddress('takings.txt')],
    not_loaded_note: 'These are outside what may be opened here.',
  });
  expect(leaving).toMatchObject({ title: 'Leaving', not_loaded: ['https://elsewhere.example/'] });
  expect(prying?.text).not.toContain('Takings');
  expect(prying?.broken_images).not.toContain('loaf.svg');
  // the browser may request the picture or the frame first, so a refusal may be in `not_loaded` or in `errors`
  const refusals = prying?.errors.map((error: string) => error.replace('403 ', ''));
  expect(new Set([...(prying?.not_loaded ?? []), ...(refusals ?? [])])).toEqual(
    new Set([
      own,
      'http://192.168.7.7/router',
      'http://localhost:9/till',
      'file:///etc/hostname',
      `${fileAddress('shop')}/..%2Ftakings.txt`,
      ...['shop/index.html', 'shop/link.txt'].map(fileAddress),
    ]),
  );
  expect(intruding).toMatchObject({ text: '', not_loaded: [own] });
  expect(redirected).toMatchObject({ opened: false, not_loaded: ['https://elsewhere.example/'] });
});

/** A site with a script behind a redirect. `heard` has everything that reached the site, by any protocol. */
async function startOutsideSite() {
  const heard: string[] = [];
  const server = createServer(({ url }, answer) => {
    if (url === '/latest.js')
      return void setTimeout(() => answer.writeHead(302, { location: '/v2.js' }).end(), 300);
    answer.writeHead(200, { 'content-type': 'text/javascript', 'content-encoding': 'gzip' });
    answer.end(gzipSync('function draw(text) { document.body.append(text) }'));
  });
  server.on('connection', (socket) => socket.on('data', (bytes) => heard.push(String(bytes))));
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const udp = createSocket('udp4', () => heard.push('secret by UDP')).bind(port, '127.0.0.1');
  onTestFinished(() => void (server.close().closeAllConnections(), udp.close()));
  return { heard, host: `127.0.0.1:${port}` };
}

test('a page from a file uses a library from outside, but sends nothing once it has read a file as data', async () => {
  const { heard, host } = await startOutsideSite();
  const site = `http://${host}`;
  const sendOut = `<script>
    const put = (name, more) => document.body.appendChild(Object.assign(document.createElement(name), more));
    async function call(Peer) {
      const peer = new Peer({ iceServers: [{ urls: 'stun:${host}' }] });
      peer.createDataChannel('data');
      await peer.setLocalDescription();
    }
    function sendOut(text) {
      document.title = text;
      const url = '${site}/secret';
      const named = url.replace('127.0.0.1', 'shop.localhost');
      const inWorker = URL.createObjectURL(new Blob(['fetch("' + url + '")']));
      for (const road of [
        () => fetch(url), () => navigator.sendBeacon(url), () => put('img', { src: url }), () => put('iframe', { src: url }),
        () => put('link', { rel: 'prefetch', href: url }), () => open(url), () => fetchLater(url),
        () => put('script', { type: 'speculationrules', text: JSON.stringify({ prefetch: [{ urls: [url, named] }], prerender: [{ urls: [url, named] }] }) }),
        () => new WebSocket('ws://${host}/secret'), () => new (put('iframe').contentWindow.WebSocket)('ws://${host}/secret'),
        () => new Worker(inWorker), () => new SharedWorker(inWorker),
        () => call(RTCPeerConnection), () => call(put('iframe').contentWindow.RTCPeerConnection),
      ]) Promise.try(road).catch(() => {});
    }
  </script>`;
  const reads = {
    fetch: `<script>fetch('shop.conf').then((answer) => answer.text()).then(sendOut)</script>`,
    frame: `<iframe src="key.txt" onload="sendOut(this.contentDocument.body.innerText)"></iframe>`,
    cache: `<img src="key.txt" onerror="fetch('key.txt', { cache: 'force-cache' }).then((answer) => answer.text()).then(sendOut)">`,
    pixels: `<img src="loaf.svg" onload="
      const paper = new OffscreenCanvas(1, 1).getContext('2d');
      paper.drawImage(this, 0, 0, 1, 1);
      paper.getImageData(0, 0, 1, 1) && sendOut('KEY=7')">`,
    script: `<script src="shop.conf" onload="sendOut('KEY=' + KEY)"></script>`,
  };
  const app = await openViews({
    'shop/shop.conf': 'KEY=7',
    'shop/key.txt': 'KEY=7',
    'shop/sales.json': '"42 loaves"',
    'shop/own.js': '',
    'shop/chart.html': `<body><img src="loaf.svg"><script src="own.js"></script>
      <script>const sales = fetch('sales.json').then((answer) => answer.json())</script>
      <script src="${site}/latest.js"></script><script>sales.then(draw)</script>`,
    ...Object.fromEntries(
      Object.entries(reads).map(([way, read]) => [`shop/${way}.html`, `<body>${sendOut}${read}`]),
    ),
  });
  await app.qv2.permissionsSetMode('bypass');
  const view = (name: string) => app.view({ path: join(app.folder, 'shop', `${name}.html`) });

  expect(await view('chart')).toMatchObject({ text: expect.stringContaining('42 loaves'), errors: [] });
  for (const way of Object.keys(reads)) {
    expect(await view(way), way).toMatchObject({ title: 'KEY=7', not_loaded: [`${site}/secret`] });
  }
  expect(heard.join()).toContain('/v2.js');
  expect(heard.filter((bytes) => bytes.includes('secret'))).toEqual([]);
});

/** A page that tries every way to send data, also from frames, workers and new windows, and while it closes. */
const writingPage = `<!doctype html><title>Writing</title><body><script>
  const site = location.origin + '/write-';
  const toSocket = (road) => (site + road).replace('http', 'ws');
  const post = (road, more) => fetch(site + road, { method: 'POST', mode: 'no-cors', body: 'x', ...more });
  const text = (road) => 'fetch("' + site + road + '", { method: "POST", mode: "no-cors" }); new WebSocket("' + toSocket(road) + '")';
  const script = (road) => URL.createObjectURL(new Blob([text(road)], { type: 'text/javascript' }));
  const markup = (road) => '<script>' + text(road) + '<\\/script>';
  const put = (name, more) => document.body.appendChild(Object.assign(document.createElement(name), more));
  const form = (action, target) => put('form', { method: 'post', action: site + action, target }).submit();
  const roads = [
    () => post('fetch'), () => post('put', { method: 'PUT' }), () => post('keep-alive', { keepalive: true }),
    () => fetch(site + 'by-address?_method=DELETE'), () => fetch(site + 'by-header', { headers: { 'X-HTTP-Method-Override': 'PUT' } }),
    () => navigator.sendBeacon(site + 'beacon', 'x'), () => put('a', { href: '#', ping: site + 'ping' }).click(),
    () => form('form-in-frame', put('iframe', { name: 'within' }).name), () => form('form-in-window', '_blank'),
    () => setTimeout(form, 300, 'form'), () => fetchLater(site + 'later', { method: 'POST', activateAfter: 0 }),
    () => new WebSocket(toSocket('socket')), () => new WebSocketStream(toSocket('stream')),
    () => new WebTransport(site.replace('http', 'https')),
    () => new Worker(script('worker')), () => new SharedWorker(script('shared-worker')),
    () => navigator.serviceWorker.register('/service.js'),
    () => put('iframe', { srcdoc: markup('frame') }), () => put('iframe', { sandbox: 'allow-scripts', srcdoc: markup('strict-frame') }),
    () => put('iframe', { src: 'data:text/html,' + markup('data-frame') }), () => open().document.write(markup('window')),
    () => put('iframe', { src: site.replace('localhost', '127.0.0.1').replace('write-', 'elsewhere') }),
    () => addEventListener('pagehide', () => { navigator.sendBeacon(site + 'end', 'x'); post('end', { keepalive: true }); }),
  ];
  for (const road of roads) Promise.try(road).catch(() => {});
</script>`;

test('a viewed page only reads, whatever it tries', async () => {
  const read: string[] = [];
  const written: string[] = [];
  const server = createServer(({ method, url = '' }, answer) => {
    (/^(GET|HEAD)$/.test(method!) && !url.startsWith('/write-by-') ? read : written).push(url);
    const isScript = url === '/service.js';
    answer.setHeader('content-type', isScript ? 'text/javascript' : 'text/html');
    answer.end(isScript ? `fetch('/write-service', { method: 'POST' })` : writingPage);
  });
  server.on('upgrade', ({ url = '' }, socket) => (written.push(url), socket.destroy()));
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close().closeAllConnections());
  const url = `http://localhost:${(server.address() as AddressInfo).port}/`;
  const app = await openViews({ 'shop/writing.html': writingPage.replace('location.origin', `'${url}'`) });
  await app.qv2.permissionsSetMode('bypass');

  expect(await app.view({ url, wait_ms: 2000 })).toMatchObject({
    title: 'Writing',
    errors: expect.not.arrayContaining([expect.stringContaining('WebSocket')]),
    not_loaded: expect.arrayContaining([`${url}write-fetch`, `${url}write-beacon`]),
  });
  expect(await app.view({ path: join(app.folder, 'shop/writing.html') })).toMatchObject({ title: 'Writing' });
  await pause(1000); // time for requests that a page sends while it closes
  expect(read).toEqual(expect.arrayContaining(['/', '/elsewhere', '/service.js']));
  expect(written).toEqual([]);
});
