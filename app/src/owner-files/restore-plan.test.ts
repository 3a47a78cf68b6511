import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  cpSync,
  existsSync,
  linkSync,
  lutimesSync,
  mkdirSync,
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
import { open, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder, type FolderMap } from '../../../tests/support/folders.ts';
import { fillGitFolder, git } from '../../../tests/support/git-folder.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { agentWrites, makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { attributesOf, giveAttributes } from '../foundation/file-attributes.ts';
import { SMALL } from '../foundation/file-digest.ts';
import { openLeftovers } from '../foundation/leftovers.ts';
import { saveConfig } from '../settings/settings-record.ts';
import * as log from './activity-log.ts';
import { openActivityLog, record, unwrittenRows } from './activity-log.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { beforeStep } from './before-step.ts';
import { bringBack } from './bring-back.ts';
import { changes } from './conversation-changes.ts';
import { takeBackUndo, undo } from './undo-change.ts';
import { unsavedVersions } from './agents-changes.ts';
import { openCopy } from './private-copy.ts';
import { cutRestores, restoreForOwner } from './owners-restore.ts';
import { before, list, preview, restore } from './restore-points.ts';
import { noteChanges, stateNow } from './step-changes.ts';
import { writeUndoably } from './undoable-write.ts';

vi.mock('node:fs/promises', { spy: true });

const request = { kind: 'run_command', agent_id: 'maya' };

async function setUp(files: FolderMap) {
  const place = await makePlace(files);
  const { folder } = place;
  async function agentRuns(work: () => unknown) {
    const end = await beforeStep(folder, origin, { ...request, place: [folder] });
    await work();
    await end?.();
  }
  async function planOf(id: string) {
    const plan = await preview(id);
    return plan.ok ? plan.files : expect.unreachable(plan.reason);
  }
  const newest = async () => (await list())[0]!.id;
  return { ...place, agentRuns, planOf, newest };
}

test("the owner's own work is marked, and a restore touches only what was confirmed", async () => {
  const saved = { edited: 'old', gone: 'old', mine: 'old', raced: 'old', dropped: 'old' };
  const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
  await agentRuns(() => {
    fillFolder(folder, { edited: 'by Maya', raced: 'by Maya', made: 'by Maya' });
    rmSync(at('gone'));
  });
  const written = await writeUndoably(at('written'), 'by Maya');
  await record({ type: 'action', kind: 'write_file', owner_id: 'dana', status: 'completed', ...written });
  fillFolder(folder, { mine: 'my text', photo: 'my photo' });
  rmSync(at('dropped'));

  const id = await newest();
  const plan = await planOf(id);
  const told = plan.map(({ does, rel, yours }) => [does, rel, ...(yours ? ['is yours'] : [])].join(' '));
  expect(told).toEqual([
    'recreate dropped is yours',
    'replace edited',
    'recreate gone',
    'remove made',
    'replace mine is yours',
    'remove photo is yours',
    'replace raced',
    'remove written',
  ]);

  fillFolder(folder, { raced: 'saved after the list came', late: 'made after the list came' });
  const confirmed = plan.map(({ rel, seen, yours }) => ({
    rel,
    seen,
    ...(yours && { keep: true as const }),
  }));
  expect(await restore(id, confirmed)).toMatchObject({
    ok: true,
    came_back: 2,
    removed: 2,
    changed: ['late', 'raced'],
  });
  const { dropped: _, ...left } = saved;
  const owners = {
    mine: 'my text',
    photo: 'my photo',
    raced: 'saved after the list came',
    late: 'made after the list came',
  };
  expect(readFolder(folder)).toEqual({ ...left, ...owners });

  const undoing = await planOf(await newest());
  expect(undoing.filter(({ yours }) => yours)).toEqual([]);
});

test('what the owner wrote between two restore points stays theirs after a restore to the later one, or its undo', async () => {
  const { folder, agentRuns, planOf, newest } = await setUp({ text: 'Monday\n', agents: 'old' });
  await agentRuns(() => fillFolder(folder, { agents: 'by Maya' }));
  const first = await newest();
  const owners = { text: 'Monday\nTuesday\n', mine: 'Tuesday\n' };
  fillFolder(folder, owners);
  await agentRuns(() => fillFolder(folder, { agents: 'by Maya again' }));
  const second = await newest();
  const theirs = async () => (await planOf(first)).flatMap(({ rel, yours }) => (yours ? [rel] : []));
  const later = { text: 'Monday\nTuesday\nThursday\n', mine: 'Tuesday\nThursday\n' };
  fillFolder(folder, later);
  expect(await theirs()).toEqual(['mine', 'text']);
  const restored = await restore(second);
  expect(readFolder(folder)).toEqual({ agents: 'by Maya', ...owners });
  expect(await theirs()).toEqual(['mine', 'text']);
  await restore(('undo_point' in restored && restored.undo_point) || '');
  expect(readFolder(folder)).toMatchObject(later);
  expect(await theirs()).toEqual(['mine', 'text']);
  await restore(first);
  expect(readFolder(folder)).toEqual({ text: 'Monday\n', agents: 'old' });
  expect(await theirs()).toEqual([]);
});

test('what the owner ticks comes back as saved, also if an agent has put an equal file in its place', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ page: 'old' });
  await agentRuns(() => {});
  const id = await newest();
  fillFolder(folder, { page: 'my text' });
  await agentRuns(() => {
    fillFolder(folder, { copy: 'my text' }); // as `sed -i` does if it finds nothing to replace
    renameSync(at('copy'), at('page'));
  });
  expect(await planOf(id)).toMatchObject([{ rel: 'page', does: 'replace', yours: 'yes' }]);
  expect(await restore(id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ page: 'old' });
});

test('a copy that an agent has made of a shop goes with its database, though all its files are old', async () => {
  const { folder, at, agentRuns, newest } = await setUp({ 'shop/page': 'page' });
  const orders = `import os, sqlite3; c = sqlite3.connect('shop/orders.db'); c.execute('PRAGMA journal_mode=WAL')
c.execute('CREATE TABLE t (name)'); c.commit(); os._exit(0)`;
  execFileSync('python3', ['-c', orders], { cwd: folder });
  execFileSync('sh', ['-c', 'touch -d 2026-01-01 shop/*'], { cwd: folder });
  const before = Object.keys(readFolder(folder));
  await agentRuns(() => execFileSync('cp', ['-a', 'shop', 'backup'], { cwd: folder }));
  expect(Object.keys(readFolder(at('backup')))).toHaveLength(4);
  expect(await restore(await newest())).toMatchObject({ ok: true, left_alone: 0 });
  expect(Object.keys(readFolder(folder))).toEqual(before);
});

test('an old file that has come beside an agent’s command is asked about: it may be the owner’s', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ page: 'page' });
  await agentRuns(() => {});
  fillFolder(folder, { contract: 'signed' });
  utimesSync(at('contract'), 1000, 1000);
  const files = [{ rel: 'contract', was: null, now: await stateNow(at('contract')) }];
  await noteChanges({ folder, owner_id: talk.owner, conversation_id: 'talk', beside: true, files });
  expect(await planOf(await newest())).toMatchObject([{ rel: 'contract', does: 'remove', yours: 'maybe' }]);
});

test('one file that may be the owner’s doesn’t keep all others that an agent has numbered with it', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ list: 'bread, rolls' });
  await agentRuns(() => fillFolder(folder, { 'page 1': 'bread', 'page 2': 'rolls' }));
  fillFolder(folder, { 'page 3': 'cake' });
  const files = [{ rel: 'page 3', was: null, now: await stateNow(at('page 3')) }];
  await noteChanges({ folder, owner_id: talk.owner, conversation_id: 'talk', beside: true, files });
  const plan = await planOf(await newest());
  expect(plan.map(({ yours }) => yours)).toEqual([undefined, undefined, 'maybe']);
});

test('a restore that has put files in the places of links can be undone at once', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({ photo: 'photo', 'print/photo': 'photo' });
  await agentRuns(() => {
    rmSync(at('print/photo'));
    symlinkSync('../photo', at('print/photo'));
  });
  expect(await restore(await newest())).toMatchObject({ ok: true });
  expect(await planOf(await newest())).toEqual([expect.not.objectContaining({ yours: expect.anything() })]);
});

test('the only copy of a file that an agent moved in is asked about, and folders that were swapped go back', async () => {
  const { computer, folder, at, agentRuns, planOf, newest } = await setUp({
    '2025/list': '25',
    '2026/list': '26',
  });
  fillFolder(computer.at('Photos'), { 'oven.jpg': 'oven' });
  for (const year of ['2025', '2026']) utimesSync(at(`${year}/list`), 1000, 1000);
  await sleep(50);
  await agentRuns(() => {
    renameSync(computer.at('Photos/oven.jpg'), at('oven.jpg'));
    renameSync(at('2025'), at('other'));
    renameSync(at('2026'), at('2025'));
    renameSync(at('other'), at('2026'));
    fillFolder(folder, { made: 'by Maya' });
  });
  const plan = await planOf(await newest());
  expect(plan.map(({ does, rel, yours = '' }) => [does, rel, yours].join(' ').trim())).toEqual([
    `replace ${join('2025', 'list')}`,
    `replace ${join('2026', 'list')}`,
    'remove made',
    'remove oven.jpg maybe',
  ]);
  await restore(
    await newest(),
    plan.map((file) => (file.yours ? { ...file, keep: true } : file)),
  );
  expect(readFolder(folder)).toEqual({ '2025/list': '25', '2026/list': '26', 'oven.jpg': 'oven' });
});

test('a note that one command has renamed and rewritten goes back', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ note: 'flour' });
  await sleep(50);
  await agentRuns(() => {
    appendFileSync(at('note'), ', paid');
    renameSync(at('note'), at('paid note'));
  });
  const plan = await planOf(await newest());
  expect(plan).not.toContainEqual(expect.objectContaining({ yours: expect.anything() }));
  await restore(await newest(), plan);
  expect(readFolder(folder)).toEqual({ note: 'flour' });
});

test('films that a command would have to wait for are saved while it runs, unless it overwrites them at once', async () => {
  const films = { first: 'first', second: 'second', third: 'third', fourth: 'fourth' };
  const { at, folder, agentRuns, newest } = await setUp({ list: 'films', ...films });
  Object.keys(films).forEach((name, index) => truncateSync(at(name), 150 * 1024 ** 2 + index));
  const beginnings = () =>
    String(execFileSync('head', ['-qc6', 'list', ...Object.keys(films)], { cwd: folder }));
  const saved = beginnings();
  await agentRuns(() => {
    fillFolder(folder, { list: 'by Maya', fourth: 'FOURTH', smaller: 'THIRD' });
    renameSync(at('smaller'), at('third'));
    for (const name of ['first', 'second']) rmSync(at(name));
  });
  const [point] = await list();
  expect(point).toMatchObject({ files: 4, uncovered: { names: ['fourth'], count: 1 } });
  expect(await restore(await newest())).toMatchObject({ ok: true, came_back: 4 });
  expect(beginnings()).toBe(saved.replace('fourth', 'FOURTH'));
});

test('what a command names is saved before it begins, although the folder has no room for all', async () => {
  const large = { film: 'FILM', 'new/scan': 'SCAN' };
  const { folder, at, agentRuns, newest } = await setUp({ first: 'first', ...large });
  ['first', ...Object.keys(large)].forEach((name, index) => truncateSync(at(name), 129 * 1024 ** 2 + index));
  const beginnings = () => Object.keys(large).map((name) => String(execFileSync('head', ['-c4', at(name)])));
  await agentRuns(() => {});
  for (const command of [
    `python3 -c "open('film', 'r+b').write(b'by Maya')"`,
    `cd new && for a in *; do printf Maya | dd of=$a conv=notrunc; done`,
  ]) {
    const end = await beforeStep(folder, origin, { ...request, place: [folder], command, cwd: folder });
    execFileSync('sh', ['-c', command], { cwd: folder, stdio: 'ignore' });
    await end?.();
  }
  expect(beginnings()).toEqual(['by M', 'Maya']);
  expect(await restore(await newest())).toMatchObject({ ok: true, came_back: 2 });
  expect(beginnings()).toEqual(Object.values(large));
});

test('a restore to the first of several tasks brings back what all have changed, also if only later points have it', async () => {
  const saved = { list: 'films', film: 'FILM'.repeat(500), scan: 'SCAN'.repeat(500) };
  const { folder } = await setUp(saved);
  vi.mocked(statfs).mockResolvedValue({ bavail: 10_000, bsize: 1 } as StatsFs); // too little room for two of the files
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  for (const name of Object.keys(saved)) {
    const end = await beforeStep(folder, { ...origin, run_id: name }, { ...request, place: [folder] });
    fillFolder(folder, { [name]: 'by Maya' });
    await end?.();
    vi.mocked(statfs).mockReset();
  }
  const restored = await restore((await list()).at(-1)!.id);
  expect(restored).toMatchObject({ ok: true, came_back: 3 });
  expect(restored).not.toHaveProperty('lost');
  expect(readFolder(folder)).toEqual(saved);
});

