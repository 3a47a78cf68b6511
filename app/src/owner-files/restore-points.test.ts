import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  type StatsFs,
} from 'node:fs';
import { copyFile as copyByNode, lchown, statfs } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder, type FolderMap } from '../../../tests/support/folders.ts';
import { asPlainAccount } from '../../../tests/support/plain-account.ts';
import { atomicWrite } from '../foundation/atomic-write.ts';
import { copyFile } from '../foundation/copy-file.ts';
import { attributesOf, giveAttributes, INHERITED_LIST, listWith } from '../foundation/file-attributes.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { origin } from '../../../tests/support/work-place.ts';
import { makeComputer } from '../permissions/test-computer.ts';
import { set } from '../settings/capability-switches.ts';
import { DAY_MS, MINUTE_MS } from '../shared/durations.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { withProgramsOf } from './files-in-use.ts';
import { survey } from './folder-survey.ts';
import * as points from './restore-points.ts';
import { noteChanges } from './step-changes.ts';

/** Each of these tests starts many programs. */
vi.setConfig({ testTimeout: 90_000 });

vi.mock('node:fs/promises', { spy: true });
vi.mock('../foundation/copy-file.ts', { spy: true });
afterEach(() => void vi.useRealTimers());

async function setUp(files: FolderMap, { hasRecycleBin = true } = {}) {
  const computer = makeComputer();
  const shell = makeShellInMemory({ hasRecycleBin });
  useShell(shell);
  await points.openRestorePoints(computer.at('profile'));
  const folder = fillFolder(computer.at('work'), files);
  const at = (name: string) => join(folder, name);
  const makeOld = (name: string) => utimesSync(at(name), 1000, 1000);
  Object.keys(files).forEach(makeOld);
  const take = async (request: Partial<Parameters<typeof points.before>[0]> = {}) =>
    (await points.before({ folder, reason: 'run_command', ...request })) ?? expect.unreachable();
  const restore = async (id = '') => {
    const result = await points.restore(id);
    return 'reason' in result ? expect.unreachable(result.reason) : result;
  };
  const trashed = () => shell.desktop.trashed.map((path) => relative(folder, path)).sort();
  return { computer, shell, folder, at, makeOld, take, restore, trashed };
}

/** Sets the disk's free space, a tenth of which a restore point may use. */
function freeSpace(bytes: number) {
  vi.mocked(statfs).mockResolvedValue({ bavail: bytes, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
}

function letPass(ms: number) {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ms });
}

test('preview, changes and restore agree, and only what differs is touched', async () => {
  const saved = { same: 'same', edited: 'aaaa', 'deep/gone': 'gone', 'run.sh': 'run', 'package.json': '{}' };
  const { folder, at, makeOld, take, restore, trashed } = await setUp(saved);
  chmodSync(at('run.sh'), 0o755);
  const { id } = await take();
  const { ino } = statSync(at('same'));
  const untouchable = { 'moved-in': 'old', 'node_modules/x': 'new', '.~lock.plan.odt#': 'Dana' };
  fillFolder(folder, { ...untouchable, edited: 'bbbb', 'new/er/file': 'new', SAME: 'another file' });
  makeOld('moved-in');
  makeOld('edited'); // photo programs also keep the old time of a file that they change
  chmodSync(at('run.sh'), 0o644);
  rmSync(at('deep'), { recursive: true });

  const expected = { restore: 2, bring_back: 1, remove: 2, left_alone: 1, total: 5 };
  const plan = await points.preview(id);
  expect(plan).toMatchObject(expected);
  expect(plan.ok && plan.files.map(({ does, rel }) => `${does} ${rel}`)).toEqual([
    'recreate deep/gone',
    'replace edited',
    'remove new/er/file',
    'replace run.sh',
    'remove SAME',
  ]);

  expect(await restore(id)).toMatchObject({
    ok: true,
    restored: 5,
    came_back: 3,
    removed: 2,
    recycled: 2,
    left_alone: 1,
  });
  expect(readFolder(folder)).toEqual({ ...saved, ...untouchable });
  expect(trashed()).toEqual(['SAME', 'new/er/file']);
  expect(existsSync(at('new'))).toBe(false);
  expect([statSync(at('same')).ino, statSync(at('run.sh')).mode & 0o777]).toEqual([ino, 0o755]);
  expect(await points.preview(id)).toMatchObject({ restore: 0, bring_back: 0, remove: 0 });
});

