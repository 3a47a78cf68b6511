import { describe, expect, test, vi } from 'vitest';
import { webServersPage, type Echo, type PlayedAnswer } from '../../../practice-platform/index.ts';
import { openChannels } from '../../../tests/support/open-channels.ts';
import { saveSessionSecret } from '../settings/session-secret.ts';
import { saveConfig } from '../settings/settings-record.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import type { Route } from '../shared/platform-path.ts';
import type { Method, WebScreenFetchRequest } from '../shared/records/screen.ts';

const ECHO = '/api/contracts/echo';
const MIB = 1024 * 1024;
const bytes = (text: string) => new TextEncoder().encode(text);

/** Parses a form, as the server received it, with Node's own parser, and returns its parts. */
async function formOf(echo: unknown) {
  const { text, headers } = echo as Echo;
  const form = await new Response(text, { headers }).formData();
  const read = async ([name, value]: [string, FormDataEntryValue]) =>
    typeof value === 'string' ? [name, value] : [name, value.name, value.type, await value.text()];
  return Promise.all([...form].map(read));
}

async function withPages() {
  const channels = await openChannels();
  const pageOf = (page: 'main-window' | 'launcher') => {
    const window = channels.shell.openWindow({ title: '', width: 1, height: 1, page });
    window.page.load(ownPageAddress(page));
    return window.page;
  };
  return {
    ...channels,
    askFrom: channels.shell.askFrom,
    page: pageOf('main-window'),
    other: pageOf('launcher'),
  };
}

