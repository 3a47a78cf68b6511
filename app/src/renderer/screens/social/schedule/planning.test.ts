import { beforeEach, expect, test, vi } from 'vitest';
import { HOUR_MS, MINUTE_MS } from '../../../../shared/durations.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import type { ScreenContext } from '../../host/index.ts';
import { openHub, type ScheduleRequest, type Ways } from '../hub.ts';
import type { Slot } from '../post-records.ts';
import { begunPost } from './begun-post.ts';
import { planning } from './planning.ts';

vi.mock('../../../shared/qv2.ts', () => ({ qv2: { settleWrite: vi.fn() } }));

beforeEach(() => {
  for (const id of ['post|', 'post|cake', 'planned post|s'])
    endCopies({ id, isRecord: true, name: () => '' });
});

const AT = Date.now() + 86_400_000;
const refused = (status: number) => new Error(`Refused [qv:${status}:]`);
const accounts = [
  { account_id: 'olive', platform: 'instagram', status: 'connected' },
  { account_id: 'old', platform: 'facebook', status: 'expired' },
  { account_id: 'café', platform: 'facebook', status: 'connected' },
];
const usual: Record<string, unknown> = {
  'GET /api/content/items/cake': { item: { id: 'cake', title: 'Cake', kind: 'image', stage: 'approved' } },
  'GET /api/content/accounts': { accounts, slots: {} },
  'GET /api/content/slots/s': {
    slot: { id: 's', item_id: 'cake', platform: 'instagram', status: 'planned', scheduled_at: new Date(AT) },
  },
  'GET /api/content/limits': {
    platforms: ['instagram', 'facebook'].map((id) => ({ id, post: { kinds: ['image', 'text'] } })),
  },
};

/** Opens the sheet that schedules a post, with these answers of the platform. An array has one answer for each call. */
async function open(request: ScheduleRequest, answers: Record<string, unknown> = {}) {
  const sent: { what: string; body?: unknown }[] = [];
  const left = new AbortController();
  async function ask(method: string, path: string, body?: unknown) {
    const what = `${method} ${path.split(/[?#]/)[0]}`;
    if (method !== 'GET') sent.push({ what: what.replace('/api/content/', ''), body });
    const answer = answers[what] ?? usual[what] ?? {};
    const now = Array.isArray(answer) ? (answer.length > 1 ? answer.shift() : answer[0]) : answer;
    const told = typeof now === 'function' ? await now() : now;
    if (told instanceof Error) throw told;
    return told;
  }
  const ctx = {
    ...{ owner: 'ann', business: 'olive', signal: left.signal, toast: vi.fn() },
    newest: () => () => () => true,
    copyOf: (kind: string, id = '') => ({ id: `${kind}|${id}`, isRecord: !!id, name: () => kind }),
    get: (path: string) => ask('GET', path),
    api: ask,
  } as unknown as ScreenContext;
  const hub = openHub(ctx, {} as Ways);
  await hub.loadAccounts();
  const post = planning(
    ctx,
    hub,
    { at: AT, ...request },
    { changed() {}, edit() {}, isAsSeen: async () => true },
  );
  await post.start();
  function leave() {
    left.abort();
    post.leave();
  }
  return { post, hub, leave, sent, made: () => sent.map(({ what }) => what) };
}

const POST = 'POST slots';
const CHECK = 'ASK check';
const problem = (severity: string) => ({ problems: [{ severity, message: 'Too long' }] });
const warned = problem('warn');

test.each([
  { found: 'nothing', check: {}, presses: 1, sends: [CHECK, POST] },
  { found: 'a warning, once', check: warned, presses: 1, sends: [CHECK] },
  { found: 'a warning, twice', check: warned, presses: 2, sends: [CHECK, POST] },
  { found: 'a block', check: problem('block'), presses: 2, sends: [CHECK] },
  { found: 'no check', check: refused(404), presses: 1, sends: [CHECK, POST] },
  { found: 'a failure', check: refused(500), presses: 2, sends: [CHECK, CHECK] },
])('a check that finds $found', async ({ check, presses, sends }) => {
  const { post, made } = await open({ item: 'cake' }, { 'ASK /api/content/check': check });
  for (let press = 0; press < presses; press++) await post.send();
  expect(made()).toEqual(sends);
  expect(post.isOnlyWarned()).toBe(check === warned);
});