test.skipIf(process.platform !== 'linux')(
  'file names that are not valid UTF-8 come back byte by byte',
  async () => {
    const { folder, take, restore } = await setUp({ plain: 'plain' });
    // as in unpacked archives: Hebrew letters in code pages of Windows and DOS, and a name that is partly valid UTF-8
    const names = ['f7f9e1e5f0e9fa', '879986809899', 'd7a7f9'].map((hex) => Buffer.from(hex, 'hex'));
    const below = (...parts: Buffer[]) =>
      Buffer.concat([Buffer.from(folder), ...parts.flatMap((part) => [Buffer.from('/'), part])]);
    const [first, second, third] = names as [Buffer, Buffer, Buffer];
    mkdirSync(below(first));
    for (const place of [below(first, second), below(third)]) writeFileSync(place, 'saved');
    symlinkSync(second, below(first, third));
    const everything = () =>
      execFileSync('sh', ['-c', `find . -printf '%P %l\n' | sort; grep -r . | sort`], {
        cwd: folder,
        env: { LC_ALL: 'C' },
      }).toString('latin1');
    const saved = everything();

    const { id } = await take();
    rmSync(below(first), { recursive: true });
    writeFileSync(below(third), 'damaged');
    writeFileSync(below(second), 'new');
    const damaged = everything();
    const { ok, came_back, removed, undo_point } = await restore(id);
    expect([{ ok, came_back, removed }, everything()]).toEqual([
      { ok: true, came_back: 3, removed: 1 },
      saved,
    ]);
    await restore(undo_point);
    expect(everything()).toBe(damaged);
  },
);

test('a mail folder called like a recycle bin is held, and so is a file called "constructor"', async () => {
  const saved = { constructor: 'a', 'Mail/cur/1': 'letter', 'Mail/.Trash/cur/2': 'thrown away' };
  const { folder, at, take, restore } = await setUp(saved);
  const { id } = await take();
  for (const name of ['constructor', 'Mail']) rmSync(at(name), { recursive: true });
  expect(await restore(id)).toMatchObject({ ok: true, came_back: 3 });
  expect(readFolder(folder)).toEqual(saved);
});

test.skipIf(process.platform === 'win32')(
  'a path too long to be copied is named, and all else is held',
  async () => {
    const { folder, take } = await setUp({ a: 'a' });
    const longest = 4090 - folder.length;
    const deep = `${'d'.repeat(200)}/`.repeat(longest / 201) + 'f'.repeat(longest % 201 || 1);
    fillFolder(folder, { [deep]: 'deep' });
    expect(await take()).toMatchObject({ files: 1, uncovered: { names: [deep], count: 1 } });
  },
);

test('a renamed file goes back to its name, and one that only looks like it stays', async () => {
  const saved = { a: 'aaaa', log: 'first', kept: 'kept' };
  const { folder, at, makeOld, take, restore, trashed } = await setUp(saved);
  const { id } = await take();
  renameSync(at('a'), at('b'));
  renameSync(at('log'), at('log.1'));
  const movedIn = { 'same size': 'bbbb', twin: 'kept' };
  fillFolder(folder, { ...movedIn, log: 'second' });
  Object.keys(movedIn).forEach(makeOld);
  const before = readFolder(folder);

  const { undo_point } = await restore(id);
  expect([readFolder(folder), trashed()]).toEqual([{ ...saved, ...movedIn }, ['b', 'log.1']]);
  await restore(undo_point);
  expect(readFolder(folder)).toEqual(before);
});

test('every restore can be taken back exactly, also that of an undo point', async () => {
  const { folder, at, makeOld, take, restore } = await setUp(
    { a: 'first', b: 'b' },
    { hasRecycleBin: false },
  );
  const { id } = await take();
  rmSync(at('b'));
  fillFolder(folder, { a: 'second', c: 'c' });
  const once = await restore(id);
  expect(once).toMatchObject({ removed: 1, recycled: 0 });
  fillFolder(folder, { a: 'third' });
  makeOld('a');
  const twice = await restore(id);

  await restore(twice.undo_point);
  expect(readFolder(folder)).toEqual({ a: 'third', b: 'b' });
  const last = await restore(once.undo_point);
  expect(readFolder(folder)).toEqual({ a: 'second', c: 'c' });
  await restore(last.undo_point);
  expect(readFolder(folder)).toEqual({ a: 'third', b: 'b' });
});

