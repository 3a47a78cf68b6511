import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  type StatsFs,
} from 'node:fs';
import { statfs } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { fillGitFolder, git } from '../../../tests/support/git-folder.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { agentWrites, makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { copyFile } from '../foundation/copy-file.ts';
import { attributesOf, giveAttributes } from '../foundation/file-attributes.ts';
import { disksBelow, mountedAt } from '../foundation/mounts.ts';
import { openForWriting } from '../foundation/open-elsewhere.ts';
import { decide } from '../permissions/decision.ts';
import { addRule } from '../permissions/policy-changes.ts';
import { setPrivateCopies } from '../permissions/private-copies.ts';
import { followHome } from '../settings/moved-home.ts';
import { openSettings } from '../settings/settings-record.ts';
import * as log from './activity-log.ts';
import { beforeStep } from './before-step.ts';
import { bringBack } from './bring-back.ts';
import { changes } from './conversation-changes.ts';
import * as writing from './owners-write.ts';
import { changePlaces, openWorkPlaces, placeKey, placeOf } from './place-record.ts';
import { clearUnfinishedCopies, closeCopy, copyState, openCopy, reconnectCopies } from './private-copy.ts';
import * as points from './restore-points.ts';
import { undo, undoRow } from './undo-change.ts';
import { choose, missingInCopy } from './work-places.ts';

vi.mock('node:fs/promises', { spy: true });
vi.mock('../foundation/copy-file.ts', { spy: true });
vi.mock('../foundation/mounts.ts', { spy: true });
vi.mock('../foundation/open-elsewhere.ts', { spy: true });
vi.mock('./owners-write.ts', { spy: true });
vi.mock('./restore-points.ts', { spy: true });

const LARGE = 50 * 1024 * 1024 + 1;
const nothing = { bring: [], remove: [], both: [], away: [], other: [] };

function withoutGit(folder: string) {
  return Object.fromEntries(
    Object.entries(readFolder(folder)).filter(([name]) => !/^\.git(\/|$)/.test(name)),
  );
}

test('the copy of a git folder is the folder as it is now, on a branch that outlives it', async () => {
  const { computer, folder } = await makePlace();
  const outside = fillFolder(computer.at('outside'), { file: 'untouched' });
  fillGitFolder(folder, {
    committed: {
      kept: 'kept',
      edited: 'old',
      gone: 'x',
      readme: 'x',
      'was-folder/x': 'x',
      'was-link': { link: outside },
      'was-too': { link: outside },
    },
    deleted: ['gone', 'readme', 'was-folder', 'was-link', 'was-too'],
    uncommitted: {
      edited: 'new',
      README: 'x',
      'was-folder': 'a file',
      'was-link/file': 'inside',
      'was-too/file': { link: '../kept' },
    },
  });
  const [status, files] = [git(folder, 'status', '--short'), withoutGit(folder)];

  const [copy, again] = await Promise.all([openCopy(talk), openCopy(talk)]);
  expect(again).toEqual(copy);
  expect(copy.path).toMatch(/\/Zevovozo\/copies\/my work-[0-9a-f]{6}$/);
  expect(withoutGit(copy.path)).toEqual(files);
  expect(readFolder(outside)).toEqual({ file: 'untouched' });
  expect(git(copy.path, 'branch', '--show-current')).toEqual([
    `work/${basename(copy.path).replace(' ', '_')}`,
  ]);
  expect(git(copy.path, 'status', '--short')).toEqual(status);

  git(copy.path, 'commit', '-qam', 'In the copy');
  expect(await closeCopy(talk)).toEqual({ ok: true, discarded: 'recycled' });
  expect(git(folder, 'worktree', 'list')).toHaveLength(1);
  expect(git(folder, 'log', '--format=%s', copy.branch)).toEqual(['In the copy', 'Begin']);
  expect([git(folder, 'status', '--short'), withoutGit(folder)]).toEqual([status, files]);
});

test('an agent that tidies up the repository can’t remove an open copy, and is told why', async () => {
  const { folder } = await makePlace();
  fillGitFolder(folder, { committed: { a: 'a' } });
  const { path } = await openCopy(talk);
  fillFolder(path, { a: 'begun' });
  expect(() => git(folder, 'worktree', 'remove', '--force', path)).toThrow('an open separate copy');
  expect(readFolder(path)).toMatchObject({ a: 'begun' });
  rmSync(path, { recursive: true });
  expect(await closeCopy(talk)).toEqual({ ok: true });
  expect(git(folder, 'worktree', 'list')).toHaveLength(1);
});

test.each([
  ['hooks', '', true],
  ['a file-system monitor', '[core]\nfsmonitor = TRAP', true],
  ['a filter', '[filter "my.filter"]\nsmudge = TRAP\nprocess = TRAP\nrequired = true', true],
  ['a filter of the new branch alone', '[includeIf "onbranch:work/**"]\npath = more', true],
  [
    'the folder as every working tree',
    '[extensions]\nworktreeConfig = true\n[core]\nworktree = FOLDER',
    true,
  ],
  ['a filter that cannot be named', '[filter "a=b"]\nsmudge = TRAP', false],
])('a repository that names %s runs nothing and loses nothing', async (_name, settings, hasBranch) => {
  const { computer, folder, at } = await makePlace();
  const committed = { '.gitattributes': 'a filter=my.filter\nb filter=a=b', a: 'a', b: 'b' };
  fillGitFolder(folder, { committed, uncommitted: { a: 'uncommitted' } });
  const hooks = ['post-checkout', 'reference-transaction', 'post-index-change'];
  const script = `#!/bin/sh\ntouch ${computer.at('ran')}\n`;
  const trap = computer.file('trap', script);
  for (const file of [trap, ...hooks.map((name) => computer.file(`my work/.git/hooks/${name}`, script))]) {
    chmodSync(file, 0o755);
  }
  fillFolder(folder, { '.git/more': `[filter "my.filter"]\nsmudge = ${trap}` });
  appendFileSync(at('.git/config'), settings.replaceAll('TRAP', trap).replace('FOLDER', folder));

  const copy = await openCopy(talk);
  expect(Boolean(copy.branch)).toBe(hasBranch);
  for (const each of [folder, copy.path])
    expect(withoutGit(each)).toEqual({ ...committed, a: 'uncommitted' });
  await closeCopy(talk);
  expect(existsSync(computer.at('ran'))).toBe(false);
});

