import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeLanes } from './connections.ts';
import type * as Access from './platform-access.ts';

type Played = [status: number, body: unknown] | 'cut' | 'never';

let access: typeof Access;
let asked: { path: string; business?: string; token?: string }[];
let left: string[];

/** Replaces `fetch` by prepared answers: a list for each path, whose last answer repeats. */
function play(answers: Record<string, Played[]>) {
  vi.stubGlobal('fetch', async (path: string, { headers, signal }: RequestInit) => {
    const { Authorization: token, 'X-Business-Id': business } = headers as Record<string, string>;
    asked.push({ path, token, business });
    const list = answers[path] ?? [];
    const played = (list.length > 1 ? list.shift() : list[0]) ?? [404, {}];
    if (played === 'cut') throw new TypeError('network');
    if (played === 'never') await new Promise((_, fail) => signal!.addEventListener('abort', fail));
    const [status, body] = played as [number, unknown];
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  });
}

const token = (name: string): Played => [200, { token: name }];
const session = '/api/auth/session-token';

beforeEach(async () => {
  [asked, left] = [[], []];
  vi.stubGlobal('location', {
    ...{ search: '?business=shop', hostname: 'site', pathname: '/agents-live', hash: '' },
    replace: (address: string) => left.push(address),
  });
  vi.resetModules();
  access = await import('./platform-access.ts');
});
afterEach(() => vi.unstubAllGlobals());

test('one token serves all callers, and an expired one is renewed once', async () => {
  play({
    [session]: [token('one'), token('two')],
    '/api/agents': [
      [401, {}],
      [200, []],
    ],
  });
  expect(await Promise.all([access.api('/api/agents'), access.readyToken()])).toEqual([[], 'one']);
  expect(asked.map(({ path, token: sent }) => [path, sent])).toEqual([
    [session, undefined],
    ['/api/agents', 'Bearer one'],
    [session, undefined],
    ['/api/agents', 'Bearer two'],
  ]);
  play({ [session]: [token('two')], '/api/agents': [[401, {}]] });
  await expect(access.api('/api/agents')).rejects.toMatchObject({ status: 401, detail: '' });
  expect(left).toEqual(['/login?next=%2Fagents-live%3Fbusiness%3Dshop']);
});

test.each([
  ['a refusal', [401, {}] as Played, 401, 1],
  ['an answer without a token', [200, {}] as Played, 401, 1],
  ['no network', 'cut' as Played, 0, 0],
  ['a platform in trouble', [503, {}] as Played, 0, 0],
])(
  '%s of the session is status %#, and only a refusal leads to sign-in',
  async (_, played, status, logins) => {
    play({ [session]: [played] });
    await expect(access.api('/api/agents')).rejects.toMatchObject({ status });
    expect(left).toHaveLength(logins);
  },
);

test('an unknown business leads home for good; other failures say what the platform says', async () => {
  play({
    [session]: [token('one')],
    '/api/agents/x': [
      [404, { detail: 'business_not_found' }],
      [200, 'ok'],
    ],
    '/api/a': [[422, { detail: [{ msg: 'a' }, { message: 'b' }, {}] }]],
    '/api/b': [[500, 'no JSON']],
    '/api/c': [[502, { detail: 'network' }]],
    '/api/d': [[200, '[{"id": 1}, {"i']],
    '/api/e': [[200, '<!doctype html><title>Hotel Wi-Fi</title>']],
  });
  expect(await access.api('/api/agents/x')).toBeUndefined();
  expect(asked.map(({ business }) => business)).toEqual([undefined, 'shop', 'default']);
  const failing = {
    '/api/a': [422, 'a; b'],
    '/api/b': [500, 'HTTP 500'],
    '/api/c': [0, ''],
    '/api/e': [0, ''],
  } as const;
  for (const [path, [status, detail]] of Object.entries(failing))
    await expect(access.api(path)).rejects.toMatchObject({ status, detail });
  await expect(access.api('/api/d', { whole: true })).rejects.toMatchObject({ status: 0 });
});

test('a call that is never answered ends at its limit', async () => {
  play({ [session]: [token('one')], '/api/a': ['never'] });
  await expect(access.api('/api/a', { timeout: 20 })).rejects.toMatchObject({ status: 0 });
});

test('four calls run at once, what the owner sends goes first, and polls never wait', async () => {
  const inLane = makeLanes();
  const began: string[] = [];
  const ends = new Map<string, () => void>();
  const call = (name: string) => () => {
    began.push(name);
    return new Promise<void>((end) => ends.set(name, end));
  };
  for (const name of ['1', '2', '3', '4', '5']) void inLane('read', call(name));
  void inLane('send', call('send'));
  void inLane('poll', call('poll'));
  await Promise.resolve();
  expect(began.sort()).toEqual(['1', '2', '3', '4', 'poll']);
  ends.get('1')!();
  await vi.waitFor(() => expect(began).toHaveLength(6));
  expect(began.at(-1)).toBe('send');
});

test('long calls leave a connection free, and the oldest that may let go makes room for the next', async () => {
  const inLane = makeLanes();
  const begun: string[] = [];
  const begin = (name: string, mayLetGo = false) =>
    inLane(
      'long',
      (letGo) =>
        new Promise<string>((resolve) => {
          begun.push(name);
          letGo?.addEventListener('abort', () => resolve('let go'));
        }),
      mayLetGo,
    );
  const first = begin('run 1', true);
  void begin('file 1');
  void begin('run 2', true);
  await inLane('read', async () => begun.push('read'));
  expect(begun).toEqual(['run 1', 'file 1', 'run 2', 'read']);
  void begin('file 2');
  expect(await first).toBe('let go');
  await Promise.resolve();
  expect(begun).toEqual(['run 1', 'file 1', 'run 2', 'read', 'file 2']);
});
