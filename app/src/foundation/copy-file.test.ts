import { appendFileSync, chmodSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { copyFile } from './copy-file.ts';

test('a film that gets shorter while it is copied is copied as far as it still reaches', async () => {
  const folder = makeFolder({ film: 'begin', script: 'run' });
  const [film, copy] = [join(folder, 'film'), join(folder, 'copy')];
  truncateSync(film, 8 * 1024 ** 3);
  const copying = copyFile(film, copy);
  await expect.poll(() => statSync(copy, { throwIfNoEntry: false })?.size).toBeTruthy();
  truncateSync(film, 5);
  await copying;
  expect(readFileSync(copy).subarray(0, 5).toString()).toBe('begin');
  expect(statSync(copy).size).toBeLessThan(8 * 1024 ** 3);
});

test('the copy of a disk that is mostly empty takes no more room than the disk', async () => {
  const folder = makeFolder({ disk: 'boot' });
  const [disk, copy] = [join(folder, 'disk'), join(folder, 'copy')];
  truncateSync(disk, 40 * 1024 ** 2);
  appendFileSync(disk, 'end');
  truncateSync(disk, 80 * 1024 ** 2);
  await copyFile(disk, copy);
  expect(readFileSync(copy).equals(readFileSync(disk))).toBe(true);
  expect(statSync(copy).blocks * 512).toBeLessThan(4 * 1024 ** 2);
});

test.each(['small', 'large'])(
  'a %s copy has the mode of its source, and never replaces a file',
  async (size) => {
    const folder = makeFolder({ script: 'run', taken: 'taken' });
    const [script, copy, taken] = ['script', 'copy', 'taken'].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ];
    if (size === 'large') truncateSync(script, 3 * 1024 ** 2 + 1);
    chmodSync(script, 0o777);
    await copyFile(script, copy);
    expect(readFileSync(copy).equals(readFileSync(script))).toBe(true);
    expect(statSync(copy).mode & 0o777).toBe(0o777);
    await expect(copyFile(script, taken)).rejects.toThrow('EEXIST');
    expect(readFileSync(taken, 'utf8')).toBe('taken');
  },
);
