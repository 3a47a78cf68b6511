import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, renameSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder, readFolder } from '../../../tests/support/folders.ts';
import { atomicWrite, removeKnown } from './atomic-write.ts';
import { link, rename } from './exact-names.ts';
import { sha256 } from './file-digest.ts';
import { findProgram } from './find-program.ts';
import { ChangedSince, versionOf } from './known-replace.ts';

vi.mock('./find-program.ts', { spy: true });
vi.mock('./exact-names.ts', { spy: true });

/** The errors of disks that have no hard links. */
const refusals = new Map([
  ['on a memory stick', 'EPERM'],
  ['on a cloud drive', 'EIO'],
]);

describe.each(['exchanging names', 'stepping aside', ...refusals.keys()])('%s', (way) => {
  beforeEach(() => {
    if (way !== 'exchanging names') vi.mocked(findProgram).mockReturnValue(undefined);
    const code = refusals.get(way);
    if (code) vi.mocked(link).mockRejectedValue(Object.assign(new Error(), { code }));
    onTestFinished(() => void [findProgram, link].forEach((each) => vi.mocked(each).mockReset()));
  });

  test.skipIf(way === 'stepping aside' || process.platform === 'win32')(
    'a program that reads the file meanwhile never finds it missing or empty',
    async () => {
      const folder = makeFolder({ page: '0' });
      const reader = spawn('/bin/sh', ['-c', 'while [ -s page ]; do :; done'], { cwd: folder });
      onTestFinished(() => void reader.kill());
      await once(reader, 'spawn');
      for (let count = 0; count < 50; count++) {
        writeFileSync(join(folder, 'kept'), `${count}`);
        await atomicWrite(join(folder, 'page'), `${count + 1}`, {
          overwrite: true,
          kept: join(folder, 'kept'),
        });
      }
      expect(reader.exitCode).toBeNull();
    },
  );

  test('a file is replaced only as the version that is kept', async () => {
    const folder = makeFolder({ 'a b': 'first', kept: 'first' });
    const [place, kept] = [join(folder, 'a b'), join(folder, 'kept')];
    const write = (text: string) => atomicWrite(place, text, { overwrite: true, kept });
    await write('second');
    expect(readFolder(folder)).toEqual({ 'a b': 'second', kept: 'first' });

    writeFileSync(join(folder, 'saved'), 'owner');
    utimesSync(join(folder, 'saved'), 1000, 1000);
    renameSync(join(folder, 'saved'), place);
    await expect(write('third')).rejects.toThrow(ChangedSince);
    expect(readFolder(folder)).toEqual({ 'a b': 'owner', kept: 'first' });
  });
});

test('a file is replaced also on a disk that rounds the times of files that it renames', async () => {
  vi.mocked(findProgram).mockReturnValue(undefined);
  onTestFinished(() => void vi.mocked(findProgram).mockReset());
  vi.mocked(rename).mockImplementationOnce(async (from, to) => {
    renameSync(from, to);
    utimesSync(to, 1000, 1000);
  });
  const folder = makeFolder({ page: 'first', kept: 'first' });
  await atomicWrite(join(folder, 'page'), 'second', { overwrite: true, kept: join(folder, 'kept') });
  expect(readFolder(folder)).toEqual({ page: 'second', kept: 'first' });
});

test.runIf(process.platform === 'linux')('a file that a program is writing to is not replaced', async () => {
  const folder = makeFolder({ log: 'one\n', kept: 'one\n' });
  const program = spawn('/bin/sh', ['-c', 'exec >>log; echo open >&2; read wait; echo two'], { cwd: folder });
  await once(program.stderr, 'data');
  const write = () =>
    atomicWrite(join(folder, 'log'), 'agent', { overwrite: true, kept: join(folder, 'kept') });
  await expect(write()).rejects.toThrow(/^sh has .*log open for writing/);
  const later = write();
  program.stdin.end('\n');
  await expect(later).rejects.toThrow(ChangedSince);
  expect(readFolder(folder)).toEqual({ log: 'one\ntwo\n', kept: 'one\n' });
});

test.runIf(findProgram('inotifywait')).each([
  ['an agent', 'MOVED_FROM\nMOVED_TO\n'],
  ['the owner, only', 'MOVED_TO\n'],
])(
  'if a file is replaced for %s, a program that watches the folder hears last that it has come',
  async (who, told) => {
    const folder = makeFolder({ style: 'red', kept: 'red' });
    const version = who === 'an agent' ? undefined : versionOf(join(folder, 'style'));
    const watcher = spawn('inotifywait', [
      '-m',
      '-e',
      'move',
      '--format',
      '%e',
      '--include',
      'style$',
      folder,
    ]);
    onTestFinished(() => void watcher.kill());
    let heard = '';
    watcher.stdout.on('data', (text) => (heard += String(text)));
    await expect.poll(() => String(watcher.stderr.read() ?? '')).toMatch('established');
    await atomicWrite(join(folder, 'style'), 'blue', {
      overwrite: true,
      kept: join(folder, 'kept'),
      version,
    });
    await expect.poll(() => heard).toBe(told);
  },
);

test('a file that was saved again is not removed', async () => {
  const folder = makeFolder({ made: 'agent' });
  appendFileSync(join(folder, 'made'), ' and owner');
  await expect(removeKnown(join(folder, 'made'), sha256('agent'))).rejects.toThrow(ChangedSince);
  expect(readFolder(folder)).toEqual({ made: 'agent and owner' });
  await removeKnown(join(folder, 'made'), sha256('agent and owner'));
  expect(readFolder(folder)).toEqual({});
});
