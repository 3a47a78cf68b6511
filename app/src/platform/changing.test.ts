import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { createServer, type AddressInfo, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { CHECK_FIRST, NO_ANSWER } from '../shared/no-answer.ts';
import { saveConfig } from '../settings/settings-record.ts';
import { apiBase } from './address.ts';
import { leaveVisit, withCaller } from './caller.ts';
import { withBusiness } from './business-scope.ts';
import { api } from './client.ts';
import { registerFile } from './register-file.ts';
import type { FormPart } from './request-body.ts';
import { request } from './request.ts';
import { startPlatform } from './test-platform.ts';
import {
  answersInTime,
  areUnderway,
  changeOf,
  forgetChanges,
  openRegister,
  outcomesOf,
  settleChange,
} from './change-register.ts';
import { askAboutRepetition, sendChange } from './changing.ts';

afterEach(forgetChanges);

/** An address at which no server listens. */
const NOBODY = 'http://127.0.0.1:47';

/**
 * A platform that does every change, but loses its first answer to each path. The path's last word names the way in
 * which it is lost.
 */
async function losing() {
  const done: string[] = [];
  await startPlatform((request, response) => {
    const url = request.url ?? '';
    // by this request the app only checks whether the platform answers at all
    if (url === '/api/auth/me') return void response.end('{}');
    const isFirst = !done.includes(url);
    done.push(url);
    if (!isFirst) response.end('{}');
    else if (url.endsWith('/half')) response.write('{"id":', () => response.destroy());
    else if (url.endsWith('/gateway')) response.writeHead(504).end('<html>');
    else if (url.endsWith('/refused')) response.writeHead(500).end('{"detail":"Nothing was done"}');
    else if (!url.endsWith('/silent')) response.destroy();
  });
  return done;
}

/** Sends a change. Only the path without an answer has a short time limit, which could end others too early. */
const post = (path: string, body: unknown = { to: 'a' }) =>
  api('POST', path, body, { timeoutMs: path.endsWith('/silent') ? 600 : 5000 });

test.each(['/api/lost', '/api/half', '/api/gateway', '/api/silent'])(
  '%s: what may have been done is repeated only when the owner says so',
  async (path) => {
    const done = await losing();
    const question = vi.fn(async () => false);
    askAboutRepetition(question);
    await expect(post(path)).rejects.toMatchObject({ code: NO_ANSWER });
    await expect(post(path)).rejects.toMatchObject({ code: CHECK_FIRST });
    expect(done).toHaveLength(1);

    // the owner takes longer to answer the question than a call may take
    askAboutRepetition(() => new Promise((resolve) => setTimeout(resolve, 900, true)));
    expect(await post(path)).toEqual({});
    expect(await post(path)).toEqual({});
    expect(done).toHaveLength(3);
    expect(question).toHaveBeenCalledOnce();
  },
);

test('nobody is asked where nothing can happen twice', async () => {
  const done = await losing();
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  await post('/api/lost').catch(() => {});
  await withBusiness('other', () => post('/api/lost'));
  await post('/api/another').catch(() => {});
  settleChange('/api/lost');
  await post('/api/lost');

  await expect(post('/api/refused')).rejects.toMatchObject({ status: 500 });
  await post('/api/refused');
  await api('SET', '/api/named', { request_id: 'r1' }).catch(() => {});
  await api('SET', '/api/named', { request_id: 'r1' });
  await api('PUT', '/api/put', {}).catch(() => {});
  await api('PUT', '/api/put', {});
  expect(done).toHaveLength(10);
  expect(question).not.toHaveBeenCalled();
});

test('of a route that serves many things, only what is sent about the same one is a repetition', async () => {
  const done = await losing();
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  await expect(post('/api/posts/lost#bread')).rejects.toMatchObject({ code: NO_ANSWER });
  await post('/api/posts/lost#cake');
  settleChange('/api/posts/lost#cake');
  await post('/api/posts/lost#bread', { to: 'b' }); // a request with another content is another change
  expect(question).not.toHaveBeenCalled();
  await expect(post('/api/posts/lost#bread')).rejects.toMatchObject({ code: CHECK_FIRST });
  expect(done).toHaveLength(3);
});

test('a request that never left is no open question', async () => {
  await losing();
  const firewall = createServer((line) => line.once('data', () => line.resetAndDestroy())).listen(
    0,
    '127.0.0.1',
  );
  const hangsUp = createServer((line) => line.end()).listen(0, '127.0.0.1');
  onTestFinished(() => void [firewall, hangsUp].forEach((server) => server.close()));
  await Promise.all([firewall, hangsUp].map((server) => once(server, 'listening')));
  const behind = (server: Server) => `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  for (const away of [NOBODY, behind(firewall), behind(hangsUp)]) {
    saveConfig({ api_base: away });
    const failure = await post('/api/lost').catch((thrown: unknown) => thrown);
    expect(failure).not.toHaveProperty('code', NO_ANSWER);
    expect(failure).toMatchObject({ message: 'fetch failed' });
  }
});

/** Starts a platform that answers after `ms` milliseconds with this `status`. */
async function slowly(ms: number, status = 200) {
  const done: string[] = [];
  await startPlatform(async (request, response) => {
    let body = '';
    for await (const piece of request) body += piece;
    done.push(body);
    await new Promise((resolve) => setTimeout(resolve, ms));
    response.writeHead(status).end(JSON.stringify({ done: done.length, detail: 'said' }));
  });
  return done;
}

test('what has left is heard to its end: the same once more gets that answer, and another one leaves', async () => {
  const done = await slowly(200);
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  const leave = new AbortController();
  const left = api('POST', '/api/reply', { text: 'Yes' }, { signal: leave.signal });
  await vi.waitUntil(() => done.length === 1);
  leave.abort();
  await expect(left).rejects.toMatchObject({ name: 'AbortError' });
  expect(areUnderway()).toBe(true);
  expect(await api('POST', '/api/reply', { text: 'Yes' })).toMatchObject({ done: 1 });
  expect(await api('POST', '/api/reply', { text: 'No' })).toMatchObject({ done: 2 });

  const late = api('POST', '/api/order', {}, { timeoutMs: 50 });
  await expect(late).rejects.toMatchObject({ code: NO_ANSWER });
  await answersInTime();
  expect(await api('POST', '/api/order', {})).toMatchObject({ done: 3 });
  expect(await api('POST', '/api/order', {})).toMatchObject({ done: 4 });
  expect(question).not.toHaveBeenCalled();
});

test('a stream whose page was left before its first answer is cut off when that comes', async () => {
  const asked: ServerResponse[] = [];
  await startPlatform((_request, response) => void asked.push(response));
  const page = new AbortController();
  const stream = request('/api/stream', { method: 'POST', json: {}, signal: page.signal });
  const answer = await vi.waitUntil(() => asked[0]);
  page.abort();
  await expect(stream).rejects.toMatchObject({ name: 'AbortError' });
  answer.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: 1\n\n');
  await vi.waitUntil(() => answer.closed && !areUnderway());
});

test('an answer that came after its page and its deadline is there for the next page', async () => {
  const done = await slowly(250);
  const page = new AbortController();
  const left = withCaller(page.signal, () => api('POST', '/api/order', {}, { timeoutMs: 150 }));
  left.catch(() => {});
  await vi.waitUntil(() => done.length === 1, { interval: 5 });
  page.abort();
  await expect(left).rejects.toMatchObject({ code: NO_ANSWER });
  await answersInTime();
  expect(await api('POST', '/api/order', {})).toMatchObject({ done: 1 });
  expect(done).toHaveLength(1);
});

test('a screen that was left and opened again gets the answers of what it has begun; in sight, twice is twice', async () => {
  const done = await slowly(250);
  const page = new AbortController();
  const order = (visit: string, text = 'Three loaves') => {
    const data = new TextEncoder().encode(text);
    const form: FormPart[] = [['file', { name: 'order.txt', type: 'text/plain', data }]];
    return withCaller(page.signal, () => request('/api/order', { method: 'POST', form }), visit);
  };
  const begun = [order('first'), order('first')];
  await vi.waitUntil(() => done.length === 2, { interval: 5 });
  leaveVisit('first');
  begun.push(order('first')); // sent after the owner has left the screen, so it is a new order
  await vi.waitUntil(() => done.length === 3, { interval: 5 });
  // the first three repeat the orders above, the fourth one is new
  const again = ['next', 'next', 'next', 'next'].map((visit) => order(visit));
  await Promise.all([...begun, ...again, order('next', 'Four loaves')]);
  expect(done).toHaveLength(5);
  await order('later'); // a new order, since all earlier ones are answered
  expect(done).toHaveLength(6);
});

test('another answer about the same thing leaves by itself, though the screen of the first one was left', async () => {
  const done = await slowly(150);
  const page = new AbortController();
  const send = (visit: string, path: string, text = '') =>
    withCaller(page.signal, () => api('POST', path as never, { text }), visit);
  const reply = '/api/comments/reply#bread';
  const decision = '/api/agents/approvals/a1/';
  const begun = [send('one', reply, 'Yes, we do'), send('one', `${decision}approve`)];
  await vi.waitUntil(() => done.length === 2, { interval: 5 });
  leaveVisit('one');
  const next = [send('two', reply, 'Sorry, we don’t'), send('two', `${decision}reject`)];
  await Promise.all([...begun, ...next]);
  expect(done).toHaveLength(4);
});

test('who waited for a change of an earlier page that never left sends it without a question', async () => {
  const done = await slowly(0);
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  const page = new AbortController();
  const change = changeOf('POST', new URL(`${apiBase()}/api/order`), new Headers(), { json: { amount: 5 } })!;
  const left = withCaller(page.signal, () =>
    sendChange(change, undefined, async () => {
      await new Promise((resolve) => setTimeout(resolve, 200));
      return fetch(NOBODY);
    }),
  );
  left.catch(() => {});
  page.abort();
  expect(await api('POST', '/api/order', { amount: 5 })).toMatchObject({ done: 1 });
  expect([done.length, question.mock.calls.length]).toEqual([1, 0]);
});

test('a refusal that nobody heard has done nothing', async () => {
  const done = await slowly(100, 409);
  await api('POST', '/api/order', {}, { timeoutMs: 50 }).catch(() => {});
  await answersInTime();
  await expect(api('POST', '/api/order', {})).rejects.toMatchObject({ status: 409 });
  expect(done).toHaveLength(2);
});

test('a change is known by the name that it got at the press, not by its words', async () => {
  const done = await losing();
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  const order = (id: string, body: object) => api('POST', '/api/orders/lost', body, { id });
  await expect(order('first', { amount: 5 })).rejects.toMatchObject({ code: NO_ANSWER });
  await order('second', { amount: 5 });
  expect(question).not.toHaveBeenCalled();
  await expect(order('first', { amount: 6 })).rejects.toMatchObject({ code: CHECK_FIRST });
  expect(done).toHaveLength(2);
  expect(await outcomesOf(['first', 'second', 'third'])).toEqual({ first: 'left', second: 'done' });

  const again = changeOf('POST', new URL('/api/orders/lost', apiBase()), new Headers(), {}, 'second')!;
  await expect(sendChange(again, undefined, () => fetch(NOBODY))).rejects.toThrow('fetch failed');
  expect(await outcomesOf(['second'])).toEqual({});
});

test('what stops or sets something is never held, and what was only asked is no change', async () => {
  await losing();
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  for (const method of ['SET', 'ASK'] as const) {
    const stop = () => api(method, `/api/${method}/lost`, {});
    await stop().catch(() => {});
    await stop();
  }
  expect(question).not.toHaveBeenCalled();
});

test.each([true, false])(
  'the next start asks about what this one never heard of; with a keyring: %s',
  async (available) => {
    const done = await losing();
    const folder = mkdtempSync(join(tmpdir(), 'register-'));
    const file = join(folder, 'on-its-way.bin');
    const backwards = (text: string) => Buffer.from(text).reverse();
    const secrets = {
      available: () => available,
      encrypt: (text: string) => backwards(text),
      decrypt: (bytes: Buffer) => Buffer.from(bytes).reverse().toString(),
    };
    saveConfig({ owner_id: 'dana' });
    openRegister(registerFile(folder, secrets));
    const send = (text: string, timeoutMs?: number) =>
      api('POST', '/api/reply/silent', { text }, { timeoutMs });
    await send('We are open', 600).catch(() => {});
    const noted = readFileSync(file);
    expect(noted.toString()).not.toContain('We are open');

    forgetChanges();
    expect(existsSync(file)).toBe(false);
    writeFileSync(file, noted);
    openRegister(registerFile(folder, secrets)); // reads the file as after a restart of the app
    askAboutRepetition(async () => false);
    await expect(send('We are open')).rejects.toMatchObject({ code: CHECK_FIRST });
    await send('We are closed');
    expect(done).toHaveLength(2);

    forgetChanges();
    writeFileSync(file, noted);
    saveConfig({ owner_id: 'omar' });
    openRegister(registerFile(folder, secrets));
    await send('We are open');
    expect(done).toHaveLength(3);
  },
);

test('the next start also asks if the keyring opens late, and whatever the encrypted register begins with', async () => {
  const done = await losing();
  const folder = mkdtempSync(join(tmpdir(), 'register-'));
  let isOpen = true;
  let count = 0;
  const secrets = {
    available: () => isOpen,
    encrypt: (text: string) => Buffer.from(`${count++ % 2 ? 'x' : '{'}${text}`),
    decrypt(bytes: Buffer) {
      if (!isOpen) throw new Error('No keyring is available');
      return String(bytes).slice(1);
    },
  };
  const restart = () => openRegister(registerFile(folder, secrets));
  const send = (path: string, timeoutMs?: number) => api('POST', path, {}, { timeoutMs });
  saveConfig({ owner_id: 'dana' });
  restart();
  await send('/api/first/silent', 600).catch(() => {});

  const noted = readFileSync(join(folder, 'on-its-way.bin'));
  forgetChanges();
  writeFileSync(join(folder, 'on-its-way.bin'), noted);
  isOpen = false;
  restart();
  await send('/api/second/silent', 600).catch(() => {});
  isOpen = true;
  askAboutRepetition(async () => false);
  await expect(send('/api/first/silent')).rejects.toMatchObject({ code: CHECK_FIRST });
  await expect(send('/api/second/silent')).rejects.toMatchObject({ code: CHECK_FIRST });
  expect(done).toHaveLength(2);
});

test('a register that was cut off, can’t be decrypted or has another form keeps nobody from going on', async () => {
  const done = await losing();
  saveConfig({ owner_id: 'dana' });
  const folder = mkdtempSync(join(tmpdir(), 'register-'));
  const file = join(folder, 'on-its-way.bin');
  const secrets = {
    available: () => true,
    encrypt: (text: string) => Buffer.from(`sealed${text}`),
    decrypt: (bytes: Buffer) => {
      if (!String(bytes).startsWith('sealed')) throw new Error('not of this computer');
      return String(bytes).slice('sealed'.length);
    },
  };
  const owner = `${apiBase()}:dana`;
  const change = { id: 'a', path: '/api/reply', print: 'p', effect: 'odd', sentAt: String(Date.now()) };
  const whole = JSON.stringify({ owner, changes: [null, 'b', { id: 1 }, change], outcomes: [['a'], {}] });
  const found = [`sealed${whole.slice(0, 90)}`, '', 'unknown', `sealed${whole}`, 'sealed[]'];
  for (const [at, content] of found.entries()) {
    writeFileSync(file, content);
    openRegister(registerFile(folder, secrets));
    await expect(api('POST', `/api/${at}/lost`, {})).rejects.toMatchObject({ code: NO_ANSWER });
    expect(readFileSync(file, 'utf8')).toContain(`/api/${at}/lost`);
    forgetChanges();
  }
  expect(done).toHaveLength(found.length);
});