test.each([[['film']], [['film', 'notes']]])(
  'a restore that replaces a large film can be taken back (folder with %j)',
  async (names) => {
    const { at, take, restore } = await setUp(Object.fromEntries(names.map((name) => [name, 'short'])));
    const { id } = await take();
    const large = 300 * 1024 ** 2;
    for (const name of ['film', 'new film']) {
      fillFolder(dirname(at(name)), { [name]: name });
      truncateSync(at(name), large);
    }
    const { undo_point } = await restore(id);
    expect([statSync(at('film')).size, existsSync(at('new film'))]).toEqual([5, false]);
    await restore(undo_point);
    expect([statSync(at('film')).size, statSync(at('new film')).size]).toEqual([large, large]);
  },
);

test('files and folders that swapped kinds come back, and nothing is written through a link', async () => {
  const saved = { file: 'file', 'folder/a': 'a', linked: 'mine' };
  const { computer, folder, at, take, restore } = await setUp({
    ...saved,
    'out-of/deep/a': 'a',
    'in/a': 'in',
  });
  const outside = fillFolder(computer.at('outside'), { secret: 'secret' });
  const { id } = await take();
  for (const name of readdirSync(folder)) rmSync(at(name), { recursive: true });
  const links = { 'out-of': { link: outside }, in: { link: 'folder' } };
  fillFolder(folder, {
    ...links,
    'file/new': 'new',
    folder: 'new',
    linked: { link: join(outside, 'secret') },
  });
  // the owner may have moved these links into the folder, and keeps them
  for (const link of Object.keys(links)) lutimesSync(at(link), 1000, 1000);
  const plan = await points.preview(id);
  const confirmed = (plan.ok ? plan.files : []).map((file) =>
    file.rel in links ? { ...file, keep: true as const } : file,
  );

  const result = await points.restore(id, confirmed);
  expect([result.ok, 'failed' in result && result.failed.sort()]).toEqual([
    false,
    ['in/a: behind a link', 'out-of/deep/a: outside the folder'],
  ]);
  expect(readFolder(folder)).toEqual({ ...saved, ...links });
  expect([readdirSync(outside), readFolder(outside)]).toEqual([['secret'], { secret: 'secret' }]);

  expect(await restore(id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ ...saved, 'out-of/deep/a': 'a', 'in/a': 'in' });
  expect([readdirSync(outside), readFolder(outside)]).toEqual([['secret'], { secret: 'secret' }]);
});

test('folders come back that are closed to their owner, with the marks of their files', async () => {
  const { folder, at, take, restore } = await setUp({
    'kept/a': 'old',
    'kept/deep/b': 'gone',
    shared: 'same',
  });
  chmodSync(at('shared'), 0o2775);
  const modes = () =>
    ['kept', 'kept/deep', 'kept/a', 'shared'].map((name) => statSync(at(name)).mode & 0o7777);
  chmodSync(at('kept/deep'), 0o500);
  chmodSync(at('kept'), 0o500);
  onTestFinished(() => void execFileSync('chmod', ['-R', 'u+w', folder]));
  const [before, { id }] = [modes(), await take()];
  execFileSync(
    'sh',
    ['-c', 'chmod -R u+w kept; echo new > kept/a; rm kept/deep/b; echo > kept/new; chmod -R a-w kept'],
    {
      cwd: folder,
    },
  );
  expect(await restore(id)).toMatchObject({ ok: true, came_back: 2, removed: 1 });
  expect(readFolder(folder)).toEqual({ 'kept/a': 'old', 'kept/deep/b': 'gone', shared: 'same' });
  expect(modes()).toEqual(before);
});

test('what a wrong "chmod" has closed to its owner comes back, and what was closed before is named', async () => {
  const saved = { 'a/deep/b': 'old', 'a/c': 'same', top: 'same' };
  const { folder, at, take, restore } = await setUp({ ...saved, 'shut/d': 'mine' });
  onTestFinished(() => void execFileSync('chmod', ['-R', 'u+rwX', folder]));
  const isRoot = process.getuid?.() === 0; // root can read everything
  chmodSync(at('shut'), 0o600);
  const point = await take();
  expect(point.uncovered).toEqual(isRoot ? undefined : { names: ['shut'], count: 1 });
  const command = 'echo new > a/deep/b; chmod 000 top a/c; chmod 644 a/deep; chmod 644 a; chmod 755 shut';
  execFileSync('sh', ['-c', command], { cwd: folder });
  expect(await restore(point.id)).toMatchObject({ ok: true, removed: 0 });
  expect(statSync(at('shut')).mode & 0o777).toBe(0o600);
  chmodSync(at('shut'), 0o700);
  expect(readFolder(folder)).toEqual({ ...saved, 'shut/d': 'mine' });
});

