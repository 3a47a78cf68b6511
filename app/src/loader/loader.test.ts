// Runs the built loader as a process, with fake versions of the app that only record how they were started.
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { buildLoader } from '../../../tools/build.mjs';
import { newPrivateKey, publicEntry, writeRelease, type Files } from '../../../tools/signed-release.ts';
import * as disk from '../foundation/free-bytes.ts';
import { lockHolder } from '../shell/instance-lock.ts';
import { CONTENT_DIGEST, contentDigest, SPACE_TO_START } from './payload-archive.ts';
import { clearHalfCopies, pickPayload } from './pick-payload.ts';
import { readState, writeState } from './staged-state.ts';

const folder = fs.mkdtempSync(join(tmpdir(), 'qv-'));
afterAll(() => fs.rmSync(folder, { recursive: true }));
const [installation, profile, log] = ['The app', 'profile', 'starts'].map((name) => join(folder, name)) as [
  string,
  string,
  string,
];
const root = join(profile, 'updates');
const key = newPrivateKey();
const keys = [publicEntry(key)];

const noting = `import { appendFileSync } from 'node:fs';
  const note = (...words) => appendFileSync(${JSON.stringify(log)}, words.join(' ').trim() + '\\n');
  note(__qvLoader.running.version, __qvLoader.skipped, ...process.argv.slice(2));`;
await buildLoader(join(installation, 'src', 'loader.mjs'));
fs.writeFileSync(join(installation, 'src', 'main.mjs'), noting);
fs.writeFileSync(join(installation, 'src', 'update-keys.json'), JSON.stringify(keys));
fs.writeFileSync(join(installation, 'package.json'), '{"version": "1.0.0", "main": "src/loader.mjs"}');

beforeEach(() => {
  fs.rmSync(profile, { recursive: true, force: true });
  fs.writeFileSync(log, '');
});

const env = { ...process.env, QV_DESKTOP_USERDATA: profile };
const launch = (...args: string[]) => promisify(execFile)(process.execPath, [installation, ...args], { env });
const starts = () => fs.readFileSync(log, 'utf8').split('\n').slice(0, -1);
const pick = () => pickPayload({ root, bundledVersion: '1.0.0', keys });

function stage(version = '1.1.0', files: Files = {}, { signer = key, min_loader = 1 } = {}) {
  const release = writeRelease(root, { 'src/main.mjs': noting, ...files }, signer, { version, min_loader });
  writeState(root, { current: { version, staged_at: '' }, pending_boot: null });
  return release;
}

test('a version whose window never comes is started twice, then given up; a later one is taken', async () => {
  await launch();
  expect(fs.existsSync(root)).toBe(false);
  stage();
  for (let count = 0; count < 3; count++) await launch();
  stage();
  await launch();
  stage('1.2.0');
  await launch();
  expect(starts()).toEqual([
    '1.0.0 no_update_staged',
    '1.1.0',
    '1.1.0',
    '1.0.0 did_not_start',
    '1.0.0 marked_bad',
    '1.2.0',
  ]);
});

test('a version that has run well is passed over once after starts that were cut off, and then runs again', async () => {
  stage();
  writeState(root, { ran_well: '1.1.0' });
  for (let count = 0; count < 4; count++) await launch();
  expect(starts()).toEqual(['1.1.0', '1.1.0', '1.0.0 did_not_start', '1.1.0']);
  expect(readState(root).bad).toBeUndefined();
});

test('after a payload that throws the installed version comes back by itself, also when that can’t be noted', async () => {
  stage('1.1.0', { 'src/main.mjs': 'throw new Error("broken")' });
  await launch('--hidden');
  await expect.poll(starts).toEqual(['1.0.0 no_update_staged --hidden']);
  expect(readState(root)).toMatchObject({ bad: ['1.1.0'], last_failure: { reason: 'load: broken' } });
  await expect.poll(() => lockHolder(profile)).toBe(null);

  const blocksTheWrite = `import { mkdirSync } from 'node:fs';
    mkdirSync(__qvLoader.updates_root + '/state.json.' + process.pid + '.tmp'); throw new Error('broken');`;
  stage('1.2.0', { 'src/main.mjs': blocksTheWrite });
  await launch();
  await expect.poll(() => starts().slice(1)).toEqual(['1.0.0 loader_error']);
  await expect.poll(() => lockHolder(profile)).toBe(null);
});

test('a second launch counts as no start, and reaches the payload also when it came before the lock was taken over', async () => {
  const waits = `${noting} process.stdin.once('data', () => __qvLoader.lock.takeOver((args) => note('again', ...args)));`;
  stage('1.1.0', { 'src/main.mjs': waits });
  const first = spawn(process.execPath, [installation], { env });
  await expect.poll(() => lockHolder(profile)).toBe(first.pid);
  await launch('--early');
  first.stdin.write('now');
  await launch('--late');
  await expect.poll(starts).toEqual(['1.1.0', 'again --early', 'again --late']);
  first.stdin.end();
  await once(first, 'exit');
  expect(readState(root).pending_boot?.attempts).toBe(1);
});

const changeByte = (file: string) => fs.writeFileSync(file, fs.readFileSync(file).fill('!', 40, 41));

