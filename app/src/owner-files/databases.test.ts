import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  chmodSync,
  copyFileSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  type StatsFs,
} from 'node:fs';
import { statfs } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder, type FolderMap } from '../../../tests/support/folders.ts';
import { processesOn, startAside } from '../../../tests/support/processes.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { GROUP_MARK } from '../foundation/process-identity.ts';
import { ChangedSince } from '../foundation/known-replace.ts';
import { writersOfDeleted } from '../foundation/programs-using-files.ts';
import type { RestoreResult } from '../shared/records/restore.ts';
import * as log from './activity-log.ts';
import { beforeStep } from './before-step.ts';
import { bringBack } from './bring-back.ts';
import { changes } from './conversation-changes.ts';
import { restoreInUse, versionOfDatabase, whileHeld, withScratch } from './databases.ts';
import { savedCopy } from './point-store.ts';
import { undo } from './undo-change.ts';
import { copyState, openCopy } from './private-copy.ts';
import * as points from './restore-points.ts';
import { catchUp, cutOffPrograms, lackedByPoints, watchStep } from './step-watch.ts';
import { MOMENT_MS } from './watched-folder.ts';
import { choose } from './work-places.ts';

vi.mock('node:fs/promises', { spy: true });
vi.mock('../foundation/programs-using-files.ts', { spy: true });

/** A shop that keeps its database open, takes an order for each line it reads, and answers with all orders. */
const SHOP = `
import sqlite3, sys
shop = sqlite3.connect('shop.db', isolation_level=None)
for order in sys.stdin:
  if order.strip(): shop.execute('INSERT INTO orders VALUES (?)', [order.strip()])
  print(','.join(row[0] for row in shop.execute('SELECT * FROM orders')), flush=True)
`;

const hasPython = existsSync('/usr/bin/python3');
/** Each of these tests starts several programs. */
vi.setConfig({ testTimeout: 90_000 });

async function openShop(mode: 'WAL' | 'DELETE') {
  const { folder } = await makePlace({ 'index.html': 'shop' });
  const sql = (text: string) =>
    execFileSync(
      '/usr/bin/python3',
      [
        '-c',
        'import sqlite3, sys; d = sqlite3.connect("shop.db"); print(d.executescript(sys.argv[1]).fetchall())',
        text,
      ],
      { cwd: folder },
    );
  sql(`PRAGMA journal_mode=${mode}; CREATE TABLE orders (name); INSERT INTO orders VALUES ('bread')`);
  const shop = spawn('/usr/bin/python3', ['-u', '-c', SHOP], { cwd: folder });
  onTestFinished(() => void shop.kill());
  async function order(name = '') {
    shop.stdin.write(`${name}\n`);
    const [said] = await once(shop.stdout, 'data');
    return String(said).trim();
  }
  async function takePoint() {
    return ((await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable()).id;
  }
  return { folder, sql, shop, order, takePoint };
}

test.runIf(hasPython).each(['WAL', 'DELETE'] as const)(
  'a database in use (%s) comes back below its program, which goes on',
  async (mode) => {
    const { folder, sql, shop, order, takePoint } = await openShop(mode);
    await order('rolls');
    const id = await takePoint();
    expect(await points.preview(id)).toMatchObject({ files: [] });
    sql(`DELETE FROM orders; CREATE TABLE junk (x)`);
    chmodSync(`${folder}/shop.db`, 0o666);
    expect(await order()).toBe('');

    expect(await points.preview(id)).toMatchObject({ files: [{ rel: 'shop.db', does: 'replace' }] });
    expect(await points.restore(id)).toMatchObject({ ok: true, came_back: 1, failed: [] });
    expect(await order()).toBe('bread,rolls');
    expect(await points.preview(id)).toMatchObject({ files: [] });
    expect(await order('cake')).toBe('bread,rolls,cake');

    const { undo_point = '' } = (await points.restore(id)) as { undo_point?: string };
    expect(await order()).toBe('bread,rolls');
    await points.restore(undo_point);
    expect(await order()).toBe('bread,rolls,cake');
    shop.stdin.end();
    await once(shop, 'close');
    expect(String(sql('SELECT 1'))).toBeTruthy();
    const check = `import sqlite3; d = sqlite3.connect('shop.db'); print(d.execute('PRAGMA integrity_check').fetchall(), d.execute('SELECT * FROM orders').fetchall())`;
    expect(String(execFileSync('/usr/bin/python3', ['-c', check], { cwd: folder })).trim()).toBe(
      `[('ok',)] [('bread',), ('rolls',), ('cake',)]`,
    );
    expect(await points.preview(undo_point)).toMatchObject({ files: [] });
    // damages the database's file, but the orders in it are still the same
    appendFileSync(`${folder}/shop.db`, 'no page');
    expect(await points.preview(undo_point)).toMatchObject({ files: [{ rel: 'shop.db' }] });
  },
);

test.runIf(hasPython)('old orders come back although a new one comes in before the click', async () => {
  const { sql, order, takePoint } = await openShop('WAL');
  const id = await takePoint();
  sql('DELETE FROM orders');
  await order('rolls');
  const plan = await points.preview(id);
  expect(plan).toMatchObject({ files: [{ rel: 'shop.db', yours: 'yes' }] });
  await order('cake');
  const result = await points.restore(id, plan.ok ? plan.files : []);
  expect(result).toMatchObject({ ok: true, came_back: 1, changed: [] });
  expect(await order()).toBe('bread');
  await points.restore(('undo_point' in result && result.undo_point) || '');
  expect(await order()).toBe('rolls,cake');
});

test.runIf(hasPython)(
  'an order that comes in before the click stays if the question had only an agent’s change',
  async () => {
    const { folder, sql, order } = await openShop('DELETE');
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    sql('DELETE FROM orders');
    await end?.();
    const [point] = await points.list();
    const plan = await points.preview(point!.id);
    const files = plan.ok ? plan.files : [];
    expect(files).toEqual([{ rel: 'shop.db', does: 'replace', seen: expect.any(String) }]);
    await order('rolls');
    expect(await points.restore(point!.id, files)).toMatchObject({ came_back: 0, changed: ['shop.db'] });
    expect(await order()).toBe('rolls');
  },
);

test.runIf(hasPython).each(['WAL', 'DELETE'] as const)(
  'an order that a shop saves while the restore waits for its database (%s) stays',
  async (mode) => {
    const { folder, order, takePoint } = await openShop(mode);
    const saved = savedCopy(await takePoint(), 'shop.db');
    const path = join(folder, 'shop.db');
    const version = versionOfDatabase(path);
    await order('rolls');
    await withScratch(async (scratch) => {
      await expect(restoreInUse(saved, path, scratch, version)).rejects.toThrow(ChangedSince);
      expect(await order('cake')).toBe('bread,rolls,cake');
      await restoreInUse(saved, path, scratch, versionOfDatabase(path));
      expect(await order()).toBe('bread');
    });
  },
);

test.runIf(hasPython)('"Changes" shows one file, and undoes it below its program', async () => {
  const { folder, sql, order } = await openShop('WAL');
  const { id, at_ms } = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
  const end = await watchStep(
    folder,
    { owner_id: talk.owner, conversation_id: talk.conversation },
    { id, at_ms },
  );
  sql('DELETE FROM orders');
  await end();
  expect(await changes(talk)).toMatchObject({
    files: [{ name: 'shop.db', status: 'changed', binary: true }],
  });
  expect(await undo(talk, `${folder}/shop.db`, { force: true })).toMatchObject({ ok: true });
  expect(await order()).toBe('bread');
  expect(await changes(talk)).toMatchObject({ files: [] });
});

test.runIf(hasPython)('one that an agent deletes without its journal is listed and comes back', async () => {
  const { folder, sql, shop } = await openShop('DELETE');
  shop.kill();
  await once(shop, 'close');
  const begin = () => beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  await (
    await begin()
  )?.();
  sql(`PRAGMA journal_mode=PERSIST; INSERT INTO orders VALUES ('rolls')`); // leaves the journal there
  await pause(50);
  const end = await begin();
  rmSync(`${folder}/shop.db`);
  await end?.();
  expect(await changes(talk)).toMatchObject({ files: [{ name: 'shop.db', status: 'deleted' }] });
  expect(await undo(talk, `${folder}/shop.db`)).toMatchObject({ ok: true });
  expect(await changes(talk)).toMatchObject({ files: [] });
});

test.runIf(hasPython)('one that was replaced below its program has to be closed there first', async () => {
  const { folder, order, shop, takePoint } = await openShop('WAL');
  await order('rolls');
  const id = await takePoint();
  const before = readFolder(folder)['shop.db-wal'];
  execFileSync('/bin/sh', ['-c', 'cp shop.db copy; rm shop.db*; mv copy shop.db'], { cwd: folder });
  const in_use = { programs: ['python3'], names: ['shop.db'], count: 1 };
  const preview = await points.preview(id);
  const files = preview.ok ? preview.files : [];
  expect(await points.restore(id, files)).toEqual({ ok: false, reason: 'in_use', in_use });

  shop.kill();
  await once(shop, 'close');
  expect(await points.restore(id, files)).toMatchObject({ ok: true });
  expect(readFolder(folder)['shop.db-wal']).toBe(before);
});

/** Starts a program, not a child of this process, that keeps a file open for writing. Returns a function to end it. */
async function writeAside(file: string) {
  const pid = startAside(`exec sleep 60 >>'${file}'`, '/');
  // waits until the shell, which first opens the file, has become `sleep`
  await expect.poll(() => readFileSync(`/proc/${pid}/comm`, 'utf8')).toBe('sleep\n');
  return () => void process.kill(pid);
}

test.runIf(process.platform === 'linux')(
  'a program goes on with what an agent had renamed; if it has written there, it has to be closed first',
  async () => {
    const saved = { 'data/orders': 'bread\n' };
    const { folder } = await makePlace(saved);
    const point = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
    const { id } = point;
    const { ino } = statSync(`${folder}/data/orders`);
    const end = await writeAside(`${folder}/data/orders`);
    const who = { owner_id: talk.owner, conversation_id: talk.conversation };
    async function rename() {
      const endStep = await watchStep(folder, who, point, () => pause(50)); // as if another restore point were taken
      renameSync(`${folder}/data`, `${folder}/old data`);
      await endStep();
    }
    for (const way of ['undo', 'restore']) {
      await rename();
      const takeBack = () => (way === 'undo' ? undo(talk, `${folder}/data/orders`) : points.restore(id));
      await expect.poll(async () => (await takeBack()).ok, { timeout: 5000 }).toBe(true);
      expect([readFolder(folder), statSync(`${folder}/data/orders`).ino]).toEqual([saved, ino]);
    }

    await rename();
    appendFileSync(`${folder}/old data/orders`, 'milk\n');
    const in_use = { programs: ['sleep'], names: ['data/orders'], count: 1 };
    const preview = await points.preview(id);
    expect(preview).toMatchObject({ in_use });
    const files = preview.ok
      ? preview.files.map((file) => ({ ...file, ...(file.yours && { keep: true as const }) }))
      : [];
    expect(await points.restore(id, files)).toEqual({ ok: false, reason: 'in_use', in_use });
    expect(readFolder(folder)).toEqual({ 'old data/orders': 'bread\nmilk\n' });
    end();
    await expect.poll(() => points.restore(id), { timeout: 5000 }).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ 'data/orders': 'bread\nmilk\n' });

    fillFolder(folder, saved);
    const { id: later } = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
    await rename();
    await writeAside(`${folder}/old data/orders`); // this program wouldn't find the file under its old name
    const named = { in_use: { names: ['old data/orders'] } };
    await expect.poll(() => points.preview(later), { timeout: 5000 }).toMatchObject(named);
  },
);