test('a copy has none of the programs in a Python environment, which would change the owner’s', async () => {
  const env = { 'shop/pyvenv.cfg': 'home = /usr/bin', 'shop/orders.py': 'print()' };
  const { folder } = await makePlace({ ...env, 'shop/bin/pip': '#!/home/dana/shop/bin/python' });
  const { path } = await openCopy(talk);
  expect(readFolder(path)).toEqual(env);
  fillFolder(path, { 'shop/bin/pip': `#!${path}/shop/bin/python`, 'shop/orders.py': 'print(1)' });
  expect(await copyState(talk)).toMatchObject({ ...nothing, bring: ['shop/orders.py'] });
  expect(readFolder(folder)).toMatchObject(env);
});

test('changes that git ignores in the folder are not committed in the copy either', async () => {
  const { folder } = await makePlace();
  const secret = { 'config.php': 'secret', 'local.env': 'secret' };
  fillGitFolder(folder, { committed: { a: 'a', 'config.php': '', 'local.env': '' }, uncommitted: secret });
  git(folder, 'update-index', '--skip-worktree', 'config.php');
  git(folder, 'update-index', '--assume-unchanged', 'local.env');

  const copy = await openCopy(talk);
  fillFolder(copy.path, { a: 'by Maya' });
  git(copy.path, 'add', '--all');
  expect(git(copy.path, 'status', '--short')).toEqual(['M  a']);
  expect(withoutGit(copy.path)).toEqual({ a: 'by Maya', ...secret });
});

test.each(['with', 'without'])(
  'a link by its full path leads to the same place in the copy, %s git, and is no change there',
  async (how) => {
    const { folder, at } = await makePlace();
    const files = {
      'releases/5/page': 'Welcome',
      'web/current': { link: at('releases/5') },
      top: { link: folder },
    };
    if (how === 'with') fillGitFolder(folder, { committed: files });
    else fillFolder(folder, files);
    const { path } = await openCopy(talk);
    fillFolder(path, { 'web/current/page': 'nonsense' });
    expect(readFileSync(join(path, 'top/releases/5/page'), 'utf8')).toBe('nonsense');
    expect(readFileSync(at('releases/5/page'), 'utf8')).toBe('Welcome');
    expect(await copyState(talk)).toMatchObject({ ...nothing, bring: ['releases/5/page'] });
    if (how === 'with') expect(git(path, 'status', '--short')).toEqual([' M releases/5/page']);
  },
);

test.each(['with', 'without'])(
  'a link that leads out of the folder is named and stays out of the copy, %s git',
  async (how) => {
    const { computer, folder } = await makePlace();
    const photos = fillFolder(computer.at('disk/photos'), { 'oven.jpg': 'oven' });
    const files = { list: 'oven.jpg', Photos: { link: photos }, 'sub/logo': { link: '../../disk/photos' } };
    if (how === 'with') fillGitFolder(folder, { committed: files });
    else fillFolder(folder, files);
    const { path } = await openCopy(talk);
    expect(withoutGit(path)).toEqual({ list: 'oven.jpg' });
    const left_out = { names: ['Photos', 'sub/logo'], count: 2 };
    expect(await copyState(talk)).toEqual({ ...nothing, path, folder, left_out });
    expect(missingInCopy(origin)).toEqual({ ...left_out, folder });

    fillFolder(path, { list: '' });
    if (how === 'with') {
      git(path, 'add', '--all');
      expect(git(path, 'status', '--short')).toEqual(['M  list']);
    }
    expect(await bringBack(talk)).toEqual({ done: ['list'], failed: [], both: [] });
    expect(readFolder(folder)).toMatchObject({ ...files, list: '' });
  },
);

test('a file that the repository lacks is not fetched: its settings say with which program', async () => {
  const { computer, folder, at } = await makePlace();
  fillGitFolder(folder, { committed: { a: 'a' } });
  const [blob = ''] = git(folder, 'rev-parse', 'HEAD:a');
  rmSync(at(`.git/objects/${blob.slice(0, 2)}/${blob.slice(2)}`));
  const remote = `[remote "origin"]\npromisor = true\nurl = ext::touch ${computer.at('ran')}`;
  appendFileSync(at('.git/config'), `${remote}\n[protocol "ext"]\nallow = always`);

  expect(readFolder((await openCopy(talk)).path)).toEqual({ a: 'a' });
  expect(existsSync(computer.at('ran'))).toBe(false);
});

test('a repository without a commit gets a plain copy, and a folder over the bounds none', async () => {
  const { computer, folder } = await makePlace({ a: 'a' });
  git(folder, 'init', '-q');
  const copy = await openCopy(talk);
  expect([copy.branch, readFolder(copy.path)]).toEqual(['', { a: 'a' }]);

  const other = { ...talk, conversation: 'other' };
  await expect(openCopy(other)).rejects.toThrow('no_folder');
  await expect(bringBack(other)).rejects.toThrow('no_copy');
  await choose(other, fillFolder(computer.at('videos'), { a: 'too much for the disk' }));
  vi.mocked(statfs).mockResolvedValueOnce({ bavail: 0, bsize: 1 } as StatsFs);
  await expect(openCopy(other)).rejects.toThrow('too_large');
  expect(readdirSync(computer.at('Zevovozo/copies'))).toHaveLength(1);
});

test("bringing back changes only the copy's work; what both changed waits to be named; all can be taken back", async () => {
  const begin = { agent: '0', owner: '0', both: '0', alike: '0', deleted: '0', 'deleted, but edited': '0' };
  const { folder, at, shell } = await makePlace(begin);
  const { path } = await openCopy(talk);
  fillFolder(path, { agent: 'A', both: 'A', alike: '1', 'new/run.sh': 'A', constructor: 'A' });
  chmodSync(join(path, 'new/run.sh'), 0o755);
  for (const name of ['deleted', 'deleted, but edited']) rmSync(join(path, name));
  const owners = { owner: 'O', both: 'O', alike: '1', 'deleted, but edited': 'O', "owner's new": 'O' };
  fillFolder(folder, owners);

  const lists = {
    bring: ['agent', 'constructor', 'new/run.sh'],
    remove: ['deleted'],
    both: ['both', 'deleted, but edited'],
    away: [],
    other: [],
  };
  expect(await copyState(talk)).toEqual({
    path,
    folder,
    ...lists,
    deleted: { inCopy: ['deleted, but edited'], inFolder: [] },
  });
  expect(await closeCopy(talk)).toEqual({ ok: false, reason: 'not_brought', ...lists });
  const done = [...lists.bring, 'deleted'];
  expect(await bringBack(talk)).toEqual({
    done,
    failed: [],
    both: lists.both,
    discarded: 'recycled',
    removed_files: { names: ['deleted'], count: 1 },
  });
  expect(readFolder(folder)).toEqual({ ...owners, agent: 'A', 'new/run.sh': 'A', constructor: 'A' });
  expect(statSync(at('new/run.sh')).mode & 0o777).toBe(0o755);
  expect(shell.desktop.trashed).toEqual([at('deleted')]);

  fillFolder(path, { agent: 'A again' });
  const second = await bringBack(talk, { take: ['both', 'owner'] });
  expect(second).toEqual({ done: ['agent', 'both'], failed: [], both: ['deleted, but edited'] });
  const [row] = await log.list();
  expect(row).toMatchObject({ saved_path: at('both'), answer: 'brought from a copy', can_undo: true });

  await points.restore((await points.list()).at(-1)?.id ?? '');
  expect(readFolder(folder)).toEqual({ ...begin, ...owners });
});