test.runIf(process.getuid?.() === 0)("a web server's files come back so that it can use them", async () => {
  const { computer, folder, at, take, restore } = await setUp({ 'uploads/a.jpg': 'a', 'uploads/b.jpg': 'b' });
  chmodSync(computer.at(''), 0o755);
  for (const name of ['uploads', 'uploads/a.jpg']) chownSync(at(name), 33, 0);
  const { id } = await take();
  rmSync(at('uploads'), { recursive: true });
  // only root may give files to another account, and most owners aren't root
  vi.mocked(lchown).mockRejectedValue(Object.assign(new Error(), { code: 'EPERM' }));
  onTestFinished(() => void vi.mocked(lchown).mockReset());
  expect(await restore(id)).toMatchObject({ ok: true, came_back: 2 });
  const command = 'echo sold >> uploads/a.jpg && echo new > uploads/c.jpg && ! echo x >> uploads/b.jpg';
  execFileSync('sh', ['-c', command], { cwd: folder, uid: 33, gid: 33, stdio: 'ignore' });
  expect(lstatSync(at('uploads/a.jpg')).uid).toBe(0);
  rmSync(at('uploads/c.jpg'));
  expect(await points.preview(id)).toMatchObject({ files: [{ rel: 'uploads/a.jpg' }] });
});

test.runIf(process.getuid?.() === 0)('root’s files come back from the account of a web server', async () => {
  const { at, take, restore } = await setUp({ '.env': 'key', 'data/list': 'a' });
  const { id } = await take();
  for (const name of ['.env', 'data', 'data/list']) chownSync(at(name), 33, 0);
  expect(await restore(id)).toMatchObject({ ok: true });
  expect(['.env', 'data', 'data/list'].map((name) => statSync(at(name)).uid)).toEqual([0, 0, 0]);
  expect(await points.preview(id)).toMatchObject({ files: [] });
});

test('a file keeps its tags when it is edited, and gets them back when it was deleted', async (context) => {
  const { computer, at, take, restore } = await setUp({ a: 'old', 'team/b': 'b' });
  const tags = { 'user.note': '6869' };
  const tagsNow = async (name = 'a') => (await attributesOf([at(name)])).get(at(name));
  for (const name of ['a', 'team']) await giveAttributes(at(name), tags);
  if (!(await tagsNow())) return context.skip(); // not every disk supports tags of files
  const { id } = await take();
  computer.file('kept', 'old');
  await atomicWrite(at('a'), 'edited', { overwrite: true, kept: computer.at('kept') });
  expect([readFileSync(at('a'), 'utf8'), await tagsNow()]).toEqual(['edited', tags]);
  await giveAttributes(at('team'), { 'user.note': '00' }); // as the owner may have done since
  expect(await points.preview(id)).toMatchObject({ files: [{ rel: 'a' }] });
  for (const name of ['a', 'team']) rmSync(at(name), { recursive: true });
  await restore(id);
  expect([readFileSync(at('a'), 'utf8'), await tagsNow(), await tagsNow('team')]).toEqual([
    'old',
    tags,
    tags,
  ]);
  await giveAttributes(at('team'), { 'user.note': '' });
  expect(await points.preview(id)).toMatchObject({ files: [{ rel: 'team' }] });
});

test('a file that nobody else may read stays so in a folder whose new files are shared', async (context) => {
  const { folder, at, take, restore } = await setUp({ pay: 'secret' });
  const own = async () => (await attributesOf([at('pay')])).get(at('pay'));
  chmodSync(at('pay'), 0o640);
  const shared = listWith({ accounts: [65534], groups: [] }, 0o770);
  await giveAttributes(folder, { [INHERITED_LIST]: shared });
  if (!(await attributesOf([folder])).size) return context.skip(); // not every disk supports access lists
  const { id } = await take();
  rmSync(at('pay'));
  await restore(id);
  expect([await own(), statSync(at('pay')).mode & 0o777]).toEqual([undefined, 0o640]);
});

test('a link comes back with its time, and goes again when the restore is undone', async () => {
  const { at, take, restore } = await setUp({ a: 'a' });
  symlinkSync('a', at('link'));
  lutimesSync(at('link'), 1000, 1000);
  const { id } = await take();
  rmSync(at('link'));
  const { undo_point } = await restore(id);
  expect(lstatSync(at('link')).mtimeMs).toBe(1_000_000);
  await restore(undo_point);
  expect(lstatSync(at('link'), { throwIfNoEntry: false })).toBeUndefined();
});