test('a new file comes back for which its restore point had no room, if “Changes” has what it was', async () => {
  const { folder, agentRuns } = await setUp({ list: 'films' });
  await agentRuns(() => {});
  const film = { film: 'FILM'.repeat(500) };
  fillFolder(folder, film);
  vi.mocked(statfs).mockResolvedValue({ bavail: 10_000, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  const end = await beforeStep(folder, { ...origin, run_id: 'second' }, { ...request, place: [folder] });
  fillFolder(folder, { film: 'by Maya' });
  await end?.();
  vi.mocked(statfs).mockReset();
  const [point] = await list();
  expect(point).toMatchObject({ uncovered: { names: ['film'] } });
  expect(await restore(point!.id)).toMatchObject({ ok: true, came_back: 1 });
  expect(readFolder(folder)).toMatchObject(film);
});

test('films that the owner adds between two commands are saved while the second runs, but none that it has written into', async () => {
  const { at, agentRuns, newest } = await setUp({ list: 'films' });
  await agentRuns(() => fillFolder(at(''), { list: 'by Maya' }));
  const films = ['first', 'second', 'third', 'fourth'];
  films.forEach((name, index) => {
    fillFolder(at(''), { [name]: name });
    truncateSync(at(name), 150 * 1024 ** 2 + index);
    utimesSync(at(name), 1000, 1000);
  });
  await agentRuns(async () => {
    // as photo programs do it: in the same file, with its old time
    const film = await open(at('fourth'), 'r+');
    await film.write('FOURTH');
    await film.utimes(1000, 1000);
    await film.close();
    for (const name of ['first', 'second', 'third']) rmSync(at(name));
    expect(await preview(await newest())).toMatchObject({ bring_back: 3 });
  });
  const lost = { names: ['fourth'], count: 1 };
  expect(await restore(await newest())).toMatchObject({ ok: true, came_back: 3, lost });
});

test('a film too large to save stays when the agent has moved it; such a database keeps its new journal', async () => {
  const large = 'f'.repeat(2000);
  const { at, folder, agentRuns, planOf, newest } = await setUp({
    list: 'films',
    'raw/film': large,
    shop: large,
  });
  utimesSync(at('raw/film'), 1000, 1000);
  vi.mocked(statfs).mockResolvedValue({ bavail: 10_000, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  await agentRuns(() => {
    cpSync(at('raw/film'), at('film'), { preserveTimestamps: true });
    rmSync(at('raw/film'));
    renameSync(at('list'), at('films'));
    fillFolder(folder, { 'shop-wal': 'orders', 'shop-shm': 'index', 'shop.wal': 'orders' });
  });
  const isUnsaved = await unsavedVersions(0);
  expect([await stateNow(at('film')), await stateNow(at('films'))].map(isUnsaved)).toEqual([true, false]);
  const plan = await planOf(await newest());
  expect(plan.map(({ does, rel, yours = '' }) => [does, rel, yours].join(' ').trim())).toEqual([
    'remove film maybe',
    'remove films',
    'recreate list',
  ]);
  expect(await undo(talk, at('film'))).toEqual({ ok: false, reason: 'nothing_to_undo' });
  expect(await undo(talk, at('films'))).toMatchObject({ ok: true });
});

test('a film too large to save that an agent has moved goes back and forth by restores, and stays if the owner wants half of that', async () => {
  const film = 'f'.repeat(2000);
  const saved = { 'raw/film': film, 'raw/cut': film, notes: 'cut' };
  const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
  vi.mocked(statfs).mockResolvedValue({ bavail: 10_000, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  await agentRuns(() => renameSync(at('raw'), at('2026')));
  const moved = { '2026/film': film, '2026/cut': film, notes: 'cut' };
  const id = await newest();
  const half = await planOf(id);
  const kept = half.map((file) => (file.does === 'recreate' ? { ...file, keep: true as const } : file));
  expect(await restore(id, kept)).toMatchObject({ ok: false, removed: 0, failed_count: 2 });
  expect(readFolder(folder)).toEqual(moved);

  const { undo_point = '' } = { undo_point: '', ...(await restore(id, await planOf(id))) };
  expect(readFolder(folder)).toEqual(saved);
  const after = await preview(id);
  expect(after).toMatchObject({ files: [] });
  expect(after).not.toHaveProperty('lost');
  await restore(undo_point, await planOf(undo_point));
  expect(readFolder(folder)).toEqual(moved);
  await restore(id, await planOf(id));
  expect(readFolder(folder)).toEqual(saved);
});

test('what an agent has made of a film too large to save is asked about', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({
    list: 'films',
    'film.mov': 'f'.repeat(2000),
  });
  vi.mocked(statfs).mockResolvedValue({ bavail: 10_000, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  await agentRuns(() => {
    rmSync(at('film.mov'));
    fillFolder(folder, { 'film small.mp4': 'f', 'films.txt': 'by Maya', 'old.zip': 'PK\x03\x04' });
    fillFolder(folder, { 'all takes.mp4': '\0f' });
  });
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'all takes.mp4 maybe',
    'film small.mp4 maybe',
    'films.txt maybe',
    'old.zip maybe',
  ]);
  for (const name of ['old.zip', 'all takes.mp4', 'films.txt'])
    expect(await undo(talk, at(name))).toEqual({ ok: false, reason: 'needed' });
});

test('scans that an agent joined come back, also beside a new one that has the name of the first', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    'scan 1.pdf': 'contract',
    'scan 2.pdf': 'plan',
    'scan 3.pdf': 'page 2',
  });
  await agentRuns(() => {
    for (const name of ['scan 1.pdf', 'scan 3.pdf']) rmSync(at(name));
    fillFolder(folder, { 'joined.pdf': 'two pages' });
    renameSync(at('scan 2.pdf'), at('plan.pdf'));
  });
  fillFolder(folder, { 'scan 1.pdf': 'invoice', 'scan 2.pdf': 'receipt' });
  const since = readFolder(folder);
  const id = await newest();
  const owners = ['plan.pdf maybe', 'scan 1.pdf yes', 'scan 2.pdf yes'];
  const told = async () => (await planOf(id)).map(({ rel, yours = '' }) => `${rel} ${yours}`.trim());
  const [plan, ...scans] = owners;
  expect(await told()).toEqual(['joined.pdf', plan, 'scan 1 (2).pdf', ...scans, 'scan 3.pdf']);
  const confirmed = (await planOf(id)).map((file) => (file.yours ? { ...file, keep: true as const } : file));
  const result = await restore(id, confirmed);
  expect(result).toMatchObject({ ok: true, came_back: 2, removed: 1 });
  const { 'joined.pdf': _, ...left } = since;
  const back = { 'scan 1 (2).pdf': 'contract', 'scan 3.pdf': 'page 2' };
  expect(readFolder(folder)).toEqual({ ...left, ...back });
  expect(await told()).toEqual(owners);
  await restore('undo_point' in result ? (result.undo_point ?? '') : '');
  expect(readFolder(folder)).toEqual(since);
  await restore(id, await planOf(id)); // with nothing to keep, each file comes back in its own place
  expect(readFolder(folder)).toEqual({
    'scan 1.pdf': 'contract',
    'scan 2.pdf': 'plan',
    'scan 3.pdf': 'page 2',
  });
});

test('a file of an encrypted folder comes back under its own name only, and the owner is asked', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    'safe/gocryptfs.conf': '{}',
    'safe/H9KQwcjd': 'rye',
  });
  await agentRuns(() => rmSync(at('safe/H9KQwcjd')));
  fillFolder(folder, { 'safe/H9KQwcjd': 'oats' });
  expect(await planOf(await newest())).toMatchObject([
    { does: 'replace', rel: join('safe', 'H9KQwcjd'), yours: 'yes' },
  ]);
  expect(await undo(talk, at('safe/H9KQwcjd'))).toEqual({ ok: false, reason: 'changed_since' });
  expect(await undo(talk, at('safe/H9KQwcjd'), { force: true })).toMatchObject({ ok: true });
  expect(readFolder(folder)['safe/H9KQwcjd']).toBe('rye');
});

test('all scans come back that agents deleted under one name, also if one did so in its own copy', async () => {
  const saved = { 'scan.pdf': 'contract', 'scan (2).pdf': 'plan' };
  const { folder, at, agentRuns, planOf } = await setUp(saved);
  const { path } = await openCopy(talk);
  for (const name of Object.keys(saved)) rmSync(join(path, name));
  await bringBack(talk);
  fillFolder(folder, { 'scan.pdf': 'invoice' });
  await agentRuns(() => rmSync(at('scan.pdf')));
  fillFolder(folder, { 'scan.pdf': 'receipt' });
  const plan = await planOf((await list()).at(-1)!.id);
  expect(plan.map(({ does, rel, yours = '' }) => `${does} ${rel} ${yours}`.trim())).toEqual([
    'recreate scan (2).pdf',
    'recreate scan (3).pdf',
    'recreate scan (4).pdf',
    'replace scan.pdf yes',
  ]);
});

test('photos that the owner deleted after an agent had renamed them are asked about', async () => {
  const photos = { 1: 'sharp', 2: 'blurred', 3: 'a wall', 4: 'deleted by Maya', 5: 'blurred too' };
  const { folder, at, agentRuns, planOf } = await setUp(photos);
  await agentRuns(async () => {
    mkdirSync(at('site'));
    for (const name of ['1', '2', '3', '4']) renameSync(at(name), at(`site/${name}`));
    linkSync(at('5'), at('site/5'));
    await changes(talk); // the owner opens "Changes" in the middle of a move
    rmSync(at('5'));
  });
  for (const name of ['2', '5']) rmSync(at(`site/${name}`));
  renameSync(at('site/3'), at('site/wall'));
  await agentRuns(() => {
    renameSync(at('site'), at('house'));
    rmSync(at('house/4'));
  });
  const id = (await list()).at(-1)!.id;
  const recreated = async () =>
    (await planOf(id)).flatMap(({ rel, does, yours }) => (does === 'recreate' ? [[rel, yours]] : []));
  expect(await recreated()).toEqual([
    ['1', undefined],
    ['2', 'yes'],
    ['3', undefined],
    ['4', undefined],
    ['5', 'yes'],
    ['site/wall', undefined],
  ]);
  await restore(id, await planOf(id));
  await agentRuns(() => rmSync(at('2')));
  expect(await recreated()).toEqual([['2', undefined]]);
  expect(Object.keys(readFolder(folder))).toContain('1');
});

test('payments that were sent and deleted under the names that an agent gave them are asked about', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({ 1: 'pay 100', 2: 'pay 200' });
  ['1', '2'].forEach((name) => utimesSync(at(name), 1000, 1000)); // the same size and time
  await agentRuns(() => ['1', '2'].forEach((name) => renameSync(at(name), at(`May ${name}`))));
  const id = await newest();
  const recreated = async () =>
    (await planOf(id)).flatMap(({ does, yours }) => (does === 'recreate' ? [yours] : []));
  rmSync(at('May 1'));
  expect(await recreated()).toEqual(['yes', undefined]);
  rmSync(at('May 2'));
  expect(await recreated()).toEqual(['yes', 'yes']);
});

test('photos get their dates back although the only other change is the owner’s', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({ photo: 'photo' });
  const { mtimeMs } = statSync(at('photo'));
  await agentRuns(() => utimesSync(at('photo'), 1000, 1000));
  fillFolder(folder, { list: 'of photos' });
  const id = await newest();
  const plan = await planOf(id);
  expect(plan.map(({ rel, yours }) => [rel, yours])).toEqual([
    ['list', 'yes'],
    ['photo', undefined],
  ]);
  await restore(id, plan.slice(1));
  expect(statSync(at('photo')).mtimeMs).toBeCloseTo(mtimeMs, 1);
});

test('a folder that an agent has put in the place of a file stays whole once the owner has worked there', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({ notes: 'of 2026', other: 'old' });
  await agentRuns(() => {
    rmSync(at('notes'));
    fillFolder(folder, { 'notes/2026': 'of 2026', other: 'new' });
  });
  const id = await newest();
  const plan = async () => (await planOf(id)).map(({ rel, yours }) => [rel, yours]);
  expect(await plan()).toEqual([
    ['notes', undefined],
    ['notes/2026', undefined],
    ['other', undefined],
  ]);
  fillFolder(folder, { 'notes/2027': 'by the owner' });
  expect(await plan()).toEqual([
    ['notes', 'maybe'],
    ['notes/2026', 'maybe'],
    ['notes/2027', 'yes'],
    ['other', undefined],
  ]);
});