test('a restore takes back unasked what came from a copy, also a file that was only moved there', async () => {
  const saved = { plan: 'for Monday', prices: 'rye 3', 'oven.jpg': '\0a' };
  const { folder, at } = await makePlace(saved);
  utimesSync(at('oven.jpg'), 1000, 1000);
  const { path } = await openCopy(talk);
  renameSync(join(path, 'plan'), join(path, 'old plan'));
  fillFolder(path, { prices: 'rye 4', report: 'new', 'oven.jpg': '\0b' });
  utimesSync(join(path, 'oven.jpg'), 1000, 1000); // as programs do that write tags into photos
  await bringBack(talk);
  expect([statSync(at('oven.jpg')).mtimeMs, readFolder(folder)['oven.jpg']]).toEqual([1_000_000, '\0b']);
  const [{ id = '' } = {}] = await points.list();
  const preview = await points.preview(id);
  expect(preview.ok && preview.files.filter(({ yours }) => yours)).toEqual([]);
  await points.restore(id, preview.ok ? preview.files : []);
  expect(readFolder(folder)).toEqual(saved);
});

test('what was brought and then taken back is offered again, and the copy stays open until it is there', async () => {
  const saved = { home: 'Home', old: 'old', list: 'rye' };
  const { folder, at } = await makePlace(saved);
  const { path } = await openCopy(talk);
  const made = { home: 'Home, about', about: 'About us', contact: 'Call us', list: 'rye, oat' };
  rmSync(join(path, 'old'));
  fillFolder(path, made);
  await bringBack(talk);
  const [point] = await points.list();
  const plan = await points.preview(point!.id);
  await points.restore(point!.id, plan.ok ? plan.files : []);
  expect(readFolder(folder)).toEqual(saved);
  fillFolder(folder, { list: 'rye, spelt' });
  fillFolder(path, { about: 'About us all' });
  const offered = { bring: ['about', 'contact', 'home'], remove: ['old'], both: ['list'] };
  expect(await closeCopy(talk)).toMatchObject({ ok: false, reason: 'not_brought', ...offered });
  await bringBack(talk, { take: ['list'] });
  expect(readFolder(folder)).toEqual({ ...made, about: 'About us all' });

  const brought = (await log.list()).find(({ saved_path }) => saved_path === at('contact'));
  await log.undo(brought!.id);
  expect(await copyState(talk)).toMatchObject({ bring: ['contact'], remove: [], both: [] });
  await bringBack(talk);
  fillFolder(folder, { home: 'by the owner' });
  expect(await copyState(talk)).toMatchObject(nothing);
  fillFolder(path, { home: 'by Maya' });
  await bringBack(talk, { take: ['home'] });
  const [latest] = await points.list();
  const first = await points.preview(latest!.id);
  await points.restore(latest!.id, first.ok ? first.files : []);
  expect(readFolder(folder).home).toBe('by the owner');
  expect(await copyState(talk)).toMatchObject({ bring: [], both: ['home'] });
});

test('the restore point from before changes were brought stays the newest if the app was killed meanwhile', async () => {
  const saved = { first: 'old', second: 'old' };
  const { folder } = await makePlace(saved);
  const { path } = await openCopy(talk);
  fillFolder(path, { first: 'by Maya', second: 'by Maya' });
  await points.before({ folder, runId: 'bring_1', reason: 'bring back a copy' });
  changePlaces(({ places }) => (places[placeKey(talk)]!.copy!.bringing = 'bring_1'));
  fillFolder(folder, { first: 'by Maya' });
  await bringBack(talk);
  const [point] = await points.list();
  const plan = await points.preview(point!.id);
  await points.restore(point!.id, plan.ok ? plan.files : []);
  expect(readFolder(folder)).toEqual(saved);
  expect(placeOf(talk)?.copy?.bringing).toBeUndefined();
});

test('undoing one file that was brought moves it back, or asks if it may be all that is left of others', async () => {
  const exchanged = { notes: 'notes', list: 'customers' };
  const saved = { 'offer.txt': 'Dear Ms. Levi', 'May.csv': 'flour 100', 'Jun.csv': 'yeast 20', ...exchanged };
  const { folder, at } = await makePlace(saved);
  const { ino } = statSync(at('offer.txt'));
  const { path } = await openCopy(talk);
  renameSync(join(path, 'offer.txt'), join(path, '2026 offer.txt'));
  for (const month of ['May.csv', 'Jun.csv']) rmSync(join(path, month));
  fillFolder(path, { 'year.csv': 'flour 100\nyeast 20', notes: 'customers', list: 'notes' });
  await bringBack(talk);
  const undoBrought = async (name: string) => {
    const row = (await log.list()).find(({ saved_path }) => saved_path === at(name));
    return undoRow(row!.id);
  };
  // programs that follow renamings, such as Shotwell, know the file again
  expect(statSync(at('2026 offer.txt')).ino).toBe(ino);
  const moved_back = { ok: true, moved_back: true, saved_path: at('offer.txt') };
  expect(await undoBrought('2026 offer.txt')).toMatchObject(moved_back);
  expect(statSync(at('offer.txt')).ino).toBe(ino);
  for (const name of ['year.csv', 'notes'])
    expect(await undoBrought(name)).toEqual({ ok: false, reason: 'needed' });
  expect(Object.keys(readFolder(folder)).sort()).toEqual(['list', 'notes', 'offer.txt', 'year.csv']);
  expect((await log.list()).filter(({ undone_at }) => undone_at)).toHaveLength(1);
});

