import { createHash, randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import type { PublishedQv2 } from '../../app/src/shared/channels.ts';
import type { ScreenStreamEvent } from '../../app/src/shared/records/screen.ts';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { gate } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';

declare const qv2: PublishedQv2;

const ECHO = '/api/contracts/echo';

/** Everything that the page's origin stores, including the cookies that scripts can't read. */
async function keptByPage({ page, context }: Journey) {
  const stored = await page.evaluate(async () => [
    { ...localStorage },
    { ...sessionStorage },
    await indexedDB.databases(),
    await caches.keys(),
  ]);
  const { cookies } = await (await context.newCDPSession(page)).send('Network.getAllCookies');
  // every launch sets a cookie, so an empty list would mean that the wrong cookies were read
  expect(cookies).not.toEqual([]);
  return [stored, cookies];
}

test('each call for screens is answered for the business it was made in, and the page never gets the session', async () => {
  const app = await sharedApp();
  const { platform, computer } = app;
  const { screen, create } = app.qv2;
  computer.changeSettings({ realtime_origin: platform.secondAddress });
  const small = Uint8Array.of(1, 2, 3);
  const large = new Uint8Array(randomBytes(300_000));
  const sha256 = createHash('sha256').update(large).digest('hex');
  const ofLarge = { size: large.length, sha256 };

  const calls: [route: string, ask: () => Promise<unknown>, answer: unknown][] = [
    [`PATCH ${ECHO}`, () => screen.api('PATCH', ECHO, { a: 1 }), { text: '{"a":1}' }],
    [`POST ${ECHO}/1`, () => screen.upload(`${ECHO}/1`, [{ data: small }]), { method: 'POST' }],
    [
      `PUT ${ECHO}`,
      () => screen.putChunk(ECHO, large, 'bytes 0-299999/300000'),
      { status: 200, data: ofLarge },
    ],
    ['GET /api/practice/events', () => screen.stream('s', '/api/practice/events'), { id: 's' }],
    ['POST /api/voice/meeting/tts', () => screen.meetingTts('Hello'), { type: 'audio/wav' }],
    ['POST /api/agents/core/speak', () => screen.coreSpeak('Hello'), { bytes: expect.any(Uint8Array) }],
    [
      'POST /api/agents/core/live-ticket',
      () => screen.coreLive(),
      { url: `${platform.address.replace('http', 'ws')}/api/agents/core/live`, enabled: true },
    ],
    [
      `DELETE ${ECHO}`,
      () => create.call('DELETE', ECHO, null, { 'X-App-Id': 'a1' }),
      { headers: { 'x-app-id': 'a1' } },
    ],
    [`GET ${ECHO}`, () => create.binary('GET', ECHO), { type: 'application/json' }],
    [`POST ${ECHO}/2`, () => create.upload(`${ECHO}/2`, { bytes: small }), { method: 'POST' }],
    [`POST ${ECHO}/3`, () => create.stream('s', 'POST', `${ECHO}/3`), { ok: true, plain: true }],
    ['GET /api/uploads/a.png', () => create.picture('/api/uploads/a.png'), expect.stringMatching(/^data:/)],
    ['GET /api/agent-artifacts', () => app.qv2.listArtifacts('a'), { enabled: true }],
    [
      'GET /api/agents/files/a.txt',
      () => app.qv2.webScreenFetch({ path: '/api/agents/files/a.txt', business: 'business-bakery' }),
      { status: 200 },
    ],
  ];
  const late = gate();
  for (const [route] of calls) platform.answer(route, { until: late.opened });
  const answering = Promise.all(calls.map(([, ask]) => ask()));
  const received = () => calls.flatMap(([route]) => platform.requests(route));
  await expect.poll(received).toHaveLength(calls.length);
  await app.qv2.businessSelect('business-garden');
  late.open();

  const answers = await answering;
  expect(answers).toMatchObject(calls.map(([, , answer]) => answer));
  expect(received()).toMatchObject(calls.map(() => ({ cookie: true, businessId: 'business-bakery' })));
  expect(await screen.api('GET', ECHO)).toMatchObject({ headers: { 'x-business-id': 'business-garden' } });

  const others = await Promise.all([
    screen.realtimeSdp('model', 'v=0', 'short-lived-key'),
    screen.streamStop('none'),
    create.streamStop('none'),
    create.base(),
    app.qv2.webScreenOrigin(),
    screen.openWeb('/connections'),
    app.qv2.mediaFetch('/api/uploads/a.txt'),
    app.qv2.webScreenFetch({ path: '/api/auth/me' }),
  ]);
  expect(others.slice(0, 5)).toEqual([
    expect.stringMatching(/^v=/),
    true,
    true,
    platform.address,
    platform.address,
  ]);
  expect(computer.opened()).toEqual([`${platform.address}/connections`]);

  const readable = JSON.stringify([answers, others, await keptByPage(app)], (_name, value: unknown) =>
    value instanceof Uint8Array ? Buffer.from(value).toString() : value,
  );
  expect(readable).toContain('dana@practice.example');
  expect(readable).not.toContain(platform.sessionToken(practiceAccounts[0]!.email));
});

test('every channel refuses a path that leads outside its own routes, and ten calls share one token', async () => {
  const app = await sharedApp();
  const { platform, qv2: page } = app;
  const climbing = ['/api/contracts/%2e%2e/agents', '/api/agent-media/..%2f..%2fauth/me'];
  const malformed = ['/api/uploads/%2E%2e/x', '/api/uploads/..%5cx', '/api/uploads/a\\b', '/api/uploads/a b'];
  const before = platform.requests().length;
  for (const path of [...climbing, ...malformed]) {
    await expect(page.screen.api('GET', path), path).rejects.toThrow('bad path');
    await expect(page.create.call('GET', path), path).rejects.toThrow('screen path not allowed');
    await expect(page.webScreenFetch({ path }), path).rejects.toThrow('path not allowed');
    expect(await page.mediaFetch(path), path).toMatchObject({ status: 'refused', reason: 'malformed path' });
  }
  await expect(page.create.call('GET', '/api/audience/echo')).rejects.toThrow('[qv:403:]');
  expect(await page.mediaFetch('/api/audience/echo')).toMatchObject({ reason: 'not a media path' });
  const arrived = platform.requests().slice(before);
  expect(
    arrived.filter(({ path }) => /contracts|media|uploads|audience|^\/api\/(x|agents)$/.test(path)),
  ).toEqual([]);

  const answers = await app.page.evaluate(() =>
    Promise.all(
      Array.from({ length: 10 }, () =>
        qv2.inBusiness('default').screen.api('GET', '/api/practice/bearer-only'),
      ),
    ),
  );
  expect(answers).toEqual(Array(10).fill({ owner: 'owner-dana' }));
  expect(platform.requests('GET /api/auth/session-token')).toHaveLength(1);
});

test('a stream arrives in order, ends once, and ends with its page', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const heard = await page.evaluate(async () => {
    const events: ScreenStreamEvent[] = [];
    await new Promise((ended) => {
      qv2.screen.onStream((event) => events.push(event) && 'done' in event && ended(null));
      void qv2.inBusiness('default').screen.stream('s', '/api/practice/events');
    });
    await qv2.screen.streamStop('s');
    return events;
  });
  const steps = Array.from({ length: 200 }, (_, n) => ({ id: 's', event: 'step', data: { n } }));
  expect(heard).toEqual([...steps, { id: 's', done: true }]);

  const wholeBeforeOutcome = await page.evaluate(async () => {
    const whole: boolean[] = [];
    qv2.create.onStream((_id, _event, data) => void whole.push(data === 'x🙂'.repeat(300_000)));
    await qv2.inBusiness('default').create.stream('long', 'POST', '/api/generate/practice-events?kind=long');
    return [...whole];
  });
  expect(wholeBeforeOutcome).toEqual([true]);

  await page.evaluate(() => {
    void qv2.inBusiness('default').screen.stream('s', '/api/practice/events?kind=open');
    void qv2.inBusiness('default').create.stream('s', 'POST', '/api/generate/practice-events?kind=open');
  });
  const connected = () => platform.requests().filter(({ query, open }) => query.kind === 'open' && open);
  await expect.poll(connected).toHaveLength(2);
  await page.evaluate(() => location.reload());
  await expect.poll(connected).toHaveLength(0);
});