test("the owner's latest offer stays where an agent has moved it, also over an older one", async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    offer: 'May',
    draft: 'July?',
    'old offer': 'April',
  });
  await agentRuns(() => fillFolder(folder, { list: 'new' }));
  const id = await newest();
  fillFolder(folder, { offer: 'June, with rolls' });
  await agentRuns(() => {
    renameSync(at('offer'), at('old offer'));
    renameSync(at('draft'), at('offer'));
  });
  expect((await planOf(id)).map(({ rel, yours }) => [rel, yours])).toEqual([
    ['draft', undefined],
    ['list', undefined],
    ['offer', 'yes'],
    ['old offer', 'maybe'],
  ]);
});

test('prices that an agent ruined before the owner went on with them can come back too', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ 'prices.csv': 'rye 3, spelt 4' });
  await agentRuns(() => fillFolder(folder, { 'prices.csv': 'rye 3' }));
  const id = await newest();
  fillFolder(folder, { 'prices.csv': 'rye 3, barley 5' });
  await agentRuns(() => rmSync(at('prices.csv')));
  expect((await planOf(id)).map(({ rel, yours }) => [rel, yours])).toEqual([
    ['prices (2).csv', 'maybe'],
    ['prices.csv', undefined],
  ]);
  await restore(id, await planOf(id));
  expect(readFolder(folder)).toEqual({
    'prices.csv': 'rye 3, barley 5',
    'prices (2).csv': 'rye 3, spelt 4',
  });
});

test("what an agent moved away from the owner's newer work stays or comes back", async () => {
  const { folder, at, agentRuns, planOf } = await setUp({
    report: 'January',
    diary: 'Monday',
    prices: 'flour 10',
  });
  await agentRuns(() => {
    mkdirSync(at('archive'));
    renameSync(at('report'), at('archive/report'));
    renameSync(at('diary'), at('archive/Monday'));
  });
  fillFolder(folder, { report: 'February', diary: 'Tuesday', 'offers/cake': 'my offer' });
  fillFolder(folder, { prices: 'flour 10, rolls 3' });
  chmodSync(at('offers'), 0o750);
  await agentRuns(() => {
    renameSync(at('offers/cake'), at('cake'));
    renameSync(at('diary'), at('archive/Tuesday'));
    fillFolder(folder, { prices: 'flour 11, rolls 3 by Maya' });
  });
  fillFolder(folder, { plan: 'for Monday' });
  await agentRuns(() => {
    renameSync(at('prices'), at('archive/prices'));
    renameSync(at('plan'), at('archive/plan'));
    fillFolder(folder, { 'archive/report': 'January, archived by Maya' });
  });
  fillFolder(folder, { plan: 'for Tuesday' });

  const id = (await list()).at(-1)!.id;
  const confirmed = (await planOf(id)).map((file) => (file.yours ? { ...file, keep: true as const } : file));
  expect(await restore(id, confirmed)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({
    report: 'February',
    prices: 'flour 10, rolls 3',
    diary: 'Tuesday',
    plan: 'for Tuesday',
    'archive/report': 'January, archived by Maya',
    'archive/plan': 'for Monday',
    'archive/Monday': 'Monday',
    'offers/cake': 'my offer',
  });
  expect(statSync(at('offers')).mode & 0o777).toBe(0o750);
});

test('an agent’s copy of a letter that it wrote anew is asked about, also if the owner has renamed the letter since', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ prices: 'old' });
  await agentRuns(() => fillFolder(folder, { prices: 'new' }));
  const id = await newest();
  fillFolder(folder, { letter: 'I can tune ten violins in May.' });
  await agentRuns(() => {
    cpSync(at('letter'), at('letter.bak'));
    fillFolder(folder, { letter: 'We offer tuning.' });
  });
  renameSync(at('letter'), at('final'));
  expect(await planOf(id)).toMatchObject([
    { rel: 'final', yours: 'yes' },
    { rel: 'letter.bak', isNeeded: true },
    { rel: 'prices', does: 'replace' },
  ]);
});

test('notes that an agent has renamed get their names back, also if it has gone on with one and the owner has deleted another', async () => {
  const clients = ['Adler', 'Blum', 'Cohn'];
  const notes = clients.map((name) => [name, `# Notes of this client\n${name} pays in May.\n`]);
  const { at, agentRuns, planOf, newest } = await setUp(Object.fromEntries(notes));
  await agentRuns(() => {
    appendFileSync(at('Blum'), 'Done.\n');
    for (const name of clients) renameSync(at(name), at(`2027 ${name}`));
  });
  rmSync(at('2027 Adler'));
  const plan = await planOf(await newest());
  expect(plan.flatMap(({ rel, yours }) => (yours ? [] : rel))).toEqual([
    '2027 Blum',
    '2027 Cohn',
    'Blum',
    'Cohn',
  ]);
});

test('another form of a photo stays if the owner leaves the photo deleted', async () => {
  const { at, folder, agentRuns, newest } = await setUp({ 'IMG_1.jpg': '\0a photo' });
  await agentRuns(() => {
    fillFolder(folder, { 'IMG_1.webp': '\0smaller', 'logo.png': '\0new' });
    rmSync(at('IMG_1.jpg'));
  });
  const marked = async (kept: string[]) => {
    const plan = await preview(await newest(), kept);
    return plan.ok && plan.files.flatMap(({ rel, isNeeded }) => (isNeeded ? rel : []));
  };
  expect([await marked([]), await marked(['IMG_1.jpg'])]).toEqual([[], ['IMG_1.webp']]);
});

test('what an agent wrote in the millisecond in which a restore point was taken is in that point', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({ list: 'old' });
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ['Date'] });
  await agentWrites(at('list'), 'by Maya');
  await agentRuns(() => void vi.useRealTimers());
  expect(await planOf(await newest())).toEqual([]);
});

test('what an agent has changed comes back also if the owner has renamed it since, but not what the owner has deleted', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ photo: 'large', page: 'old', gone: 'old' });
  await agentRuns(() => fillFolder(folder, { photo: 'small', gone: 'by Maya' }));
  await agentWrites(at('page'), 'a page by Maya');
  renameSync(at('photo'), at('bread'));
  renameSync(at('page'), at('menu'));
  rmSync(at('gone'));
  const plan = await planOf(await newest());
  const confirmed = plan.map(({ rel, seen, yours }) => ({
    rel,
    seen,
    ...(yours && { keep: true as const }),
  }));
  expect(await restore(await newest(), confirmed)).toMatchObject({ ok: true, came_back: 2 });
  expect(readFolder(folder)).toEqual({ photo: 'large', bread: 'small', page: 'old', menu: 'a page by Maya' });
});

test('what the owner saves or deletes while a restore is at work stays so, and is named', async () => {
  const { shell, folder, at, agentRuns, planOf, newest } = await setUp({ offer: 'old', gone: 'old' });
  await agentRuns(() => fillFolder(folder, { unpacked: 'by Maya' }));
  vi.spyOn(shell.desktop, 'trash').mockImplementation(async (path) => {
    rmSync(path);
    fillFolder(folder, { offer: '3 pallets' });
    rmSync(at('gone'));
  });
  const result = await restore(await newest(), await planOf(await newest()));
  expect(result).toMatchObject({
    ok: true,
    came_back: 0,
    changed: expect.arrayContaining(['gone', 'offer']),
  });
  expect(readFolder(folder)).toEqual({ offer: '3 pallets' });
});

test("what a restore did before it was cut off isn't the owner's own work", async () => {
  const { shell, folder, agentRuns, planOf, newest } = await setUp({ kept: 'old' });
  await agentRuns(() => fillFolder(folder, { first: 'by Maya', second: 'by Maya' }));
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.spyOn(shell.desktop, 'trash').mockImplementation(async (path) => {
    if (path.endsWith('second')) return new Promise(() => {}); // pretends that the app is killed at this moment
    vi.setSystemTime(Date.now() + 1500);
    rmSync(path);
  });
  const id = await newest();
  void restore(id);
  await expect.poll(async () => ((await newest()) === id ? [] : planOf(await newest()))).toMatchObject([{}]);
  expect(await planOf(await newest())).toEqual([{ rel: 'first', does: 'recreate', seen: '' }]);
});

test('the next start ends a restore that was cut off, but for what the owner has written since', async () => {
  const place = await setUp({ page: 'old', gone: 'old' });
  const { computer, shell, folder, at, agentRuns, planOf, newest } = place;
  openLeftovers(computer.at('profile'));
  await agentRuns(() => {
    fillFolder(folder, { page: 'by Maya', made: 'by Maya', list: 'by Maya' });
    rmSync(at('gone'));
  });
  const id = await newest();
  const [notes, agents] = [computer.at('profile/leftovers'), computer.at("Maya's page")];
  linkSync(at('page'), agents);
  let noted: FolderMap = {};
  vi.spyOn(shell.desktop, 'trash').mockImplementation(async (path) => {
    noted = readFolder(notes);
    rmSync(path);
  });
  await restoreForOwner(id, await planOf(id));
  const undoPoint = await newest();
  expect(readFolder(notes)).toEqual({});

  // puts the files back as they were in the middle of the restore, as if the app had been killed then
  const isRestores = ([name]: [string, unknown]) => name.startsWith('restore.');
  fillFolder(notes, Object.fromEntries(Object.entries(noted).filter(isRestores)));
  renameSync(agents, at('page'));
  fillFolder(folder, { list: 'my list' });
  openLeftovers(computer.at('profile'));
  saveConfig({ owner_id: 'ben' });
  await cutRestores.clear();
  expect((await log.list()).map(({ kind, owner_id }) => [kind, owner_id])).toEqual([
    ['checkpoint_restore', 'dana'],
    ['checkpoint_restore', 'dana'],
  ]);
  expect(readFolder(folder)).toEqual({ page: 'old', gone: 'old', list: 'my list' });
  const yours = (await planOf(undoPoint)).filter((file) => file.yours);
  expect(yours.map(({ rel }) => rel)).toEqual(['list']);
  // only one restore point undoes the restore, the one from before it began
  expect(await newest()).toBe(undoPoint);
});

test.each([
  ['a page', 0],
  ['a film', LARGEST_BACKUP + 1],
])("%s that was brought back before the app was killed isn't the owner's own work", async (_, size) => {
  const { computer, planOf, newest } = await setUp({ page: 'old' });
  openLeftovers(computer.at('profile'));
  const { path } = await openCopy(talk);
  fillFolder(path, { page: 'by Maya' });
  if (size) truncateSync(join(path, 'page'), size);
  const isLog = (file: unknown) => String(file).endsWith('activity-log.jsonl');
  const { open: openFile } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');
  // pretends that the app is killed after the file was written, but before the log was
  let goOn = () => {};
  const killed = new Promise<void>((resolve) => (goOn = resolve));
  vi.mocked(open).mockClear();
  vi.mocked(open).mockImplementation(async (file, ...how) => {
    if (isLog(file)) await killed;
    return openFile(file, ...how);
  });
  onTestFinished(() => void vi.mocked(open).mockReset());
  const bringing = bringBack(talk);
  await expect.poll(() => vi.mocked(open).mock.calls.some(([file]) => isLog(file))).toBe(true);

  vi.mocked(open).mockReset();
  openLeftovers(computer.at('profile'));
  await openActivityLog(computer.at('profile'));
  await unwrittenRows.clear();
  const plan = await planOf(await newest());
  goOn(); // lets the interrupted `bringBack` finish, or the next test would wait for it
  await bringing;
  expect(plan).toEqual([{ rel: 'page', does: 'replace', seen: expect.any(String) }]);
});

test('what a restore brought back goes again with a newer point only if the owner wants that', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ gone: 'old', kept: 'old', moved: 'old' });
  symlinkSync('kept', at('link'));
  for (const name of ['gone', 'moved', 'link']) lutimesSync(at(name), 1000, 1000);
  renameSync(at('moved'), `${folder}-moved`);
  await agentRuns(() => ['gone', 'link'].forEach((name) => rmSync(at(name))));
  const older = await newest();
  const newer = await before({ folder, reason: 'run_command' });
  for (const id of [older, newer!.id, older]) await restore(id);
  expect(readFolder(folder)).toMatchObject({ gone: 'old' });
  renameSync(`${folder}-moved`, at('moved')); // the owner moves a file into the folder; a moved file keeps its old time
  expect(await planOf(newer!.id)).toEqual([
    { rel: 'gone', does: 'remove', seen: expect.any(String), yours: 'yes' },
    { rel: 'link', does: 'remove', seen: expect.any(String), yours: 'yes' },
  ]);
});