test('what was brought is listed among the conversation’s changes once the copy is closed, and can be undone there', async () => {
  const saved = { list: 'rye', plan: 'for Monday', gone: 'old', mine: 'rye' };
  const { folder, at } = await makePlace(saved);
  const { path } = await openCopy(talk);
  const listed = async () => (await changes(talk)).files.map(({ name, status }) => `${name} ${status}`);
  fillFolder(path, { list: 'rye, oat' });
  rmSync(join(path, 'gone'));
  renameSync(join(path, 'plan'), join(path, 'old plan'));
  await bringBack(talk);
  expect(await listed()).toEqual([]); // while the copy is open, its own changes are listed
  fillFolder(path, { list: 'rye, oat, spelt' });
  await bringBack(talk);
  fillFolder(path, { mine: 'thrown away' });
  expect(await closeCopy(talk, { discard: true })).toEqual({ ok: true, discarded: 'recycled' });
  rmSync(path, { recursive: true, force: true });
  fillFolder(folder, { mine: 'by the owner' });
  expect(await listed()).toEqual(['gone deleted', 'list changed', 'old plan added', 'plan deleted']);
  for (const name of ['list', 'gone', 'old plan'])
    expect(await undo(talk, at(name))).toMatchObject({ ok: true });
  expect([await listed(), readFolder(folder)]).toEqual([[], { ...saved, mine: 'by the owner' }]);
});

test('a picture that the copy has renamed stays also under the name by which the owner’s page calls it', async () => {
  const owners = { 'IMG_1.jpg': 'the oven', 'old/mill.jpg': 'the mill' };
  const { folder } = await makePlace({ page: 'IMG_1.jpg old/mill.jpg', ...owners });
  const { path } = await openCopy(talk);
  renameSync(join(path, 'IMG_1.jpg'), join(path, 'oven.jpg'));
  renameSync(join(path, 'old'), join(path, '2026'));
  fillFolder(path, { page: 'oven.jpg 2026/mill.jpg' });
  fillFolder(folder, { page: 'IMG_1.jpg old/mill.jpg, new!' });
  expect(await bringBack(talk)).toMatchObject({ done: ['2026/mill.jpg', 'oven.jpg'], both: ['page'] });
  expect(readFolder(folder)).toMatchObject({ page: 'IMG_1.jpg old/mill.jpg, new!', ...owners });
});

test('a picture that the copy has deleted stays if the owner has used it on a new page since', async () => {
  const { folder } = await makePlace({
    'img/oven.jpg': '\0oven',
    'img/door.jpg': '\0door',
    'index.html': 'Home',
  });
  const { path } = await openCopy(talk);
  rmSync(join(path, 'img'), { recursive: true });
  fillFolder(folder, { 'news.html': '<img src="img/oven.jpg">' });
  expect(await bringBack(talk)).toMatchObject({
    done: ['img/door.jpg'],
    failed: [expect.stringContaining('img/oven.jpg: ')],
  });
});

test('invoices that the copy has filed leave their old folder, except one that the owner’s new invoice names', async () => {
  const invoice = (number: string, more = '') => `Invoice ${number}/2026\n${more}`;
  const { folder, at } = await makePlace({ '2026/in-1': invoice('1'), '2026/in-2': invoice('2') });
  const { path } = await openCopy(talk);
  renameSync(join(path, '2026'), join(path, 'paid'));
  fillFolder(folder, { '2026/in-3': invoice('3', 'see 2026/in-1') });
  await bringBack(talk);
  expect(Object.keys(readFolder(at('2026')))).toEqual(['in-1', 'in-3']);
});

test('pictures stay beside the owner’s page if the copy has moved their folder', async () => {
  const { folder } = await makePlace({ 'trip/page': 'sea.jpg', 'trip/sea.jpg': 'sea', 'trip/bill': 'paid' });
  const { path } = await openCopy(talk);
  renameSync(join(path, 'trip'), join(path, 'trip 2026'));
  fillFolder(path, { 'trip 2026/page': 'sea.jpg, by Maya' });
  fillFolder(folder, { 'trip/page': 'sea.jpg, new!' });
  expect(await bringBack(talk)).toMatchObject({ both: ['trip/page'] });
  expect(Object.keys(readFolder(join(folder, 'trip')))).toEqual(['page', 'sea.jpg']);
});

test('a task stays in its list if the list to which the copy has moved it stays out', async () => {
  const { folder } = await makePlace({ tasks: 'Call the mill\nOrder rolls\n', done: '', note: 'old' });
  const { path } = await openCopy(talk);
  fillFolder(path, { tasks: 'Order rolls\n', done: 'x 2027-01-02 Call the mill\n', note: 'by Maya' });
  fillFolder(folder, { done: 'x 2027-01-02 Paint the oven\n' });
  expect(await bringBack(talk)).toMatchObject({
    done: ['note'],
    failed: [expect.stringContaining('tasks: ')],
    both: ['done'],
  });
});

test('photos stay if the archive to which the copy has moved them stays out, but not a renamed one', async () => {
  const { folder } = await makePlace({ 'a.jpg': '\0a', 'b.jpg': '\0b', 'all.zip': '\0old' });
  const { path } = await openCopy(talk);
  rmSync(join(path, 'a.jpg'));
  renameSync(join(path, 'b.jpg'), join(path, 'oven.jpg'));
  fillFolder(path, { 'all.zip': '\0old, a' });
  fillFolder(folder, { 'all.zip': '\0old, c' });
  expect(await bringBack(talk)).toMatchObject({ done: ['oven.jpg', 'b.jpg'], both: ['all.zip'] });
  expect(readFolder(folder)).toEqual({ 'a.jpg': '\0a', 'oven.jpg': '\0b', 'all.zip': '\0old, c' });
  await bringBack(talk, { take: ['all.zip'] });
  expect(readFolder(folder)).toEqual({ 'oven.jpg': '\0b', 'all.zip': '\0old, a' });

  // a copy of a photo that the owner has deleted in the folder is no reason to delete the photo there too
  fillFolder(path, { 'copy.jpg': '\0b' });
  await bringBack(talk);
  rmSync(join(folder, 'copy.jpg'));
  rmSync(join(path, 'oven.jpg'));
  expect(await bringBack(talk)).toMatchObject({ done: [], failed: [expect.stringContaining('oven.jpg: ')] });
});