test
  .runIf(process.platform === 'linux')
  .each([
    [['printf ruined > orders', 'rm orders']],
    [['mkdir sold; mv orders sold; printf ruined > sold/orders']],
  ])('a file that a program only has open comes back as it was before %j', async (commands) => {
  const { folder } = await makePlace({ orders: 'bread' });
  const close = await writeAside(`${folder}/orders`);
  for (const command of commands) {
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('/bin/sh', ['-c', command], { cwd: folder });
    await end?.();
  }
  close();
  const [point] = await points.list();
  await expect.poll(() => points.restore(point!.id), { timeout: 5000 }).toMatchObject({ ok: true });
  expect(readFolder(folder)['orders']).toBe('bread');
});

test.runIf(process.platform === 'linux')(
  'what a program saves last while the app still looks at what an agent has deleted comes back too',
  async () => {
    const { folder, at } = await makePlace({ orders: 'bread' });
    const shop = `exec 3>> orders; trap 'printf ", rolls" >&3; exit' USR1; while true; do sleep .01; done`;
    const pid = startAside(shop, folder);
    await expect.poll(() => existsSync(`/proc/${pid}/fd/3`)).toBe(true);
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    rmSync(at('orders'));
    const ending = end?.();
    await pause(30);
    process.kill(pid, 'SIGUSR1');
    await ending;
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    const [point] = await points.list();
    expect(await points.restore(point!.id)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ orders: 'bread, rolls' });
  },
);

test.runIf(hasPython)('a private copy’s database is brought as soon as its program is closed', async () => {
  const { shop, order } = await openShop('WAL');
  await order('rolls');
  const { path } = await openCopy(talk);
  const index = `import sqlite3; sqlite3.connect('shop.db').execute('CREATE INDEX i ON orders (name)')`;
  execFileSync('/usr/bin/python3', ['-c', index], { cwd: path });
  const in_use = { names: ['shop.db'] };
  for (const both of [[], []]) expect(await bringBack(talk)).toMatchObject({ done: [], both, in_use });
  shop.stdin.end();
  await once(shop, 'close');
  expect(await bringBack(talk)).toMatchObject({ done: ['shop.db'], failed: [] });
});

test.runIf(hasPython)('a private copy brings a database back with its journal, or not at all', async () => {
  const { folder, shop, order } = await openShop('WAL');
  await order('rolls');
  const { path } = await openCopy(talk);
  const inCopy = (text: string) =>
    execFileSync(
      '/usr/bin/python3',
      ['-c', `import sqlite3; print(sqlite3.connect('shop.db').executescript('${text}').fetchall())`],
      { cwd: path },
    );
  inCopy('SELECT * FROM orders'); // this moves rows from the journal into the database's file, but changes none
  expect(await copyState(talk)).toMatchObject({ bring: [], remove: [], both: [] });
  inCopy('CREATE TABLE prices (x)');
  expect(await copyState(talk)).toMatchObject({ bring: ['shop.db'], remove: [], both: [] });
  expect(await bringBack(talk)).toMatchObject({ done: [], in_use: { names: ['shop.db'] } });
  expect(await order('cake')).toBe('bread,rolls,cake');

  shop.kill('SIGKILL'); // a killed program leaves its journal
  await once(shop, 'close');
  expect(await bringBack(talk, { take: ['shop.db'] })).toMatchObject({ done: ['shop.db'], failed: [] });
  const [row] = await log.list();
  const read = `import sqlite3; d = sqlite3.connect('shop.db'); print(d.execute('PRAGMA integrity_check').fetchone()[0], d.execute('SELECT count(*) FROM orders').fetchone()[0])`;
  const now = () => String(execFileSync('/usr/bin/python3', ['-c', read], { cwd: folder })).trim();
  expect(now()).toBe('ok 2');
  expect(await log.undo(row!.id, { force: true })).toMatchObject({ ok: true });
  expect(now()).toBe('ok 3'); // "cake" was only in the journal
});

/** A folder on another disk than the app's data. */
async function placeOnOtherDisk() {
  const folder = mkdtempSync('/dev/shm/shop ');
  onTestFinished(() => rmSync(folder, { recursive: true }));
  await makePlace();
  await choose(talk, folder);
  return { folder, at: (name: string) => join(folder, name) };
}

