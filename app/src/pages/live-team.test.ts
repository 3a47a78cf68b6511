import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { teamOrigin } from '../shared/own-origin.ts';
import { makeShellInMemory, type ShellInMemory, type WindowInMemory } from '../shell/in-memory.ts';
import { useShell, type LoadOutcome } from '../shell/index.ts';
import { partitions } from './partitions.ts';
import { hidePlacedPage, resetPlacedPages, showPlacedPage } from './placed-pages.ts';
import { connectPages } from './surroundings.ts';
import { canvasQuery, serveTeamCanvas } from './live-team.ts';

let shell: ShellInMemory;
let main: WindowInMemory;

beforeEach(() => {
  useShell((shell = makeShellInMemory()));
  const profile = shell.app.folder('profile');
  openSettings(profile);
  openSessionSecret(profile, shell.secrets);
  saveSessionSecret('s3cret');
  main = shell.openWindow({ title: '', width: 1280, height: 800, page: 'main-window' });
  connectPages({ mainWindow: () => main, followTextSize() {}, savePrivateFile: async () => {} });
});

afterEach(resetPlacedPages);

test('a request is sent on with our session and business and none of the page; its answer comes back unpacked', async () => {
  const seen: { url?: string; body: string; headers: IncomingHttpHeaders }[] = [];
  const platform = createServer(async (request, response) => {
    seen.push({ url: request.url, headers: request.headers, body: await text(request) });
    const headers = {
      'set-cookie': 'a=1',
      'content-encoding': 'gzip',
      'cache-control': 'max-age=99',
      etag: '"1"',
    };
    response.writeHead(418, headers).end(gzipSync('tea'));
  });
  await once(platform.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => platform.close().closeAllConnections());
  saveConfig({ api_base: `http://127.0.0.1:${(platform.address() as AddressInfo).port}` });
  serveTeamCanvas(import.meta.filename);
  const ask = (path: string, init?: RequestInit) =>
    shell.partition(partitions.team).fetch(teamOrigin + path, init);

  const headers = {
    cookie: 'qv_launch=1',
    origin: teamOrigin,
    referer: teamOrigin,
    authorization: 'Bearer t',
    'x-business-id': 'forged',
    'accept-encoding': 'zstd',
  };
  const answer = await ask('/api/agents/a1/chat?x=1#no', { method: 'POST', headers, body: 'Hello' });
  await ask('/api/auth/session-token', { headers });
  const ours = { cookie: 'qve2_session=s3cret', authorization: 'Bearer t' };
  expect(seen).toMatchObject([
    { url: '/api/agents/a1/chat?x=1', body: 'Hello', headers: { ...ours, 'x-business-id': 'default' } },
    { headers: ours },
  ]);
  expect(JSON.stringify(seen)).not.toMatch(/forged|zstd|localhost/);
  expect([answer.status, await answer.text()]).toEqual([418, 'tea']);
  expect(
    ['set-cookie', 'content-encoding', 'cache-control', 'etag'].map((name) => answer.headers.get(name)),
  ).toEqual([null, null, 'no-store', '"1"']);

  seen.length = 0;
  await ask('/api/agents', { headers: { referer: `${teamOrigin}/agents-live?lang=en&business=garden` } });
  await ask('/of/bakery/api/agents/files/a.png');
  await ask('/of/bakery/api/uploads/a.png');
  expect(seen.map(({ url, headers }) => [url, headers['x-business-id']])).toEqual([
    ['/api/agents', 'garden'],
    ['/api/agents/files/a.png', 'bakery'],
    ['/api/uploads/a.png', undefined],
  ]);

  const statuses = {
    '/of/bakery/agents-live': 404,
    '/of/bakery/api/../admin': 404,
    '/agents-live/?a=1': 200,
    '/agents-live/more': 404,
    '/api': 404,
    '/api/../admin': 404,
    '/api/..%2fadmin': 404,
  };
  for (const [path, status] of Object.entries(statuses)) expect((await ask(path)).status, path).toBe(status);
});

test('the address names only a language and a device of the known form', () => {
  saveConfig({ ui_language: 'he', device_id: 'abc' });
  expect(canvasQuery({ embed: 'desktop' })).toBe('?lang=he&embed=desktop');
  saveConfig({ device_id: 'dev-1234' });
  expect(canvasQuery()).toBe('?lang=he&desktop_device=dev-1234');
});

test('a failed load is told to whoever still waits and tried again; a page hidden meanwhile stays hidden', async () => {
  const loads: ((outcome: LoadOutcome) => void)[] = [];
  const { addView } = main;
  main.addView = (options) =>
    Object.assign(addView(options), { load: () => new Promise<LoadOutcome>((end) => loads.push(end)) });
  const show = () => showPlacedPage('team', { x: 0, y: 0, width: 800, height: 600 });

  const missing = show();
  loads[0]!({ loaded: true, status: 404 });
  await expect(missing).rejects.toThrow('404');

  const stale = show();
  hidePlacedPage();
  loads[1]!({ loaded: false, reason: 'ERR_ABORTED' });
  await stale;
  expect(main.views).toMatchObject([{ removed: true }, { removed: false, place: null }]);

  const both = Promise.all([show(), show()]);
  loads[2]!({ loaded: true, status: 200 });
  await both;
  await show();
  expect(loads).toHaveLength(3);

  main.page.reload();
  expect(main.views).toMatchObject([{ removed: true }, { removed: true }]);
});
