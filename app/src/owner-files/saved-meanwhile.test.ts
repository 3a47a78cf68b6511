import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readdirSync, renameSync, rmSync, statSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { agentWrites, makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { openLeftovers } from '../foundation/leftovers.ts';
import { countsWrittenBytes } from '../foundation/mounts.ts';
import { startCommandLine } from '../foundation/process-tree.ts';
import { watchFolders } from '../foundation/watched-folders.ts';
import { lookAtAgents, writtenSince } from '../foundation/written-by-running.ts';
import { beforeStep } from './before-step.ts';
import { changes } from './conversation-changes.ts';
import { openCopy } from './private-copy.ts';
import { list, preview, restore } from './restore-points.ts';
import { overwrittenSaves, unfinishedSteps } from './step-watch.ts';
import { undo } from './undo-change.ts';
import type { Stored } from './watched-folder.ts';

vi.mock('../foundation/watched-folders.ts', { spy: true });
vi.mock('../foundation/written-by-running.ts', { spy: true });

/** Undefined once the system lists no program of an agent any more. */
function writtenByKnown() {
  lookAtAgents();
  return writtenSince(Date.now());
}

/** What `saveDuring` has last found before the agent was told the command's result. */
let overwritten: string[] = [];

/**
 * Runs an agent's command in which WAIT or REST stands for a pause, and saves files in this pause. During a REST no
 * program of the agent runs at all. `how`: see the tests. Goes on once the app's record on the disk has copies of the
 * files `kept`; `save` can ask of which files it has copies so far.
 */
async function saveDuring(
  command: string,
  { computer, folder }: Awaited<ReturnType<typeof makePlace>>,
  save: (saved: () => string[]) => unknown,
  kept: string[],
  how = '',
) {
  openLeftovers(computer.at('profile'));
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  // The next test's work isn't kept if it is saved while the system forgets a program of this one, as nobody can read what
  // that wrote last. And the app would list there that this test's folder is gone, unless it knows that the step is over.
  onTestFinished(async () => {
    await expect.poll(writtenByKnown).toBeUndefined();
    await end?.();
  });
  const text = command
    .replace('WAIT', 'touch ../waits; while [ -e ../waits ] && [ ! -e ../go ]; do sleep 0.1; done')
    .replace('REST', 'mkfifo ../go; : > ../waits; read go < ../go');
  const run = startCommandLine(text, { cwd: folder, onOutput() {} });
  await expect.poll(() => existsSync(join(folder, '../waits'))).toBe(true);
  if (how === 'goes on in the background') await run.ended.then(end);
  // What is saved in a command's first moment isn't kept: the app looks at what the command has written, then begins to
  // watch the folder, and looks again and again. It compares with a look from before the change.
  const { calls: watches, settledResults } = vi.mocked(watchFolders).mock;
  const isWatched = () =>
    watches.some(
      ([[first], , , find], at) => first === folder && find && settledResults[at]?.type === 'fulfilled',
    );
  await expect.poll(isWatched).toBe(true);
  const { calls: looks } = vi.mocked(lookAtAgents).mock;
  const before = looks.length;
  await expect.poll(() => looks.length).toBeGreaterThan(before + 2);
  const notes = () => Object.values(readFolder(computer.at('profile/leftovers'))).map(String);
  const saved = () =>
    notes().flatMap((note) => (JSON.parse(note) as Stored).saved?.map(([rel]) => rel) ?? []);
  await save(saved);
  await expect.poll(() => saved().sort()).toEqual(kept);
  fillFolder(folder, { '../go': '' });
  await run.ended;
  overwritten = await overwrittenSaves(origin);
  if (!how) await end?.();
  return end;
}

const listed = async () =>
  (await changes(talk)).files.map(({ status, name, others }) => `${status} ${name} ${others}`.trim());

test.runIf(process.platform === 'linux')(
  'an agent’s change that the owner undoes while a command runs doesn’t come back with a restore',
  async () => {
    const place = await makePlace({ page: 'old' });
    const page = place.at('page');
    async function save(saved: () => string[]) {
      await agentWrites(page, 'by Maya');
      fillFolder(place.folder, { page: 'by Maya and the owner' });
      await expect.poll(saved).toEqual(['page']);
      expect(await undo(talk, page, { force: true })).toMatchObject({ ok: true });
    }
    await saveDuring('WAIT', place, save, []);
    const [point] = await list();
    await restore(point!.id);
    expect(readFolder(place.folder)).toEqual({ page: 'old' });
  },
);

test.runIf(process.platform === 'linux')(
  'what the owner saves while a command works on the same files comes back',
  async () => {
    const place = await makePlace({ orders: 'bread\n', page: 'old', 'sub/page': 'old' });
    const { computer, folder, at } = place;
    const command = `
      list=$(cat orders); echo by Maya > page; echo by Maya > made; WAIT
      echo "$list, sorted" > orders; rm sub/new; echo by Maya, again > page; echo by Maya, again > made`;
    const save = () => {
      fillFolder(folder, { 'orders~': 'bread\nrolls\n', 'sub/new': 'by the owner', 'sub/page': 'newer' });
      renameSync(at('orders~'), at('orders')); // as editors save
    };
    await saveDuring(command, place, save, ['orders', join('sub', 'new'), join('sub', 'page')]);
    expect(overwritten.sort()).toEqual([at('orders'), at('sub/new')]);
    expect(await listed()).toEqual([
      'added made',
      'changed orders beside',
      'changed page',
      'deleted sub/new beside',
      'changed sub/page beside',
    ]);
    const [point] = await list();
    const plan = await preview(point!.id);
    const files = plan.ok ? plan.files : [];
    expect(files.map(({ rel, does, yours }) => [does, rel, yours])).toEqual([
      ['remove', 'made', undefined],
      ['replace', 'orders', 'yes'],
      ['replace', 'page', undefined],
      ['recreate', join('sub', 'new'), undefined],
      ['replace', join('sub', 'page'), 'maybe'],
    ]);
    const chosen = files.filter(({ rel, yours }) => !yours || rel === 'orders');
    expect(await restore(point!.id, chosen)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({
      orders: 'bread\nrolls\n',
      page: 'old',
      'sub/new': 'by the owner',
      'sub/page': 'newer',
    });
    // no copies are left of what the command hasn't overwritten
    expect(readdirSync(computer.at(`profile/checkpoints/${point!.id}/later`))).toHaveLength(2);
  },
);

test.runIf(process.platform === 'linux')(
  'a list isn’t called overwritten if the command leaves the owner’s new lines in it',
  async () => {
    const place = await makePlace({ log: 'a\n', prices: 'bread 20\n', orders: 'bread\n' });
    const command =
      'list=$(cat orders); WAIT; echo b >> log; sed -i s/20/25/ prices; echo "$list, sorted" > orders';
    const save = () =>
      fillFolder(place.folder, { log: 'a\nmine\n', prices: 'bread 20\nrolls 3\n', orders: 'bread\nrolls\n' });
    await saveDuring(command, place, save, ['log', 'orders', 'prices']);
    expect(overwritten).toEqual([place.at('orders')]);
  },
);

test.runIf(process.platform === 'linux' && existsSync('/usr/bin/python3'))(
  'a database counts as overwritten if somebody has saved something in it before the command replaces it',
  async () => {
    const python = (code: string) => `python3 -c "import sqlite3, os; ${code}"`;
    const add = (name: string) =>
      python(
        `sqlite3.connect('${name}').executescript('create table if not exists t(n); insert into t values(1)')`,
      );
    const place = await makePlace();
    const { folder } = place;
    execFileSync('sh', ['-c', [...'abcd'].map(add).join(';')], { cwd: folder });
    const command = `cp a copy; cp d ../d; WAIT; mv copy a; ${add('b')}; mv c moved; mv ../d d`;
    const save = async () => execFileSync('sh', ['-c', [...'abc'].map(add).join(';')], { cwd: folder });
    await saveDuring(command, place, save, ['a', 'b', 'c']);
    expect(overwritten).toEqual([place.at('a')]);
  },
);

test.runIf(process.platform === 'linux' && countsWrittenBytes(tmpdir()))(
  'what an editor saves in the folder while a command works in its copy is not listed, and is saved',
  async () => {
    const place = await makePlace({ orders: 'Ben', prices: 'rye 3' });
    const { folder, at } = place;
    const copy = { ...place, folder: (await openCopy(talk)).path };
    startAside('until [ -e ../save ]; do sleep 0.05; done; echo rye 4 > prices; exec sleep 60', folder);
    await sleep(3500); // programs that have just been started aren't looked for
    const build = 'until [ -e ../go ]; do echo built >> log; sleep 0.01; done';
    async function save() {
      fillFolder(folder, { '../save': '' });
      await expect.poll(() => readFolder(folder)['prices']).toBe('rye 4\n');
    }
    await saveDuring(`echo > '${at('orders')}'; (${build}) & WAIT; wait`, copy, save, []);
    expect((await changes(talk)).files.map(({ name }) => name)).toEqual([at('orders'), 'log']);
    const point = (await list()).find((each) => each.folder === folder);
    const plan = await preview(point!.id);
    expect(plan.ok && plan.files.find(({ rel }) => rel === 'prices')).toMatchObject({ yours: 'yes' });
    rmSync(join(copy.folder, '../go'));
    await saveDuring(`echo > '${at('prices')}'; WAIT`, copy, () => {}, []);
    expect(await undo(talk, at('prices'), { force: true })).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ orders: '\n', prices: 'rye 4\n' });
  },
);

