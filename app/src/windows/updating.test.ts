// Tests the updater from the platform's answer to the restart, with signed releases of the practice platform.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { startPracticePlatform } from '../../../practice-platform/index.ts';
import type { Delivery } from '../../../practice-platform/releases/deliveries.ts';
import type { ReleaseKind } from '../../../practice-platform/releases/kinds.ts';
import { makePracticeInstallation, makePracticeRelease } from '../../../tools/practice-installation.ts';
import { windowMessages } from '../foundation/event-hub.ts';
import { pickPayload } from '../loader/pick-payload.ts';
import { readState, writeState } from '../loader/staged-state.ts';
import { openBuildIdentity } from '../settings/build-identity.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import type { UpdateStatus } from '../shared/records/update.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { openReleaseNotes } from '../updates/release-notes.ts';
import { check } from '../updates/update-check.ts';
import { setAuto, updateStatus } from '../updates/update-status.ts';
import { confirmBoot, type UpdaterOptions } from '../updates/updater.ts';
import { ackWhatsNew, whatsNew } from '../updates/whats-new.ts';
import { hearEnding, noteUnsavedWork } from './unsaved-work.ts';
import { applyUpdate, startUpdating, updateNow } from './updating.ts';

const PAYLOAD = 'GET /api/desktop/releases/{version}/payload';
const LATEST = 'GET /api/desktop/releases/latest';

const shell = makeShellInMemory();
useShell(shell);
const profile = shell.app.folder('profile');
const [root, workshop] = [join(profile, 'updates'), join(profile, 'workshop')];
const platform = await startPracticePlatform();
afterAll(() => platform.stop());
openSettings(profile);
saveConfig({ api_base: platform.address, ui_language: 'he' });
await makePracticeInstallation(workshop, (code) => {
  mkdirSync(join(code, 'release-notes'), { recursive: true });
  writeFileSync(join(code, 'main.mjs'), '');
});
const keys = JSON.parse(readFileSync(join(workshop, 'payload/src/update-keys.json'), 'utf8'));
const notices = vi.spyOn(shell.desktop.notices, 'show');
const relaunch = vi.spyOn(shell.app, 'relaunch');
const told: UpdateStatus[] = [];
windowMessages.listen(
  (channel, [status]) => channel === 'update:changed' && told.push(status as UpdateStatus),
);
let isCapturing = false;

function start(version = '1.0.0', options: Partial<UpdaterOptions> = {}) {
  openBuildIdentity({ appFolder: join(workshop, 'payload'), appVersion: version, shellVersion: () => '' });
  const loader = {
    loader_version: 1,
    updates_root: root,
    running: { source: 'bundled', version },
    skipped: '',
  } as const;
  startUpdating(() => isCapturing, { loader, keys, schedule: false, ...options });
}

async function publish(version: string, kind: ReleaseKind = 'good', delivery: Delivery = 'normal') {
  const releases = await platform.area('releases');
  makePracticeRelease(workshop, version, kind);
  releases.useWorkshop(workshop);
  releases.offer(version, kind);
  releases.deliver(delivery);
}

beforeEach(() => {
  platform.reset();
  rmSync(root, { recursive: true, force: true });
  vi.clearAllMocks();
  vi.stubEnv('TMPDIR', profile);
  told.length = 0;
  isCapturing = false;
  start();
});

test('a newer version is staged so that the loader takes it, announced once, and followed by the next', async () => {
  await publish('1.0.1', 'good', 'compressed');
  const [status, shared] = await Promise.all([check(), check()]);
  expect(shared).toBe(status);
  expect(status.update?.notes?.[0]).toBe('שיחות ארוכות נפתחות מהר יותר.');
  expect([...new Set(told.map(({ phase }) => phase))]).toEqual(['checking', 'downloading', 'ready']);
  expect(platform.requests(LATEST)).toMatchObject([
    { cookie: false, query: { current: '1.0.0', loader: '1', lang: 'he' } },
  ]);
  await check();
  expect([platform.requests(PAYLOAD).length, notices.mock.calls.length]).toEqual([1, 1]);
  start();
  expect(updateStatus()).toMatchObject({
    phase: 'ready',
    update: { version: '1.0.1', notes: status.update?.notes },
  });

  expect(pickPayload({ root, bundledVersion: '1.0.0', keys }).reason).toBe('ok');
  start('1.0.1');
  confirmBoot();
  expect(readState(root)).toMatchObject({ pending_boot: null, last_started: { version: '1.0.1' } });
  await publish('1.0.2');
  await check();
  confirmBoot();
  expect(readdirSync(root)).toEqual(['1.0.1', '1.0.2', 'state.json']);
  start('1.0.2');
  confirmBoot();
  expect(readdirSync(root)).toEqual(['1.0.2', 'state.json']);
});

test('without a loader nothing is asked or written', async () => {
  start('1.0.0', { loader: null });
  confirmBoot();
  expect([setAuto(false).auto, whatsNew(), (await check()).phase]).toEqual([true, null, 'unsupported']);
  expect(await updateNow()).toEqual({ ok: false, reason: 'no_installer', detail: '' });
  expect([existsSync(root), platform.requests()]).toEqual([false, []]);
});

test('with automatic updates off a version is only offered, unless the owner asks or the platform requires it', async () => {
  setAuto(false);
  await publish('1.1.0');
  expect([(await check()).phase, platform.requests(PAYLOAD), applyUpdate()]).toEqual([
    'available',
    [],
    { ok: false, reason: 'nothing_staged' },
  ]);
  expect((await check({ manual: true })).phase).toBe('ready');
  await publish('1.2.0', 'required');
  expect(await check()).toMatchObject({ phase: 'ready', latest: '1.2.0', required: true });
});