test.skipIf(process.platform === 'win32')(
  'what the owner has closed to others or made executable stays so',
  async () => {
    const { folder, at, agentRuns, planOf, newest } = await setUp({
      wages: 'old',
      gone: 'old',
      web: 'old',
      tool: 'old',
      list: 'a list',
    });
    const modes = () =>
      ['wages', 'gone', 'web', 'tool', 'list'].map((name) => (statSync(at(name)).mode & 0o777).toString(8));
    await agentRuns(() => {});
    const id = await newest();
    for (const name of ['wages', 'gone']) chmodSync(at(name), 0o600);
    await agentRuns(() => {
      fillFolder(folder, { wages: 'by Maya', web: 'by Maya', tool: 'by Maya' });
      chmodSync(at('web'), 0o600);
      rmSync(at('gone'));
      renameSync(at('list'), at('list by Maya'));
    });
    chmodSync(at('tool'), 0o755);
    chmodSync(at('list by Maya'), 0o600);
    await restore(id);
    expect(readFolder(folder)).toEqual({
      wages: 'old',
      gone: 'old',
      web: 'old',
      tool: 'old',
      list: 'a list',
    });
    expect(modes()).toEqual(['600', '600', '644', '755', '600']);
    expect(await planOf(id)).toMatchObject([
      { rel: 'gone', yours: 'yes' },
      { rel: 'list', yours: 'yes' },
      { rel: 'tool', yours: 'yes' },
      { rel: 'wages', yours: 'yes' },
    ]);

    const written = await writeUndoably(at('web'), 'by Maya', { overwrite: true });
    const row = await record({
      type: 'action',
      kind: 'write_file',
      owner_id: 'dana',
      status: 'completed',
      ...written,
    });
    chmodSync(at('web'), 0o600);
    expect(await log.undo(row.id)).toMatchObject({ ok: true });
    expect(modes()).toEqual(['600', '600', '600', '755', '600']);
  },
);

test.skipIf(process.platform === 'win32')(
  'what the owner has closed or led elsewhere is asked about, also after an agent changed it again',
  async () => {
    const { folder, at, agentRuns, planOf, newest } = await setUp({ wages: 'old', bonus: 'old', 'd/a': 'a' });
    const relink = (target: string) => {
      rmSync(at('link'), { force: true });
      symlinkSync(target, at('link'));
    };
    const setModes = (mode: number) => ['wages', 'bonus', 'd'].forEach((name) => chmodSync(at(name), mode));
    setModes(0o755);
    relink('wages');
    await agentRuns(() => chmodSync(at('d/a'), 0o750));
    const id = await newest();
    setModes(0o700);
    relink('bonus');
    await agentRuns(() => {
      setModes(0o744);
      relink('d');
    });
    await agentRuns(() => fillFolder(folder, { bonus: 'by Maya' }));
    const yours = 'yes';
    const marked = [{ rel: 'd', yours }, { rel: 'd/a' }, { rel: 'link', yours }, { rel: 'wages', yours }];
    const plan = await planOf(id);
    expect(plan).toMatchObject([{ rel: 'bonus' }, ...marked]);
    expect(plan[2]).not.toHaveProperty('yours');
    await restore(id);
    expect(statSync(at('bonus')).mode & 0o777).toBe(0o700);
  },
);

test('a newer price list that the owner unpacked is asked about, also if it has the old one’s size and date', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({ prices: 'rye 3' });
  const unpack = (text: string) => {
    fillFolder(folder, { prices: text });
    utimesSync(at('prices'), 1000, 1000);
  };
  unpack('rye 3');
  await agentRuns(() => fillFolder(folder, { prices: 'rye 3, spelt 6' }));
  unpack('rye 4');
  const id = await newest();
  const yours = { rel: 'prices', does: 'replace', yours: 'yes' };
  expect(await planOf(id)).toMatchObject([yours]);
  await agentRuns(() => unpack('rye 3'));
  expect(await restore(await newest())).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ prices: 'rye 4' });
  expect((await planOf(await newest()))[0]).not.toHaveProperty('yours');
  expect(await planOf(id)).toMatchObject([yours]);
  await agentRuns(() => unpack('rye 5'));
  unpack('rye 6');
  expect(await planOf(await newest())).toMatchObject([yours]);
  expect(await undo(talk, at('prices'))).toMatchObject({ ok: false, reason: 'changed_since' });
});

test('letters that an agent has numbered anew are asked about if a new one has the last number by now', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({ 1: 'mill', 2: 'bank', 3: 'shop' });
  // they came within a moment, so that "1" and "2" seem to have their old sizes and times afterwards
  const now = Math.floor(Date.now() / 1000);
  for (const [letter, ms] of [0.1, 0.7, 1.3].entries()) utimesSync(at(`${letter + 1}`), now, now + ms / 1000);
  await agentRuns(() => {
    renameSync(at('2'), at('1'));
    renameSync(at('3'), at('2'));
  });
  fillFolder(folder, { 3: 'rent' });
  const plan = await planOf(await newest());
  expect(plan.filter(({ yours }) => !yours)).toEqual([]);
  // undoing "2" would delete the only copy of the letter to the shop, and undoing "1" that of the letter to the bank
  for (const letter of ['2', '1'])
    expect(await undo(talk, at(letter))).toEqual({ ok: false, reason: 'needed' });
  rmSync(at('3'));
  expect(await undo(talk, at('1'))).toEqual({ ok: false, reason: 'needed' });
  for (const letter of ['3', '1']) expect(await undo(talk, at(letter))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ 1: 'mill', 2: 'bank', 3: 'shop' });
});

test('renamed photos get their names back and stay the same files, as programs that follow renamings need them', async () => {
  const photos = { 'a.jpg': 'a', 'b.jpg': 'b', 'trip/c.jpg': 'c' };
  const { at, folder, agentRuns, newest } = await setUp(photos);
  for (const name of Object.keys(photos)) utimesSync(at(name), 1000, 1000);
  const inodes = () => Object.keys(photos).map((name) => statSync(at(name)).ino);
  const before = inodes();
  await agentRuns(() => {
    renameSync(at('a.jpg'), at('1.jpg'));
    renameSync(at('b.jpg'), at('2.jpg'));
    renameSync(at('trip'), at('2026'));
  });
  expect(await restore(await newest())).toMatchObject({ ok: true, came_back: 3, removed: 3 });
  expect([readFolder(folder), inodes()]).toEqual([photos, before]);
});

test('the list of what was there at the last synchronization stays, whatever its name, also if all is restored', async () => {
  const lists = (last: string) => ({
    a: synchronized(last),
    b: `FarUidValidity ${last}`,
    c: `# bisync listing v1, ${last}`,
  });
  const { folder, agentRuns, planOf, newest } = await setUp({ ...lists('1'), 'a.ics': 'old' });
  await agentRuns(() => fillFolder(folder, { 'a.ics': 'new' }));
  fillFolder(folder, lists('2'));
  const plan = await planOf(await newest());
  expect(plan).toMatchObject([{ rel: 'a.ics' }]);
  await restore(await newest(), plan);
  expect(readFolder(folder)).toEqual({ ...lists('2'), 'a.ics': 'old' });
});

test('letters that an agent has fetched are asked about, but not moved ones', async () => {
  const letter = (text: string) => `Received: from mill.example\nMessage-ID: <${text}>\n\nOrder\n`;
  const box = (...all: string[]) => all.map((text) => `From mill\n${letter(text)}\n`).join('');
  const { at, folder, agentRuns, planOf, newest } = await setUp({
    'inbox/1': letter('1'),
    'inbox/3': letter('3'),
    Bills: box('a', 'b'),
    Mill: box('c', 'd'),
    '.mbsyncstate': 'FarUidValidity 1',
  });
  await agentRuns(() => {
    fillFolder(folder, {
      'inbox/2': letter('2'),
      'archive/': '',
      report: 'by Maya',
      '.mbsyncstate': 'FarUidValidity 2',
    });
    renameSync(at('inbox/1'), at('archive/1'));
    rmSync(at('inbox/3'));
    fillFolder(folder, { Bills: box('b', 'new'), 'Old bills': box('a'), Mill: box('d'), Old: box('c') });
  });
  const asked = async () =>
    (await planOf(await newest())).flatMap(({ rel, yours }) => (yours ? `${rel} ${yours}` : []));
  expect(await asked()).toEqual(['Bills maybe', 'inbox/2 maybe', 'Old bills maybe']);
  expect(await undo(talk, at('Bills'))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('Old'))).toMatchObject({ ok: true });
  await restore(await newest());
  expect(await asked()).toEqual([]);
});

test('appointments that came from the phone when an agent synchronized are asked about, but not its own', async () => {
  const event = (id: number, changed: string, text = 'Mill') =>
    `BEGIN:VEVENT\r\nUID:${id}\r\nDTSTAMP:${changed}\r\nSUMMARY:${text}\r\nEND:VEVENT\r\n`;
  const [earlier, later] = ['20260102T080000Z', '20260103T080000Z'];
  const now = new Date().toISOString().replace(/[-:]|\.\d+/g, '');
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    ...{ '1.ics': event(1, earlier), '2.ics': event(2, earlier), '3.ics': event(3, earlier) },
  });
  await agentRuns(() => {
    fillFolder(folder, { '1.ics': event(1, earlier, 'Old mill'), '2.ics': event(2, later) });
    renameSync(at('3.ics'), at('mill.ics'));
    fillFolder(folder, { '4.ics': event(4, later), '5.ics': event(5, now) });
  });
  const plan = await planOf(await newest());
  expect(plan.flatMap(({ rel, yours }) => (yours ? `${rel} ${yours}` : []))).toEqual([
    '2.ics maybe',
    '4.ics maybe',
  ]);
});

test('pictures and documents keep the names that an agent gave them if the owner’s page or library knows them by these', async () => {
  const saved = {
    'page.html': 'IMG_1.jpg IMG_2.jpg old/mill.jpg',
    'IMG_1.jpg': 'the oven',
    'IMG_2.jpg': 'rolls',
    'old/mill.jpg': 'the mill',
  };
  const { at, folder, agentRuns, planOf, newest } = await setUp(saved);
  await agentRuns(() => {
    renameSync(at('IMG_1.jpg'), at('our oven.jpg'));
    renameSync(at('IMG_2.jpg'), at('rolls.jpg'));
    renameSync(at('old'), at('2026'));
    fillFolder(folder, { 'page.html': 'our%20oven.jpg 2026/mill.jpg' });
  });
  fillFolder(folder, { 'page.html': 'our%20oven.jpg 2026/mill.jpg, new! rolls' });
  const plan = await planOf(await newest());
  expect(
    plan.map(({ does, rel, yours, isNeeded }) => `${does} ${rel} ${isNeeded ? 'needed' : yours}`),
  ).toEqual([
    'remove 2026/mill.jpg needed',
    'recreate IMG_1.jpg needed',
    'recreate IMG_2.jpg undefined',
    'recreate old/mill.jpg needed',
    'remove our oven.jpg needed',
    'replace page.html yes',
    'remove rolls.jpg undefined',
  ]);
  for (const name of ['our oven.jpg', '2026/mill.jpg'])
    expect(await undo(talk, at(name))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('rolls.jpg'))).toMatchObject({ ok: true });
});

test('modules, settings and notes stay where an agent has put them if the owner’s files call them without an ending or by their folder', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({
    ...{ 'main.py': 'from helpers import a', 'helpers.py': 'a' },
    ...{ 'main.js': "require('./tools')", 'tools.js': 'b' },
    ...{ Makefile: '$(wildcard *.c)', 'pump.c': 'c' },
    ...{ 'home.yaml': '!include lights.yaml\n', 'lights.yaml': 'on, off' },
    ...{ 'trips.md': 'See [[Rome]]', 'Rome.md': 'sights' },
    ...{ 'start.txt': 'See [[Rye flour]]', 'Rye_flour.txt': '2 euro' },
    ...{ note: 'old', 'plan.md': 'the plan' },
  });
  const latest = {
    'trips.md': 'See [[Roma|the town]]',
    'start.txt': 'See [[lib:Rye flour]]',
    'main.py': 'from lib.helpers import a',
    'main.js': "require('./moves')",
    Makefile: '$(wildcard src/*.c)',
    'home.yaml': '!include_dir_list lights\n',
  };
  await agentRuns(() => {
    for (const name of ['lib', 'src', 'lights', 'texts']) mkdirSync(at(name));
    renameSync(at('helpers.py'), at('lib/helpers.py'));
    renameSync(at('tools.js'), at('moves.js'));
    renameSync(at('pump.c'), at('src/pump.c'));
    rmSync(at('lights.yaml'));
    renameSync(at('plan.md'), at('texts/plan.md'));
    renameSync(at('Rome.md'), at('Roma.md'));
    renameSync(at('Rye_flour.txt'), at('lib/Rye_flour.txt'));
    fillFolder(folder, { ...latest, 'lights/1.yaml': 'on', 'lights/2.yaml': 'off' });
  });
  for (const [name, text] of Object.entries(latest)) fillFolder(folder, { [name]: `${text}\nby Dana` });
  fillFolder(folder, { note: 'texts and plans' });
  const plan = await planOf(await newest());
  const removed = plan.filter(({ does }) => does === 'remove');
  expect(removed.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'lib/helpers.py maybe',
    'lib/Rye_flour.txt maybe',
    'lights/1.yaml maybe',
    'lights/2.yaml maybe',
    'moves.js maybe',
    'Roma.md maybe',
    'src/pump.c maybe',
    'texts/plan.md undefined',
  ]);
  expect(await undo(talk, at('lights/1.yaml'))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('texts/plan.md'))).toMatchObject({ ok: true, saved_path: at('plan.md') });
});

