import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startPracticePlatform, type PracticePlatform } from '../../../practice-platform/index.ts';
import { deviceChanged, windowMessages } from '../foundation/event-hub.ts';
import { entries, openJournal, recordClaimed } from '../local-actions/journal.ts';
import { readAction } from '../local-actions/outbox-action.ts';
import { setMode } from '../permissions/policy-changes.ts';
import { openPolicy, publicView } from '../permissions/policy-file.ts';
import { apiBase } from '../platform/address.ts';
import { businessHeader, withBusiness } from '../platform/business-scope.ts';
import { api } from '../platform/client.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { askAboutRepetition } from '../platform/changing.ts';
import { loadSessionSecret, openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { loadConfig, openSettings, saveConfig } from '../settings/settings-record.ts';
import { partitions } from '../pages/partitions.ts';
import { NO_ANSWER } from '../shared/no-answer.ts';
import { makeShellInMemory, type ShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { ownPartition } from '../shell/types.ts';
import { announceDeviceChanges } from './device-registration.ts';
import { pollConnect } from './device-sign-in.ts';
import { addSessionService } from './session-services.ts';
import { sessionState } from './session-state.ts';
import { cancelSignIn, signInByBrowser, signInByPassword } from './sign-in-attempt.ts';
import { signOut } from './sign-out.ts';

const dana = ['dana@practice.example', 'practice'] as const;
const tom = ['tom@practice.example', 'practice'] as const;

/** The waits between two polls. The test cuts each one short, but not the practice platform's own delays. */
const polls = vi.hoisted(() => ({ waits: [] as number[] }));
vi.mock('node:timers/promises', async (original) => {
  const timers = await original<typeof import('node:timers/promises')>();
  return {
    ...timers,
    setTimeout(ms: number, value: unknown, options?: { signal?: AbortSignal }) {
      if (options?.signal) polls.waits.push(ms);
      return timers.setTimeout(options?.signal ? 5 : ms, value, options);
    },
  };
});

let platform: PracticePlatform;
let shell: ShellInMemory;
/** What the session services and the window were told. */
const told: unknown[] = [];

addSessionService({
  start: () => void told.push(['start', businessHeader()]),
  stop: (reason) => void told.push(['stop', reason]),
});
windowMessages.listen((channel, values) => void told.push([channel, ...values]));
announceDeviceChanges();

beforeEach(async () => {
  platform = await startPracticePlatform();
  process.env.QV_DESKTOP_PLATFORM = platform.address;
  shell = makeShellInMemory();
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  openJournal(shell.app.folder('profile'));
  openPolicy(shell.app.folder('profile'));
  openSessionSecret(shell.app.folder('profile'), shell.secrets);
  told.length = polls.waits.length = 0;
});

afterEach(async () => {
  await signOut();
  await platform.stop();
});

const outcomes = () => told.filter((entry) => (entry as string[])[0] === 'connect:done');
const requested = (route: string) => platform.requests(route).length;

test('a code confirmed in the browser signs in, and services run in no business', async () => {
  saveConfig({ api_base: `${platform.address}/` });
  const started = await withBusiness('business-old', () => signInByBrowser({ signup: false }));
  expect(started).toEqual({
    user_code: 'PLAY-0001',
    verification_uri: `${platform.address}/connect`,
    expires_in: 600,
  });
  expect(shell.desktop.openedAddresses).toEqual([`${platform.address}/connect?code=PLAY-0001`]);

  platform.answer('GET /api/agent-connect/status', { status: 503, times: 1 });
  platform.approveCode('PLAY-0001');
  const user = expect.objectContaining({ id: 'owner-dana' });
  await expect
    .poll(() => told)
    .toEqual([
      ['stop', 'signing_in'],
      ['start', {}],
      ['connect:done', { ok: true, user }],
    ]);
  expect(loadSessionSecret()).toBe(platform.sessionToken(dana[0]));
  expect(loadConfig()).toMatchObject({ owner_id: 'owner-dana', device_id: expect.stringMatching(/./) });
  expect(loadConfig()).not.toHaveProperty('api_base');
});

test('a stored session goes to the platform that made it and to no other', async () => {
  const other = await startPracticePlatform();
  onTestFinished(other.stop);
  function launchFor({ address }: PracticePlatform) {
    process.env.QV_DESKTOP_PLATFORM = address;
    openSessionSecret(shell.app.folder('profile'), shell.secrets, apiBase);
    return sessionState();
  }
  await launchFor(platform);
  await signInByPassword(...dana);

  expect(await launchFor(other)).toEqual({ connected: false });
  expect(other.requests()).toEqual([]);
  expect(await launchFor(platform)).toMatchObject({ connected: true });

  saveConfig({ device_id: 'of-the-first' });
  await launchFor(other);
  await signInByPassword(...dana);
  expect(JSON.stringify(other.requests())).not.toContain('of-the-first');
  expect(await launchFor(platform)).toEqual({ connected: false });
});

test('a device that the last owner had revoked is no bar to the next one', async () => {
  await signInByPassword(...tom);
  saveConfig({ device_revoked: true });
  platform.answer('POST /api/desktop/devices/register', { status: 503, times: 1 });
  await signInByBrowser({ signup: false });
  platform.approveCode('PLAY-0001');
  await expect.poll(outcomes).toHaveLength(1);
  expect(loadConfig()).toMatchObject({ owner_id: 'owner-dana', device_id: '', device_revoked: false });
});

test('a sign-up comes before the confirmation', async () => {
  await signInByBrowser({ signup: true });
  expect(shell.desktop.openedAddresses).toEqual([
    `${platform.address}/register?next=%2Fconnect%3Fcode%3DPLAY-0001`,
  ]);
});

test('a refused, an expired and an unknown code end the sign-in with their reason', async () => {
  for (const [end, reason] of [
    [platform.refuseCode, 'denied'],
    [platform.expireCode, 'expired'],
    [() => platform.answer('GET /api/agent-connect/status', { status: 404 }), 'expired'],
  ] as const) {
    told.length = 0;
    end((await signInByBrowser({ signup: false })).user_code);
    await expect.poll(() => told).toEqual([['connect:done', { ok: false, reason }]]);
  }
});

test.each([
  { code: { interval: 1, expires_in: 3 }, waits: [1500, 1500, 1500] },
  { code: { expires_in: 4 }, waits: [2000, 2000, 2000] },
  { code: { interval: 600, expires_in: 7200 }, waits: [600_000, 600_000, 600_000, 600_000] },
  { code: { interval: 200 }, waits: [200_000, 200_000, 200_000, 200_000] },
])('polls a code of $code until its time is up', async ({ code, waits }) => {
  const start = Math.ceil(performance.now()); // whole, so that sums of waits hit the deadline exactly
  const clock = vi
    .spyOn(performance, 'now')
    .mockImplementation(() => polls.waits.reduce((a, b) => a + b, start));
  platform.answer('GET /api/agent-connect/status', { body: { status: 'waiting for the owner' } });
  const started = { device_code: 'x', user_code: 'X', verification_uri: '', ...code } as never;
  const decision = await pollConnect(started, { signal: new AbortController().signal });
  clock.mockRestore();
  expect(decision).toEqual({ ok: false, reason: 'expired' });
  expect(polls.waits).toEqual(waits);
});

test('an attempt that was given up saves and reports nothing; only the newest one counts', async () => {
  const first = await signInByBrowser({ signup: false });
  platform.answer('GET /api/agent-connect/status', { delay: 50 });
  await expect.poll(() => requested('GET /api/agent-connect/status')).toBeGreaterThan(0);
  const second = await signInByBrowser({ signup: false });
  platform.approveCode(first.user_code, tom[0]);
  await pause(100);
  expect(told).toEqual([]);
  expect(loadSessionSecret()).toBe('');

  platform.approveCode(second.user_code);
  await expect.poll(() => outcomes()).toHaveLength(1);
  expect(loadConfig().owner_id).toBe('owner-dana');

  const third = await signInByBrowser({ signup: false });
  cancelSignIn();
  platform.approveCode(third.user_code, tom[0]);
  await pause(100);
  expect(outcomes()).toHaveLength(1);
  expect(loadConfig().owner_id).toBe('owner-dana');
});

test('neither a page nor a session goes to an unsafe address', async () => {
  const takeBack = platform.answer('POST /api/agent-connect/start', {
    body: { device_code: 'x', verification_uri: 'file:///etc/passwd' },
  });
  await expect(signInByBrowser({ signup: false })).rejects.toThrow();
  expect(shell.desktop.openedAddresses).toEqual([]);
  takeBack();

  await signInByBrowser({ signup: false });
  const approval = { token: 't', token_type: 'platform_session', api_base: 'http://elsewhere.example' };
  platform.answer('GET /api/agent-connect/status', { body: approval });
  const failure = { ok: false, reason: 'connection_failed', error: expect.any(String) };
  await expect.poll(() => told).toEqual([['connect:done', failure]]);
  expect([loadSessionSecret(), loadConfig().api_base]).toEqual(['', undefined]);
});

test('a password signs in without the session and the business of before', async () => {
  saveSessionSecret('old');
  const outcome = await withBusiness('business-old', () => signInByPassword(` ${dana[0]} `, dana[1]));
  expect(outcome).toEqual({ ok: true, user: expect.objectContaining({ id: 'owner-dana' }) });
  expect(platform.requests('POST /api/auth/login')).toMatchObject([{ cookie: false, businessId: undefined }]);
  expect(loadSessionSecret()).toBe(platform.sessionToken(dana[0]));
  expect(told).toEqual([
    ['stop', 'signing_in'],
    ['start', {}],
  ]);
});

test.each([
  [401, { detail: { code: 'EMAIL_NOT_VERIFIED', message: 'No' } }, 'wrong_credentials', 'No'],
  [403, { detail: { code: 'EMAIL_NOT_VERIFIED' } }, 'email_not_verified', 'login failed (403)'],
  [429, { detail: 'Slow down' }, 'too_many_attempts', 'Slow down'],
  [500, '<html>', 'failed', 'login failed (500)'],
  [200, { challenge: 'x' }, 'two_step', 'two-step sign-in'],
])('a password answered %i %j ends as %s', async (status, body, reason, error) => {
  platform.answer('POST /api/auth/login', { status, body });
  expect(await signInByPassword(...dana)).toEqual({ ok: false, reason, status, error });
  expect(loadSessionSecret()).toBe('');
  expect(told).toEqual([['stop', 'signing_in']]);
});

test('a password follows no redirect to another site', async () => {
  const other = await startPracticePlatform();
  onTestFinished(other.stop);
  const headers = { location: `${other.address}/api/auth/login` };
  platform.answer('POST /api/auth/login', { status: 307, headers });
  expect(await signInByPassword(...dana)).toMatchObject({ ok: false, status: 307 });
  expect(other.requests()).toEqual([]);
});

test('the same owner keeps the device, unless the platform forgot it; another gets a new one, and none of the pages’ sign-ins', async () => {
  const signIn = async (who: readonly [string, string]) => {
    await signInByPassword(...who);
    return loadConfig().device_id;
  };
  const first = await signIn(dana);
  platform.answer('POST /api/desktop/devices/{id}/heartbeat', { status: 500, times: 1 });
  expect(await signIn(dana)).toBe(first);
  expect(await signIn(dana)).toBe(first);
  platform.forgetDevice();
  const second = await signIn(dana);
  const otherSites = shell.partition(partitions.outside);
  expect(otherSites.cleared).toEqual([]);
  const third = await signIn(tom);
  expect(otherSites.cleared).toEqual(['everything']);
  expect(new Set([first, second, third, undefined]).size).toBe(4);
  expect(loadConfig().owner_id).toBe('owner-tom');
});

test('a sign-in that broke off is finished once the platform confirms the session', async () => {
  await signInByPassword(...dana);
  const device = loadConfig().device_id;
  platform.answer('GET /api/auth/me', { status: 503, times: 1 });
  await expect(signInByPassword(...tom)).rejects.toMatchObject({ status: 503 });
  expect(loadConfig()).toMatchObject({ owner_id: 'owner-dana', device_id: device });

  told.length = 0;
  const states = await withBusiness('business-old', () => Promise.all([sessionState(), sessionState()]));
  expect(states[0]).toMatchObject({ connected: true, config: { owner_id: 'owner-tom' } });
  expect(loadConfig().device_id).not.toBe(device);
  expect(requested('POST /api/desktop/devices/register')).toBe(2);
  expect(told).toEqual([
    ['stop', 'signing_in'],
    ['start', {}],
  ]);
});

test('the session state tells a missing, a refused and an unreachable session apart', async () => {
  expect(await sessionState()).toEqual({ connected: false });
  expect(platform.requests()).toEqual([]);

  await signInByPassword(...dana);
  saveConfig({ local_mcp_custom: [{ name: 'mine', command: 'x', env: { KEY: 'my-key' } }] });
  const state = await sessionState();
  expect(state).toMatchObject({ connected: true, secret_storage: 'encrypted', device: { revoked: false } });
  expect(JSON.stringify(state)).not.toContain('my-key');

  for (const [status, stale, unreachable] of [
    [401, true, false],
    [403, false, false],
    [429, false, true],
    [503, false, true],
  ] as const) {
    platform.answer('GET /api/auth/me', { status, times: 1 });
    expect(await sessionState()).toEqual({ connected: false, stale, unreachable });
  }
  await platform.stop();
  expect(await sessionState()).toEqual({ connected: false, stale: false, unreachable: true });
  expect(loadSessionSecret()).not.toBe('');
  platform = await startPracticePlatform();
});

test('a platform that takes the question and never answers counts as unreachable after a while', async () => {
  await signInByPassword(...dana);
  platform.answer('GET /api/auth/me', { never: true });
  const before = requested('GET /api/auth/me');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const state = sessionState();
  await expect.poll(() => requested('GET /api/auth/me')).toBe(before + 1);
  vi.advanceTimersByTime(30_000);
  expect(await state).toEqual({ connected: false, stale: false, unreachable: true });
});

test('a session that ended while the platform was asked about it is not signed in', async () => {
  await signInByPassword(...dana);
  platform.answer('GET /api/auth/me', { delay: 50, status: 200, body: { user: { id: 'owner-dana' } } });
  const state = sessionState();
  await signOut();
  told.length = 0;
  expect(await state).toEqual({ connected: false });
  expect([loadConfig().owner_id, told]).toEqual(['', []]);
});

test('signing out leaves nothing of the account, but the choices of this computer', async () => {
  await signInByPassword(...dana);
  saveConfig({ ui_language: 'he', business_selections: { here: 'business-bakery' } });
  const pages = shell.partition(ownPartition);
  await pages.setCookie(platform.address, { name: SESSION_COOKIE, value: 'x' });
  told.length = 0;

  expect(await signOut()).toEqual({ ok: true, device_revoked: true, logged_out: true });
  expect(told).toEqual([
    ['stop', 'signed_out'],
    ['session:ended', { device_revoked: true, logged_out: true }],
  ]);
  expect(loadSessionSecret()).toBe('');
  expect(loadConfig()).toEqual({
    owner_id: '',
    device_id: '',
    device_name: '',
    device_revoked: false,
    connected_at: '',
    server_protocol_version: 0,
    ui_language: 'he',
    business_selections: { here: 'business-bakery' },
  });
  expect([pages.cookies, pages.cleared]).toEqual([[], [platform.address]]);
});

test('a bypass ends with the owner who chose it; every other mode stays', async () => {
  await signInByPassword(...dana);
  setMode('bypass');
  await signInByPassword(...dana);
  expect(publicView().mode).toBe('bypass');
  await signInByPassword(...tom);
  expect(publicView().mode).toBe('ask');

  setMode('bypass');
  await signOut();
  expect(publicView().mode).toBe('ask');
  setMode('accept_edits');
  await signOut();
  expect(publicView().mode).toBe('accept_edits');
});

test.each([
  ['signs out', signOut],
  ['makes room for another one', () => signInByPassword(...tom)],
])('what was begun is neither reported nor asked about once its owner %s', async (_, end) => {
  const question = vi.fn(async () => false);
  askAboutRepetition(question);
  await signInByPassword(...dana);
  recordClaimed(readAction({ id: 'a1', kind: 'read_file' }), 'token', 'owner-dana');
  platform.answer('POST /api/letters', { body: {} });
  platform.answer('POST /api/letters', { lost: true, times: 1 });
  const send = () => api('POST', '/api/letters', { to: 'Lia' });
  await expect(send()).rejects.toMatchObject({ code: NO_ANSWER });

  await end();
  expect(entries()).toEqual([]);
  await signInByPassword(...tom);
  expect(await send()).toEqual({});
  expect(question).not.toHaveBeenCalled();
});

test('the owner can sign out while the platform is away', async () => {
  await signInByPassword(...dana);
  await platform.stop();
  expect(await signOut()).toEqual({ ok: true, device_revoked: false, logged_out: false });
  expect(loadSessionSecret()).toBe('');
  platform = await startPracticePlatform();
});

test('a change of this computer is announced while it is registered', async () => {
  deviceChanged.tell();
  await signInByPassword(...dana);
  deviceChanged.tell();
  await expect.poll(() => requested('POST /api/desktop/devices/{id}/heartbeat')).toBe(1);
});