describe('app screens', () => {
  const api = async (
    channels: Awaited<ReturnType<typeof openChannels>>,
    path: string,
    method: Method = 'GET',
  ) => channels.ask('screen:api', { method, path, body: undefined, headers: undefined });

  test('saving bytes suggests a name without a folder, and tells when the owner cancelled', async () => {
    const { ask, shell } = await openChannels();
    expect(await ask('screen:save-bytes', '../../a:b.csv', bytes('a'))).toEqual({ saved: false });
    await expect(ask('screen:save-bytes', 'a.csv', {} as never)).rejects.toThrow('bad data');
    expect(shell.desktop.dialogs.suggested).toEqual([expect.stringMatching(/downloads.a_b\.csv$/)]);
  });

  test('a call passes four headers, and no body with a reading', async () => {
    const channels = await openChannels();
    const headers = { 'x-BUSINESS-id': 'other', Accept: 'a'.repeat(300), Authorization: 'x', Cookie: 'x=1' };
    const path = `${ECHO}?next=//../x`;
    const echo = (await channels.ask('screen:api', { method: 'GET', path, body: { a: 1 }, headers })) as Echo;
    expect(echo).toMatchObject({ size: 0, headers: { 'x-business-id': 'other', accept: 'a'.repeat(200) } });
    expect(echo.headers).not.toHaveProperty('authorization');

    await expect(api(channels, ECHO, 'HEAD' as Method)).rejects.toThrow('bad method [qv:400:]');
    for (const path of ['/connect', '/api//x', `/api/${'x'.repeat(3996)}`])
      await expect(api(channels, path)).rejects.toThrow('bad path [qv:400:]');
  });

  test.each([
    [{ message: 'No credits', code: 'out' }, 'No credits [qv:402:out]'],
    [{ error: 'e'.repeat(400) }, `${'e'.repeat(300)} [qv:402:]`],
    [[{ loc: 'x' }], 'GET /api/x -> 402 [qv:402:]'],
    ['As it is', 'As it is [qv:402:]'],
  ])('the detail %j reaches the screen', async (detail, message) => {
    const channels = await openChannels();
    channels.platform.answer('GET /api/x', { status: 402, body: { detail } });
    await expect(api(channels, '/api/x')).rejects.toMatchObject({ message });
  });

  test('a record is gone only where the platform itself says so', async () => {
    const { ask, platform } = await openChannels();
    const find = (path: string) => ask('screen:record', { business: '', path: path as Route });
    const answers = (answer: PlayedAnswer) => platform.answer('GET /api/notes/{note}', answer);
    const sayings: [PlayedAnswer, unknown][] = [
      [{ body: { text: 'a' } }, { record: { text: 'a' } }],
      [{ status: 404, body: { detail: 'Note not found' } }, {}],
      [{ status: 404, body: { detail: { code: 'not_found' } } }, {}],
    ];
    for (const [answer, found] of sayings) {
      answers(answer);
      expect(await find('/api/notes/one')).toEqual(found);
    }
    for (const answer of [
      { status: 404, ...webServersPage },
      { status: 404 },
      { status: 403 },
      { cut: true },
    ]) {
      answers(answer);
      await expect(find('/api/notes/one')).rejects.toThrow();
    }
    answers({ body: { notes: [{ id: 7 }], count: 1 } });
    expect([await find('/api/notes/all#7'), await find('/api/notes/all#8')]).toEqual([
      { record: { id: 7 } },
      {},
    ]);
    answers({ body: [{ id: 'a', active: false }] });
    const deleted = ask('screen:record', {
      business: '',
      path: '/api/notes/all#a' as Route,
      until: 'active',
    });
    expect(await deleted).toEqual({});
    answers({ body: { accounts: [{ account: 'a' }] } });
    expect(await find('/api/notes/all#a')).toEqual({ record: { account: 'a' } });
    answers({ body: { count: 1 } });
    await expect(find('/api/notes/all#7')).rejects.toThrow('no list');
    for (const part of [{ has_more: true }, { count: 3 }, { official_error: 'No answer' }]) {
      answers({ body: { notes: [{ id: 7 }, { id: 8 }], ...part } });
      await expect(find('/api/notes/all#9')).rejects.toThrow('only a part');
    }
    answers({ body: { notes: [{ id: 7 }, { id: 8 }], has_more: false, official_error: '' } });
    await expect(find('/api/notes/all?limit=2#9')).rejects.toThrow('only a part');
    expect(await find('/api/notes/all?limit=3#9')).toEqual({});
  });

  test('the session that comes with a new password reaches no page', async () => {
    const { ask, platform } = await openChannels();
    const body = { current_password: 'practice', new_password: 'olive-street-9' };
    const path = '/api/auth/profile';
    const answer = await ask('screen:api', { method: 'PUT', path, body, headers: undefined });
    expect(answer).toMatchObject({ full_name: 'Dana Levi' });
    expect(JSON.stringify(answer)).not.toContain(platform.sessionToken('dana@practice.example'));
  });

  test('the token is kept for four minutes, for one session, and until it is refused', async ({
    onTestFinished,
  }) => {
    const channels = await openChannels();
    const { platform } = channels;
    const route = 'GET /api/auth/session-token';
    const call = () => api(channels, '/api/practice/bearer-only');
    const tokensAfter = async (asked: Promise<unknown>) => (await asked, platform.requests(route).length);

    platform.answer('GET /api/auth/me', { status: 401 });
    expect(await tokensAfter(expect(api(channels, '/api/auth/me')).rejects.toThrow('401'))).toBe(0);
    platform.answer(route, { status: 503, times: 1 });
    expect(await tokensAfter(expect(call()).rejects.toThrow('[qv:401:]'))).toBe(1);
    expect([await tokensAfter(call()), await tokensAfter(call())]).toEqual([2, 2]);

    vi.setSystemTime(Date.now() + 240_001);
    onTestFinished(() => void vi.useRealTimers());
    expect(await tokensAfter(call())).toBe(3);
    platform.answer('GET /api/practice/bearer-only', { status: 401, times: 2 });
    expect(await tokensAfter(expect(call()).rejects.toThrow('[qv:401:]'))).toBe(3);
    expect(await tokensAfter(call())).toBe(4);
    saveSessionSecret(platform.sessionToken('tom@practice.example'));
    expect(await call()).toEqual({ owner: 'owner-tom' });
  });

  test('an upload is fields, then files, and no name can break out of its part', async () => {
    const { ask, platform } = await openChannels();
    const files = [
      { field: 'a"\r\nb', name: 'דוח".txt', type: 'text/plain\r\nX: 1', data: bytes('one') },
      {},
    ];
    const upload = { path: ECHO, files, fields: { n: 1 }, headers: {} };
    expect(await formOf(await ask('screen:upload', upload))).toEqual([
      ['n', '1'],
      ['a"\r\nb', 'דוח".txt', 'application/octet-stream', 'one'],
      ['file', 'file', 'application/octet-stream', ''],
    ]);
    platform.answer(`POST ${ECHO}`, { status: 401, body: {} });
    await expect(ask('screen:upload', upload)).rejects.toThrow('upload -> 401 [qv:401:]');
  });

  test('a piece out of turn is an answer that tells where to go on', async () => {
    const { ask } = await openChannels();
    const put = (range: string) =>
      ask('screen:put-chunk', { path: '/api/practice/piece', data: bytes('ab'), range, headers: {} });
    expect(await put('bytes 0-1/6')).toEqual({ status: 200, data: { offset: 2, done: false } });
    expect(await put('bytes 4-5/6')).toEqual({ status: 409, data: { offset: 2 } });
    for (const range of ['bytes=0-1/6', 'bytes 0-1/*']) await expect(put(range)).rejects.toThrow('bad range');
  });

  test('what is no bytes is neither a file nor a piece of one', async () => {
    const { ask, platform } = await openChannels();
    for (const data of [[1, 2], { length: 3 }, 7] as never[]) {
      const sent = { path: ECHO, headers: {} };
      await expect(ask('screen:upload', { ...sent, files: [{ data }], fields: {} })).rejects.toThrow(
        'bad data',
      );
      await expect(ask('screen:put-chunk', { ...sent, data, range: 'bytes 0-1/2' })).rejects.toThrow(
        'bad data',
      );
    }
    expect(platform.requests().filter(({ path }) => path === ECHO)).toEqual([]);
  });

  test("a stream's id is its page's own, and its last message says how it ended", async () => {
    const { askFrom, page, other, platform } = await withPages();
    const stream = (from: typeof page, id: string, kind: string) =>
      askFrom({ page: from }, 'screen:stream', { id, path: `/api/practice/events?kind=${kind}` });
    const heard = ({ messages }: typeof page) => messages.map(([, event]) => event);
    const begun = { id: 's', event: 'message', data: 'begun' };

    await Promise.all([stream(page, 's', 'open'), stream(other, 's', 'open')]);
    await expect(stream(page, 's', 'open')).rejects.toThrow('stream id in use');
    await expect.poll(() => [heard(page), heard(other)]).toEqual([[begun], [begun]]);
    await askFrom({ page }, 'screen:stream-stop', 's');
    await expect.poll(() => heard(page)).toEqual([begun, { id: 's', done: true, error: '' }]);
    await expect.poll(() => platform.requests().filter(({ open }) => open)).toHaveLength(1);

    other.emit('closed');
    await expect.poll(() => platform.requests().filter(({ open }) => open)).toHaveLength(0);
    await stream(page, 's', 'endless');
    await expect.poll(() => heard(page)[2]).toEqual({ id: 's', done: true, error: 'SSE event exceeds 1MB' });
    expect(heard(other)).toEqual([begun]);
  });

  test('only a page of the platform opens in the browser', async () => {
    const { ask, shell, platform } = await openChannels();
    for (const path of ['//other.example', '/\\other.example', '/\t/other.example', 'https://other.example'])
      await expect(ask('screen:open-web', path)).rejects.toMatchObject({ message: 'bad path' });
    await ask('screen:open-web', '/connections');
    expect(shell.desktop.openedAddresses).toEqual([`${platform.address}/connections`]);
  });
});