const hasOtherDisk = existsSync('/dev/shm') && statSync('/dev/shm').dev !== statSync(tmpdir()).dev;

/**
 * Starts a shop that isn't a child of this process, and returns its id. On SIGUSR1 it takes an order for rolls. It closes
 * its database once there is a file "end".
 */
async function startShop(folder: string, mode = 'WAL', locks = 'NORMAL', more = {}): Promise<number> {
  const shop = `import os, sqlite3, signal, time
shop = sqlite3.connect('shop.db', isolation_level=None)
shop.execute('PRAGMA locking_mode=${locks}')
shop.execute('PRAGMA journal_mode=${mode}')
shop.execute('CREATE TABLE orders (name)')
take = lambda *_: (shop.execute("INSERT INTO orders VALUES ('rolls')"), open('taken', 'w').close())
shop.execute("INSERT INTO orders VALUES ('bread')")
signal.signal(signal.SIGUSR1, take)
open('open', 'w').close()
while not os.path.exists('end'): time.sleep(.05)`;
  const pid = startAside('exec /usr/bin/python3 -c "$SHOP"', folder, { ...more, SHOP: shop });
  await expect.poll(() => existsSync(`${folder}/open`)).toBe(true);
  return pid;
}

function ordersIn(folder: string, name = 'shop.db'): string {
  const read =
    'import sqlite3, sys; print(*[row[0] for row in sqlite3.connect(sys.argv[1]).execute("SELECT * FROM orders")])';
  return execFileSync('/usr/bin/python3', ['-c', read, name], { cwd: folder, encoding: 'utf8' }).trim();
}

test.runIf(hasPython && process.platform === 'linux')(
  'the owner is told to open a restored database anew in a program that may have kept its rows',
  async () => {
    const { folder } = await makePlace({});
    await startShop(folder);
    const point = await points.before({ folder, reason: 'run_command' });
    const empty = `import sqlite3; sqlite3.connect('shop.db').executescript('DELETE FROM orders')`;
    execFileSync('/usr/bin/python3', ['-c', empty], { cwd: folder });
    const open_anew = { programs: ['python3'], names: ['shop.db'], count: 1 };
    expect(await points.restore(point!.id)).toMatchObject({ ok: true, came_back: 1, open_anew });
  },
);

/** Takes orders as fast as it can, doesn't wait for locks, and says in the end how many orders have failed. */
const BUSY_SHOP = `
import select, sqlite3, sys
shop = sqlite3.connect('shop.db', timeout=0, isolation_level=None)
shop.execute('PRAGMA journal_mode=WAL')
shop.execute('CREATE TABLE orders (number)')
shop.execute('CREATE TABLE pictures (picture)')
for _ in range(20): shop.execute('INSERT INTO pictures VALUES (randomblob(1000000))')
print('open', flush=True)
taken = failed = 0
while not select.select([sys.stdin], [], [], .002)[0]:
  try:
    shop.execute('INSERT INTO orders VALUES (?)', [taken + 1])
    taken += 1
  except sqlite3.OperationalError: failed += 1
shop.close()
print(failed, flush=True)`;

test.runIf(hasPython)(
  'a busy shop loses no order while restore points are taken, and these hold it whole',
  async () => {
    const { folder } = await makePlace({});
    const shop = spawn('/usr/bin/python3', ['-c', BUSY_SHOP], { cwd: folder });
    onTestFinished(() => void shop.kill());
    await once(shop.stdout, 'data');
    const request = { folder, reason: 'run_command', again: true as const };
    for (let count = 0; count < 3; count++) await points.before(request);
    const lastOrder = () => statSync(`${folder}/shop.db-wal`).mtimeMs;
    const before = lastOrder();
    await expect.poll(lastOrder).toBeGreaterThan(before); // the newest point lacks this order
    shop.stdin.end();
    expect(String(await once(shop.stdout, 'data')).trim()).toBe('0');
    const [point] = await points.list();
    expect(await points.restore(point!.id)).toMatchObject({ ok: true, came_back: 1 });
    const numbers = ordersIn(folder).split(' ').map(Number);
    expect(numbers.length).toBeGreaterThan(10);
    expect(numbers).toEqual(numbers.map((_, at) => at + 1));
  },
);

test.runIf(hasPython)(
  'nobody waits for the lock of a database that has ended because copying took too long',
  async () => {
    const { folder } = await openShop('DELETE');
    const work = async (isHeld: () => boolean) => {
      const wasHeld = isHeld();
      for (const { pid } of processesOn(Buffer.from(folder).toString('hex'))) process.kill(pid, 'SIGKILL');
      await expect.poll(isHeld).toBe(false);
      return wasHeld;
    };
    expect(await whileHeld(`${folder}/shop.db`, work)).toBe(true);
  },
);

test('undoing a restore brings back an encrypted database, which looks like any other file, without its journal', async () => {
  const page = (letter: string) => letter.repeat(4096);
  const { folder } = await makePlace({ safe: page('a'), 'safe-wal': 'new rows' });
  const { id } = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
  rmSync(`${folder}/safe-wal`);
  fillFolder(folder, { safe: page('b') });
  const restoreAll = async (pointId: string) => {
    const plan = await points.preview(pointId);
    const files = plan.ok ? plan.files.map(({ rel, seen }) => ({ rel, seen })) : [];
    return (await points.restore(pointId, files)) as RestoreResult;
  };
  const { undo_point = '' } = await restoreAll(id);
  expect(readFolder(folder)).toEqual({ safe: page('a'), 'safe-wal': 'new rows' });
  expect(await restoreAll(undo_point)).toMatchObject({ ok: true, changed: [] });
  expect(readFolder(folder)).toEqual({ safe: page('b') });
});

test.runIf(hasPython)(
  'a deleted database comes back without the journal that its programs had closed before they began a new one',
  async () => {
    const { folder } = await makePlace({});
    const pid = await startShop(folder);
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    fillFolder(folder, { end: '' });
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    const order = 'import sqlite3; sqlite3.connect("shop.db").executescript("INSERT INTO orders VALUES (1)")';
    for (let count = 0; count < 3; count++) execFileSync('/usr/bin/python3', ['-c', order], { cwd: folder });
    execFileSync('/bin/sh', ['-c', 'rm shop.db*'], { cwd: folder });
    await end?.();
    const [point] = await points.list();
    expect(await points.restore(point!.id)).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread 1 1 1');
  },
);

test.runIf(hasPython)(
  'a database into which its program has written is restored at the first click',
  async () => {
    const { folder, at } = await makePlace({});
    const pid = await startShop(folder);
    const { id } = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(at('taken'))).toBe(true);
    const plan = await points.preview(id);
    const files = plan.ok ? plan.files : [];
    expect(await points.restore(id, files)).toMatchObject({ ok: true, changed: [] });
    expect(ordersIn(folder)).toBe('bread');
  },
);

test.runIf(hasPython && process.platform === 'linux').each([
  ['cp shop.db new; echo x >> new; mv new shop.db', 'shop.db'],
  ['rm shop.db', 'shop.db'],
  ['rm shop.db; (exec 9> shop.db; exec sleep 9) >&- 2>&- &', 'shop.db'], // another program goes on with a new file
  ['mkdir old; mv shop.db old', 'old/shop.db'],
  ['mkdir old; mv shop.db* old', '', 'WAL'],
  ['mkdir old; mv shop.db old', 'old/shop.db', 'WAL'],
  ['sed -i s/colour/color/ page shop.db', ''],
])(
  'an agent learns which programs its command has cut off from their files: %s (%s)',
  async (command, cutOff, mode = 'DELETE') => {
    const { folder, at } = await makePlace({ page: 'our colour' });
    await startShop(folder, mode);
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('/bin/sh', ['-c', command], { cwd: folder });
    const programs = cutOff ? [[at(cutOff), ['python3']]] : [];
    expect([...(await cutOffPrograms(origin))]).toEqual(programs);
    await end?.();
  },
);