test.runIf(process.platform === 'linux')(
  'while a server in a copy has a file of the folder open, its changes there are listed, and not the owner’s',
  async () => {
    const place = await makePlace({ orders: 'Ben\n', prices: 'rye 3' });
    const { folder, at } = place;
    const copy = { ...place, folder: (await openCopy(talk)).path };
    const server = `(exec 3>> '${at('orders')}'; WAIT; echo Carl >&3) >&- 2>&- &`;
    const save = () => fillFolder(folder, { prices: 'rye 4' });
    await saveDuring(server, copy, save, [], 'goes on in the background');
    await expect.poll(() => readFolder(folder)).toEqual({ orders: 'Ben\nCarl\n', prices: 'rye 4' });
    expect(await listed()).toEqual([`changed ${at('orders')} beside`]);
  },
);

test.runIf(process.platform === 'linux')(
  'what the owner moves or copies into a folder comes back if a command overwrites or deletes it',
  async () => {
    const old = { notes: 'old', offer: 'old', 'photos/old': 'old' };
    const place = await makePlace({ ...old, 'photos/list': 'old' });
    const { folder, at } = place;
    const many = (name: string) =>
      Object.fromEntries(Array.from({ length: 70 }, (_, at) => [`${name} ${at}`, `photo ${at}`]));
    const card = { list: 'two photos', one: 'photo', '.two': 'photo', film: 'film', ...many('trip/photo') };
    const copied = many('photos/copy');
    fillFolder(folder, { '../draft': 'a draft' });
    fillFolder(at('../card'), card);
    truncateSync(at('../card/film'), 60_000_000); // too large for a copy
    const command = `
      REST; mv notes photos/notes; mv ../draft offer; mv photos/one photos/1; echo by Maya > photos/list
      perl -e '@all = glob("photos/{*,.two,trip/*}"); sleep 1; unlink grep { !/list/ } @all; sleep 1'
      echo by Maya > offer`;
    const save = async (saved: () => string[]) => {
      for (const name of readdirSync(at('../card'))) renameSync(at(`../card/${name}`), at(`photos/${name}`));
      fillFolder(folder, { 'photos/draft': 'deleted by the owner', ...copied });
      await expect.poll(saved).toContain('photos/draft');
      rmSync(at('photos/draft'));
    };
    const kept = [...Object.keys(card).map((name) => `photos/${name}`), ...Object.keys(copied)];
    await saveDuring(command, place, save, kept.sort());
    const [point] = await list();
    expect(await restore(point!.id)).toMatchObject({ ok: true });
    expect(statSync(at('photos/film')).size).toBe(60_000_000);
    rmSync(at('photos/film'));
    expect(readFolder(folder)).toEqual({
      ...old,
      'photos/list': 'two photos',
      'photos/1': 'photo',
      'photos/.two': 'photo',
      ...many('photos/trip/photo'),
      ...copied,
    });
  },
);