describe('voice', () => {
  test('speech has its defaults and its limits', async () => {
    const { ask, platform } = await openChannels();
    await ask('screen:meeting-tts', { text: 'x'.repeat(2000), voice: undefined });
    const speak = () => ask('screen:core-speak', { text: 'hi', lang: undefined });
    await speak();
    expect(platform.requests().map(({ body }) => body)).toEqual([
      { text: 'x'.repeat(1400), voice: 'alloy' },
      { text: 'hi', lang: 'he' },
    ]);
    platform.answer('POST /api/agents/core/speak', { body: new Uint8Array(8 * MIB + 1) });
    await expect(speak()).rejects.toThrow('speech too large [qv:413:]');
    platform.answer('POST /api/agents/core/speak', { status: 402 });
    await expect(speak()).rejects.toThrow('speak -> 402 [qv:402:]');
  });

  test('a ticket for another socket is none', async () => {
    const { ask, platform } = await openChannels();
    for (const body of [{ ticket: '' }, { ticket: 't', path: '/api/other' }]) {
      platform.answer('POST /api/agents/core/live-ticket', { body });
      await expect(ask('screen:core-live')).rejects.toThrow('no live ticket [qv:502:]');
    }
  });

  test('an offer tries both paths, follows no redirect, and never carries the session', async () => {
    const { ask, platform } = await openChannels();
    const offer = (change = {}) =>
      ask('screen:realtime-sdp', { model: 'm-1', sdp: 'v=0', ephemeral: 'key-12345', ...change });
    saveConfig({ realtime_origin: 'http://other.example' });
    await expect(offer()).rejects.toThrow('not a safe');
    saveConfig({ realtime_origin: platform.address });
    await expect(offer({ model: '../x' })).rejects.toThrow('bad model');
    await expect(offer({ sdp: 'o=0' })).rejects.toThrow('bad sdp');
    await expect(offer({ ephemeral: 'short' })).rejects.toThrow('bad key');

    platform.answer('POST /v1/realtime/calls', { body: 'no answer' });
    expect(await offer()).toMatch(/^v=0/);
    platform.answer('POST /v1/realtime', { status: 307, headers: { location: '/v1/other' }, body: 'moved' });
    await expect(offer()).rejects.toThrow('SDP exchange failed: 307 moved [qv:502:]');
    expect(platform.requests().map(({ cookie, businessId }) => cookie || businessId)).toEqual(
      Array(4).fill(undefined),
    );
  });
});

