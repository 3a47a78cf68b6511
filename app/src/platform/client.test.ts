import type { RequestListener } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { clearSession } from '../settings/session-secret.ts';
import { withBusiness } from './business-scope.ts';
import { api, apiDataUrl, apiUpload, PlatformError } from './client.ts';
import { openPlatformClient } from './request.ts';
import { received, startPlatform } from './test-platform.ts';

type Received = Awaited<ReturnType<typeof received>>;

/** Answers every request with a description of that request. */
const mirror: RequestListener = async (request, response) =>
  response.end(JSON.stringify(await received(request)));

const answering = (status: number, body: string) =>
  startPlatform((_, response) => response.writeHead(status).end(body));

test('a call carries session, business and JSON', async () => {
  await startPlatform(mirror);
  const call = await withBusiness('b1', () => api<Received>('POST', '/api/x?y=1', { name: 'שלום' }));
  expect(call).toMatchObject({ method: 'POST', url: '/api/x?y=1', body: '{"name":"שלום"}' });
  expect(call.headers).toMatchObject({
    cookie: 'qve2_session=s3cret',
    'x-business-id': 'b1',
    'content-type': 'application/json',
  });

  expect((await api<Received>('PUT', '/api/x', null)).body).toBe('null');
  clearSession();
  const bare = await api<Received>('GET', '/api/x');
  expect(bare.body).toBe('');
  for (const name of ['cookie', 'x-business-id', 'content-type'])
    expect(bare.headers).not.toHaveProperty(name);
});

test("a caller's own headers win over the business, in any letter case", async () => {
  await startPlatform(mirror);
  const headers = { 'x-business-id': '' };
  const call = await withBusiness('b1', () => api<Received>('GET', '/api/x', undefined, { headers }));
  expect(call.headers['x-business-id']).toBe('');
});

test.each([
  [204, '', {}],
  [200, 'OK', { raw: 'OK' }],
  [200, '[1]', [1]],
  [200, 'null', null],
])('an answer %i "%s"', async (status, body, expected) => {
  await answering(status, body);
  expect(await api('GET', '/api/x')).toEqual(expected);
});

test.each([
  [404, '{"detail":"Not Found"}', 'Not Found', { detail: 'Not Found' }],
  [503, '<html>', 'POST /api/x -> 503', { raw: '<html>' }],
  [409, '{"detail":{"code":"stale"}}', 'POST /api/x -> 409', { detail: { code: 'stale' } }],
  [500, 'null', 'POST /api/x -> 500', null],
])('a refusal %i "%s"', async (status, body, message, data) => {
  await answering(status, body);
  const failure = await api('POST', '/api/x', {}).catch((thrown: unknown) => thrown);
  expect(failure).toBeInstanceOf(PlatformError);
  expect(failure).toMatchObject({ message, status, data });
});

test('a web page that something in between answers as a success fails the call', async () => {
  await answering(200, '\n<!DOCTYPE html><title>Hotel Wi-Fi</title>');
  const sent = [api('POST', '/api/x', {}), apiUpload('/api/up', 'a', Buffer.from('a'), 'text/plain')];
  await Promise.all(sent.map((call) => expect(call).rejects.toThrow('The network answered')));
});

test('after the computer slept no call waits on a connection from before', async () => {
  const used = new WeakSet();
  await startPlatform(({ socket }, response) => {
    if (!used.has(socket)) response.end('{}');
    used.add(socket);
  });
  await api('GET', '/api/x');
  await pause(50); // the connection is free again only after a moment
  openPlatformClient();
  expect(await api('GET', '/api/x', undefined, { timeoutMs: 5000 })).toEqual({});
});

test('the deadline and the caller are told apart, also while the answer arrives', async () => {
  await startPlatform((request, response) => {
    if (request.url === '/api/half') response.write('{"half":');
  });
  for (const path of ['/api/silent', '/api/half']) {
    await expect(api('GET', path, undefined, { timeoutMs: 50 })).rejects.toMatchObject({
      name: 'TimeoutError',
    });
    const caller = new AbortController();
    const call = api('GET', path, undefined, { signal: caller.signal, timeoutMs: 5000 });
    setTimeout(() => caller.abort('signed_out'), 50);
    await expect(call).rejects.toMatchObject({ name: 'AbortError' });
    await expect(api('GET', path, undefined, { signal: caller.signal })).rejects.toMatchObject({
      name: 'AbortError',
    });
  }
});

test('without a connection the failure has no status', async () => {
  await startPlatform((request) => request.socket.destroy());
  const failure = await api('GET', '/api/x').catch((thrown: unknown) => thrown);
  expect(failure).toBeInstanceOf(Error);
  expect(failure).not.toHaveProperty('status');
});

test('an upload is a form with the file first', async () => {
  await startPlatform(mirror);
  const bytes = Buffer.from('file bytes');
  const sent = await apiUpload<Received>('/api/up', 'דוח.txt', bytes, 'text/plain', { a: '1', b: '2' });
  expect(sent.headers['content-type']).toMatch(/^multipart\/form-data; boundary=/);
  const parts = [
    ...sent.body.matchAll(/name="(\w+)"(?:; filename="(.*?)")?\r\n(?:Content-Type: (.*)\r\n)?\r\n(.*)/g),
  ];
  expect(parts.map((part) => part.slice(1))).toEqual([
    ['file', 'דוח.txt', 'text/plain', 'file bytes'],
    ['a', undefined, undefined, '1'],
    ['b', undefined, undefined, '2'],
  ]);

  await answering(413, 'too large');
  await expect(apiUpload('/api/up', 'a', bytes, 'text/plain')).rejects.toMatchObject({
    message: 'upload /api/up -> 413',
    status: 413,
    data: {},
  });
});

test('a file comes as a data address; a refused or empty one is empty', async () => {
  await startPlatform((request, response) => {
    if (request.url === '/api/refused') response.writeHead(403).end('no');
    else response.end(request.url === '/api/empty' ? '' : Buffer.from([0xff, 0xd8]));
  });
  expect(await apiDataUrl('/api/picture')).toBe('data:image/jpeg;base64,/9g=');
  expect(await apiDataUrl('/api/picture', 'image/png')).toBe('data:image/png;base64,/9g=');
  expect([await apiDataUrl('/api/refused'), await apiDataUrl('/api/empty')]).toEqual(['', '']);
});