test.each<[ReleaseKind, Delivery, string, number]>([
  ['other-key', 'normal', 'signature does not match any trusted key', 0],
  ['good', 'foreign', 'the server named an unexpected download path', 0],
  ['good', 'changed', 'payload hash is not the signed one', 1],
  ['good', 'short', 'is not the signed', 1],
  ['good', 'wrong-length', 'the server offers a different size than the signed one', 1],
  ['good', 'long', 'the download is larger than the signed size', 1],
  ['good', 'stalled', 'transfer stalled', 1],
  ['good', 'redirected', 'unexpected redirect', 1],
])('%s, %s: "%s", and what is staged stays ready', async (kind, delivery, error, asked) => {
  start('1.0.0', { requestTimeoutMs: delivery === 'stalled' ? 1000 : undefined });
  await publish('1.2.0', kind, delivery);
  expect(await check()).toMatchObject({
    phase: 'error',
    error: expect.stringContaining(error),
    update: { version: '1.2.0' },
  });
  expect([platform.requests(PAYLOAD).length, readdirSync(root)]).toEqual([asked, ['state.json']]);

  await publish('1.1.0');
  await check();
  await publish('1.2.0', kind, delivery);
  expect(await check()).toMatchObject({ phase: 'ready', latest: '1.1.0', update: { version: '1.1.0' } });
  expect(readState(root).current?.version).toBe('1.1.0');
});

test('a version that failed is told and never fetched again; a later one is', async () => {
  writeState(root, { bad: ['1.1.0'], last_failure: { version: '1.1.0', reason: 'did_not_start', at: '' } });
  start();
  expect(updateStatus().phase).toBe('blocked');
  await publish('1.1.0');
  expect([(await check({ manual: true })).phase, platform.requests(PAYLOAD)]).toEqual(['blocked', []]);
  await publish('1.2.0');
  expect((await check()).phase).toBe('ready');
});

test('a requirement is told also beside a staged update and holds offline; a malformed one is none', async () => {
  await publish('1.1.0');
  await check();
  await publish('1.2.0', 'required', 'short');
  await check();
  expect(told.at(-1)).toMatchObject({ phase: 'ready', required: true });
  const comeBack = platform.goAway();
  start();
  expect(await check()).toMatchObject({ required: true, min_supported: '1.2.0' });
  comeBack();
  platform.answer(LATEST, { body: { required: true, min_supported: '2' } });
  expect([(await check()).required, readState(root).required_min]).toEqual([false, '']);
});

test('progress is told at most ten times a second', async () => {
  await publish('1.1.0');
  const bytes = readFileSync(join(workshop, 'releases/1.1.0/payload.zip'));
  const byteByByte = new ReadableStream({
    start: (out) => (bytes.forEach((byte) => out.enqueue(Uint8Array.of(byte))), out.close()),
  });
  const real = fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementationOnce(real).mockResolvedValueOnce(new Response(byteByByte));
  const began = performance.now();
  expect((await check()).phase).toBe('ready');
  expect(told.length).toBeLessThanOrEqual(4 + (performance.now() - began) / 100);
});

test('update now fetches and restarts once, with a window, but not during a capture', async () => {
  await publish('1.1.0');
  isCapturing = true;
  expect([await updateNow(), applyUpdate()]).toMatchObject(Array(2).fill({ reason: 'switching_active' }));
  isCapturing = false;
  const argv = vi
    .spyOn(process, 'argv', 'get')
    .mockReturnValue(['node', 'loader', '--hidden', '--platform=https://a.example']);
  expect(await Promise.all([updateNow(), updateNow()])).toEqual([{ ok: true }, { ok: true }]);
  argv.mockRestore();
  expect(relaunch.mock.calls).toEqual([[['--platform=https://a.example']]]);
});

test.each([
  ['a capture', 'switching_active', () => (isCapturing = true)],
  ['unsaved work that the owner keeps', 'stays', () => noteUnsavedWork(true)],
])('update now doesn’t end %s that was begun during the download', async (_, reason, begin) => {
  await publish('1.1.0');
  const stopListening = windowMessages.listen((channel) => channel === 'app:ending' && hearEnding('stay'));
  const updating = updateNow();
  begin();
  expect(await updating).toEqual({ ok: false, reason });
  noteUnsavedWork(false);
  stopListening();
  expect([updateStatus().phase, relaunch.mock.calls]).toEqual(['ready', []]);
});

test.skipIf(process.platform === 'win32')(
  'an update for a newer loader takes the full installer’s way',
  async () => {
    await publish('1.1.0', 'newer-loader');
    expect(await updateNow()).toEqual({
      ok: false,
      reason: 'install_failed',
      detail: 'signature checks need Windows',
    });
    expect([...new Set(told.map(({ install }) => install?.phase))]).toEqual([
      undefined,
      'downloading',
      'verifying',
      'error',
    ]);
    expect([updateStatus().phase, relaunch.mock.calls]).toEqual(['full_install', []]);
  },
);

test('what is new is offered after an update until it was seen, and never to a fresh installation', () => {
  openReleaseNotes(workshop);
  for (const version of ['1.0.0', '1.1.0'])
    writeFileSync(join(workshop, `${version}.json`), '{"en": ["New"]}');
  expect(whatsNew()).toBe(null);
  start('1.1.0');
  expect([whatsNew(), whatsNew()]).toEqual(Array(2).fill({ version: '1.1.0', notes: ['New'] }));
  ackWhatsNew();
  expect(whatsNew()).toBe(null);
  start('1.0.0');
  expect(whatsNew(), 'after going back').toBe(null);
  rmSync(root, { recursive: true });
  start('1.0.0', { existingProfile: true });
  expect(whatsNew()?.version).toBe('1.0.0');
});
