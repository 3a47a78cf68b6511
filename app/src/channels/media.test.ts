import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openChannels } from '../../../tests/support/open-channels.ts';
import { filenameFor, readFile } from '../screen-bridges/artifacts.ts';

test('a picture comes fresh, with the session and without a business; every failure is a status', async () => {
  const { ask, platform } = await openChannels();
  expect(await ask('media:fetch', ' /api/uploads/a/b.txt?mine=1#x ', { turn: 3 })).toMatchObject({
    status: 'ok',
    epoch: { turn: 3 },
    data_url: `data:text/plain;base64,${btoa('This is b.txt.\n')}`,
    bytes: 15,
    last_modified: 'Mon, 05 Jan 2026 09:00:00 GMT',
  });
  const [{ query, cookie, businessId } = {}] = platform.requests();
  expect([query, cookie, businessId]).toEqual([{ t: expect.any(String) }, true, undefined]);

  for (const [path, expected] of Object.entries({
    '/api/agents/files/401.png': { status: 'unauthorized', http_status: 401 },
    '/api/uploads/429.png': { status: 'error', http_status: 429 },
    '/api/uploads/502.png': { status: 'server_error', http_status: 502 },
    '/api/uploads/cut.png': { status: 'offline' },
    '/api/uploads/13mib-unannounced.png': { status: 'too_large' },
    '/api/uploads/70mib.mp4': { status: 'too_large' },
    '/api/auth/me': { status: 'refused', reason: 'not a media path' },
    '/api/uploads/../auth/me': { status: 'refused', reason: 'malformed path' },
    [`${platform.address}/api/uploads/a.png`]: { status: 'refused', reason: 'not a platform path' },
  }))
    expect(await ask('media:fetch', path, 7), path).toMatchObject({ ...expected, epoch: 7, data_url: '' });
});

test('the list of artifacts says where each lies, and when the platform has none', async () => {
  const { ask, platform } = await openChannels();
  const route = 'GET /api/agent-artifacts';
  const urls = ['/a.pdf', `${platform.address}/a.pdf`, `${platform.secondAddress}/a.pdf`, 'no address'];
  platform.answer(route, { body: { artifacts: [...urls.map((url) => ({ url })), null] }, times: 1 });
  const { artifacts } = await ask('artifacts:list', 'a&b');
  expect(artifacts.map(({ origin }) => origin)).toEqual([
    'platform',
    'platform',
    'external',
    'invalid',
    'invalid',
  ]);
  expect(artifacts[0]).toMatchObject({ kind: 'file', title: '', ts: '' });

  platform.answer(route, { status: 404, times: 1 });
  expect(await ask('artifacts:list', 'a', 'c')).toEqual({ enabled: false, artifacts: [] });
  expect(platform.requests().map(({ query }) => query)).toEqual([
    { agent_id: 'a&b', limit: '200' },
    { agent_id: 'a', conversation_id: 'c', limit: '200' },
  ]);
  platform.answer(route, { status: 503 });
  await expect(ask('artifacts:list', 'a')).rejects.toThrow('[qv:503:]');
});

test.each([
  ['/files/Price%20list.pdf?x=1.txt', 'Title', 'Price list.pdf'],
  ['/files/42/', ' Plan: May? ', 'Plan_ May_'],
  ['/files/42', '', '42'],
  ['https://other.example', '', 'artifact'],
  ['/files/%E0%A4.pdf', 'Broken', 'Broken'],
  ['/files/..%5C..%2F.bashrc', '', '.bashrc'],
  ['/files/42', '..', 'artifact'],
  ['/files/42', 'a/', 'artifact'],
  ['/files/42', 'x'.repeat(200), 'x'.repeat(160)],
  ['/files/42', `${'א'.repeat(150)}.pdf`, `${'א'.repeat(122)}.pdf`],
])('%s with the title %j is saved as %j', async (url, title, name) => {
  await openChannels();
  expect(filenameFor(url, title)).toBe(name);
});

test('a download that is refused or cancelled fetches nothing, and only the platform sees the session', async () => {
  const { ask, platform, shell } = await openChannels();
  for (const [url, reason] of Object.entries({
    'mailto:a@b.example': 'only http(s)',
    'file:///etc/passwd': 'only http(s)',
    'no address': 'invalid url',
    '/api/agent-media/..%2f..%2fauth/me': 'invalid url',
  })) {
    expect(await ask('artifact:download', { url })).toEqual({ ok: false, status: 'refused', reason });
    expect(await readFile(url)).toMatchObject({ ok: false, status: 'refused' });
  }
  expect(await ask('artifact:download', { url: '/api/uploads/a b.pdf' })).toEqual({
    ok: false,
    status: 'cancelled',
  });
  expect(shell.desktop.dialogs.suggested).toEqual([join(shell.app.folder('downloads'), 'a b.pdf')]);
  expect(platform.requests()).toEqual([]);

  for (const site of [platform.address, platform.secondAddress])
    expect(await readFile(`${site}/practice/files/a.txt`)).toEqual({
      ok: true,
      body: Buffer.from('This is a.txt.\n'),
    });
  expect(platform.requests().map(({ cookie }) => cookie)).toEqual([true, false]);
});

test('saves at the same moment never meet, and never write through a link', async () => {
  const { ask, shell } = await openChannels();
  const downloads = shell.app.folder('downloads');
  symlinkSync(join(shell.app.folder('home'), 'not-there'), join(downloads, 'a.txt'));
  const save = () => ask('artifact:download', { url: '/api/uploads/a.txt', save_as: false });
  await Promise.all([save(), save(), save()]);
  expect(readdirSync(downloads).sort()).toEqual(['a (1).txt', 'a (2).txt', 'a (3).txt', 'a.txt']);
  expect(readFileSync(join(downloads, 'a (3).txt'), 'utf8')).toBe('This is a.txt.\n');
  expect(readdirSync(shell.app.folder('home'))).toEqual([]);
});

test('what only looks like a document is not opened, and a refusal of the system is told', async () => {
  const { ask, shell } = await openChannels();
  const at = (name: string) => join(shell.app.folder('downloads'), name);
  for (const name of ['a.PDF', 'a.pdf.exe', 'a.svg', 'pdf']) writeFileSync(at(name), '');
  symlinkSync(at('a.pdf.exe'), at('link.pdf'));
  mkdirSync(at('folder.pdf'));

  for (const name of ['a.pdf.exe', 'a.svg', 'pdf', 'link.pdf'])
    expect(await ask('artifact:open', at(name))).toEqual({ ok: true, shown: true });
  for (const path of ['', 'package.json', at('gone.pdf'), at('folder.pdf')])
    expect(await ask('artifact:open', path)).toEqual({ ok: false, reason: 'file not found' });
  expect(await ask('artifact:open', at('a.PDF'))).toEqual({ ok: true });
  expect(shell.desktop.openedPaths).toEqual([at('a.PDF')]);
  shell.computer.refusesPaths = 'no program';
  expect(await ask('artifact:open', at('a.PDF'))).toEqual({ ok: false, reason: 'no program' });
});
