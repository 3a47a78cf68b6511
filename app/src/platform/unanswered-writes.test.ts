import { afterEach, expect, test, vi } from 'vitest';
import { CHECK_FIRST, NO_ANSWER } from '../shared/no-answer.ts';
import { saveConfig } from '../settings/settings-record.ts';
import { withBusiness } from './business-scope.ts';
import { api } from './client.ts';
import { startPlatform } from './test-platform.ts';
import { askAboutRepetition, forgetUnanswered, settleWrite } from './unanswered-writes.ts';

afterEach(forgetUnanswered);

/** Carries everything out. The first answer to each path is lost as the path's last word says. */
async function losing() {
  const done: string[] = [];
  await startPlatform((request, response) => {
    const url = request.url ?? '';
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

const post = (path: string, body: unknown = { to: 'a' }) => api('POST', path, body, { timeoutMs: 300 });

test.each(['/api/lost', '/api/half', '/api/gateway', '/api/silent'])(
  '%s: what may have been done is repeated only when the owner says so',
  async (path) => {
    const done = await losing();
    const question = vi.fn(async () => false);
    askAboutRepetition(question);
    await expect(post(path)).rejects.toMatchObject({ code: NO_ANSWER });
    await expect(post(path)).rejects.toMatchObject({ code: CHECK_FIRST });
    expect(done).toHaveLength(1);

    // the owner takes longer than the call may
    askAboutRepetition(() => new Promise((resolve) => setTimeout(resolve, 700, true)));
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
  settleWrite('/api/lost');
  await post('/api/lost');

  await expect(post('/api/refused')).rejects.toMatchObject({ status: 500 });
  await post('/api/refused');
  await post('/api/named', { request_id: 'r1' }).catch(() => {});
  await post('/api/named', { request_id: 'r1' });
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
  settleWrite('/api/posts/lost#cake');
  expect(question).not.toHaveBeenCalled();
  await expect(post('/api/posts/lost#bread')).rejects.toMatchObject({ code: CHECK_FIRST });
  expect(done).toEqual(['/api/posts/lost', '/api/posts/lost']);
});

test('a request that never left is no open question', async () => {
  await losing();
  saveConfig({ api_base: 'http://127.0.0.1:47' }); // nobody listens there
  const failure = await post('/api/lost').catch((thrown: unknown) => thrown);
  expect(failure).not.toHaveProperty('code', NO_ANSWER);
  expect(failure).toMatchObject({ message: 'fetch failed' });
});
