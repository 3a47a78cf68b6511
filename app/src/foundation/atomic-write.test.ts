import { chmodSync, chownSync, statSync, utimesSync } from 'node:fs';
import { lchown, link } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder, readFolder } from '../../../tests/support/folders.ts';
import { atomicCopy, atomicWrite } from './atomic-write.ts';

vi.mock('node:fs/promises', { spy: true });

test.each(['with', 'without'])('nothing is replaced unasked, %s hard links', async (hardLinks) => {
  const folder = makeFolder();
  const file = join(folder, `${'א'.repeat(125)}.txt`); // too long for a temporary file that adds an ending to the name
  const unsupported = Object.assign(new Error('no links here'), { code: 'EPERM' });
  if (hardLinks === 'without')
    vi.mocked(link).mockRejectedValueOnce(unsupported).mockRejectedValueOnce(unsupported);
  await atomicWrite(file, 'first');
  await expect(atomicWrite(file, 'second')).rejects.toThrow('EEXIST');
  expect(Object.values(readFolder(folder))).toEqual(['first']);
});

test('a link stays a link, and the real file keeps its mode', async () => {
  const folder = makeFolder({ 'real/run.sh': 'old', 'run.sh': { link: 'real/run.sh' } });
  chmodSync(join(folder, 'real/run.sh'), 0o770);
  await atomicWrite(join(folder, 'run.sh'), Buffer.from('new'), { overwrite: true });
  expect(readFolder(folder)).toEqual({ 'real/run.sh': 'new', 'run.sh': { link: 'real/run.sh' } });
  expect(statSync(join(folder, 'real/run.sh')).mode & 0o777).toBe(0o770);
});

test('a write that fails leaves nothing beside the target', async () => {
  const folder = makeFolder({ 'taken/a': 'a' });
  await expect(atomicWrite(join(folder, 'taken'), 'new', { overwrite: true })).rejects.toThrow();
  expect(readFolder(folder)).toEqual({ 'taken/a': 'a' });
});

test.each([
  ['lately', 1_798_574_855_316],
  ['before 1970', -86_400_316],
])(
  'a copy replaces a link instead of following it, with the mode and time of its source: %s',
  async (_, at) => {
    const folder = makeFolder({ saved: 'saved', other: 'other', place: { link: 'other' } });
    chmodSync(join(folder, 'saved'), 0o500);
    utimesSync(join(folder, 'saved'), new Date(at), new Date(at));
    await atomicCopy(join(folder, 'saved'), join(folder, 'place'));
    expect(readFolder(folder)).toEqual({ saved: 'saved', other: 'other', place: 'saved' });
    const { mtimeMs } = statSync(join(folder, 'saved'));
    expect(Math.round(mtimeMs)).toBe(at);
    expect(statSync(join(folder, 'place'))).toMatchObject({ mtimeMs, mode: 0o100500 });
  },
);

const otherGroup =
  process.getuid?.() === 0 ? 50 : process.getgroups?.().find((id) => id !== process.getgid?.());

test.skipIf(otherGroup === undefined)('a replaced file stays with its group', async () => {
  const folder = makeFolder({ shared: 'first', saved: 'saved' });
  const place = join(folder, 'shared');
  chownSync(place, -1, otherGroup ?? -1);
  await atomicWrite(place, 'second', { overwrite: true });
  await atomicCopy(join(folder, 'saved'), place);
  expect(statSync(place).gid).toBe(otherGroup);
});

test.runIf(process.getuid?.() === 0)(
  "a colleague's file is written itself, so that it stays theirs",
  async () => {
    const folder = makeFolder({ shared: 'a longer text', saved: 'saved', kept: 'a longer text' });
    const place = join(folder, 'shared');
    chownSync(place, 1000, 1000);
    const { ino } = statSync(place);
    // fails as without root's rights, which are needed to give a file to another account
    vi.mocked(lchown).mockRejectedValue(Object.assign(new Error('refused'), { code: 'EPERM' }));
    onTestFinished(() => void vi.mocked(lchown).mockReset());
    await atomicCopy(join(folder, 'saved'), place, async () => join(folder, 'kept'));
    expect(readFolder(folder)).toMatchObject({ shared: 'saved' });
    expect(statSync(place)).toMatchObject({ ino, uid: 1000 });
    const again = atomicCopy(join(folder, 'kept'), place, async () => join(folder, 'kept'));
    await expect(again).rejects.toThrow('has changed');
  },
);