test.runIf(process.platform === 'linux')(
  'an agent learns which program has a document open that its command has changed or moved',
  async () => {
    const { folder, at } = await makePlace({
      wages: '100',
      '.~lock.wages#': '',
      list: 'rye',
      'books.LCK': '',
      books: '1',
    });
    startAside('exec sleep 60 3<> wages 4<> list 5<> books.LCK', folder);
    const learned = async (command: string) => {
      const end = await beforeStep(folder, origin, {
        kind: 'run_command',
        agent_id: 'maya',
        place: [folder],
      });
      execFileSync('/bin/sh', ['-c', command], { cwd: folder });
      return Object.fromEntries(await cutOffPrograms(origin).finally(end));
    };
    expect(await learned('cat wages')).toEqual({});
    expect(await learned('echo 2000 > wages; echo 20 >> books; echo oat >> list')).toEqual({
      [at('wages')]: ['sleep'],
      [at('books')]: ['sleep'],
    });
    expect(await learned('for a in wages books list; do mv $a "2026 $a"; done')).toEqual({
      [at('2026 wages')]: ['sleep'],
      [at('books')]: ['sleep'],
    });
  },
);

test.runIf(process.platform === 'linux')(
  'an agent learns which web server no longer finds its pages, since it has moved their folder',
  async () => {
    const { folder, at } = await makePlace({ 'site/index.html': 'Hello', 'other/a': '' });
    startAside('exec sh -c "while sleep .1; do cat $0/index.html; done" "$PWD"', at('site'));
    startAside('exec sh -c "while sleep .1; do :; done" "$PWD"', at('other'));
    await pause(3100); // a program that has just begun isn't seen
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('mv', ['site', 'site-2027'], { cwd: folder });
    expect([...(await cutOffPrograms(origin))]).toEqual([[at('site'), ['sh']]]);
    await end?.();
  },
);

const waysBack = [
  ['restore', 'rm shop.db*'],
  ['undo', 'rm shop.db*'],
  ['restore', 'mkdir old; mv shop.db* old'],
  ['undo', 'mkdir old; mv shop.db* old'],
  ['restore', 'sed -i s/bread/cake/ shop.db*'],
  ['restore, shop started by an agent', 'rm shop.db*'],
  ['restore, shop started by an agent', 'mkdir old; mv shop.db* old'],
  ['restore on another disk', 'rm shop.db*'],
  ['restore on another disk', 'rm shop.db-*'],
  ['restore on another disk', 'cp shop.db copy; mv copy shop.db'],
] as const;

test.runIf(hasPython).each(waysBack.filter(([way]) => hasOtherDisk || !way.includes('disk')))(
  'orders that a shop takes after an agent has cut it off from its database come back (%s after %s)',
  async (way, command) => {
    const { folder, at } = await (way.includes('disk') ? placeOnOtherDisk() : makePlace({ page: 'old' }));
    const byAgent = way.includes('by an agent') ? { [GROUP_MARK]: 'earlier' } : {};
    const pid = await startShop(folder, 'WAL', 'NORMAL', byAgent);
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('/bin/sh', ['-c', command], { cwd: folder });
    await end?.();
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(at('taken'))).toBe(true);
    const [point] = await points.list();
    const plan = await points.preview(point!.id);
    const names = [existsSync(at('old')) ? 'old/shop.db' : 'shop.db'];
    const refused = { reason: 'in_use', in_use: { names } };
    expect(await points.restore(point!.id, plan.ok ? plan.files : [])).toMatchObject(refused);
    process.kill(pid);
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);

    const result = way === 'undo' ? undo(talk, at('shop.db'), { force: true }) : points.restore(point!.id);
    expect(await result).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread rolls');
  },
);

test.runIf(hasPython && process.platform === 'linux').each([
  ['DELETE', 'EXCLUSIVE'],
  ['WAL', 'NORMAL'],
])(
  'orders come back unasked after an agent has put another database in place below the shop, not the journal (%s)',
  async (mode, locks) => {
    const { folder, at } = await makePlace({ page: 'old' });
    const pid = await startShop(folder, mode, locks);
    const runs = async (command: string) => {
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder] };
      const end = await beforeStep(folder, origin, request);
      execFileSync('/bin/sh', ['-c', command], { cwd: folder });
      await end?.();
    };
    const make = `import sqlite3; sqlite3.connect("new").executescript("CREATE TABLE orders (name); CREATE TABLE x (y)")`;
    await runs(`/usr/bin/python3 -c '${make}'; mv new shop.db`);
    const byAgent = readFileSync(at('shop.db'));
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(at('taken'))).toBe(true);
    await runs('echo new > page');
    expect(readFileSync(at('shop.db')).equals(byAgent)).toBe(true); // doesn't get the rows of the old journal
    process.kill(pid);
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    expect(ordersIn(folder)).toBe('');

    const [point] = (await points.list()).reverse();
    const plan = await points.preview(point!.id);
    const files = plan.ok ? plan.files : [];
    const replaced = { rel: 'shop.db', does: 'replace', fileSet: 'shop.db', seen: expect.any(String) };
    expect(files.find(({ rel }) => rel === 'shop.db')).toEqual(replaced);
    const result = await points.restore(point!.id, files);
    expect(result).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread rolls');
    await points.restore((result as RestoreResult).undo_point!);
    expect(ordersIn(folder)).toBe('');
  },
);

const EMPTY = `/usr/bin/python3 -c 'import sqlite3; sqlite3.connect("shop.db").executescript("DELETE FROM orders")'`;

test.runIf(hasPython && process.platform === 'linux').each([
  ['in the same command', [`${EMPTY}; rm shop.db*`], 'bread', 'rolls'],
  ['in another one', [EMPTY, 'rm shop.db*'], 'bread', 'rolls'],
  ['with a new one in between', ['order', EMPTY, 'order', 'rm shop.db*'], 'bread rolls', 'rolls rolls'],
])(
  'orders that an agent has deleted before their database, %s, come back beside the shop’s later ones',
  async (_, commands, saved, later) => {
    const { folder, at } = await makePlace({});
    const pid = await startShop(folder);
    async function order() {
      rmSync(at('taken'), { force: true });
      process.kill(pid, 'SIGUSR1');
      await expect.poll(() => existsSync(at('taken'))).toBe(true);
    }
    for (const command of commands) {
      if (command === 'order') {
        await order();
        continue;
      }
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder] };
      const end = await beforeStep(folder, origin, request);
      execFileSync('/bin/sh', ['-c', command], { cwd: folder });
      await end?.();
    }
    await order();
    process.kill(pid);
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    const [point] = (await points.list()).reverse();
    const plan = await points.preview(point!.id);
    expect(await points.restore(point!.id, plan.ok ? plan.files : [])).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe(saved);
    expect(ordersIn(folder, 'shop (2).db')).toBe(later);
  },
);

test.runIf(process.platform === 'linux')(
  'what a till adds to a replaced list comes back beside the new one with which the owner has gone on',
  async () => {
    const { folder, at } = await makePlace({ orders: 'bread\n' });
    const till = `exec 9>> orders; touch ../open; until [ -e ../go ]; do sleep .05; done; echo rolls >&9; touch ../done`;
    startAside(till, folder);
    await expect.poll(() => existsSync(at('../open'))).toBe(true);
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('/bin/sh', ['-c', 'sed -i s/bread/rye/ orders'], { cwd: folder });
    await end?.();
    fillFolder(at('..'), { go: '' });
    await expect.poll(() => existsSync(at('../done'))).toBe(true);
    appendFileSync(at('orders'), 'cake\n');
    const [point] = await points.list();
    const plan = await points.preview(point!.id);
    const files = plan.ok ? plan.files : [];
    const agreed = files.map(({ yours, ...file }) => ({ ...file, ...(yours && { keep: true as const }) }));
    expect(await points.restore(point!.id, agreed)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ orders: 'rye\ncake\n', 'orders (2)': 'bread\nrolls\n' });
  },
);