test('orders stay in their database if the one to which the copy has moved them stays out', async () => {
  const { folder, at } = await makePlace({ note: 'old' });
  const run = (place: string, ...texts: string[]) =>
    execFileSync('python3', [
      '-c',
      'import sqlite3, sys; sqlite3.connect(sys.argv[1]).executescript(sys.argv[2])',
      place,
      texts.join(';'),
    ]);
  const table = 'CREATE TABLE t (id INTEGER PRIMARY KEY, name, street)';
  const add = (name: string) => `INSERT INTO t (name, street) VALUES ('${name}', '1 Main Street of ${name}')`;
  run(at('orders.db'), table, add('Jerusalem'), add('Bethlehem'));
  run(at('invoices.db'), table);
  const { path } = await openCopy(talk);
  run(join(path, 'orders.db'), 'DELETE FROM t WHERE id = 1');
  run(join(path, 'invoices.db'), add('Jerusalem'));
  fillFolder(path, { note: 'by Maya' });
  run(at('invoices.db'), add('Nazareth'));
  expect(await bringBack(talk)).toMatchObject({
    done: ['note'],
    failed: [expect.stringContaining('orders.db: ')],
    both: ['invoices.db'],
  });
  expect(readFolder(folder).note).toBe('by Maya');
});

test('a letter that was moved in the copy takes along what the owner has added in the folder', async () => {
  const { folder } = await makePlace({ letter: 'Dear Mr Cohen', note: 'note' });
  const { path } = await openCopy(talk);
  fillFolder(path, { 'archive/a': '' });
  for (const name of ['letter', 'note']) renameSync(join(path, name), join(path, 'archive', name));
  rmSync(join(path, 'archive/a'));
  fillFolder(folder, { letter: 'Dear Mr Cohen, PS' });
  expect(await copyState(talk)).toMatchObject({ both: [], remove: ['letter', 'note'] });
  const brought = await bringBack(talk);
  expect(brought).not.toHaveProperty('removed_files');
  expect(readFolder(folder)).toEqual({ 'archive/letter': 'Dear Mr Cohen, PS', 'archive/note': 'note' });
  expect(await copyState(talk)).toMatchObject({ bring: [], remove: [], both: [] });
});

test('a photo that the copy has moved waits if the owner has renamed or deleted it, and comes if the owner takes it', async () => {
  const photos = { 'new/1.jpg': '\0a', 'new/2.jpg': '\0b', 'new/3.jpg': '\0c' };
  const { folder, at } = await makePlace({ ...photos, old: 'old' });
  const { path } = await openCopy(talk);
  renameSync(join(path, 'new'), join(path, 'trip'));
  rmSync(join(path, 'old'));
  renameSync(at('new/2.jpg'), at('new/oven.jpg'));
  rmSync(at('new/3.jpg'));
  expect(await bringBack(talk)).toMatchObject({ failed: [], both: ['trip/2.jpg', 'trip/3.jpg'] });
  expect(readFolder(folder)).toEqual({ 'trip/1.jpg': '\0a', 'new/oven.jpg': '\0b' });
  expect(await bringBack(talk, { take: ['trip/2.jpg'] })).toMatchObject({ done: ['trip/2.jpg'] });
  expect(await copyState(talk)).toMatchObject({ ...nothing, both: ['trip/3.jpg'] });
});

test('invoices that the copy has filed are moved with the owner’s notes, also if another one waits', async () => {
  const invoice = (number: number) => `Invoice ${number}\nTotal ${number}00\n`;
  const { folder, at } = await makePlace({ 'open/1': invoice(1), 'open/2': invoice(2), 'open/3': invoice(3) });
  const { path } = await openCopy(talk);
  renameSync(join(path, 'open'), join(path, 'paid'));
  appendFileSync(at('open/2'), 'Paid by card\n');
  renameSync(at('open/3'), at('open/3 canceled'));
  expect(await bringBack(talk)).toMatchObject({ failed: [], both: ['paid/3'] });
  expect(readFolder(folder)).toEqual({
    'paid/1': invoice(1),
    'paid/2': `${invoice(2)}Paid by card\n`,
    'open/3 canceled': invoice(3),
  });
});

test('pages that the copy has numbered anew stay where a page of the owner’s keeps one of them out', async () => {
  const { folder } = await makePlace({ 1: 'cover', 2: 'prices', 3: 'recipes', 4: 'hours' });
  const { path } = await openCopy(talk);
  for (const page of [1, 2, 3]) renameSync(join(path, String(page + 1)), join(path, String(page)));
  fillFolder(folder, { 2: 'new prices' });
  await bringBack(talk);
  expect(readFolder(folder)).toEqual({ 1: 'prices', 2: 'new prices', 3: 'recipes', 4: 'hours' });
});

test.runIf(process.platform === 'linux')(
  'what the copy changed or deleted stays while a program of the owner adds to it, also if the owner takes the deletion',
  async () => {
    const { folder, at } = await makePlace({ orders: 'bread', list: 'rye' });
    const { path } = await openCopy(talk);
    rmSync(join(path, 'orders'));
    fillFolder(path, { list: 'rye, oat' });
    const shop = 'exec 3>> orders 4>> list; printf rolls >&3; while [ -e orders ]; do sleep .05; done';
    // a shell that ends starts this program, because a child of this process would count as the app's own program
    execFileSync('/bin/sh', ['-c', '/bin/sh -c "$1" >&- 2>&- &', 'sh', shop], { cwd: folder });
    await expect.poll(() => readFileSync(at('orders'), 'utf8')).toBe('breadrolls');
    expect(await bringBack(talk, { take: ['orders'] })).toMatchObject({
      done: [],
      in_use: { names: ['list', 'orders'] },
    });
    expect(readFolder(folder)).toEqual({ orders: 'breadrolls', list: 'rye' });
  },
);

test('all programs’ open files are searched as often for many brought files as for one', async () => {
  const names = ['a', 'b', 'c', 'd'];
  await makePlace(Object.fromEntries(names.map((name) => [name, 'old'])));
  const { path } = await openCopy(talk);
  const searches: number[] = [];
  for (const changed of [['a'], names]) {
    fillFolder(path, Object.fromEntries(changed.map((name) => [name, `new ${changed.length}`])));
    vi.mocked(openForWriting).mockClear();
    expect(await bringBack(talk)).toMatchObject({ done: changed });
    searches.push(vi.mocked(openForWriting).mock.calls.length);
  }
  expect(searches[1]).toBe(searches[0]);
});

