/** Databases of a web server's account. The app runs as the owner's account, as it usually does, and not as root. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, chownSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { clearLeftovers, differingRows, foldJournals, haveSameContent, whileHeld } from './databases.ts';

const PYTHON = '/usr/bin/python3';
const SERVER = { uid: 33, gid: 33 };
/** In the web server's group. */
const OWNER = { uid: 1234, gid: 33 };

// what the app starts to read databases runs as the owner's account; the test itself needs root's rights
vi.mock('node:child_process', async (importOriginal) => {
  const real = await importOriginal<typeof import('node:child_process')>();
  const isApps = (words: string[]) => words[0] === '-I';
  const start = (program: string, words: string[], options: object) =>
    real.spawn(program, words, { ...options, ...(isApps(words) && OWNER) });
  return { ...real, spawn: start };
});

const SHOP = `
import sqlite3, sys
shop = sqlite3.connect(sys.argv[1], isolation_level=None)
for text in sys.argv[2:]:
  if text == 'WAIT': print('waits', flush=True); sys.stdin.read()
  else: shop.execute(text).fetchall()
if sys.argv[2:]: sys.exit()
for order in sys.stdin:
  shop.execute('INSERT INTO orders VALUES (?)', [order.strip()])
  print('taken', flush=True)
`;

function openShop(journal: string, mode: string, folderMode: string) {
  const base = makeFolder();
  for (const path of [dirname(base), base]) chmodSync(path, 0o711);
  const [folder, copies] = [join(base, 'site'), join(base, 'copies')];
  for (const path of [folder, copies]) mkdirSync(path);
  chownSync(folder, SERVER.uid, SERVER.gid);
  chownSync(copies, OWNER.uid, OWNER.gid);
  const db = join(folder, 'shop.db');
  const run = (account: typeof SERVER, ...texts: string[]) =>
    execFileSync(PYTHON, ['-c', SHOP, db, ...texts], { ...account, stdio: 'pipe' });
  run(SERVER, `PRAGMA journal_mode=${journal}`, 'CREATE TABLE orders (name)');
  chmodSync(db, mode);
  chmodSync(folder, folderMode);
  const order = () => run(SERVER, "INSERT INTO orders VALUES ('bread')");
  order();
  return { folder, db, scratch: join(copies, 'scratch'), run, order };
}

test.runIf(process.getuid?.() === 0 && existsSync(PYTHON)).each([
  ['WAL', '644', '2775'],
  ['WAL', '640', '2775'],
  ['WAL', '664', '775'],
  ['WAL', '644', '755'],
  ['DELETE', '644', '2775'],
])(
  'a web server can write to its database whatever the app does to read it (%s, mode %s in a folder with %s)',
  async (journal, mode, folderMode) => {
    const { folder, db, scratch, order } = openShop(journal, mode, folderMode);
    const files = readdirSync(folder);
    async function readAll() {
      await whileHeld(db, async () => void (journal === 'WAL' && order()));
      expect(await haveSameContent(db, db, scratch)).toBe(true);
      expect(await differingRows({ present: db, saved: db }, scratch)).toEqual({ gone: [], come: [] });
      await foldJournals(db).catch(() => {}); // this account may be unable to
      order();
    }
    await readAll();
    expect(readdirSync(folder)).toEqual(files);

    const server = spawn(PYTHON, ['-c', SHOP, db], SERVER);
    onTestFinished(() => void server.kill());
    const taken = async () => {
      server.stdin.write('rolls\n');
      expect(String(await once(server.stdout, 'data')).trim()).toBe('taken');
    };
    await taken();
    await readAll();
    await taken();
    server.stdin.end();
    await once(server, 'close');
    expect(readdirSync(folder)).toEqual(files);
  },
);

test.runIf(process.getuid?.() === 0 && existsSync(PYTHON))(
  "an agent's query doesn't close a database to the web server for good",
  async () => {
    vi.spyOn(process, 'getuid').mockReturnValue(OWNER.uid);
    const { folder, db, run, order } = openShop('WAL', '644', '2775');
    const query = () => run(OWNER, 'SELECT * FROM orders');
    query();
    expect(order).toThrow('readonly');
    await clearLeftovers([db]);
    expect(readdirSync(folder)).toEqual(['shop.db']);
    order();

    // a page of the site that opened the database in that moment has to close it first
    query();
    const server = spawn(PYTHON, ['-c', SHOP, db, 'SELECT * FROM orders', 'WAIT'], SERVER);
    onTestFinished(() => void server.kill());
    await once(server.stdout, 'data');
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await clearLeftovers([db]);
    expect(readdirSync(folder)).toHaveLength(3);
    server.stdin.end();
    await once(server, 'close');
    vi.advanceTimersByTime(10_000);
    vi.useRealTimers();
    await expect.poll(() => readdirSync(folder)).toEqual(['shop.db']);
    order();
  },
);