test('a folder with newer work keeps its time: mail programs look for new letters only where that has changed', async () => {
  const { at, makeOld, take, restore } = await setUp({ 'inbox/1': 'old', 'sent/1': 'old' });
  const timeOf = (name: string) => statSync(at(name)).mtimeMs;
  ['inbox', 'sent'].forEach(makeOld);
  const { id } = await take();
  writeFileSync(at('inbox/2'), 'new');
  makeOld('inbox/2'); // a restore leaves a file with an old date alone
  const since = timeOf('inbox');
  rmSync(at('sent/1'));
  await restore(id);
  expect([timeOf('inbox'), timeOf('sent')]).toEqual([since, 1_000_000]);
});

test('a file that somebody writes all the time is named, and one that only grows is held', async () => {
  const { at, take } = await setUp({ busy: 'x', log: 'x' });
  const writing = setInterval(() => {
    writeFileSync(at('busy'), String(Math.random()));
    appendFileSync(at('log'), 'more');
  }, 0);
  onTestFinished(() => clearInterval(writing));
  vi.mocked(copyFile).mockImplementation(async (from, to) => {
    writeFileSync(String(to), readFileSync(String(from)));
    await sleep(20);
  });
  onTestFinished(() => void vi.mocked(copyFile).mockReset());
  expect(await take()).toMatchObject({ files: 1, uncovered: { names: ['busy'] } });
});

const ofRestic = `data/keys/${'0a'.repeat(32)}`;