/** Starts an editor with a letter. It reads the letter once, and doesn't keep it open. */
const EDITOR = `exec "${process.execPath}" -e 'setInterval(() => {}, 1000)' 'my letter'`;

test.runIf(process.platform === 'linux').each([
  ['has a letter of it open', `exec sleep 60 3<> 'my letter'`],
  ['was started with a letter of it', EDITOR],
])('a copy stays open while a program %s', async (_, program) => {
  const { folder } = await makePlace({ 'my letter': 'Dear customer', 'package.json': '' });
  startAside(EDITOR, folder);
  const { path } = await openCopy(talk);
  fillFolder(path, { 'my letter': 'Dear Ms. Levi', 'node_modules/lock': '' });
  startAside('exec sleep 60 3<> node_modules/lock', path); // such as a build server
  const editor = startAside(program, path);
  const in_use = { programs: [expect.stringMatching(/sleep|node/)], names: ['my letter'], count: 1 };
  await expect.poll(() => closeCopy(talk)).toEqual({ ok: false, reason: 'in_use', in_use });
  expect(await bringBack(talk)).toEqual({
    done: ['my letter'],
    failed: [],
    both: [],
    open_in_copy: in_use,
    open_anew: { ...in_use, programs: ['node'] },
  });
  expect(await closeCopy(talk, { discard: true })).toEqual({ ok: false, reason: 'in_use', in_use });
  process.kill(editor);
  await expect.poll(() => closeCopy(talk)).toEqual({ ok: true, discarded: 'recycled' });
});

test('a film comes back too; a link and a repository are named at closing, and delete nothing', async () => {
  const { folder, at, shell } = await makePlace();
  fillFolder(folder, { linked: 'file', 'old film': '' });
  truncateSync(at('old film'), LARGE);
  fillGitFolder(folder, { committed: {}, uncommitted: { 'notes/.hg/wcache/checklink': { link: 'target' } } });
  const { path } = await openCopy(talk);
  expect(await copyState(talk)).toMatchObject(nothing);

  rmSync(join(path, 'linked'));
  fillFolder(path, { 'new film': '', linked: { link: 'old film' }, 'cloned/.git/HEAD': 'x' });
  truncateSync(join(path, 'new film'), LARGE);
  truncateSync(join(path, 'old film'), LARGE + 1);
  expect(await bringBack(talk)).toEqual({ done: ['new film', 'old film'], failed: [], both: [] });
  expect([statSync(at('new film')).size, statSync(at('old film')).size]).toEqual([LARGE, LARGE + 1]);
  expect(shell.desktop.trashed).toEqual([at('old film')]);
  expect(readFileSync(at('linked'), 'utf8')).toBe('file');
  const left = { ...nothing, other: ['cloned/.git', 'linked'] };
  expect(await closeCopy(talk)).toEqual({ ok: false, reason: 'not_brought', ...left });
  expect(await closeCopy(talk, { discard: true })).toEqual({ ok: true, discarded: 'recycled' });
  expect([existsSync(path), placeOf(talk)?.copy]).toEqual([false, undefined]);
});

test('what comes back into a folder that several people share stays shared, and pictures and folders keep their tags', async (context) => {
  const { folder, at } = await makePlace({ poster: '', 'img/1.jpg': 'oven', menu: 'old' });
  truncateSync(at('poster'), LARGE);
  const tags = { 'user.note': '6869' };
  for (const name of ['poster', 'img/1.jpg', 'img', 'menu']) await giveAttributes(at(name), tags);
  if (!(await attributesOf([at('poster')])).size) return context.skip(); // not every disk supports tags
  chmodSync(folder, 0o2770);
  const { ino } = statSync(at('img/1.jpg'));
  const { path } = await openCopy(talk);
  fillFolder(path, { 'export/web/small': 'small', menu: 'new' });
  truncateSync(join(path, 'poster'), LARGE + 1);
  renameSync(join(path, 'img'), join(path, 'photos'));
  expect(await bringBack(talk)).toMatchObject({
    done: ['export/web/small', 'menu', 'photos/1.jpg', 'poster', 'img/1.jpg'],
  });
  const tagged = ['menu', 'poster', 'photos', 'photos/1.jpg'].map(at);
  expect([...(await attributesOf(tagged)).values()]).toEqual(tagged.map(() => tags));
  expect(statSync(at('photos/1.jpg')).ino).toBe(ino); // photo programs follow renamings
  // new files in these folders get the group of the shared folder, not the owner's own
  expect(['export', 'export/web'].map((name) => statSync(at(name)).mode & 0o2000)).toEqual([0o2000, 0o2000]);
});

test('scripts and drawings that name the copy by its full path name the folder once they are brought', async () => {
  const { folder } = await makePlace({ list: 'old' });
  const { path } = await openCopy(talk);
  const namesOf = (place: string) => ({
    'print.sh': `cd "${place}" && ls ${place.replaceAll(' ', '\\ ')}/img`,
    'poster.svg': `<image href="file://${encodeURI(place)}/img/öfen.jpg"/>`,
    'photo.jpg': '\0',
  });
  fillFolder(path, { ...namesOf(path), 'photo.jpg': `\0${path}` });
  chmodSync(join(path, 'print.sh'), 0o755);
  expect(await bringBack(talk)).toMatchObject({ failed: [] });
  const own = { ...namesOf(folder), 'photo.jpg': `\0${path}`, list: 'old' };
  expect(readFolder(folder)).toEqual(own);
  expect(statSync(join(folder, 'print.sh')).mode & 0o777).toBe(0o755);
  expect(await copyState(talk)).toMatchObject(nothing);
  fillFolder(path, { 'print.sh': `${namesOf(path)['print.sh']} # all` });
  expect(await bringBack(talk)).toMatchObject({ done: ['print.sh'], both: [] });
  expect(readFolder(folder)).toEqual({ ...own, 'print.sh': `${own['print.sh']} # all` });
  fillFolder(folder, { 'print.sh': 'mine' });
  fillFolder(path, { 'print.sh': path });
  expect(await bringBack(talk)).toMatchObject({ done: [], both: ['print.sh'] });
});

