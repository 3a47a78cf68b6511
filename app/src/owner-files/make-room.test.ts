import { execFileSync } from 'node:child_process';
import { mkdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { makePlace, origin } from '../../../tests/support/work-place.ts';
import { beforeStep } from './before-step.ts';
import { home } from './point-store.ts';
import * as points from './restore-points.ts';
import { lackedByPoints, watchStep } from './step-watch.ts';

const BYTES = 32 * 1024 * 1024;

/** Mounts a small disk; returns false if this account may not do that. */
function mountDisk(folder: string, bytes = BYTES, names = 0): boolean {
  mkdirSync(folder, { recursive: true });
  const limits = `size=${bytes},nr_inodes=${names}`;
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', limits, 'tmpfs', folder], { stdio: 'ignore' });
  } catch {
    return false;
  }
  onTestFinished(() => void execFileSync('umount', ['--lazy', folder]));
  return true;
}

const onLinux = test.runIf(process.platform === 'linux');

onLinux('a full disk mounted inside the folder is restored too, without its recycle bin', async (context) => {
  const { folder } = await makePlace({ a: 'a' });
  if (!mountDisk(join(folder, 'stick'))) return context.skip();
  const saved = { a: 'a', 'stick/b': 'b' };
  fillFolder(folder, saved);
  const { id = '' } = (await points.before({ folder, reason: 'run_command' })) ?? {};
  fillFolder(folder, { 'stick/.Trash-0/files/old': 'thrown away' });
  execFileSync('sh', ['-c', 'rm stick/b; cat /dev/zero > stick/fill 2>/dev/null || true'], { cwd: folder });
  expect(await points.restore(id)).toMatchObject({ ok: true, removed: 1, came_back: 1 });
  expect(readFolder(folder)).toEqual({ ...saved, 'stick/.Trash-0/files/old': 'thrown away' });
});

onLinux('a disk that an agent has filled is restored', async (context) => {
  const { computer } = await makePlace();
  const disk = computer.at('disk');
  if (!mountDisk(disk)) return context.skip();
  const folder = fillFolder(join(disk, 'shop'), {
    'list.csv': 'a'.repeat(50_000),
    'site.log': 'one',
    gone: 'b',
  });
  utimesSync(join(folder, 'site.log'), 1000, 1000);
  const { id = '' } = (await points.before({ folder, reason: 'run_command' })) ?? {};
  const saved = readFolder(folder);

  const endStep = await watchStep(folder, { owner_id: 'dana', conversation_id: 'talk' });
  fillFolder(folder, { 'list.csv': 'x' });
  execFileSync('rm', [join(folder, 'gone')]);
  writeFileSync(join(folder, 'site.log'), Buffer.alloc(BYTES / 2));
  expect(() =>
    execFileSync('dd', ['if=/dev/zero', `of=${folder}/fill`, 'bs=64k'], { stdio: 'ignore' }),
  ).toThrow();
  await endStep();

  const preview = await points.preview(id);
  const files = preview.ok ? preview.files : [];
  expect(files.map(({ rel }) => rel)).toEqual(['fill', 'gone', 'list.csv', 'site.log']);
  expect(files.filter(({ yours }) => yours === 'yes')).toEqual([]);
  expect(await points.restore(id, files)).toMatchObject({ ok: true, removed: 1, came_back: 3, changed: [] });
  expect(readFolder(folder)).toEqual(saved);
  expect(statSync(join(folder, 'site.log')).mtimeMs).toBe(1_000_000);
});

onLinux(
  "a disk that doesn't tell its size isn't taken for a full one: new files go to the recycle bin",
  async (context) => {
    const { computer } = await makePlace();
    const disk = computer.at('disk');
    if (!mountDisk(disk, 0)) return context.skip();
    const { id = '' } = (await points.before({ folder: disk, reason: 'run_command' })) ?? {};
    const endStep = await watchStep(disk, { owner_id: 'dana', conversation_id: 'talk' });
    fillFolder(disk, { letter: 'by an agent' });
    await endStep();
    expect(await points.restore(id)).toMatchObject({ removed: 1, recycled: 1 });
  },
);

onLinux.for([9, 12])(
  'what a command changes is called lost if the disk was too full for its restore point (%i names)',
  async (names, context) => {
    const { folder, at } = await makePlace({ old: 'old' });
    if (!mountDisk(home, BYTES, names)) return context.skip();
    const begin = (run_id: string) =>
      beforeStep(folder, { ...origin, run_id }, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    await (
      await begin('first')
    )?.();
    fillFolder(folder, { 'contracts/new/1': 'new' });
    const beganAt = Date.now();
    const end = await begin('second');
    const isLost = await lackedByPoints(beganAt);
    expect(['old', 'contracts/new/1'].map((rel) => isLost(at(rel)))).toEqual([false, true]);
    await end?.();
  },
);