test('another network, form or version asks for a new check', async () => {
  const { post, made } = await open({ item: 'cake' }, { 'ASK /api/content/check': problem('warn') });
  await post.send();
  expect(post.problems()).toHaveLength(1);
  post.chooseNetwork('facebook');
  expect(post.problems()).toBeUndefined();
  await post.send();
  expect(post.state.trouble).toContain('Choose the account');
  post.chooseAccount('café');
  expect(post.state.trouble).toBe('');
  await post.send();
  expect(made()).toEqual([CHECK, CHECK]);
});

const written = 'Bagels';
test.each([
  { of: 'no time', at: undefined, says: 'Choose a date' },
  { of: 'a time in 30 seconds', at: Date.now() + MINUTE_MS / 2, says: 'That time has passed' },
  { of: 'an account to choose', network: 'facebook', says: 'Choose the account' },
  { of: 'nothing written', text: ' ', says: '' },
])('$of sends nothing', async ({ says, network = 'instagram', text = written, ...more }) => {
  const { post, sent } = await open({ platform: network });
  post.write(text);
  if ('at' in more) post.chooseTime(more.at);
  expect(await post.send()).toBe('');
  expect(post.state.trouble).toContain(says);
  expect(sent).toEqual([]);
});

test('a post whose answer was lost is planned once, also at another time', async () => {
  const plannedAt = (at: number) => ({
    ...(usual['GET /api/content/items/cake'] as object),
    slots: [
      { id: 'first', platform: 'instagram', status: 'planned', scheduled_at: new Date(at).toISOString() },
    ],
  });
  for (const later of [0, HOUR_MS]) {
    const item = { now: usual['GET /api/content/items/cake'] };
    const { post, sent } = await open(
      { item: 'cake' },
      { 'GET /api/content/items/cake': () => item.now, 'POST /api/content/slots': refused(502) },
    );
    expect(await post.send()).toBe('');
    item.now = plannedAt(AT);
    post.chooseTime(AT + later);
    expect(await post.send()).toContain('on the calendar');
    expect(sent.slice(1)).toMatchObject([
      { what: POST },
      { what: 'PATCH slots/first', body: { scheduled_at: new Date(AT + later).toISOString() } },
    ]);
  }
});

test('what was pressed is what leaves, whatever is read meanwhile', async () => {
  const connected = { accounts, slots: {} };
  const { post, hub, sent } = await open(
    { item: 'cake', platform: 'instagram' },
    {
      'GET /api/content/accounts': () => connected,
      async 'ASK /api/content/check'() {
        connected.accounts = [{ ...accounts[0]!, account_id: 'other' }];
        await hub.loadAccounts();
      },
    },
  );
  await post.send();
  expect(sent.at(-1)).toMatchObject({ what: POST, body: { platform: 'instagram', account_id: 'olive' } });
});

test('a new post waits while the screen is left, until it was sent', async () => {
  const shelf = 'ann|olive';
  const first = await open({ platform: 'instagram' });
  first.post.write(written);
  first.leave();
  const slot = { id: 's', item: 'cake', platform: 'instagram', at: AT, status: 'planned' } as Slot;
  const other = await open({ slot });
  const sending = other.post.send();
  other.leave();
  await sending;
  expect(begunPost(shelf)?.text).toBe(written);

  const next = await open(
    { platform: 'instagram' },
    { 'POST /api/content/items': [refused(500), { item: { id: 'new', kind: 'text' } }] },
  );
  const failing = next.post.send();
  next.leave();
  expect(begunPost(shelf)).toBeUndefined();
  await failing;
  expect(begunPost(shelf)?.text).toBe(written);
});
