import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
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

  it('leaves no note of what it could not take', async () => {
    await expect(moveToBin(join(folder, 'gone'))).rejects.toThrow('ENOENT');
    expect(readdirSync(inBin('info'))).toEqual([]);
  });
});