test.runIf(process.platform === 'linux')(
  'a list that an agent shortened before a till went on with it is offered beside the newer one',
  async () => {
    const { folder, at } = await makePlace({ orders: 'bread\nrolls\n' });
    const till = `exec 9>> orders; touch ../open; for n in 1 2; do until [ -e ../go$n ]; do sleep .05; done; seq -f 'order %.0f' 5 >&9; touch ../done$n; done`;
    startAside(till, folder);
    await expect.poll(() => existsSync(at('../open'))).toBe(true);
    for (const [index, command] of ['echo bread > orders', 'sed -i s/bread/rye/ orders'].entries()) {
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder] };
      const end = await beforeStep(folder, origin, request);
      execFileSync('/bin/sh', ['-c', command], { cwd: folder });
      await end?.();
      fillFolder(at('..'), { [`go${index + 1}`]: '' });
      await expect.poll(() => existsSync(at(`../done${index + 1}`))).toBe(true);
    }
    const plan = await points.preview((await points.list()).at(-1)!.id);
    const offered = { rel: 'orders (2)', isNeeded: true };
    expect(plan).toMatchObject({ files: [{ rel: 'orders' }, offered] });
  },
);

test.runIf(hasPython && process.platform === 'linux')(
  'a database that an agent deletes while a shop takes orders comes back unasked',
  async () => {
    const { folder, at } = await makePlace({});
    const pid = await startShop(folder, 'DELETE');
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(at('taken'))).toBe(true);
    rmSync(at('shop.db'));
    await pause(MOMENT_MS);
    await end?.();
    const [point] = await points.list();
    const plan = await points.preview(point!.id);
    const files = plan.ok ? plan.files : [];
    expect(files.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual(['shop.db undefined', 'taken maybe']);
  },
);

test.runIf(hasPython && process.platform === 'linux')(
  'an order comes back that a shop takes while the app records that an agent has replaced its database',
  async () => {
    const { folder, at } = await makePlace({});
    const pid = await startShop(folder, 'WAL');
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync(
      '/usr/bin/python3',
      ['-c', `import sqlite3; sqlite3.connect('shop.db').execute("VACUUM INTO 'new'")`],
      { cwd: folder },
    );
    execFileSync('/bin/sh', ['-c', 'rm shop.db*; mv new shop.db'], { cwd: folder });
    vi.mocked(writersOfDeleted).mockImplementationOnce(async () => {
      process.kill(pid, 'SIGUSR1');
      await expect.poll(() => existsSync(at('taken'))).toBe(true);
      return new Map(); // the shop had written nothing when the app looked
    });
    await end?.();
    expect(existsSync(at('taken'))).toBe(true);
    process.kill(pid);
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    const [point] = await points.list();
    expect(await points.restore(point!.id)).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread rolls');
  },
);

test.runIf(hasPython && process.platform === 'linux').each([
  ['open', 'DELETE'],
  ['open', 'WAL'],
  ['closed', 'DELETE'],
])(
  'a database too large for a restore point comes back if an agent deletes it, and isn’t called lost (%s, %s)',
  async (state, mode) => {
    const { folder, at } = await makePlace({ page: 'old' });
    const pid = await startShop(folder, mode);
    truncateSync(at('shop.db'), 300 * 1024 ** 2);
    const close = async () => {
      process.kill(pid);
      await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    };
    if (state === 'closed') await close();
    const begin = () =>
      beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    await (
      await begin()
    )?.();
    const [first] = await points.list();
    expect(await points.preview(first!.id)).not.toHaveProperty('lost'); // nobody has changed it
    const beganAt = Date.now();
    const end = await begin();
    execFileSync('/bin/sh', ['-c', 'rm shop.db*'], { cwd: folder });
    expect((await lackedByPoints(beganAt))(at('shop.db'))).toBe(false);
    await catchUp();
    expect((await lackedByPoints(beganAt))(at('shop.db'))).toBe(false);
    await end?.();
    if (state === 'open') await close();
    const [point] = await points.list();
    const plan = await points.preview(point!.id);
    expect(plan).toMatchObject({ ok: true, files: [{ rel: 'shop.db', does: 'recreate' }] });
    expect(plan).not.toHaveProperty('lost');
    expect(await points.restore(point!.id, plan.ok ? plan.files : [])).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread');
  },
);

test.runIf(hasPython && process.platform === 'linux').each([
  ['sed -i s/colour/color/ *', 'WAL'],
  ['cp shop.db copy; mv copy shop.db', 'DELETE'],
  ['rm shop.db-wal shop.db-shm', 'WAL'],
])('a shop stays connected to its database after an agent’s %j (%s)', async (command, mode) => {
  const { folder, at } = await makePlace({ page: 'color' });
  const pid = await startShop(folder, mode);
  for (let count = 0; count < 2; count++) {
    const end = await beforeStep(folder, origin, {
      kind: 'run_command',
      agent_id: 'maya',
      place: [folder],
    });
    execFileSync('/bin/sh', ['-c', command], { cwd: folder });
    await end?.();
  }
  expect(await changes(talk)).toMatchObject({ files: [] });
  process.kill(pid, 'SIGUSR1');
  await expect.poll(() => existsSync(at('taken'))).toBe(true);
  process.kill(pid, 'SIGKILL');
  await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
  expect(ordersIn(folder)).toBe('bread rolls');
});

test.runIf(hasPython && process.platform === 'linux')(
  'a database that its owner has gone on with where an agent had moved it comes back with the latest orders',
  async () => {
    const { folder } = await makePlace({ page: 'old' });
    const pid = await startShop(folder);
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('/bin/sh', ['-c', 'mkdir old; mv shop.db* old'], { cwd: folder });
    await end?.();
    process.kill(pid);
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    for (const order of ['rolls', 'cake']) {
      const add = `import sqlite3; sqlite3.connect('old/shop.db').executescript("INSERT INTO orders VALUES ('${order}')")`;
      execFileSync('/usr/bin/python3', ['-c', add], { cwd: folder });
      await pause(20);
    }
    const [point] = await points.list();
    expect(await points.restore(point!.id)).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread rolls cake');
  },
);

const MOVE = 'mkdir old; mv shop.db* old';
const BEGIN_ANEW = `/usr/bin/python3 -c 'import sqlite3; sqlite3.connect("shop.db").executescript("CREATE TABLE orders (name)")'`;

test.runIf(hasPython && process.platform === 'linux').each([
  ['before another move', [MOVE, 'mkdir older; mv old/* older']],
  ['after a copy had taken its place', ['cp shop.db x; rm shop.db; mv x shop.db', MOVE]],
  ['and then deleted', [MOVE, 'rm -r old']],
  ['to make a new one', [`${MOVE}; ${BEGIN_ANEW}`]],
])(
  'a database that an agent has moved while a shop uses it, %s, comes back with the latest orders',
  async (_, commands) => {
    const { folder, at } = await makePlace({ page: 'old' });
    const pid = await startShop(folder);
    for (const command of commands) {
      const end = await beforeStep(folder, origin, {
        kind: 'run_command',
        agent_id: 'maya',
        place: [folder],
      });
      execFileSync('/bin/sh', ['-c', command], { cwd: folder });
      await end?.();
    }
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(at('taken'))).toBe(true);
    process.kill(pid, 'SIGKILL');
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    const point = (await points.list()).at(-1);
    expect(await points.restore(point!.id)).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread rolls');
    expect(Object.keys(readFolder(folder))).toEqual(['open', 'page', 'shop.db']);
  },
);

test.runIf(hasPython && process.platform === 'linux')(
  'a restore point holds a database that an agent has copied over one in use, without rows of the old one',
  async () => {
    const { folder } = await makePlace({ page: 'old' });
    const pid = await startShop(folder);
    const make = 'CREATE TABLE orders (name); INSERT INTO orders VALUES (5)';
    const command = `/usr/bin/python3 -c 'import sqlite3; sqlite3.connect("new").executescript("${make}")'; cp new shop.db`;
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('/bin/sh', ['-c', command], { cwd: folder });
    await end?.();
    const point = await points.before({ folder, reason: 'run_command' });
    process.kill(pid, 'SIGKILL');
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    rmSync(`${folder}/shop.db`);
    expect(await points.restore(point!.id)).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('5');
  },
);