describe('making screens', () => {
  test('an upload is one file of bounded size, then its fields', async () => {
    const { ask } = await openChannels();
    const upload = (data: Uint8Array) =>
      ask(
        'create:upload',
        ECHO,
        { bytes: data, name: 'a.txt' },
        { long: 'x'.repeat(5000) },
        {},
        'File',
        'ASK',
      );
    expect(await formOf(await upload(bytes('one')))).toEqual([
      ['file', 'a.txt', 'application/octet-stream', 'one'],
      ['long', 'x'.repeat(4000)],
    ]);
    for (const size of [0, 60 * MIB + 1])
      await expect(upload(new Uint8Array(size))).rejects.toThrow('file too large or empty');
  });

  test.each([
    [{ detail: 'In words', error: 'e' }, 'In words'],
    [{ detail: { code: 'no_credits', message: 'm' } }, 'no_credits'],
    [{ detail: { message: 'm' }, error: 'e' }, 'm'],
    [{ error: 'e' }, 'e'],
    ['<html>', `POST ${ECHO} -> 402`],
  ])('the refusal %j is told as %j', async (body, message) => {
    const { ask, platform } = await openChannels();
    platform.answer(`POST ${ECHO}`, { status: 402, body });
    await expect(ask('create:binary', 'POST', ECHO, null, {})).rejects.toMatchObject({
      message: `${message} [qv:402:]`,
    });
  });

  test('a refusal brings its status and its whole answer to the page', async () => {
    const { ask, platform } = await openChannels();
    const body = { detail: { code: 'no_credits', missing: 12 } };
    platform.answer(`* ${ECHO}`, { status: 402, body });
    const refusal = { status: 402, data: body };
    await expect(ask('create:call', 'POST', ECHO, null, {})).rejects.toMatchObject({
      message: `POST ${ECHO} -> 402 [qv:402:]`,
      ...refusal,
    });
    await expect(
      ask('create:upload', ECHO, { bytes: bytes('a'), name: 'a' }, {}, {}, 'file', 'ASK'),
    ).rejects.toMatchObject(refusal);
  });

  test('a cancelled save asks nothing, and a picture keeps only a picture type', async () => {
    const { ask, platform, shell } = await openChannels();
    expect(await ask('create:save-file', ECHO, 'a/b\\c:d.pdf', null)).toBe('');
    expect(shell.desktop.dialogs.suggested).toEqual([expect.stringMatching(/downloads.c_d\.pdf$/)]);
    expect(platform.requests()).toEqual([]);
    expect(await ask('create:picture', '/api/uploads/a.png', 'text/html')).toMatch(/^data:image\/png;/);
    expect(await ask('create:picture', '/api/uploads/a.png', 'image/svg+xml')).toMatch(
      /^data:image\/svg\+xml;/,
    );
    expect(await ask('create:picture', '/api/uploads/403.png', '')).toBe('');
  });

  test.each([
    [
      'text',
      { ok: true },
      [
        ['message', 'two\nlines'],
        ['message', 1],
      ],
    ],
    [
      'unended',
      { ok: true },
      [
        ['message', 1],
        ['last', 2],
      ],
    ],
    ['plain', { ok: true, plain: true, data: { done: true } }, [['result', { done: true }]]],
    ['endless', 'stream event too large', []],
    ['cut', 'No answer came [qv::NO_ANSWER]', [['message', 'begun']]],
  ])('a stream of the kind %s', async (kind, outcome, events) => {
    const { askFrom, page } = await withPages();
    const path = `/api/generate/practice-events?kind=${kind}`;
    const ended = askFrom({ page }, 'create:stream', 's', 'POST', path, null, {});
    expect(await ended.catch(({ message }: Error) => message)).toEqual(outcome);
    expect(page.messages).toEqual(events.map((event) => ['create:stream', 's', ...event]));
  });

  test('a stream that is stopped before its answer is cancelled, not failed', async () => {
    const { askFrom, page, platform } = await withPages();
    platform.answer(`POST ${ECHO}`, { never: true });
    const ended = askFrom({ page }, 'create:stream', 's', 'POST', ECHO, null, {});
    await expect.poll(() => platform.requests()).toMatchObject([{ body: {} }]);
    await askFrom({ page }, 'create:stream-stop', 's');
    expect(await ended).toEqual({ ok: false, cancelled: true });
  });
});