test.runIf(process.platform === 'linux')(
  'a scan that the owner saves in an empty folder comes back if a command deletes it',
  async () => {
    const place = await makePlace({ list: 'no scans', 'inbox/old': 'old' });
    rmSync(place.at('inbox/old'));
    const save = () => void fillFolder(place.folder, { 'inbox/scan': 'an invoice' });
    await saveDuring('WAIT; rm inbox/scan', place, save, [join('inbox', 'scan')]);
    expect(await undo(talk, place.at('inbox/scan'), { force: true })).toMatchObject({ ok: true });
    expect(readFolder(place.folder)).toEqual({ list: 'no scans', 'inbox/scan': 'an invoice' });
  },
);

test.runIf(process.platform === 'linux')(
  'what the owner saves comes back if a command moves it first, or if the owner’s next scan has its name by then',
  async () => {
    const place = await makePlace({ list: 'bread\n', 'inbox/old': 'old', 'filed/old': 'old' });
    const { folder, at } = place;
    const command = `
      touch ../waits; until [ -e ../go ]; do for work in 'mv inbox/* filed' 'rm inbox/*'; do
        [ -e "../$work" ] && eval "$work" && rm "../$work"; done; sleep 0.05
      done; mv list done; sleep 0.3; rm filed/letter done`;
    async function save(saved: () => string[]) {
      const agentRuns = async (work: string) => {
        fillFolder(folder, { [`../${work}`]: '' });
        await expect.poll(() => existsSync(at(`../${work}`))).toBe(false);
      };
      const scan = async (text: string) => {
        fillFolder(folder, { 'inbox/scan.pdf': text });
        await expect.poll(saved).toContain(join('inbox', 'scan.pdf'));
      };
      fillFolder(folder, { 'inbox/letter': 'new', list: 'bread\nrolls' });
      await scan('first');
      await expect.poll(saved).toHaveLength(3);
      renameSync(at('list'), at('list~')); // as Vim saves
      fillFolder(folder, { list: 'bread\nrolls\n' });
      await sleep(200); // until the app has noticed it
      for (const text of ['second', 'third']) {
        await agentRuns('mv inbox/* filed');
        await expect.poll(saved).not.toContain(join('inbox', 'scan.pdf'));
        await scan(text);
      }
      rmSync(at('list~'));
      await agentRuns('rm inbox/*');
      await sleep(200);
      fillFolder(folder, { 'inbox/scan.pdf': 'fourth' });
    }
    const lost = ['filed/letter', 'filed/scan (2).pdf', 'inbox/scan (2).pdf'];
    await saveDuring(command, place, save, [...lost, 'filed/scan.pdf', 'inbox/scan.pdf', 'list'].sort());
    expect(overwritten.sort()).toEqual(['done', ...lost].map(at));
    const [point] = await list();
    const plan = await preview(point!.id);
    const chosen = plan.ok ? plan.files.filter(({ yours }) => !yours) : [];
    expect(await restore(point!.id, chosen)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({
      list: 'bread\n',
      done: 'bread\nrolls\n',
      'inbox/old': 'old',
      'inbox/scan.pdf': 'fourth',
      'inbox/scan (2).pdf': 'third',
      'filed/old': 'old',
      'filed/letter': 'new',
      'filed/scan.pdf': 'second',
      'filed/scan (2).pdf': 'first',
    });
  },
);

test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'what a customer uploads to a web server while a command runs comes back if the command deletes it',
  async () => {
    const place = await makePlace({ 'uploads/list': 'one photo' });
    const cwd = place.at('uploads');
    chmodSync(cwd, 0o777);
    const save = () => execFileSync('sh', ['-c', 'echo photo > new'], { cwd, uid: 33, gid: 33 });
    await saveDuring('WAIT; rm uploads/new', place, save, [join('uploads', 'new')]);
    const [point] = await list();
    expect(await restore(point!.id)).toMatchObject({ ok: true });
    expect(readFolder(cwd)).toEqual({ list: 'one photo', new: 'photo\n' });
  },
);