test('photos and films keep their new names if the owner has rated or subtitled them since', async () => {
  const { folder, agentRuns, planOf, newest } = await setUp({
    ...{ '1.nef': 'oven', '1.nef.xmp': 'good', '2.nef': 'bread', '3.mp4': 'film', '4.jpg': 'shop' },
    ...{ 'list.txt': 'a' },
  });
  const names = { '1.nef': 'oven.nef', '1.nef.xmp': 'oven.nef.xmp', '2.nef': 'bread.nef' };
  await agentRuns(() => {
    for (const [from, to] of Object.entries({ ...names, '3.mp4': 'baking.mp4', '4.jpg': 'shop.jpg' }))
      renameSync(join(folder, from), join(folder, to));
    fillFolder(folder, { 'list.html': 'by Maya' });
  });
  const owners = {
    'oven.nef.xmp': 'best',
    'baking.de.srt': 'Teig',
    '.comments/shop.jpg.xml': 'new',
    'list.pdf': 'a',
  };
  fillFolder(folder, owners);
  const plan = await planOf(await newest());
  const asked = plan.filter((file) => file.isNeeded).map(({ rel }) => rel);
  expect(asked).toEqual(['3.mp4', '4.jpg', 'baking.mp4', 'oven.nef', 'shop.jpg']);
  const decided = plan.map((file) => (file.yours ? { ...file, keep: true as const } : file));
  expect(await restore(await newest(), decided)).toMatchObject({ ok: true, failed: [] });
  // the earlier rating comes back, and so does its photo
  const photos = { '1.nef': 'oven', '1.nef.xmp': 'good', 'oven.nef': 'oven', 'oven.nef.xmp': 'best' };
  expect(readFolder(folder)).toMatchObject({ ...photos, '2.nef': 'bread' });
});

test('a picture comes back beside its new name if a page comes back that shows it by the old one', async () => {
  const pages = { 'index.html': '<img src="img/oven.png">', 'about.html': '<img src="img/oven.png">' };
  const { folder, at, agentRuns, planOf, newest } = await setUp({ ...pages, 'img/oven.png': 'oven' });
  await agentRuns(() => {
    mkdirSync(at('media'));
    renameSync(at('img'), at('media/img'));
    for (const name of Object.keys(pages)) writeFileSync(at(name), '<img src="media/img/oven.png">');
  });
  appendFileSync(at('about.html'), 'We bake.');
  const plan = await planOf(await newest());
  const decided = plan.map((file) => (file.yours ? { ...file, keep: true as const } : file));
  expect(await restore(await newest(), decided)).toMatchObject({ ok: true, failed: [] });
  expect(readFolder(folder)).toEqual({
    'index.html': '<img src="img/oven.png">',
    'img/oven.png': 'oven',
    'about.html': '<img src="media/img/oven.png">We bake.',
    'media/img/oven.png': 'oven',
  });
});

test('photos stay behind the link to the disk to which an agent has moved them once the owner has added others', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({ 'photos/1.jpg': 'cake', prices: 'old' });
  const disk = fillFolder(`${folder} on a large disk`, {});
  await agentRuns(() => {
    renameSync(at('photos'), join(disk, 'photos'));
    symlinkSync(join(disk, 'photos'), at('photos'));
    fillFolder(folder, { prices: 'new' });
  });
  const asked = async () =>
    (await planOf(await newest())).flatMap(({ rel, yours }) => (yours === 'maybe' ? rel : []));
  expect(await asked()).toEqual([]);
  await sleep(50);
  fillFolder(join(disk, 'photos'), { 'wedding.jpg': 'a wedding' });
  expect(await asked()).toEqual(['photos', 'photos/1.jpg']);
  const files = await planOf(await newest());
  const confirmed = files.map((file) => ({ ...file, ...(file.yours && { keep: true as const }) }));
  expect(await restore(await newest(), confirmed)).toMatchObject({ ok: true });
  expect(readFileSync(at('photos/wedding.jpg'), 'utf8')).toBe('a wedding');
  expect(readFileSync(at('prices'), 'utf8')).toBe('old');
});

test('drawings keep their new names if the owner has made a link to them', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({
    '1.gcode': 'a gear',
    'run/log': '21.5',
    '2.gcode': 'a plate',
    latest: { link: 'run' },
  });
  await agentRuns(() => {
    renameSync(at('1.gcode'), at('gear.gcode'));
    renameSync(at('2.gcode'), at('plate.gcode'));
    renameSync(at('run'), at('2027-01-01'));
  });
  symlinkSync('gear.gcode', at('next'));
  rmSync(at('latest'));
  symlinkSync('2027-01-01', at('latest'));
  const plan = await planOf(await newest());
  expect(plan.flatMap(({ rel, yours }) => (yours === 'maybe' ? rel : []))).toEqual([
    '1.gcode',
    '2027-01-01/log',
    'gear.gcode',
    'run/log',
  ]);
});

test('settings stay if they call the data with which the owner has gone on, and a disk if it no longer fits', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({
    ...{ 'mill.conf': 'disk=mill.img', 'mill.img': 'old' },
    ...{ 'shop.conf': 'disk=shop.qcow2', 'shop.qcow2': '', 'base.qcow2': 'old', page: 'old' },
    ...{ 'plot.R': 'read("log.csv")', 'log.csv': '21.5' },
  });
  writeFileSync(at('shop.qcow2'), 'QFI\xfb on base.qcow2', 'latin1');
  await agentRuns(() => {
    for (const name of ['mill.img', 'shop.qcow2']) rmSync(at(name));
    fillFolder(folder, { 'mill.conf': 'disk=new.img', 'new.img': 'converted' });
    mkdirSync(at('data'));
    renameSync(at('log.csv'), at('data/log.csv'));
    fillFolder(folder, { 'plot.R': 'read("data/log.csv")' });
    fillFolder(folder, { 'shop.conf': 'disk=base.qcow2', 'base.qcow2': 'with both', page: 'new' });
  });
  fillFolder(folder, { 'new.img': 'used', 'base.qcow2': 'used', 'data/log.csv': '21.5, 21.6' });
  const plan = await planOf(await newest());
  expect(plan.map(({ does, rel, yours }) => `${does} ${rel} ${yours}`)).toEqual([
    'replace base.qcow2 yes',
    'remove data/log.csv yes',
    'recreate log.csv undefined',
    'replace mill.conf maybe',
    'recreate mill.img undefined',
    'remove new.img yes',
    'replace page undefined',
    'replace plot.R maybe',
    'replace shop.conf maybe',
    'recreate shop.qcow2 maybe',
  ]);
});

test("a link that the owner has made since an agent's edit comes back after a command has deleted it", async () => {
  const { folder, at, agentRuns, newest } = await setUp({ photo: 'photo' });
  await beforeStep(folder, origin, { ...request, kind: 'write_file', place: [folder] });
  symlinkSync('photo', at('link'));
  await agentRuns(() => rmSync(at('link')));
  await restore(await newest());
  expect(readFolder(folder)).toEqual({ photo: 'photo', link: { link: 'photo' } });
});

test('settings and links stay if they lead to a new database with which the owner has gone on beside the old one', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({
    ...{ 'till.conf': 'orders=orders.json', 'orders.json': 'bread', 'site.conf': 'color=red' },
    ...{ 'shop.conf': 'data/shop.db', 'data/shop.db': 'rye' },
  });
  symlinkSync('orders.json', at('current'));
  await agentRuns(() => {
    fillFolder(folder, { 'till.conf': 'orders=till.db', 'till.db': 'bread', 'site.conf': 'color=blue' });
    rmSync(at('current'));
    symlinkSync('till.db', at('current'));
    fillFolder(folder, { 'shop.conf': 'var/data/shop.db', 'var/data/shop.db': 'rye' });
  });
  fillFolder(folder, { 'till.db': 'bread, rolls', 'var/data/shop.db': 'rye, spelt' });
  const plan = await planOf(await newest());
  expect(plan.map(({ does, rel, yours }) => `${does} ${rel} ${yours}`)).toEqual([
    'recreate current maybe',
    'replace shop.conf maybe',
    'replace site.conf undefined',
    'replace till.conf maybe',
    'remove till.db yes',
    'remove var/data/shop.db yes',
  ]);
});

test('invoices stay in a folder that an agent has renamed if a program there reads the owner’s new one with them', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    'invoices/1.csv': '100',
    'invoices/2.csv': '200',
    'report.py': 'glob("invoices/*.csv")',
  });
  await agentRuns(() => {
    renameSync(at('invoices'), at('bills'));
    fillFolder(folder, { 'report.py': 'glob("bills/*.csv")' });
  });
  fillFolder(folder, { 'bills/3.csv': '300' });
  expect((await planOf(await newest())).filter(({ yours }) => !yours)).toEqual([]);
});

test('accounts stay if they include the file for the new year, but a menu doesn’t stay without its pages', async () => {
  const books = { 'main.journal': 'include 2026.journal', '2026.journal': 'rent', 'menu.html': 'home.html' };
  const { folder, agentRuns, planOf, newest } = await setUp(books);
  await agentRuns(() =>
    fillFolder(folder, {
      'main.journal': 'include 2026.journal include 2027.journal',
      '2027.journal': 'new',
      'menu.html': 'home.html offer.html prices.html',
      'offer.html': 'offer',
      'prices.html': 'prices',
    }),
  );
  fillFolder(folder, { '2027.journal': 'flour', 'offer.html': 'by the owner' });
  const plan = await planOf(await newest());
  expect(plan.map(({ does, rel, yours }) => `${does} ${rel} ${yours}`)).toEqual([
    'remove 2027.journal yes',
    'replace main.journal maybe',
    'replace menu.html undefined',
    'remove offer.html yes',
    'remove prices.html undefined',
  ]);
});

test('logs that an agent has corrected are asked about once they have been numbered anew', async () => {
  const logs = ['log.1', 'log.2', 'log.3'];
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    'log.1': '3 C',
    'log.2': '2 C',
    'log.3': '1 C',
  });
  const now = new Date();
  await agentRuns(() => {
    fillFolder(folder, { 'log.1': '3 K', 'log.2': '2 K', 'log.3': '1 K' });
    for (const name of logs) utimesSync(at(name), now, now);
  });
  expect((await planOf(await newest())).map(({ yours }) => yours)).toEqual([undefined, undefined, undefined]);
  for (const count of [3, 2, 1]) renameSync(at(`log.${count}`), at(`log.${count + 1}`));
  fillFolder(folder, { 'log.1': '4 C' });
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual(
    [...logs, 'log.4'].map((rel) => `${rel} yes`),
  );
  expect(await undo(talk, at('log.2'))).toEqual({ ok: false, reason: 'changed_since' });
});

test('in a folder that an agent has moved, pictures and chapters stay beside the document with which the owner has gone on', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    ...{ 'trip/note.md': 'year: 2026\npictures/sea.jpg {rome}', 'trip/rome.tex': 'map.png' },
    ...{ 'trip/pictures/sea.jpg': 'sea', 'trip/map.png': 'map', 'trip/bill.pdf': 'bill', 'list.txt': 'a' },
  });
  await agentRuns(() => {
    mkdirSync(at('2026'));
    renameSync(at('trip'), at('2026/trip'));
    renameSync(at('list.txt'), at('2026/list.txt'));
  });
  fillFolder(folder, { '2026/trip/note.md': 'year: 2026\npictures/sea.jpg {rome}, new!' });
  const plan = await planOf(await newest());
  expect(plan.map(({ does, rel, yours }) => `${does} ${rel} ${yours}`)).toEqual([
    'remove 2026/list.txt undefined',
    'remove 2026/trip/bill.pdf undefined',
    'remove 2026/trip/map.png maybe',
    'remove 2026/trip/note.md yes',
    'remove 2026/trip/pictures/sea.jpg maybe',
    'remove 2026/trip/rome.tex maybe',
    'recreate list.txt undefined',
    ...['bill.pdf', 'map.png', 'note.md', 'pictures/sea.jpg', 'rome.tex'].map(
      (name) => `recreate trip/${name} undefined`,
    ),
  ]);
  const needed = { ok: false, reason: 'needed' };
  for (const name of ['map.png', 'rome.tex'])
    expect(await undo(talk, at(`2026/trip/${name}`))).toEqual(needed);
  expect(await undo(talk, at('2026/trip/bill.pdf'))).toMatchObject({ ok: true });
});