test('packages and a built website that only the copy has are named: tools have to make them again', async () => {
  const { folder } = await makePlace();
  fillGitFolder(folder, {
    committed: { '.gitignore': 'node_modules\ndist\n.venv\n', 'package.json': '', 'requirements.txt': '' },
    uncommitted: { 'node_modules/web/package.json': '1', 'dist/page': 'old' },
  });
  const { path } = await openCopy(talk);
  const same = { 'node_modules/web/package.json': '1', 'node_modules/.cache/1': 'x', 'dist/page': 'old' };
  fillFolder(path, { 'app.js': 'start()', ...same });
  expect(await bringBack(talk)).toEqual({ done: ['app.js'], failed: [], both: [] });
  const flask = '.venv/lib/python3.12/site-packages/flask-3.1.dist-info/METADATA';
  fillFolder(path, {
    'app.js': 'pay()',
    'node_modules/@till/pay/package.json': '1',
    'dist/page': 'new',
    [flask]: '',
  });
  expect(await bringBack(talk)).toMatchObject({
    to_make_again: { names: expect.arrayContaining(['node_modules', 'dist', '.venv']), count: 3 },
  });
  expect(await closeCopy(talk)).toMatchObject({ ok: true });
});

test('what there is no room for stays in the folder alone, and is named', async () => {
  const { folder, at } = await makePlace({ a: 'a', film: '' });
  truncateSync(at('film'), LARGE);
  vi.mocked(statfs).mockResolvedValueOnce({ bavail: LARGE, bsize: 1 } as StatsFs);
  const { path } = await openCopy(talk);
  expect(readFolder(path)).toEqual({ a: 'a' });
  expect(await copyState(talk)).toEqual({
    ...nothing,
    path,
    folder,
    left_out: { names: ['film'], count: 1 },
  });
  expect(await bringBack(talk)).toMatchObject({ done: [] });
  expect(await closeCopy(talk)).toMatchObject({ ok: true });
  expect(statSync(at('film')).size).toBe(LARGE);
});

test('a copy that is gone deletes nothing, and the copy of a folder that is gone is all unbrought', async () => {
  const { folder } = await makePlace({ a: 'a' });
  rmSync((await openCopy(talk)).path, { recursive: true });
  await expect(bringBack(talk)).rejects.toThrow('missing');
  expect(await closeCopy(talk)).toEqual({ ok: true });
  expect(readFolder(folder)).toEqual({ a: 'a' });

  await openCopy(talk);
  rmSync(folder, { recursive: true });
  await expect(bringBack(talk)).rejects.toThrow('missing');
  expect(await closeCopy(talk)).toMatchObject({ ok: false, bring: ['a'] });
});

test('nothing is brought through a link, over a folder, or over what changed after the comparison', async () => {
  const { computer, folder } = await makePlace({ saved: '0', swapped: '0', 'y raced': '0', renamed: 'R' });
  const { path } = await openCopy(talk);
  rmSync(join(path, 'renamed'));
  fillFolder(path, { 'away/x': 'R', saved: 'A', swapped: 'A', taken: 'A', 'y raced': 'A', 'z fine': 'A' });
  const owners = { away: { link: computer.folder('MY WORK') }, 'taken/inner': 'O' };
  fillFolder(folder, owners);
  vi.mocked(points.before).mockImplementationOnce(async () => {
    fillFolder(folder, { saved: 'O' });
    fillFolder(path, { swapped: 'later' });
    return undefined;
  });
  const { writeAsOwner: write } = await vi.importActual<typeof writing>('./owners-write.ts');
  vi.mocked(writing.writeAsOwner).mockImplementationOnce((change) => {
    fillFolder(folder, { 'y raced': 'O' });
    return write(change);
  });

  const { done, failed } = await bringBack(talk, { take: ['taken'] });
  expect(done).toEqual(['z fine']);
  expect(failed.map((line) => line.split(':')[0])).toEqual([
    'away/x',
    'saved',
    'swapped',
    'y raced',
    'taken',
    'renamed',
  ]);
  expect(failed[0]).toBe('away/x: outside the folder');
  const kept = { saved: 'O', swapped: '0', 'y raced': 'O', renamed: 'R' };
  expect(readFolder(folder)).toEqual({ ...owners, ...kept, 'z fine': 'A' });
  expect(readFolder(computer.at('MY WORK'))).toEqual({});
});