test.runIf(process.platform === 'linux').each(['goes on in the background', 'outlives the app'])(
  'what the owner saves while a command runs comes back if the command %s',
  async (how) => {
    const place = await makePlace({ orders: 'bread\n' });
    const { computer, folder, at } = place;
    const work = 'list=$(cat orders); WAIT; echo "$list, sorted" > orders';
    const isKilled = how === 'outlives the app';
    const save = () => void fillFolder(folder, { orders: 'bread\nrolls\n' });
    const end = await saveDuring(isKilled ? work : `(${work}) >&- 2>&- &`, place, save, ['orders'], how);
    if (isKilled) openLeftovers(computer.at('profile')); // does what the app's next start does
    await unfinishedSteps.clear();
    await expect.poll(() => readFolder(folder)['orders']).toBe('bread, sorted\n');
    expect(await listed()).toEqual(['changed orders beside']);
    expect(await undo(talk, at('orders'), { force: true })).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ orders: 'bread\nrolls\n' });
    if (isKilled) await end?.();
  },
);

test.runIf(process.platform === 'linux')(
  'if the app ends before a large file was copied that it only kept open, the version of the restore point comes back',
  async () => {
    const place = await makePlace({ film: 'first cut' });
    const { computer, folder, at } = place;
    const save = () => fillFolder(folder, { film: 'second cut' });
    const end = await saveDuring('WAIT; echo by Maya > film', place, save, ['film'], 'outlives the app');
    const [point] = await list();
    rmSync(computer.at(`profile/checkpoints/${point!.id}/later`), { recursive: true }); // as if it was too large
    openLeftovers(computer.at('profile')); // does what the app's next start does
    await unfinishedSteps.clear();
    expect(await undo(talk, at('film'), { force: true })).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ film: 'first cut' });
    await end?.();
  },
);