test.skipIf(process.platform === 'win32')('a pipe comes back with its folder and permissions', async () => {
  const { at, agentRuns, newest } = await setUp({ note: 'old' });
  mkdirSync(at('printer'));
  execFileSync('mkfifo', ['-m', '620', at('printer/commands')]);
  await agentRuns(() => rmSync(at('printer'), { recursive: true }));
  expect(await restore(await newest())).toMatchObject({ ok: true, came_back: 2 });
  const pipe = statSync(at('printer/commands'));
  expect([pipe.isFIFO(), pipe.mode & 0o777]).toEqual([true, 0o620]);
});

test.runIf(process.getuid?.() === 0 && existsSync('/usr/sbin/setcap'))(
  'a program that came back without the rights that an administrator had given it is named',
  async () => {
    const { folder, at, agentRuns, newest } = await setUp({ shop: 'old', printer: 'old' });
    const rights = 'cap_net_bind_service=ep';
    for (const name of ['shop', 'printer']) execFileSync('setcap', [rights, at(name)]);
    // a file that a program has open is restored by writing into it, and the system takes its rights away then
    startAside('exec sleep 60 3>> printer', folder);
    await agentRuns(() => fillFolder(folder, { shop: 'by Maya', printer: 'by Maya' }));
    const result = await restore(await newest());
    expect(result).toMatchObject({ ok: true, came_back: 2, lack_rights: { names: ['printer'], count: 1 } });
    expect(readFolder(folder)).toEqual({ shop: 'old', printer: 'old' });
  },
);

test('smaller pictures stay if the owner’s drawing has them, also by an address or in a packed drawing', async () => {
  const saved = { 'flyer.svg': 'a.png', 'card.svgz': 'b.png', 'a.png': 'large', 'b.png': 'LARGE' };
  const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
  await agentRuns(() => {
    for (const name of ['a.png', 'b.png']) rmSync(at(name));
    fillFolder(folder, { 'rye & rolls.jpg': 'small', 'b.jpg': 'SMALL', 'c.jpg': 'by Maya' });
  });
  fillFolder(folder, { 'flyer.svg': 'rye%20&amp;%20rolls.jpg', 'card.svgz': gzipSync('b.jpg') });
  const plan = await planOf(await newest());
  expect(plan.flatMap(({ rel, does, yours }) => (does === 'remove' ? `${rel} ${yours}` : []))).toEqual([
    'b.jpg maybe',
    'c.jpg undefined',
    'rye & rolls.jpg maybe',
  ]);
});

test('covers and converted books stay where the owner’s library has them', async () => {
  const library = (...texts: string[]) => `SQLite format 3\0${texts.join()}`.padEnd(512);
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    'metadata.db': library('Ann/Rye bread (1)', 'Rye bread - Ann'),
    'Ann/Rye bread (1)/cover.jpg': 'an oven',
    'Ann/Rye bread (1)/Rye bread - Ann.epub': 'a book',
  });
  await agentRuns(() => {
    renameSync(at('Ann'), at('Anna'));
    rmSync(at('Anna/Rye bread (1)/Rye bread - Ann.epub'));
    fillFolder(folder, {
      'metadata.db': library('Anna/Rye bread (1)', 'Rye bread - Ann'),
      'Anna/Rye bread (1)/Rye bread - Ann.pdf': 'the same book',
    });
  });
  fillFolder(folder, { 'metadata.db': library('Anna/Rye bread (1)', 'Rye bread - Ann', 'Cakes') });
  const plan = await planOf(await newest());
  const removes = plan.filter(({ does }) => does === 'remove');
  expect(removes.map(({ yours }) => yours)).toEqual(['maybe', 'maybe']);
});

test('an encrypted safe or a turned photo stays as the owner left it, although its size and date don’t change', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({ note: 'old', safe: '' });
  function fillSafe(text: string) {
    writeFileSync(at('safe'), text.padEnd(2 * SMALL));
    utimesSync(at('safe'), 1000, 1000);
  }
  fillSafe('old');
  await agentRuns(() => writeFileSync(at('note'), 'by Maya'));
  const id = await newest();
  fillSafe('new');
  expect(await planOf(id)).toMatchObject([{ rel: 'note' }, { rel: 'safe', yours: 'yes' }]);
  await agentRuns(() => rmSync(at('safe')));
  expect(await restore(id)).toMatchObject({ ok: true });
  expect(readFileSync(at('safe'), 'utf8').trim()).toBe('new');
});

test('a photo stays as the owner left it after an agent, although its size and date don’t change then', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({ photo: 'old' });
  function save(text: string) {
    writeFileSync(at('photo'), text.padEnd(2 * SMALL));
    utimesSync(at('photo'), 1000, 1000);
  }
  await agentRuns(() => save('with keywords'));
  const id = await newest();
  expect((await planOf(id))[0]).not.toHaveProperty('yours');
  save('and with my name');
  expect(await planOf(id)).toMatchObject([{ rel: 'photo', yours: 'yes' }]);
  expect(await undo(talk, at('photo'))).toEqual({ ok: false, reason: 'changed_since' });
  await agentRuns(() => save('with a place'));
  expect(await undo(talk, at('photo'))).toEqual({ ok: false, reason: 'changed_beside' });
  await restore(id);
  expect(readFileSync(at('photo'), 'utf8').trim()).toBe('and with my name');
});

test('a film too large to be read after an agent’s command has changed if the system says so', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({ list: 'films' });
  function write(text: string) {
    writeFileSync(at('film'), text, { flag: 'a+' });
    truncateSync(at('film'), 300 * 1024 ** 2);
    utimesSync(at('film'), 1000, 1000);
  }
  await agentRuns(() => write('by Maya'));
  const film = { rel: 'film', does: 'remove', seen: expect.any(String) };
  expect(await planOf(await newest())).toEqual([film]);
  truncateSync(at('film'), 10);
  write('mine');
  expect(await planOf(await newest())).toEqual([{ ...film, yours: 'yes' }]);
  expect(await undo(talk, at('film'))).toEqual({ ok: false, reason: 'changed_since' });
});

test('equal photos that an agent has made one to save space become two again', async () => {
  const photos = { 'oven.jpg': 'photo', 'saved/oven.jpg': 'photo' };
  const { folder, at, agentRuns, planOf, newest } = await setUp(photos);
  for (const name of Object.keys(photos)) utimesSync(at(name), 1000, 1000);
  await agentRuns(() => {
    rmSync(at('saved/oven.jpg'));
    linkSync(at('oven.jpg'), at('saved/oven.jpg'));
  });
  const id = await newest();
  expect(await planOf(id)).toEqual([{ rel: 'saved/oven.jpg', does: 'replace', seen: expect.any(String) }]);
  expect(await restore(id, await planOf(id))).toMatchObject({ ok: true, came_back: 1 });
  expect(await planOf(id)).toEqual([]);
  writeFileSync(at('oven.jpg'), 'cropped');
  expect(readFolder(folder)).toEqual({ 'oven.jpg': 'cropped', 'saved/oven.jpg': 'photo' });
});

test('tags that an agent has changed come back and go again, but not those of the owner, also on a changed photo', async (context) => {
  const { at, agentRuns, planOf, newest } = await setUp({ 'a.jpg': 'a', 'b.jpg': 'b', 'c.jpg': 'c' });
  const photos = [at('a.jpg'), at('b.jpg'), at('c.jpg')];
  for (const photo of photos.slice(1)) await giveAttributes(photo, { 'user.xdg.tags': '6869' });
  const tags = async () => {
    const found = await attributesOf(photos);
    return photos.map((photo) => found.get(photo)?.['user.xdg.tags']);
  };
  const saved = await tags();
  if (!saved[1]) return context.skip(); // not every disk supports tags
  await agentRuns(async () => {
    for (const photo of photos) await giveAttributes(photo, { 'user.xdg.tags': '00' });
  });
  await giveAttributes(photos[2]!, { 'user.xdg.tags': '01' });
  expect((await planOf(await newest())).map(({ rel, yours }) => [rel, yours])).toEqual([
    ['a.jpg', undefined],
    ['b.jpg', undefined],
  ]);
  await restore(await newest(), await planOf(await newest()));
  expect(await tags()).toEqual([undefined, '6869', '01']);
  await restore(await newest(), await planOf(await newest()));
  expect(await tags()).toEqual(['00', '00', '01']);

  await agentRuns(() => writeFileSync(at('a.jpg'), 'smaller'));
  await sleep(50); // the disk's clock may lag behind by some milliseconds
  await giveAttributes(photos[0]!, { 'user.xdg.tags': '02' });
  await restore(await newest(), await planOf(await newest()));
  expect([readFileSync(at('a.jpg'), 'utf8'), await tags()]).toEqual(['a', ['02', '00', '01']]);

  await agentRuns(() => {
    for (const [from, to] of [
      ['a', 'd'],
      ['b', 'a'],
      ['d', 'b'],
    ])
      renameSync(at(`${from}.jpg`), at(`${to}.jpg`));
  });
  await restore(await newest(), await planOf(await newest()));
  expect([readFileSync(at('a.jpg'), 'utf8'), await tags()]).toEqual(['a', ['02', '00', '01']]);
});

test('tags that changed while somebody else wrote in the folder too are asked about', async (context) => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ 'a.jpg': 'a' });
  const tag = (value: string) => giveAttributes(at('a.jpg'), { 'user.xdg.tags': value });
  await tag('6869');
  const tags = async () => (await attributesOf([at('a.jpg')])).get(at('a.jpg'))?.['user.xdg.tags'];
  if (!(await tags())) return context.skip(); // not every disk supports tags
  await agentRuns(() => {});
  await tag('00');
  const retouched: [string, number][] = [['a.jpg', statSync(at('a.jpg')).ctimeMs]];
  await noteChanges({ folder, owner_id: '', conversation_id: 'talk', beside: true, files: [], retouched });
  const plan = await planOf(await newest());
  expect(plan).toMatchObject([{ rel: 'a.jpg', does: 'replace', yours: 'maybe' }]);
  await restore(await newest(), plan);
  expect(await tags()).toBe('6869');
});

test('a project that the owner has moved away stays away whole, and one that an agent has deleted comes back whole', async () => {
  const { at, agentRuns, planOf, newest } = await setUp({ prices: 'old' });
  for (const name of ['moved', 'deleted']) fillGitFolder(at(name), { committed: { page: 'text' } });
  await agentRuns(() => {
    writeFileSync(at('prices'), 'new');
    rmSync(at('deleted'), { recursive: true });
  });
  renameSync(at('moved'), `${at('.')}-archive`);
  const planned = (await planOf(await newest())).map(({ rel, yours = '' }) => `${rel} ${yours}`.trim());
  const whole = (name: string) => [join(name, '.git'), join(name, 'page')];
  expect(planned).toEqual([...whole('deleted'), ...whole('moved').map((rel) => `${rel} yes`), 'prices']);
});

test('a restore leaves alone what another agent had changed before, though its command was still running', async () => {
  const { folder, at, planOf, newest } = await setUp({ mayas: 'old', bens: 'old' });
  const begin = (run_id: string) =>
    beforeStep(folder, { ...origin, run_id }, { ...request, place: [folder] });
  const ends = [await begin('first')];
  writeFileSync(at('mayas'), 'by Maya');
  ends.push(await begin('second'));
  await ends[0]?.();
  writeFileSync(at('bens'), 'by Ben');
  await ends[1]?.();
  expect((await planOf(await newest())).map(({ rel }) => rel)).toEqual(['bens']);
});

test('a renamed project comes back with its packages, and goes again, unless the owner has gone on there', async () => {
  const project = { 'package.json': '{}', 'src/a.js': 'a', 'node_modules/react/a.js': 'react' };
  const under = (name: string) =>
    Object.fromEntries(Object.entries(project).map(([path, text]) => [`${name}/${path}`, text]));
  const { folder, at, agentRuns, planOf, newest } = await setUp(under('clients/shop'));
  await sleep(50);
  await agentRuns(() => {
    mkdirSync(at('old'));
    renameSync(at('clients/shop'), at('old/2026'));
  });
  const id = await newest();
  expect(await preview(id)).not.toHaveProperty('lost');
  const { undo_point = '', ...result } = { undo_point: '', ...(await restore(id, await planOf(id))) };
  expect(result).toMatchObject({ ok: true, failed: [] });
  expect(result).not.toHaveProperty('lost');
  expect(readFolder(folder)).toEqual(under('clients/shop'));
  await restore(undo_point, await planOf(undo_point));
  expect(readFolder(folder)).toEqual(under('old/2026'));

  fillFolder(folder, { 'old/2026/src/b.js': 'mine' });
  const plan = await planOf(id);
  const kept = plan.map((file) => (file.yours ? { ...file, keep: true as const } : file));
  expect(await restore(id, kept)).toMatchObject({ lost: { names: ['clients/shop/node_modules'] } });
  expect(readFolder(folder)).toMatchObject({
    'old/2026/node_modules/react/a.js': 'react',
    'old/2026/src/b.js': 'mine',
  });
});