test.each<[string, () => unknown]>([
  [
    'manifest: signature does not match any trusted key',
    () => stage('1.1.0', {}, { signer: newPrivateKey() }),
  ],
  ['manifest: ENOENT', () => fs.rmSync(stage().signature)],
  [
    'manifest_is_for_another_version',
    () => (
      fs.renameSync(stage('1.01.0').dir, join(root, '1.1.0')),
      writeState(root, { current: { version: '1.1.0', staged_at: '' } })
    ),
  ],
  ['payload: payload hash is not the signed one', () => changeByte(stage().archive)],
  ['payload: payload size 9 is not the signed', () => fs.truncateSync(stage().archive, 9)],
])('a damaged copy is let go, and its version isn’t blamed: %s', (reason, prepare) => {
  prepare();
  expect(pick()).toEqual({ payload: null, reason: expect.stringContaining(reason) });
  expect(readState(root)).toEqual({ current: null, pending_boot: null });
});

test.each<[string, () => unknown]>([
  ['needs_a_newer_loader', () => stage('1.1.0', {}, { min_loader: 2 })],
  ['payload: an entry leaves its folder', () => stage('1.1.0', { 'src/../../outside': '' })],
])('given up: %s', (reason, prepare) => {
  prepare();
  expect(pick()).toEqual({ payload: null, reason: expect.stringContaining(reason) });
  expect(readState(root)).toMatchObject({
    current: null,
    bad: ['1.1.0'],
    last_failure: { version: '1.1.0' },
  });
});

test('a version that the installation has reached is passed over without blame', () => {
  stage('1.0.0');
  expect(pick().reason).toBe('not_newer_than_installed');
  expect(readState(root)).toEqual({ current: null, pending_boot: null });
});

test.each<[string, (copy: string) => unknown]>([
  ['a changed file', (copy) => changeByte(join(copy, 'src/main.mjs'))],
  [
    'a changed file, with a digest to match',
    (copy) => {
      const file = join(copy, 'src/main.mjs');
      changeByte(file);
      fs.writeFileSync(
        join(copy, CONTENT_DIGEST),
        contentDigest(['src/main.mjs'], () => fs.readFileSync(file)),
      );
    },
  ],
  ['an added file', (copy) => fs.writeFileSync(join(copy, 'src/planted.mjs'), '')],
  ['a missing file', (copy) => fs.rmSync(join(copy, 'src/main.mjs'))],
  [
    'a link',
    (copy) => (
      fs.rmSync(join(copy, 'src/main.mjs')),
      fs.symlinkSync(join(installation, 'src/main.mjs'), join(copy, 'src/main.mjs'))
    ),
  ],
  ['a kill while unpacking', (copy) => fs.renameSync(copy, `${copy}.part`)],
])('the unpacked copy is made anew after %s', (_what, damage) => {
  const { dir, unpacked } = stage();
  pick();
  damage(unpacked);
  expect(pick().reason).toBe('ok');
  expect(fs.readdirSync(unpacked, { recursive: true })).toEqual(['content.sha256', 'src', 'src/main.mjs']);
  expect(fs.lstatSync(join(unpacked, 'src/main.mjs')).isFile()).toBe(true);
  expect(fs.readFileSync(join(unpacked, 'src/main.mjs'), 'utf8')).toBe(noting);
  expect(fs.readdirSync(dir)).not.toContain('app.part');
});

test('killed while it unpacks, the loader counts no start and runs the update the next time', async () => {
  const many = Object.fromEntries(Array.from({ length: 3000 }, (_, at) => [`assets/${at}`, '.']));
  const { dir } = stage('1.1.0', many);
  const loader = spawn(process.execPath, [installation], { env });
  const watcher = fs.watch(dir, () => loader.kill('SIGKILL'));
  await once(loader, 'exit');
  watcher.close();
  expect(fs.readdirSync(dir)).toContain('app.part');
  await launch();
  expect([starts(), readState(root).pending_boot?.attempts]).toEqual([['1.1.0'], 1]);
}, 60_000);

test('where a payload can’t be unpacked it is neither counted nor marked', async () => {
  stage('1.1.0', { ['n'.repeat(300)]: '' });
  await launch();
  expect(starts()).toEqual(['1.0.0 loader_error']);
  expect(readState(root)).toEqual({ current: { version: '1.1.0', staged_at: '' }, pending_boot: null });
});

test('without room for the copy the app starts with what it has, and takes the update when there is room', () => {
  stage('1.1.0');
  pick();
  writeState(root, { ran_well: '1.1.0', pending_boot: null });
  const { dir, unpacked } = stage('1.2.0');
  fs.mkdirSync(`${unpacked}.part`);
  const free = vi.spyOn(disk, 'freeBytes').mockReturnValue(SPACE_TO_START);
  onTestFinished(() => free.mockRestore());
  clearHalfCopies(root);
  expect(pick()).toMatchObject({ reason: 'no_room', payload: { version: '1.1.0' } });
  expect(fs.readdirSync(dir).sort()).toEqual(['manifest.json', 'manifest.sig', 'payload.zip']);
  writeState(root, { ran_well: undefined });
  expect(pick()).toEqual({ reason: 'no_room', payload: null });
  expect(readState(root)).toMatchObject({ current: { version: '1.2.0' }, pending_boot: null });

  free.mockReturnValue(2 * SPACE_TO_START);
  expect(pick()).toMatchObject({ reason: 'ok', payload: { version: '1.2.0' } });
});

test('a damaged state file is replaced, one that can’t be read is not', () => {
  const file = join(root, 'state.json');
  fs.mkdirSync(root, { recursive: true });
  fs.writeFileSync(file, '{"bad": [');
  expect(writeState(root, { auto: false })).toEqual({ auto: false });
  fs.rmSync(file);
  fs.symlinkSync(file, file);
  expect(() => writeState(root, { auto: true })).toThrow('ELOOP');
});
