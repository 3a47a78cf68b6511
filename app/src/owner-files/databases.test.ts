import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, chmodSync, existsSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { makePlace, talk } from '../../../tests/support/work-place.ts';
import { changes, undo } from './conversation-changes.ts';
import * as points from './restore-points.ts';
import { watchStep } from './step-watch.ts';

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
    appendFileSync(`${folder}/shop.db`, 'no page'); // the orders in it are still the same
    expect(await points.preview(undo_point)).toMatchObject({ files: [{ rel: 'shop.db' }] });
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