test.runIf(hasPython && process.platform === 'linux').each([
  ['open', 'mv', ['rolls', 'cake']],
  ['closed', 'mv', ['rolls', 'cake']],
  ['closed', 'cp', []],
])(
  'settings stay if they lead to a database outside the folder with new orders (%s, %s, %j)',
  async (state, command, orders) => {
    const before = { 'shop.ini': 'orders=shop.db', 'shop.rb': `open 'shop.db'` };
    const page = 'old page about ../Übrige Daten/shop.db';
    const { computer, folder } = await makePlace({ ...before, page });
    const pid = await startShop(folder);
    async function close() {
      process.kill(pid);
      await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    }
    if (state === 'closed') await close();
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    const data = computer.at('Übrige Daten');
    const move = 'mkdir "$1"; $2 shop.db* "$1"; ln -s "$1/shop.db" current';
    execFileSync('/bin/sh', ['-c', move, 'sh', data, command], { cwd: folder });
    const leading = {
      'place.env': `ORDERS=sqlite:///${data}/shop.db`,
      'shop.ini': 'orders=../Übrige Daten/shop.db',
      'shop.php': `$orders = __DIR__ . '/../Übrige Daten';`,
      'shop.py': `orders = shop.parent / 'Übrige Daten' / 'shop.db'`,
      'shop.rb': `load 'place.env'`,
    };
    fillFolder(folder, { ...leading, page: page.replace('old', 'new') });
    await end?.();
    if (state === 'open') await close();
    for (const order of orders) {
      const add = `import sqlite3; sqlite3.connect('shop.db').executescript("INSERT INTO orders VALUES ('${order}')")`;
      execFileSync('/usr/bin/python3', ['-c', add], { cwd: data });
      await pause(20);
    }
    const [point] = await points.list();
    const plan = await points.preview(point!.id);
    const files = plan.ok ? plan.files : [];
    const asked = files.flatMap(({ rel, isNeeded }) => (isNeeded ? rel : []));
    expect(asked).toEqual(orders.length ? ['current', ...Object.keys(leading)] : []);
    const unasked = files.filter(({ isNeeded }) => !isNeeded);
    expect(await points.restore(point!.id, unasked)).toMatchObject({ ok: true, failed: [] });
    expect(readFolder(folder)).toMatchObject({ page, ...(orders.length ? leading : before) });
    expect(ordersIn(data)).toBe(['bread', ...orders].join(' '));
  },
);

const MOVE_AND_CHANGE = ['mkdir old; mv shop.db* old', `/usr/bin/python3 -c "$1"`];

test.runIf(hasPython && hasOtherDisk).each([
  ['another disk', MOVE_AND_CHANGE],
  ['this disk', MOVE_AND_CHANGE],
  ['this disk', [MOVE_AND_CHANGE.join('; ')]],
])(
  'a database in use on %s comes back as it was before an agent moved and then changed it (%j)',
  async (disk, commands) => {
    const { folder, at } = await (disk === 'this disk' ? makePlace({ page: 'old' }) : placeOnOtherDisk());
    const pid = await startShop(folder);
    const change = `import sqlite3; sqlite3.connect('old/shop.db').executescript("UPDATE orders SET name = 'cake'")`;
    for (const command of commands) {
      const end = await beforeStep(folder, origin, {
        kind: 'run_command',
        agent_id: 'maya',
        place: [folder],
      });
      execFileSync('/bin/sh', ['-c', command, 'sh', change], { cwd: folder });
      await end?.();
    }
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(at('taken'))).toBe(true);
    process.kill(pid, 'SIGKILL');
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    expect(await undo(talk, at('shop.db'), { force: true })).toMatchObject({ ok: true });
    expect(ordersIn(folder)).toBe('bread');
  },
);

test.runIf(hasOtherDisk).each([
  [5000, ['film recreate']],
  [7000, 'not_covered'],
])(
  'a film of %i bytes that an agent deletes on another disk below its program is kept if there is room (%j)',
  async (size, back) => {
    const { folder, at } = await placeOnOtherDisk();
    fillFolder(folder, { film: 'f'.repeat(size) });
    await writeAside(at('film'));
    vi.mocked(statfs).mockResolvedValue({ bavail: 12_000, bsize: 1 } as StatsFs);
    onTestFinished(() => void vi.mocked(statfs).mockReset());
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    rmSync(at('film'));
    await end?.();
    const [point] = await points.list();
    const plan = await points.preview(point!.id);
    expect(plan.ok ? plan.files.map(({ rel, does }) => `${rel} ${does}`) : plan.reason).toEqual(back);
    expect(plan).not.toHaveProperty('lost');
  },
);

test.runIf(hasOtherDisk)('an external disk can be removed after a download to it has ended', async () => {
  const { folder } = await placeOnOtherDisk();
  const download = `exec 3> film.part; trap 'mv film.part film; exit' USR1; while true; do sleep .05; done`;
  const pid = startAside(download, folder);
  await expect.poll(() => existsSync(`/proc/${pid}/fd/3`)).toBe(true);
  const openThere = () =>
    readdirSync('/proc/self/fd').filter((name) => {
      const path = `/proc/self/fd/${name}`;
      return existsSync(path) && readlinkSync(path).startsWith(folder);
    });
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  expect(openThere()).toHaveLength(1); // an agent could delete the file
  process.kill(pid, 'SIGUSR1');
  await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
  await end?.();
  expect(openThere()).toEqual([]);
});

/** Starts a program that isn't a child of this process. On SIGUSR1 it adds "rolls" to both files and ends. */
async function openBoth(folder: string, first: string, second: string): Promise<number> {
  const shop = `exec 3>> ${first} 4>> ${second}; trap 'printf rolls >&3; printf rolls >&4; exit' USR1
    while true; do sleep .05; done`;
  const pid = startAside(shop, folder);
  await expect.poll(() => existsSync(`/proc/${pid}/fd/4`)).toBe(true);
  return pid;
}

test.runIf(process.platform === 'linux').each([
  ['s/colour/color/', { 'shop.duckdb': 'rows rolls', 'shop.duckdb.wal': 'bread rolls' }],
  ['s/bread/cake/', { 'shop.duckdb': 'rows ', 'shop.duckdb.wal': 'cake ' }],
])('a database of two files stays connected unless `sed -i` changes one of them: %s', async (edit, left) => {
  const { folder } = await makePlace({ 'shop.duckdb': 'rows ', 'shop.duckdb.wal': 'bread ' });
  const pid = await openBoth(folder, 'shop.duckdb', 'shop.duckdb.wal');
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  execFileSync('/bin/sh', ['-c', `sed -i ${edit} *; chmod 600 *`], { cwd: folder });
  await end?.();
  process.kill(pid, 'SIGUSR1');
  await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
  expect(readFolder(folder)).toEqual(left);
  expect(statSync(`${folder}/shop.duckdb`).mode & 0o777).toBe(0o600);
});

test.runIf(process.platform === 'linux').each([
  ['restore', { 'shop.duckdb': 'rows ', 'shop.duckdb.wal': 'bread ' }],
  ['undo', { 'shop.duckdb': 'rows ', 'shop.duckdb.wal': 'bread ' }],
  ['restore', { 'encrypted.db': 'rows ', 'encrypted.db-wal': 'bread ' }],
  [
    'restore',
    { 'shop/MANIFEST-1': 'rows ', 'shop/1.log': 'bread ', 'shop/CURRENT': 'a file that stays closed' },
  ],
])(
  'orders that a shop takes after an agent has deleted its database and journal come back together (%s, %j)',
  async (way, saved: FolderMap) => {
    const { folder, at } = await makePlace(saved);
    const [rows = '', journal = ''] = Object.keys(saved);
    const pid = await openBoth(folder, rows, journal);
    const request = { kind: 'run_command', agent_id: 'maya', place: [folder] };
    // two conversations work here at once, so it isn't certain which of them made a change
    const ends = [await beforeStep(folder, origin, request)];
    ends.push(
      await beforeStep(folder, { ...origin, conversation_id: 'another', run_id: 'another' }, request),
    );
    for (const name of Object.keys(saved)) rmSync(at(name));
    for (const end of ends) await end?.();
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);

    const [point] = (await points.list()).reverse();
    const result = way === 'undo' ? undo(talk, at(rows), { force: true }) : points.restore(point!.id);
    expect(await result).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ ...saved, [rows]: 'rows rolls', [journal]: 'bread rolls' });
  },
);