describe('web screens', () => {
  const echoOf = ({ body }: { body: Uint8Array }) => JSON.parse(new TextDecoder().decode(body)) as Echo;

  test('the business goes to three kinds of routes, which are refused without one', async () => {
    const { ask, platform } = await openChannels();
    platform.answer('GET /api/{any*}', { status: 404 });
    const businessAt = async (path: string, business = 'business-bakery') => {
      const headers = { 'X-Business-Id': 'mine' };
      expect((await ask('webscreen:fetch', { path, business, headers })).status).toBe(404);
      return platform.requests().at(-1)?.businessId;
    };
    for (const path of ['/api/agents?x=1', '/api/agents/a', '/api/voice/agents-overview'])
      expect(await businessAt(path)).toBe('business-bakery');
    for (const path of ['/api/agents-x', '/api/voice/calls', '/api//a..b'])
      expect(await businessAt(path)).toBeUndefined();
    expect(await businessAt('/api/agents', '')).toBe('');
    await expect(ask('webscreen:fetch', { path: '/api/agents' })).rejects.toThrow('business_missing');
  });

  test('each form of a body goes out with its type', async () => {
    const { ask } = await openChannels();
    const post = async (body: WebScreenFetchRequest['body'], headers = {}) =>
      echoOf(await ask('webscreen:fetch', { method: 'post', path: ECHO, body, headers }));
    const own = { 'Content-Type': 'a/own' };
    expect(await post({ text: 'é', type: 'a/b' })).toMatchObject({
      size: 2,
      headers: { 'content-type': 'a/b' },
    });
    expect(await post({ data: bytes('ab'), type: 'a/b' }, own)).toMatchObject({
      text: 'ab',
      headers: { 'content-type': 'a/own' },
    });
    expect(await post({ data: new Uint8Array() })).toMatchObject({ size: 0 });
    const form = await post(
      {
        form: [
          ['a', '1'],
          ['a', { type: 'a/b', data: bytes('2') }],
        ],
      },
      own,
    );
    expect(await formOf(form)).toEqual([
      ['a', '1'],
      ['a', 'file', 'a/b', '2'],
    ]);
  });

  test('a packed answer has its true length, and only the listed headers come back', async () => {
    const { ask, platform } = await openChannels();
    const packed = await ask('webscreen:fetch', { path: `${ECHO}?packed` });
    expect(echoOf(packed).method).toBe('GET');
    expect(packed.headers).toEqual({
      'content-type': 'application/json',
      'content-length': `${packed.body.length}`,
    });
    platform.answer('HEAD /api/x', { body: bytes('abc'), headers: { 'set-cookie': 'qve2_session=new' } });
    const { headers, body } = await ask('webscreen:fetch', { method: 'HEAD', path: '/api/x' });
    expect([headers, body.length]).toEqual([{ 'content-length': '3' }, 0]);
  });

  test('what is refused is not sent', async () => {
    const { ask, askFrom, other, platform } = await withPages();
    const refused: [Partial<WebScreenFetchRequest>, string][] = [
      [{ method: 'OPTIONS' }, 'method not allowed'],
      [{ path: '/api/x?a b' }, 'path not allowed'],
      [{ path: '/api/x#a' }, 'path not allowed'],
      [
        {
          body: {
            form: [
              ['a', 'x'],
              ['b', { data: new Uint8Array(200 * MIB) }],
            ],
          },
        },
        'request too large',
      ],
      [{ method: 'PUT', body: { text: 1 } as never }, 'body not understood'],
    ];
    for (const [asked, why] of refused)
      await expect(ask('webscreen:fetch', { path: ECHO, ...asked })).rejects.toThrow(`web screen: ${why}`);
    await expect(askFrom({ page: other }, 'webscreen:fetch', { path: ECHO })).rejects.toThrow(
      'not the main window',
    );
    expect(platform.requests()).toEqual([]);
  });
});