test('a line of the owner’s stays after an undo in its file was taken back', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({ list: 'a\nb\n', other: 'old' });
  await agentRuns(() => fillFolder(folder, { other: 'by Maya' }));
  const id = await newest();
  await sleep(20);
  appendFileSync(at('list'), 'mine\n');
  await agentRuns(() => fillFolder(folder, { list: 'a\nB\nmine\n' }));
  expect(await planOf(id)).toMatchObject([{ rel: 'list', yours: 'yes' }, { rel: 'other' }]);
  const undone = await undo(talk, at('list'));
  await takeBackUndo(talk, undone.ok ? undone.undo_id! : '');
  expect(await planOf(id)).toMatchObject([{ rel: 'list', yours: 'yes' }, { rel: 'other' }]);
});

test('a restore leaves what agents have done for another account on this computer', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    prices: 'old',
    letter: 'Dear',
    offer: 'old',
  });
  await agentRuns(() => fillFolder(folder, { prices: 'new' }));
  const id = await newest();
  saveConfig({ owner_id: 'tom' });
  await agentRuns(() => {
    fillFolder(folder, { offer: 'by Tom’s agent', wages: 'by Tom’s agent' });
    rmSync(at('letter'));
  });
  saveConfig({ owner_id: talk.owner });
  const plan = await planOf(id);
  expect(plan.flatMap(({ rel, yours }) => (yours ? [] : rel))).toEqual(['prices']);
  expect(plan).toHaveLength(4);
});

test('a setting that the owner gave a repository comes back after an agent has overwritten it', async () => {
  const { folder, agentRuns, planOf, newest } = await setUp({});
  fillGitFolder(folder, { committed: { page: 'old' } });
  const choose = (name: string) => git(folder, 'config', 'user.name', name);
  await agentRuns(() => choose('Maya'));
  const id = await newest();
  expect((await planOf(id))[0]).not.toHaveProperty('yours');
  choose('Dana of the bakery');
  await agentRuns(() => choose('Maya again'));
  const asked = [{ rel: join('.git', 'config'), yours: 'yes' }];
  const plan = await planOf(id);
  expect(plan).toMatchObject(asked);
  expect(await restore(id, plan)).toMatchObject({ ok: true, changed: [] });
  expect(git(folder, 'config', 'user.name')).toEqual(['Dana of the bakery']);
  expect(await planOf(id)).toMatchObject(asked);
});

test('a repository that an agent has begun, or begun anew, is asked about once the owner has added a hook', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({});
  fillGitFolder(folder, { committed: { page: 'old' } });
  await agentRuns(() => {
    rmSync(at('.git'), { recursive: true });
    fillGitFolder(folder, { committed: { page: 'by Maya' } });
    fillGitFolder(at('site'), { committed: { start: 'by Maya' } });
  });
  const asked = async () => (await planOf(await newest())).flatMap(({ rel, yours }) => (yours ? rel : []));
  expect(await asked()).toEqual([]);
  const hook = { '.git/hooks/pre-commit': '#!/bin/sh' };
  fillFolder(folder, hook);
  fillFolder(at('site'), hook);
  expect(await asked()).toEqual(['.git', join('site', '.git')]);
});

test('the owner is asked before a link replaces the file that an agent’s `sed` has put in its place', async () => {
  const { at, folder, agentRuns, planOf, newest } = await setUp({ 'prices 2026': 'rye 3' });
  symlinkSync('prices 2026', at('prices'));
  await agentRuns(() => {
    rmSync(at('prices'));
    fillFolder(folder, { prices: 'rye 4' });
  });
  const id = await newest();
  expect(await planOf(id)).toEqual([{ rel: 'prices', does: 'recreate', seen: expect.any(String) }]);
  fillFolder(folder, { prices: 'rye 4, oats 5' });
  expect(await planOf(id)).toMatchObject([{ rel: 'prices', yours: 'yes' }]);
  await agentRuns(() => fillFolder(folder, { prices: 'rye 4, oats 5, spelt 6' }));
  expect(await planOf(id)).toMatchObject([{ rel: 'prices', yours: 'yes' }]);
});

test('a link comes back to where a folder with files stands, and photos get their dates back', async () => {
  const saved = { 'old/photo': 'photo', 'new/photo': 'photo' };
  const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
  const restoreAsListed = async (id: string) =>
    restore(
      id,
      (await planOf(id)).map(({ yours, ...file }) => ({ ...file, ...(yours && { keep: true as const }) })),
    );
  await agentRuns(() => {
    rmSync(at('old'), { recursive: true });
    symlinkSync('new', at('old'));
  });
  const linked = readFolder(folder);
  const id = await newest();
  await restoreAsListed(id);
  expect(readFolder(folder)).toEqual(saved);
  expect(await restoreAsListed(await newest())).toMatchObject({ ok: true, changed: [] });
  expect(readFolder(folder)).toEqual(linked);

  await restoreAsListed(id);
  const { mtimeMs } = statSync(at('new/photo'));
  await agentRuns(() => {
    utimesSync(at('new/photo'), 1000, 1000);
    symlinkSync('photo', at('new/copy'));
    lutimesSync(at('new/copy'), 1000, 1000); // a copied link keeps its old time
  });
  expect(await planOf(id)).toMatchObject([{ rel: 'new/copy', does: 'remove' }]);
  await agentRuns(() => rmSync(at('new/copy')));
  expect(await restoreAsListed(id)).toMatchObject({ ok: true, came_back: 1 });
  expect(Math.abs(statSync(at('new/photo')).mtimeMs - mtimeMs)).toBeLessThan(1);
  expect(await planOf(id)).toEqual([]);

  await agentRuns(() => utimesSync(at('new/photo'), 1000, 1000));
  fillFolder(folder, { note: 'by the owner' });
  await restoreAsListed(id);
  await restoreAsListed(await newest());
  expect(statSync(at('new/photo')).mtimeMs).toBe(1_000_000);
});

test.each([
  ['sales.csv.gz', (sales: string) => gzipSync(sales)],
  ['sales.db', (sales: string) => `SQLite format 3\0 ${sales.replaceAll(',', ' ')}`],
  ['sales.7z', () => '7z\xbc\xaf'],
  ['sales.gpg', () => Buffer.from('8c0d04090302', 'hex')],
])(
  'sales that an agent has packed into %s stay there if the till has begun a new list',
  async (name, pack) => {
    const sales = 'Monday,rye bread,3\nTuesday,rolls with seeds,4\n';
    const { folder, at, agentRuns, planOf, newest } = await setUp({ 'sales.csv': sales });
    await agentRuns(() => {
      rmSync(at('sales.csv'));
      writeFileSync(at(name), pack(sales), 'latin1');
    });
    fillFolder(folder, { 'sales.csv': 'Wednesday,cake,5\n' });
    const asked = (await planOf(await newest())).filter(({ yours }) => yours);
    expect(asked.map(({ rel }) => rel)).toContain(name);
  },
);

test.each([
  ['tar', (values: string) => `${'2026.csv'.padEnd(257, '\0')}ustar\0${values}`],
  ['h5', () => '\x89HDF\r\n'],
  ['db', () => `SQLite format 3\0 \x01\x02\x03`],
  ['json', (values: string) => JSON.stringify(values.split('\n').map((line) => line.split(',')))],
])(
  'measured values that an agent has moved to an archive (%s) stay there if the measuring goes on',
  async (ending, archived) => {
    const values = Array.from({ length: 40 }, (_, day) => `${1_700_000_000 + day * 86_400},21.${day}`);
    const saved = { 'log.csv': values.join('\n'), list: 'old' };
    const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
    await agentRuns(() => {
      writeFileSync(at(`2026.${ending}`), archived(values.join('\n')), 'latin1');
      fillFolder(folder, { 'log.csv': '', list: `by Maya, ${values[3]}` });
    });
    fillFolder(folder, { 'log.csv': '1800000000,18.5' });
    const plan = await planOf(await newest());
    expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
      `2026.${ending} maybe`,
      'list undefined',
      'log.csv yes',
    ]);
  },
);

test.each([true, false])(
  'what an agent made is asked about if a list too large to be searched may have lost orders to it: %s',
  async (hasLost) => {
    const orders = 'An order of rye bread\n'.repeat(300);
    const { folder, at, agentRuns, planOf, newest } = await setUp({ 'orders.csv': orders });
    const makeLarge = (name: string) => truncateSync(at(name), 257 * 1024 ** 2);
    makeLarge('orders.csv');
    await agentRuns(() => {
      fillFolder(folder, { other: hasLost ? orders.replace('rye', 'new') : orders });
      makeLarge('other');
      renameSync(at('other'), at('orders.csv'));
      fillFolder(folder, { 'old.csv': 'An order of rye bread\n' });
    });
    writeFileSync(at('orders.csv'), 'An order since\n', { flag: 'a' });
    const plan = await planOf(await newest());
    expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
      `old.csv ${hasLost ? 'maybe' : undefined}`,
      'orders.csv yes',
    ]);
  },
);

test('letters that an agent has moved to the archive stay there if new ones have come into the inbox since', async () => {
  const saved = { inbox: 'Order from the mill\nOrder of rolls\n', archive: 'Old order\n', page: 'red\n' };
  const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
  await agentRuns(() =>
    fillFolder(folder, {
      inbox: 'Order of rolls\n',
      archive: 'Old order\nOrder from the mill\n',
      page: 'blue\n',
    }),
  );
  fillFolder(folder, { inbox: 'Order of rolls\nOrder of bread\n' });
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'archive maybe',
    'inbox yes',
    'page undefined',
  ]);
  expect(await undo(talk, at('archive'))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('page'))).toMatchObject({ ok: true });
});

test('orders stay in an archive also if an agent has corrected the list since the owner went on with it', async () => {
  const [old, left] = ['Cohen,Mill street 1\nLevi,Mill street 2\n', 'Gold,Mill street 3\n'];
  const { folder, at, agentRuns, planOf, newest } = await setUp({ list: old + left });
  await agentRuns(() => fillFolder(folder, { list: left, archive: old }));
  const id = await newest();
  fillFolder(folder, { list: `${left}Stern,Mill street 4\n` });
  await agentRuns(() => fillFolder(folder, { list: 'Gold,Mill St. 3\nStern,Mill St. 4\n' }));
  expect((await planOf(id)).map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'archive maybe',
    'list yes',
  ]);
  expect(await undo(talk, at('archive'))).toEqual({ ok: false, reason: 'needed' });
});

const book = (...payments: string[]) =>
  gzipSync(`<book>${payments.map((text) => `<payment>${text}</payment>`).join('')}</book>`);