/** Writes orders through mapped memory. Linux then changes the file's time only at the first of several orders. */
const SHOP_IN_MEMORY = `
import mmap, sys
file = open('orders', 'r+b')
shop = mmap.mmap(file.fileno(), 0)
for order in sys.stdin:
  shop.seek(0)
  shop.write(order.strip().encode())
  print(flush=True)
`;

test.runIf(hasPython && process.platform === 'linux').each(['edit_file', 'run_command'])(
  'an order that a program takes through its memory after %s comes back with the deleted file',
  async (kind) => {
    const { folder, at } = await makePlace({ orders: '-----' });
    const shop = spawn('/usr/bin/python3', ['-c', SHOP_IN_MEMORY], { cwd: folder });
    async function order(name: string) {
      shop.stdin.write(`${name}\n`);
      await once(shop.stdout, 'data');
    }
    const step = (kind: string) =>
      beforeStep(folder, origin, { kind, agent_id: 'maya', place: [folder] }).then((end) => end?.());
    await order('bread');
    await step(kind);
    await order('rolls');
    shop.stdin.end();
    await once(shop, 'close');

    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    rmSync(at('orders'));
    await end?.();
    const [point] = await points.list();
    expect(await points.restore(point!.id)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ orders: 'rolls' });
  },
);

test.runIf(process.platform === 'linux').each(['gzip site.log', 'sh pack.sh'])(
  '"%s" can pack a log that a server has open, also while another command runs, and the last lines come back',
  async (command) => {
    const script = { 'pack.sh': 'gzip site.log' };
    const { folder } = await makePlace({ 'site.log': 'one\n', ...script });
    const pid = await openBoth(folder, 'site.log', 'other.log');
    const begin = (command: string) =>
      beforeStep(folder, origin, { kind: 'run_command', command, agent_id: 'maya', place: [folder] });
    const endOther = await begin('npm test');
    const end = await begin(command);
    execFileSync('/bin/sh', ['-c', command], { cwd: folder });
    await end?.();
    await endOther?.();
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
    const [point] = (await points.list()).reverse();
    const plan = await points.preview(point!.id);
    const agents = plan.ok ? plan.files.filter(({ yours }) => !yours) : [];
    expect(await points.restore(point!.id, agents)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ 'site.log': 'one\nrolls', 'other.log': 'rolls', ...script });
  },
);

/** Databases of several files: one in a folder of its own, one with its journal beside it. */
const severalFiles: { now: FolderMap; agents: FolderMap }[] = [
  {
    now: { 'db/CURRENT': '1', 'db/MANIFEST-1': 'rows' },
    agents: { 'db/CURRENT': '2', 'db/MANIFEST-2': 'ROWS' },
  },
  { now: { 'shop.duckdb': 'rows', 'shop.duckdb.wal': 'bread' }, agents: { 'shop.duckdb': 'ROWS' } },
  {
    now: { 'pending.data': 'bake bread', 'undo.data': 'bake bread' },
    agents: { 'pending.data': 'none', 'completed.data': 'bake bread' },
  },
];

test.each(severalFiles)('a database of several files changes as one: $agents', async ({ now, agents }) => {
  const { folder, at } = await makePlace(now);
  const [first = '', second = ''] = Object.keys(now);
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  rmSync(at(second));
  fillFolder(folder, agents);
  await end?.();
  expect(await undo(talk, at(first))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual(now);

  fillFolder(folder, agents);
  fillFolder(folder, { [second]: 'an order' });
  const [point] = (await points.list()).reverse();
  const preview = await points.preview(point!.id);
  expect(preview.ok && preview.files.filter(({ yours }) => !yours)).toEqual([]);

  const copy = await openCopy(talk);
  rmSync(join(copy.path, second));
  fillFolder(copy.path, { [first]: 'by Maya' });
  fillFolder(folder, { [second]: 'another order' });
  const present = readFolder(folder);
  expect(await bringBack(talk, { take: [first] })).toMatchObject({ done: [], both: [first, second].sort() });
  expect(readFolder(folder)).toEqual(present);
  expect(await bringBack(talk, { take: [first, second] })).toMatchObject({ both: [], failed: [] });
  expect(readFolder(folder)).toEqual(readFolder(copy.path));
});

test('undoing subtitles leaves alone the film of the same name', async () => {
  const saved = { 'film.idx': 'at 1', 'film.sub': 'pictures', 'film.srt': 'Hello', 'film.kdenlive': 'cut' };
  const { folder, at } = await makePlace(saved);
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  fillFolder(folder, { 'film.srt': 'by Maya' });
  await end?.();
  fillFolder(folder, { 'film.kdenlive': 'a better cut' });
  expect(await undo(talk, at('film.srt'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ ...saved, 'film.kdenlive': 'a better cut' });
});

test('an undo brings the whole database back as the owner had left it, and touches nothing else', async () => {
  const ofOwner = { 'orders.dbf': 'rows, one new', 'orders.fpt': 'notes, one new' };
  const { folder, at } = await makePlace({ 'orders.dbf': 'rows', 'orders.fpt': 'notes', page: 'old' });
  async function step(files: FolderMap) {
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    fillFolder(folder, files);
    await end?.();
  }
  const pages = { page: 'new', CURRENT: 'a name that databases use too' };
  await step(pages);
  fillFolder(folder, ofOwner);
  await step({ 'orders.dbf': 'ROWS', 'orders.fpt': 'NOTES' });
  expect(await undo(talk, at('orders.dbf'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ ...pages, ...ofOwner });
});

test.runIf(process.platform === 'linux')('a log goes on in the same file', async () => {
  const { folder } = await makePlace({ 'site.log': 'one\n' });
  const site = spawn('/bin/sh', ['-c', 'exec cat >> site.log'], { cwd: folder });
  onTestFinished(() => void site.kill());
  const log = () => readFolder(folder)['site.log'];
  site.stdin.write('two\n');
  await expect.poll(log).toBe('one\ntwo\n');
  const { id = '' } = (await points.before({ folder, reason: 'run_command' })) ?? {};
  fillFolder(folder, { 'site.log': '' });
  await points.restore(id);
  site.stdin.write('three\n');
  await expect.poll(log).toBe('one\ntwo\nthree\n');
});

test.runIf(process.platform === 'linux')(
  "orders that a program adds to a list after an agent's `sed -i` has replaced it come back, also if it had newer ones",
  async () => {
    const { folder, at } = await makePlace({ 'orders.csv': 'bread\n', page: 'old' });
    const shop = `exec 3>> orders.csv; trap 'echo rolls >&3' USR1; trap 'echo rye >&3; exit' USR2
      while true; do sleep .05; done`;
    const pid = startAside(shop, folder);
    await expect.poll(() => existsSync(`/proc/${pid}/fd/3`)).toBe(true);
    const runs = async (command: string) => {
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder] };
      const end = await beforeStep(folder, origin, request);
      execFileSync('/bin/sh', ['-c', command], { cwd: folder });
      await end?.();
    };
    await runs('echo new > page');
    process.kill(pid, 'SIGUSR1');
    await expect.poll(() => readFileSync(at('orders.csv'), 'utf8')).toBe('bread\nrolls\n');
    await runs('sed -i s/rolls/buns/ *');
    process.kill(pid, 'SIGUSR2');
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);

    const [point] = (await points.list()).reverse();
    const preview = await points.preview(point!.id);
    expect(preview.ok && preview.files.filter(({ yours }) => yours)).toEqual([]);
    expect(await points.restore(point!.id, preview.ok ? preview.files : [])).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ 'orders.csv': 'bread\nrolls\nrye\n', page: 'old' });
  },
);