test.each([
  'data/PG_VERSION',
  'data/fs-type',
  'data/.bzr/format',
  'data/orders.aof.manifest',
  'data/integrity.13',
  'data/rdiff-backup-data/mirror_metadata',
  ofRestic,
])('all that belongs to "%s" comes back or nothing', async (mark) => {
  const own = dirname(mark);
  const saved = { [mark]: '15', [`${own}/base/1`]: 'rows', [`${own}/wal`]: 'log', page: 'old' };
  const { folder, take } = await setUp(saved);
  const { id } = await take();
  const now = { ...saved, [`${own}/base/1`]: 'ROWS', [`${own}/wal`]: 'LOG', page: 'new' };
  fillFolder(folder, now);
  const plan = await points.preview(id);
  const files = plan.ok ? plan.files : [];
  const { fileSet = 'missing' } = files[0] ?? {};
  expect(files.map((file) => file.fileSet)).toEqual([fileSet, fileSet, undefined]);
  const one = files.map((file) => ({ ...file, ...(file.rel === `${own}/wal` && { keep: true as const }) }));
  expect(await points.restore(id, one)).toMatchObject({ ok: false, failed_count: 1 });
  expect(readFolder(folder)).toEqual({ ...now, page: 'old' });
  expect(await points.restore(id, files)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual(saved);
});

test('a server’s files that change while they are copied come back as they were at one moment', async () => {
  const { folder, at, take, restore } = await setUp({
    'pg/PG_VERSION': '15',
    'pg/rows': 'a',
    'pg/log/1': 'a',
  });
  vi.mocked(copyFile).mockImplementationOnce(async (from, to) => {
    writeFileSync(String(to), readFileSync(String(from)));
    rmSync(at('pg/log/1'));
    fillFolder(folder, { 'pg/rows': 'ab', 'pg/log/2': 'b' });
  });
  const { id } = await take();
  rmSync(at('pg'), { recursive: true });
  expect(await restore(id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ 'pg/PG_VERSION': '15', 'pg/rows': 'ab', 'pg/log/2': 'b' });
});

test('the owner reads before a command that a server writes too often to be saved', async () => {
  const { folder, at } = await setUp({ 'pg/PG_VERSION': '15', 'pg/rows': 'a' });
  const asked = () => points.uncoveredBy(folder, origin);
  expect(await asked()).toBeUndefined();
  const writing = setInterval(() => appendFileSync(at('pg/rows'), 'a'), 5);
  onTestFinished(() => clearInterval(writing));
  await sleep(20);
  expect(await asked()).toEqual({ names: ['pg'], count: 1 });
});

test.runIf(process.platform === 'linux')(
  'the owner reads before a command which file only another account may read, and so can’t be saved',
  async () => {
    const printed = await asPlainAccount(`
      import { mkdirSync, writeFileSync } from 'node:fs';
      import { openRestorePoints, uncoveredBy } from './app/src/owner-files/restore-points.ts';
      import { openSettings } from './app/src/settings/settings-record.ts';
      const [folder, profile] = [process.cwd() + '/shop', process.cwd() + '/profile'];
      mkdirSync(folder);
      writeFileSync(folder + '/prices.csv', 'rye 3');
      writeFileSync(folder + '/backup.sql', 'orders', { mode: 0 });
      openSettings(profile);
      await openRestorePoints(profile);
      console.log(JSON.stringify(await uncoveredBy(folder, { run_id: 'run' })));
      process.exit();
    `);
    expect(JSON.parse(printed)).toEqual({ names: ['backup.sql'], count: 1 });
  },
);

test('a database of several files is held whole or not at all, and then nothing of it is touched', async () => {
  const saved = {
    'shop.script': 'small',
    'shop.data': 'x'.repeat(99),
    'pg/PG_VERSION': '15',
    'pg/1': 'x'.repeat(99),
  };
  const { folder, take, restore } = await setUp({ ...saved, page: 'page' });
  freeSpace(1000);
  const point = await take();
  expect(point).toMatchObject({
    files: 1,
    uncovered: { names: ['shop.script', 'shop.data', 'pg'], count: 3 },
  });
  const now = { ...saved, 'shop.script': 'SMALL', 'shop.log': 'new', 'pg/2': 'new' };
  fillFolder(folder, { ...now, page: 'PAGE' });
  await restore(point.id);
  expect(readFolder(folder)).toEqual({ ...now, page: 'page' });
});

test('what there is no room for is named, and neither removed nor lost', async () => {
  const { folder, at, take, restore, trashed } = await setUp({ film: 'x'.repeat(99), grows: 'small' });
  freeSpace(500);
  const point = await take();
  const uncovered = { names: ['film'], count: 1 };
  expect(point).toMatchObject({ covered: true, files: 1, uncovered });
  fillFolder(folder, { film: 'small now', grows: 'y'.repeat(99) });
  await restore(point.id);
  expect(readFolder(folder)).toEqual({ film: 'small now', grows: 'small' });
  expect(trashed()).toEqual(['grows']);

  freeSpace(0);
  rmSync(at('grows'));
  const skipped = await take();
  expect(skipped).toMatchObject({ covered: false, skipped: 'too_large', has_manifest: false, uncovered });
  expect(await points.restore(skipped.id)).toEqual({
    ok: false,
    reason: 'not_covered',
    skipped: 'too_large',
  });
});

test('a restore names a repository that was too large for the point, once a branch is gone', async () => {
  const refs = { '.git/HEAD': 'main', '.git/refs/heads/main': 'commit', '.git/refs/heads/offer': 'commit' };
  const { at, take, restore } = await setUp({ page: 'page', ...refs, '.git/objects/film': 'x'.repeat(99) });
  freeSpace(500);
  const { id } = await take();
  expect(await restore(id)).not.toHaveProperty('lost');
  rmSync(at('.git/refs/heads/offer'));
  expect(await restore(id)).toMatchObject({ lost: { names: ['.git'], count: 1 } });
});

test('changes in output folders are named, as these may hold invoices, but not those in a tool’s own folder', async () => {
  const outputs = ['bin', 'build', 'dist', 'obj', 'out'];
  const invoices = [...outputs, 'node_modules'].map((name) => [`${name}/2026/1`, 'invoice']);
  const ignored = { '.gitignore': outputs.join('\n'), 'package.json': '{}' };
  const { folder, at, makeOld, take } = await setUp({ ...ignored, ...Object.fromEntries(invoices) });
  execFileSync('git', ['init', '-q', folder]);
  const { id } = await take();
  expect(await points.preview(id)).not.toHaveProperty('lost');
  rmSync(at('bin'), { recursive: true });
  rmSync(at('build/2026/1'));
  fillFolder(folder, { 'dist/2026/2': 'new', 'out/2026/1': 'INVOICE', 'node_modules/2026/1': 'new' });
  makeOld('out/2026/1');
  const plan = await points.preview(id);
  expect(plan).toMatchObject({ files: [], lost: { count: 4 } });
  expect(plan.ok && plan.lost?.names.sort()).toEqual(['bin', 'build', 'dist', 'out']);
});

test('a restore names the folders in which packages were installed since, because these stay', async () => {
  const packages = '.venv/lib/python3/site-packages';
  const { folder, take, restore } = await setUp({
    ...{
      'package.json': '{ "ui": 1 }',
      'node_modules/.package-lock.json': 'ui 1',
      'node_modules/ui/a.js': '1',
    },
    ...{ 'requirements.txt': 'till==1', '.venv/pyvenv.cfg': '', [`${packages}/till/a.py`]: '1' },
  });
  const { id } = await take();
  fillFolder(folder, { 'package.json': '{ "ui": 2 }', 'node_modules/.cache/page': 'built' });
  fillFolder(folder, { [`${packages}/till/a.pyc`]: 'compiled' });
  expect(await restore(id)).not.toHaveProperty('lost');
  fillFolder(folder, { 'node_modules/.package-lock.json': 'ui 2', [`${packages}/till-2.dist-info/a`]: '' });
  const { lost } = await restore(id);
  expect(lost?.names.toSorted()).toEqual(['.venv', 'node_modules']);
});

test('where copies share their blocks, a film is held too', async () => {
  const { take } = await setUp({ film: 'x'.repeat(99), notes: 'small' });
  freeSpace(500);
  vi.mocked(copyByNode).mockImplementationOnce(async () => {}); // pretends that copies can share blocks on this disk
  expect(await take()).toMatchObject({ files: 2, written: 0 });
});

test('a restore on a full disk fails and leaves every file where it is', async () => {
  const { shell, folder, take, restore } = await setUp({ a: 'saved' });
  const { id } = await take();
  const now = { a: "the owner's", new: "the owner's too" };
  fillFolder(folder, now);
  const full = Object.assign(new Error('no space left'), { code: 'ENOSPC' });
  vi.mocked(copyFile).mockRejectedValue(full);
  onTestFinished(() => void vi.mocked(copyFile).mockReset());
  vi.spyOn(shell.desktop, 'trash').mockRejectedValueOnce(full);

  expect(await restore(id)).toMatchObject({ ok: false, removed: 0, failed: ['new: ENOSPC', 'a: ENOSPC'] });
  expect(readFolder(folder)).toEqual(now);
});

test('what the owner saves while a restore is under way is not lost', async () => {
  const { folder, take, restore, trashed } = await setUp({ a: 'saved' });
  const { id } = await take();
  fillFolder(folder, { a: 'before the undo point' });
  vi.mocked(copyFile).mockImplementation(async (from, to) => {
    writeFileSync(String(to), readFileSync(String(from)));
    if (String(to).startsWith(folder)) fillFolder(folder, { a: 'after the undo point' });
  });
  onTestFinished(() => void vi.mocked(copyFile).mockReset());
  await restore(id);
  expect([readFolder(folder), trashed()]).toEqual([{ a: 'saved' }, ['a']]);
});

test("a survey holds exactly its bound, and neither links nor the app's own data", async () => {
  const { computer } = await setUp({ a: 'a', b: 'b' });
  computer.file('profile/session', 'secret');
  computer.link('again', computer.at('work'));
  const home = computer.at('');
  expect(await survey(home, { mostFiles: 2 })).toMatchObject({ complete: true });
  expect(await survey(home, { mostFiles: 1 })).toMatchObject({ complete: false });
});

test('a copy that fails leaves a record that says so, and no files', async () => {
  const { computer, take } = await setUp({ a: 'a' });
  vi.mocked(copyFile).mockRejectedValueOnce(new Error('disk full'));
  const point = await take({ conversationId: 'talk' });
  expect(point).toMatchObject({ covered: false, skipped: 'failed: disk full', files: 0 });
  expect(readdirSync(computer.at(`profile/checkpoints/${point.id}`))).toEqual(['meta.json']);
});

test('a restore goes only into the folder that was saved', async () => {
  const { computer, folder, take, restore } = await setUp({ a: 'saved' });
  const point = await take();
  const refusal = async (id = point.id) => Reflect.get(await points.restore(id), 'reason');

  expect(await refusal(`../checkpoints/${point.id}`)).toBe('no_such_point');
  renameSync(folder, computer.at('other'));
  expect(await refusal()).toBe('folder_gone');
  const record = computer.at(`profile/checkpoints/${point.id}/meta.json`);
  const longAgo = { ...JSON.parse(readFileSync(record, 'utf8')), folder_born: 1000 };
  computer.file(relative(computer.at(''), record), JSON.stringify(longAgo));
  symlinkSync(computer.at('other'), folder);
  expect(await refusal()).toBe('different_folder');
  rmSync(folder);
  fillFolder(folder, { b: 'unrelated' });
  expect(await refusal()).toBe('different_folder');
  fillFolder(folder, { a: 'made again' });
  expect(await restore(point.id)).toMatchObject({ ok: true, restored: 1 });

  rmSync(join(folder, 'a'));
  expect(await refusal()).toBe('different_folder');
  // as after "rm -rf work; mkdir work" by an agent
  const deleted = { rel: 'a', was: { size: 5, mtimeMs: 1000 }, now: null };
  await noteChanges({ folder, owner_id: '', conversation_id: 'talk', files: [deleted] });
  expect(await restore(point.id)).toMatchObject({ ok: true, came_back: 1 });
});

test('a deleted folder comes back, also beside one that was made at the same moment', async () => {
  const { computer, folder, take } = await setUp({ a: 'saved' });
  chmodSync(folder, 0o750);
  const point = await take();
  fillFolder(computer.at('Photos'), { b: 'b' });
  const { birthtimeMs } = statSync(computer.at('Photos'));
  const record = `profile/checkpoints/${point.id}/meta.json`;
  const saved = JSON.parse(readFileSync(computer.at(record), 'utf8'));
  computer.file(record, JSON.stringify({ ...saved, folder_born: birthtimeMs }));
  rmSync(folder, { recursive: true });
  const preview = await points.preview(point.id);
  const agreed = preview.ok ? preview.files : [];
  expect(await points.restore(point.id, agreed)).toMatchObject({ ok: true, came_back: 1, changed: [] });
  expect(readFolder(folder)).toEqual({ a: 'saved' });
  expect(statSync(folder).mode & 0o777).toBe(0o750);
});

test('a run shares one point for 15 minutes, also between actions that come at once', async () => {
  const { take } = await setUp({ a: 'a' });
  const [first, second] = await Promise.all([take({ runId: 'run' }), take({ runId: 'run' })]);
  letPass(10 * MINUTE_MS);
  expect([second, await take({ runId: 'run' })]).toEqual([first, first]);
  await take({ runId: 'other', ownerId: 'noa' });
  letPass(10 * MINUTE_MS);
  const later = await take({ runId: 'run', ownerId: 'dana' });
  expect(await points.list({ ownerId: 'dana' })).toEqual([later, first]);
});

test('a full disk and the eighth day remove the oldest, but never one that is being restored', async () => {
  const { computer, folder, take, restore } = await setUp({ a: 'saved'.padEnd(99) });
  const stored = () => readdirSync(computer.at('profile/checkpoints'));
  const oldest = await take();
  fillFolder(folder, { a: 'changed' });
  letPass(8 * DAY_MS);
  await Promise.all([take(), restore(oldest.id)]);
  expect(readFolder(folder)).toEqual({ a: 'saved'.padEnd(99) });
  const second = await take();
  expect(stored()).not.toContain(oldest.id);

  letPass(MINUTE_MS);
  fillFolder(folder, { a: 'later'.padEnd(99) });
  const third = await take();
  expect(stored()).toContain(second.id);
  freeSpace(0);
  const last = await take();
  expect(new Set(stored())).toEqual(new Set([third.id, last.id]));
  computer.file(`profile/checkpoints/cp_${Date.now().toString(36)}_crashed/files/a`);
  letPass(8 * DAY_MS);
  await points.openRestorePoints(computer.at('profile'));
  expect(stored()).toEqual([]);
});

test('switched off and cleared while a point is being taken, none is left and none comes', async () => {
  const { computer, folder, take } = await setUp({ a: 'a' });
  const copying = new Promise<() => void>((started) =>
    vi.mocked(copyFile).mockImplementationOnce(async (from, to) => {
      await new Promise<void>(started);
      await copyFile(from, to);
    }),
  );
  const taking = take();
  const goOn = await copying;
  set('checkpoints', false);
  const clearing = points.clearAll();
  goOn();
  await Promise.all([taking, clearing]);
  expect(await points.before({ folder, reason: 'write_file' })).toBeUndefined();
  expect(readdirSync(computer.at('profile/checkpoints'))).toEqual([]);
});

test.runIf(process.platform === 'linux')(
  'the owner is told to open a restored document anew in a program that was started with it',
  async () => {
    const { folder, at, take, restore } = await setUp({ offer: 'old', notes: 'old' });
    startAside(`exec sh -c 'while :; do sleep .1; done' editor offer`, folder);
    const { id } = await take();
    fillFolder(folder, { offer: 'by Maya', notes: 'by Maya' });
    const told = { ok: true, open_anew: { programs: ['sh'], names: ['offer'], count: 1 } };
    expect(await restore(id)).toMatchObject({ came_back: 2, ...told });
    expect(await withProgramsOf({ ok: true, saved_path: at('offer') })).toMatchObject(told);
    expect(await withProgramsOf({ ok: true, saved_path: at('notes') })).not.toHaveProperty('open_anew');
  },
);