test.each([
  {
    entry: 'a task that is marked as done',
    all: '(A) Call the mill\n(B) Order rolls\n',
    left: '(B) Order rolls\n',
    more: '(B) Order rolls\n(A) Paint the oven\n',
    moved: 'x 2027-01-02 Call the mill\n',
  },
  {
    entry: 'a task that is marked as done and packed',
    all: '(A) Call the mill\n(B) Order rolls\n',
    left: '(B) Order rolls\n',
    more: '(B) Order rolls\n(A) Paint the oven\n',
    moved: gzipSync('x 2027-01-02 Call the mill\n'),
  },
  {
    entry: 'a payment with another date and a further field',
    all: '31/12/2026,The mill,-12.50\n02/01/2027,The shop,3.20\n',
    left: '02/01/2027,The shop,3.20\n',
    more: '02/01/2027,The shop,3.20\n03/01/2027,The shop,4.80\n',
    moved: '2026-12-31;The mill;-12.50;flour\n',
  },
  {
    entry: 'a coin from a list in one line',
    all: '[{"name":"Taler of Saxony"},{"name":"Ducat of Venice"}]',
    left: '[{"name":"Ducat of Venice"}]',
    more: '[{"name":"Ducat of Venice"},{"name":"Florin of Florence"}]',
    moved: '[{"name": "Taler of Saxony", "sold": 2026}]',
  },
  {
    entry: 'a customer in another encoding',
    all: Buffer.from('1;\xf9\xec\xe5\xed \xeb\xe4\xef\n2;\xe3\xf0\xe4 \xec\xe5\xe9\n', 'latin1'), // Hebrew, as old programs write it
    left: Buffer.from('2;\xe3\xf0\xe4 \xec\xe5\xe9\n', 'latin1'),
    more: Buffer.from('2;\xe3\xf0\xe4 \xec\xe5\xe9\n3;\xf8\xe5\xfa \xe1\xf8\n', 'latin1'),
    moved: '1,שלום כהן\n',
  },
  {
    entry: 'a customer with escaped letters',
    all: 'שלום כהן,חיפה\nדנה לוי,עכו\n',
    left: 'דנה לוי,עכו\n',
    more: 'דנה לוי,עכו\nרות בר,חיפה\n',
    moved: '[["\\u05e9\\u05dc\\u05d5\\u05dd \\u05db\\u05d4\\u05df", "\\u05d7\\u05d9\\u05e4\\u05d4"]]',
  },
  {
    entry: 'a customer in a spreadsheet',
    all: 'שלום כהן,חיפה\nדנה לוי,עכו\n',
    left: 'דנה לוי,עכו\n',
    more: 'דנה לוי,עכו\nרות בר,חיפה\n',
    moved: gzipSync('<t>&#1513;&#1500;&#1493;&#1501; &#1499;&#1492;&#1503;</t>'),
  },
  {
    entry: 'a customer in an address book',
    all: 'Jürgen Groß,Köln\nDana Levi,Akko\n',
    left: 'Dana Levi,Akko\n',
    more: 'Dana Levi,Akko\nRuth Bar,Haifa\n',
    moved: 'FN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:J=C3=BCrgen Gro=\r\n=C3=9F\n',
  },
  { entry: 'a short word', all: 'milk\neggs\n', left: 'eggs\n', more: 'eggs\nrye\n', moved: 'milk\n' },
  {
    entry: 'a payment from a packed book',
    all: book('Flour from the mill', 'Rolls for the shop'),
    left: book('Rolls for the shop'),
    more: book('Rolls for the shop', 'Bread for the shop'),
    moved: book('Flour from the mill'),
  },
])('$entry stays in the file to which an agent has moved it', async ({ all, left, more, moved }) => {
  const { folder, agentRuns, planOf, newest } = await setUp({ list: all, page: 'Price: 1 euro' });
  await agentRuns(() => fillFolder(folder, { list: left, moved, page: 'Price: 2 euro' }));
  fillFolder(folder, { list: more });
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'list yes',
    'moved maybe',
    'page undefined',
  ]);
});

test('customers keep the numbers that an agent gave them if an order names one by its new number, but not the prices', async () => {
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    'customers.csv': '1,Cohen\n2,Cohen\n3,Levi\n4,Gold\n',
    'orders.csv': 'A1,1,10\nA2,3,20\nA3,4,30\n',
    'prices.csv': '1,Bread,3\n2,Rolls,4\n',
  });
  await agentRuns(() =>
    fillFolder(folder, {
      'customers.csv': '1,Cohen\n2,Levi\n3,Gold\n',
      'orders.csv': 'A1,1,10\nA2,2,20\nA3,3,30\n',
      'prices.csv': '1,Bread,4\n2,Rolls,5\n',
    }),
  );
  appendFileSync(at('orders.csv'), 'A4,3,40\n');
  expect((await planOf(await newest())).map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'customers.csv maybe',
    'orders.csv yes',
    'prices.csv undefined',
  ]);
  expect(await undo(talk, at('customers.csv'))).toEqual({ ok: false, reason: 'needed' });
});

test.each<[string, Record<'before' | 'after', FolderMap>, string, string[]]>([
  [
    'a list in another form, the program that reads it, and its setting',
    {
      before: {
        'orders.csv': '1,Cohen\n2,Levi\n',
        'total.py': 'open("orders.csv")\nr[1]',
        'shop.conf': 'orders_have_year=no',
        'a.html': 'orders.csv 1',
      },
      after: {
        'orders.csv': '1,x,Cohen\n2,x,Levi\n',
        'total.py': 'open("orders.csv")\nr[2]',
        'shop.conf': 'orders_have_year=yes',
        'a.html': 'orders.csv 2',
      },
    },
    'orders.csv',
    ['a.html undefined', 'orders.csv yes', 'shop.conf maybe', 'total.py maybe'],
  ],
  [
    'a renamed function, and all that call it',
    {
      before: { 'lib.php': 'function vat()', 'cart.php': 'vat(1)', 'list.php': 'vat(2)', 'a.css': 'red' },
      after: {
        'lib.php': 'function withVat()',
        'cart.php': 'withVat(1)',
        'list.php': 'withVat(2)',
        'a.css': 'blue',
      },
    },
    'cart.php',
    ['a.css undefined', 'cart.php yes', 'lib.php maybe', 'list.php maybe'],
  ],
])('files that an agent has changed to fit each other stay together: %s', async (_, files, own, told) => {
  const { folder, at, agentRuns, planOf, newest } = await setUp(files.before);
  await agentRuns(() => fillFolder(folder, files.after));
  appendFileSync(at(own), '\n3,x,Gold');
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual(told);
});

const key = (first: number) => Uint8Array.from({ length: 64 }, (_, at) => (at * 37 + first) % 256);
const locked = (text: string) => `Salted__${text}`;
const settings = (color: string, secret: string) => ({
  '.env': `COLOR=${color}\nAPP_KEY=base64:${secret.repeat(6)}=\n`,
  'page.env': `COLOR=${color}\nAPP_KEY=base64:${'Zm9'.repeat(12)}\n`,
});
const synchronized = (text: string) => `SQLite format 3\0CREATE TABLE status ("href_a" TEXT) ${text}`;

test.each<[string, Record<'before' | 'after' | 'since', FolderMap>, string[]]>([
  [
    'backups and invoices in rows that others have continued, but not a scan that it only moved there',
    {
      before: { 'Backup/01-01.tgz': 'all', 'scan.pdf': 'the oven', '2026/1.pdf': 'rye' },
      after: {
        'Backup/01-02.tgz': 'new',
        'Bills/2.pdf': 'the oven',
        'Bills/3.pdf': 'oats',
        '2026/9.pdf': 'x',
        'plan 1': 'by Maya',
        'plan 2': 'by Maya',
      },
      since: {
        'plan 2': 'better',
        'Backup/01-03.tgz': 'newer',
        'Bills/4.pdf': 'spelt',
        '2026/2.pdf': 'y',
        '2027/10.pdf': 'z',
      },
    },
    ['Backup/01-02.tgz', 'Bills/3.pdf'],
  ],
  [
    'backups in rows that were there before, also if nobody has continued them, but no other files',
    {
      before: { 'Backup/01-01.tgz': 'all', 'scan.pdf': 'old bills', '1.zip': 'a', '1.pdf': 'rye' },
      after: {
        'Backup/01-02.tgz': gzipSync('Docs/offer.txt'),
        'Docs/offer.txt': 'oats',
        'Docs/01-02.tgz': 'x',
        '2.zip': 'old bills',
        '2.pdf': 'y',
      },
      since: {},
    },
    ['Backup/01-02.tgz'],
  ],
  [
    'new keys and passwords, if it has also changed what they open',
    {
      before: { safe: locked('bank'), 'a.key': key(0), word: 'winter2026', ...settings('red', 'Zm91cjQ') },
      after: { safe: locked('shop'), 'a.key': key(9), word: 'summer2027', ...settings('blue', 'c2l4NnN') },
      since: { safe: locked('bank, shop') },
    },
    ['.env', 'a.key', 'word'],
  ],
  [
    'new keys, but not if only others have changed what they may open',
    {
      before: { 'firm.key': key(0), safe: locked('bank'), notes: 'old' },
      after: { 'firm.key': key(9), notes: 'new' },
      since: { safe: locked('bank, shop'), notes: 'newer' },
    },
    [],
  ],
])('a restore asks before it takes back an agent’s %s', async (_, { before, after, since }, asked) => {
  const { folder, at, agentRuns, planOf, newest } = await setUp(before);
  await agentRuns(() => {
    fillFolder(folder, after);
    rmSync(at('scan.pdf'), { force: true });
  });
  fillFolder(folder, since);
  const plan = await planOf(await newest());
  expect(plan.flatMap(({ rel, isNeeded }) => (isNeeded ? rel : []))).toEqual(asked);
});

test('notes that an agent has moved out of a list stay where they are if the owner has deleted the emptied list', async () => {
  const saved = { inbox: 'Call the mill\n', projects: 'Oven\n', page: 'red\n' };
  const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
  await agentRuns(() => fillFolder(folder, { inbox: '', projects: 'Oven\nCall the mill\n', page: 'blue\n' }));
  rmSync(at('inbox'));
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'inbox yes',
    'page undefined',
    'projects maybe',
  ]);
});

test('a price that an agent changed everywhere goes back where the owner has not gone on', async () => {
  const { folder, agentRuns, planOf, newest } = await setUp({
    menu: 'Bread from the oven: 3 euro\n',
    page: 'Bread from the oven: 3 euro, every day\n',
  });
  await agentRuns(() =>
    fillFolder(folder, {
      menu: 'Bread from the oven: 4 euro\n',
      page: 'Bread from the oven: 4 euro, every day\n',
    }),
  );
  fillFolder(folder, { menu: 'Rolls: 1 euro\n' });
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual(['menu yes', 'page undefined']);
});

test('an older restore point leaves alone what an agent has moved out of files that the owner had changed', async () => {
  const saved = {
    inbox: 'Order from the mill\n',
    archive: 'Old order\n',
    page: 'IMG_1.jpg',
    'IMG_1.jpg': 'oven',
  };
  const { folder, at, agentRuns, planOf, newest } = await setUp(saved);
  await agentRuns(() => fillFolder(folder, { note: 'by Maya' }));
  const id = await newest();
  fillFolder(folder, { inbox: 'Order from the mill\nOrder of bread\n', page: 'IMG_1.jpg, new!' });
  await agentRuns(() => {
    fillFolder(folder, { inbox: 'Order of bread\n', archive: 'Old order\nOrder from the mill\n' });
    renameSync(at('IMG_1.jpg'), at('oven.jpg'));
    fillFolder(folder, { page: 'oven.jpg, new!' });
  });
  const plan = await planOf(id);
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    'archive maybe',
    'IMG_1.jpg maybe',
    'inbox yes',
    'note undefined',
    'oven.jpg maybe',
    'page yes',
  ]);
});

test('letters in a mail store are asked about together with its index, which the owner’s mail program has changed since', async () => {
  const inbox = 'mail/mailboxes/INBOX/dbox-Mails';
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    [`${inbox}/u.1`]: 'order',
    [`${inbox}/u.2`]: 'bill',
    [`${inbox}/dovecot.index.log`]: '1 2',
    note: 'old',
  });
  await agentRuns(() => {
    rmSync(at(`${inbox}/u.1`));
    fillFolder(folder, { [`${inbox}/dovecot.index.log`]: '2', note: 'by Maya' });
  });
  fillFolder(folder, { [`${inbox}/dovecot.index.log`]: '2 read' });
  const plan = await planOf(await newest());
  expect(plan.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
    `${inbox}/dovecot.index.log yes`,
    `${inbox}/u.1 yes`,
    'note undefined',
  ]);
});

/**
 * Returns a function that ends the measurement and tells the longest turn: how many milliseconds of processor time this
 * process took at most before other work had its chance. On a busy computer a turn lasts longer, but takes no more.
 */
function measureTurns() {
  let longest = 0;
  let before = process.cpuUsage();
  function look() {
    const { user, system } = process.cpuUsage(before);
    longest = Math.max(longest, (user + system) / 1000);
    before = process.cpuUsage();
  }
  const looking = setInterval(look, 1);
  return () => {
    clearInterval(looking);
    look();
    return longest;
  };
}

test('windows react while a restore looks through a large mailbox and a library', async () => {
  const letter = (id: number) =>
    `From mill\nReceived: from mill.example\nMessage-ID: <${id}>\n\n${'order '.repeat(500)}\n`;
  const letters = (from: number) => Array.from({ length: 4000 }, (_, id) => letter(from + id)).join('');
  const names = Array.from({ length: 1000 }, (_, id) => `IMG_${id}`);
  const { folder, at, agentRuns, planOf, newest } = await setUp({
    Inbox: letters(1),
    library: names.join('.jpg '),
    ...Object.fromEntries(names.map((name) => [`${name}.jpg`, name])),
  });
  await agentRuns(() => {
    fillFolder(folder, { Inbox: letters(2), library: 'new' });
    for (const name of names) renameSync(at(`${name}.jpg`), at(`${name}-2026.jpg`));
  });
  fillFolder(folder, { library: `${names.join('-2026.jpg ')}-2026.jpg`.repeat(200) });
  const longestTurn = measureTurns();
  const plan = await planOf(await newest());
  const longest = longestTurn();
  expect(plan.filter(({ yours }) => yours)).toHaveLength(2 * names.length + 2);
  expect(longest).toBeLessThan(500);
});