test('a restore point or undo of what happened in a copy isn’t offered once it is closed', async () => {
  const { folder } = await makePlace({ prices: 'old' });
  const { path } = await openCopy(talk);
  const end = await beforeStep(path, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  fillFolder(path, { made: 'by Maya' });
  await end?.();
  await agentWrites(join(path, 'prices'), 'new');
  const offered = async () => [
    ...(await points.list()).map((point) => point.folder),
    ...(await log.list()).flatMap((row) => (row.can_undo ? row.resolved_path : [])),
  ];
  expect(await offered()).toEqual(expect.arrayContaining([path, join(path, 'prices')]));
  await closeCopy(talk, { discard: true });
  expect((await offered()).filter((place) => place?.startsWith(path))).toEqual([]);
});

test('undo and an open copy go on after the home folder has moved to another path', async () => {
  const { computer, folder, at } = await makePlace();
  fillGitFolder(folder, { committed: { prices: 'old', text: 'old' } });
  await agentWrites(at('text'), 'new');
  fillFolder((await openCopy(talk)).path, { prices: 'new' });
  const [before, home] = [computer.at('.'), `${computer.at('.')}.new`];
  followHome(computer.at('profile'), before);
  renameSync(before, home);
  onTestFinished(() => renameSync(home, before));

  const profile = join(home, 'profile');
  openSettings(profile);
  expect(followHome(profile, home)).toBe(true);
  openWorkPlaces(profile);
  await Promise.all([log.openActivityLog(profile), points.openRestorePoints(profile)]);
  await reconnectCopies();
  const moved = join(home, 'my work');
  expect(git(placeOf(talk)!.copy!.path, 'status', '--short')).toEqual([' M prices', ' M text']);
  expect(await bringBack(talk)).toMatchObject({ done: ['prices'], failed: [] });
  expect(await closeCopy(talk)).toMatchObject({ ok: true });
  expect(await undo(talk, join(moved, 'text'))).toMatchObject({ ok: true });
  expect(readFolder(moved)).toMatchObject({ prices: 'new', text: 'old' });
  expect(followHome(profile, home)).toBe(false);
});

test('nothing is brought into the empty place of a closed encrypted folder, and a copy opened meanwhile names it', async () => {
  const vault = { 'vault/contract': '100', 'vault/old': 'x' };
  const { folder, at } = await makePlace({ 'my notes': 'old', ...vault });
  const setOpen = (isOpen: boolean) => {
    vi.mocked(disksBelow).mockReturnValue(new Map(isOpen ? [[at('vault'), '0:50 ']] : []));
    vi.mocked(mountedAt).mockImplementation((path) =>
      isOpen && path.startsWith(at('vault')) ? at('vault') : '',
    );
    if (isOpen) fillFolder(folder, vault);
    else for (const name of readdirSync(at('vault'))) rmSync(at(`vault/${name}`), { recursive: true });
  };
  onTestFinished(() => [disksBelow, mountedAt].forEach((mocked) => vi.mocked(mocked).mockReset()));
  setOpen(true);
  const { path } = await openCopy(talk);
  rmSync(join(path, 'vault/old'));
  renameSync(join(path, 'my notes'), join(path, 'vault/notes'));
  fillFolder(path, { 'vault/contract': '999', 'vault/letters/new': 'confidential', new: 'new' });
  setOpen(false);
  const away = ['vault/contract', 'vault/letters/new', 'vault/notes', 'vault/old'];
  expect(await copyState(talk)).toMatchObject({ bring: ['new'], remove: ['my notes'], both: [], away });
  const brought = await bringBack(talk, { take: away });
  expect(brought).toMatchObject({ done: ['new'], failed: [expect.stringMatching('my notes')], away });
  expect(readdirSync(at('vault'))).toEqual([]);
  expect(readFolder(folder)).toMatchObject({ 'my notes': 'old', new: 'new' });

  setOpen(true);
  expect(await bringBack(talk)).toMatchObject({ failed: [], both: [] });
  expect(readFolder(folder)).toEqual({ ...readFolder(path), new: 'new' });
  await closeCopy(talk);
  setOpen(false);
  const copy = await openCopy(talk);
  expect(copy.left_out).toEqual({ names: ['vault'], count: 1 });
  fillFolder(copy.path, { 'vault/letter': 'confidential' });
  expect(await bringBack(talk)).toMatchObject({ done: [], away: ['vault/letter'] });
});

test.runIf(process.platform === 'linux')(
  'what is brought into an encrypted folder reaches it, even if that is closed by force meanwhile',
  async () => {
    const { computer, at } = await makePlace({ 'vault/contract': '100' });
    vi.mocked(disksBelow).mockReturnValue(new Map([[at('vault'), '0:50 ']]));
    vi.mocked(mountedAt).mockImplementation((path) => (path.startsWith(at('vault')) ? at('vault') : ''));
    onTestFinished(() => [disksBelow, mountedAt].forEach((mocked) => vi.mocked(mocked).mockReset()));
    const { path } = await openCopy(talk);
    const letter = { 'vault/contract': '999', 'vault/letters/new': 'confidential' };
    fillFolder(path, { first: 'new', ...letter });
    const { writeAsOwner: write } = await vi.importActual<typeof writing>('./owners-write.ts');
    vi.mocked(writing.writeAsOwner).mockImplementationOnce((change) => {
      renameSync(at('vault'), computer.at('vault'));
      computer.folder('my work/vault');
      return write(change);
    });
    expect(await bringBack(talk)).toMatchObject({ done: ['first', ...Object.keys(letter)], failed: [] });
    expect(readdirSync(at('vault'))).toEqual([]);
    expect(readFolder(computer.at('vault'))).toEqual({ contract: '999', 'letters/new': 'confidential' });
  },
);

test('a protected place inside the folder is neither copied nor written', async () => {
  const { computer } = await makePlace();
  const settings = fillFolder(computer.at('.config'), { 'editor/keys': 'open', 'gcloud/token': 'secret' });
  await choose(talk, settings);
  const { path } = await openCopy(talk);
  expect(readFolder(path)).toEqual({ 'editor/keys': 'open' });
  fillFolder(path, { 'gcloud/planted': 'x' });
  expect(await bringBack(talk)).toMatchObject({ done: [], failed: ['gcloud/planted: protected'] });
});

test("closing a copy leaves the owner's own working tree on a drive that is away", async () => {
  const { computer, folder } = await makePlace();
  fillGitFolder(folder, { committed: { a: 'a' } });
  git(folder, 'worktree', 'add', '-q', computer.at('stick'));
  renameSync(computer.at('stick'), computer.at('away'));
  await openCopy(talk);
  await closeCopy(talk);
  renameSync(computer.at('away'), computer.at('stick'));
  expect(git(computer.at('stick'), 'worktree', 'list')).toHaveLength(2);
});

test('an opening that fails or is cut off leaves neither files nor a branch, and open copies stay', async () => {
  const { computer, folder } = await makePlace();
  fillGitFolder(folder, { committed: { a: 'a' } });
  const traces = () => [
    readdirSync(computer.at('Zevovozo/copies')),
    git(folder, 'branch'),
    git(folder, 'worktree', 'list'),
  ];
  await openCopy(talk);
  const before = traces();
  const other = { ...talk, conversation: 'other' };
  await choose(other, folder);

  vi.mocked(copyFile).mockRejectedValueOnce(new Error('disk full'));
  await expect(openCopy(other)).rejects.toThrow('disk full');
  expect(traces()).toEqual(before);

  await new Promise((reached) => {
    vi.mocked(copyFile).mockImplementationOnce(() => new Promise(reached));
    void openCopy(other);
  });
  expect(traces()).not.toEqual(before);
  await clearUnfinishedCopies();
  expect(traces()).toEqual(before);
});

test('rules that ask or refuse hold for the same files in the copy, also after a restart', async () => {
  const { computer, at } = await makePlace({ 'staff/wages.csv': '', 'keys.txt': '', 'plan.md': '' });
  addRule({ effect: 'deny', kind: '*', pattern: at('staff') });
  addRule({ effect: 'ask', kind: 'read_file', pattern: at('*.txt') });
  addRule({ effect: 'allow', kind: 'write_file', pattern: at('plan.md') });
  const { path } = await openCopy(talk);
  fillFolder(path, { link: { link: 'staff/wages.csv' } });
  const judge = (kind: string, name: string) =>
    decide({ kind, agent_id: talk.agent, place: [path], path: join(path, name) }).decision;
  const readings = () =>
    ['staff/wages.csv', 'link', 'keys.txt', 'plan.md'].map((name) => judge('read_file', name));

  expect(readings()).toEqual(['deny', 'deny', 'ask', 'allow']);
  expect(judge('write_file', 'plan.md')).toBe('ask');
  setPrivateCopies([]);
  openWorkPlaces(computer.at('profile'));
  expect(readings()).toEqual(['deny', 'deny', 'ask', 'allow']);
});
