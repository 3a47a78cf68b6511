import { execFileSync } from 'node:child_process';
import {
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../../tests/support/folders.ts';
import { moveToBin } from './recycle-bin.ts';

describe.skipIf(process.platform !== 'linux')('the recycle bin', () => {
  let folder: string;
  const inBin = (...names: string[]) => join(folder, 'data', 'Trash', ...names);

  beforeEach(() => {
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'bin-')));
    vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });

  it('keeps files of one name apart, each with the way back', async () => {
    const paths = ['a', 'b\nc'].map((place) => join(folder, place, 'my 100%.txt'));
    for (const path of paths) {
      mkdirSync(join(path, '..'));
      writeFileSync(path, path);
    }
    await Promise.all(paths.map(moveToBin));

    expect(paths.filter(existsSync)).toEqual([]);
    const names = readdirSync(inBin('files'));
    expect(names).toHaveLength(2);
    for (const name of names) {
      const note = readFileSync(inBin('info', `${name}.trashinfo`), 'utf8');
      const [, from = ''] = /^\[Trash Info\]\nPath=(\S+)\nDeletionDate=[\dT:-]{19}\n$/.exec(note) ?? [];
      expect(readFileSync(inBin('files', name), 'utf8')).toBe(decodeURIComponent(from));
    }
  });

  it('takes a link and not what it leads to, and a folder of the longest name', async () => {
    const long = join(folder, 'ש'.repeat(127));
    mkdirSync(long);
    symlinkSync(long, join(folder, 'link'));
    await moveToBin(join(folder, 'link'));
    expect([readlinkSync(inBin('files', 'link')), existsSync(long)]).toEqual([long, true]);
    await moveToBin(long);
    expect(existsSync(long)).toBe(false);
  });

  it('takes files from a disk on which this account can have no bin to the one at home', async (context) => {
    const disk = join(folder, 'disk');
    mkdirSync(disk);
    try {
      execFileSync('mount', ['-t', 'tmpfs', 'tmpfs', disk], { stdio: 'ignore' });
    } catch {
      return context.skip(); // only root may do that
    }
    const unmount = () => execFileSync('umount', ['--lazy', disk]);
    mkdirSync(join(disk, '.Trash-0'));
    chownSync(join(disk, '.Trash-0'), 1000, 1000);
    const album = { 'old/photo': 'sea', latest: { link: 'old/photo' } };
    fillFolder(join(disk, 'album'), album);
    utimesSync(join(disk, 'album/old/photo'), 1000, 1000);
    const moving = moveToBin(join(disk, 'album')).then(() => readdirSync(disk));
    expect(await moving.finally(unmount)).toEqual(['.Trash-0']);
    expect(readFolder(inBin('files', 'album'))).toEqual(album);
    expect(statSync(inBin('files', 'album/old/photo')).mtimeMs).toBe(1_000_000);
    expect(readFileSync(inBin('info', 'album.trashinfo'), 'utf8')).toContain(`Path=${disk}/album\n`);
  });

  it('takes nothing that is saved under the old name meanwhile', async () => {
    const [path, bin] = [join(folder, 'orders'), inBin('files')];
    writeFileSync(path, 'one');
    mkdirSync(bin, { recursive: true });
    const watching = watch(bin, () => writeFileSync(path, 'two')); // a program that saves at once after the move
    await moveToBin(path);
    await expect.poll(() => existsSync(path)).toBe(true);
    watching.close();
    expect([path, join(bin, 'orders')].map((file) => readFileSync(file, 'utf8'))).toEqual(['two', 'one']);
  });

  it('leaves no note of what it could not take', async () => {
    await expect(moveToBin(join(folder, 'gone'))).rejects.toThrow('ENOENT');
    expect(readdirSync(inBin('info'))).toEqual([]);
  });
});