test.runIf(hasPython).each(['', 'PRAGMA journal_mode=WAL'])(
  "a database that an agent moved away comes back over the empty one that the shop's program then made (%j)",
  async (opening) => {
    const { folder, sql, shop } = await openShop('DELETE');
    shop.kill();
    await once(shop, 'close');
    const runs = async (command: string) => {
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder] };
      const end = await beforeStep(folder, origin, request);
      execFileSync('/bin/sh', ['-c', command], { cwd: folder });
      await end?.();
    };
    await runs('mkdir backup; mv shop.db backup/');
    sql(opening);
    expect(existsSync(`${folder}/shop.db`)).toBe(true);
    const [point] = await points.list();
    const shown = async () => {
      const preview = await points.preview(point!.id);
      return preview.ok && preview.files.find(({ rel }) => rel === 'shop.db');
    };
    const replaced = { rel: 'shop.db', does: 'replace', seen: expect.any(String) };
    expect(await shown()).toEqual(replaced);
    await runs('echo new > shop.db');
    expect(await shown()).toEqual(replaced);
    fillFolder(folder, { 'shop.db': 'orders since' });
    expect(await shown()).toEqual({ ...replaced, yours: 'yes' });
  },
);

test.runIf(hasPython)(
  'commands and restores don’t wait for a library that keeps its database for itself',
  async () => {
    const { folder, at } = await makePlace({ page: 'old' });
    const keeps = `
import sqlite3, sys
library = sqlite3.connect('library.db', isolation_level=None)
library.execute('PRAGMA locking_mode=EXCLUSIVE')
library.execute('CREATE TABLE books (name)')
for book in sys.stdin:
  library.execute('INSERT INTO books VALUES (?)', (book,))
  print(flush=True)
`;
    const program = spawn('/usr/bin/python3', ['-c', keeps], { cwd: folder });
    onTestFinished(() => void program.kill());
    for (const page of ['new', 'newer']) {
      program.stdin.write('a book\n');
      await once(program.stdout, 'data');
      const end = await beforeStep(folder, origin, {
        kind: 'run_command',
        agent_id: 'maya',
        place: [folder],
      });
      fillFolder(folder, { page });
      await end?.();
    }
    const [point] = (await points.list()).reverse();
    expect(await points.preview(point!.id)).toMatchObject({ ok: true });
    expect(readFileSync(at('page'), 'utf8')).toBe('newer');
  },
  9000,
);

test.runIf(hasPython)('a point taken while orders pour in holds a sound database', async () => {
  const { folder, shop, takePoint } = await openShop('WAL');
  const busy = `import sqlite3, time
d = sqlite3.connect('shop.db', isolation_level=None, timeout=20)
d.execute('PRAGMA wal_autocheckpoint=20'); d.execute('CREATE INDEX names ON orders (name)')
d.execute('WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 3000) INSERT INTO orders SELECT hex(randomblob(1500)) FROM n')
print('busy', flush=True)
while True: time.sleep(.002); d.execute("UPDATE orders SET name = hex(randomblob(1500)) WHERE rowid % 400 = abs(random()) % 400")`;
  const orders = spawn('/usr/bin/python3', ['-c', busy], { cwd: folder });
  onTestFinished(() => void orders.kill('SIGKILL'));
  await once(orders.stdout, 'data');
  const check = `import sqlite3; print(sqlite3.connect('shop.db').execute('PRAGMA integrity_check').fetchone()[0])`;
  const ids: string[] = [];
  for (let count = 0; count < 3; count++) ids.push(await takePoint());
  orders.kill('SIGKILL');
  shop.kill();
  await Promise.all([once(orders, 'close'), once(shop, 'close')]);
  for (const id of ids) {
    expect(await points.restore(id)).toMatchObject({ ok: true });
    expect(String(execFileSync('/usr/bin/python3', ['-c', check], { cwd: folder }))).toBe('ok\n');
  }
});

test.runIf(process.platform === 'linux')(
  'the owner reads the name that they know of a program to close',
  async () => {
    const { computer, folder, at } = await makePlace({ 'prices.ods': 'old' });
    const program = computer.at('soffice.bin');
    copyFileSync('/bin/sleep', program);
    chmodSync(program, 0o755);
    const { id } = (await points.before({ folder, reason: 'run_command' }))!;
    fillFolder(folder, { 'prices.ods': 'new' });
    const office = spawn(program, ['60'], {
      stdio: ['ignore', 'ignore', 'ignore', openSync(at('prices.ods'), 'r+')],
    });
    onTestFinished(() => void office.kill());
    await once(office, 'spawn');
    const in_use = { programs: ['LibreOffice'], names: ['prices.ods'] };
    const files = [{ rel: 'prices.ods', seen: '' }];
    expect(await points.restore(id, files)).toMatchObject({ reason: 'in_use', in_use });
  },
);

test.runIf(process.platform === 'linux').each([
  ['redis-server', 'dump.rdb'],
  ['mosquitto', 'mosquitto.db'],
])(
  'a server that saves its memory (%s) is to be closed first, also if an agent has deleted its folder',
  async (name, copy) => {
    const { computer, folder, at } = await makePlace({ [`data/${copy}`]: 'orders' });
    const program = computer.at(name);
    copyFileSync('/bin/sleep', program);
    chmodSync(program, 0o755);
    const server = spawn(program, ['60'], { cwd: at('data') });
    onTestFinished(() => void server.kill());
    await once(server, 'spawn');
    const { id } = (await points.before({ folder, reason: 'run_command' }))!;
    rmSync(at('data'), { recursive: true });
    const files = [{ rel: join('data', copy), seen: '' }];
    const in_use = { programs: [name] };
    expect(await points.restore(id, files)).toMatchObject({ reason: 'in_use', in_use });
  },
);

test.runIf(hasPython)(
  'orders that an agent has moved to another database stay there if new ones have come in',
  async () => {
    const { folder, sql, order } = await openShop('WAL');
    const point = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
    const who = { owner_id: talk.owner, conversation_id: talk.conversation };
    const end = await watchStep(folder, who, { id: point.id, at_ms: point.at_ms });
    sql(
      `ATTACH 'past.db' AS past; CREATE TABLE past.orders AS SELECT 2026 AS year, name || ' for the mill' AS name FROM orders`,
    );
    sql('DELETE FROM orders');
    await end();
    expect(await order('rolls for the shop')).toBe('rolls for the shop');
    const preview = await points.preview(point.id);
    expect(preview.ok && preview.files.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
      'past.db maybe',
      'shop.db yes',
    ]);
  },
);

test.runIf(hasPython).each([
  { change: 'UPDATE products SET price = price * 100', page: 'price / 100', back: 'price' },
  { change: 'ALTER TABLE orders RENAME COLUMN name TO customer', page: 'customer', back: 'name' },
  {
    change: 'DROP TABLE orders; CREATE TABLE orders (name, coupon NOT NULL)',
    page: 'name, coupon',
    back: 'name',
  },
])(
  'a page stays as an agent has fitted it to the database of a shop that goes on selling: $change',
  async (it) => {
    const { folder, sql } = await openShop('WAL');
    sql(
      "CREATE TABLE products (item, price); INSERT INTO products VALUES ('bread', 3), ('rolls', 1), ('cake', 9)",
    );
    fillFolder(folder, { 'order.php': `show(${it.back})`, 'style.css': 'red' });
    const point = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
    const who = { owner_id: talk.owner, conversation_id: talk.conversation };
    const end = await watchStep(folder, who, { id: point.id, at_ms: point.at_ms });
    sql(it.change);
    fillFolder(folder, { 'order.php': `show(${it.page})`, 'style.css': 'blue' });
    await end();
    sql("INSERT INTO products VALUES ('tart', 7)");
    const preview = await points.preview(point.id);
    expect(preview.ok && preview.files.map(({ rel, yours }) => `${rel} ${yours}`)).toEqual([
      'order.php maybe',
      'shop.db yes',
      'style.css undefined',
    ]);
  },
);
