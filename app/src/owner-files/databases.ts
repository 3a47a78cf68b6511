/**
 * Databases that are one file each, in the format of SQLite. What one says stands in that file and in the journals beside
 * it together, so they are saved, compared and put back as one. While a program has it open that happens under the
 * database's own locks, else the program's next write would damage it. Node 20 has no SQLite, but nearly every Linux has a
 * Python with it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { mkdir, onDisk, open, rm, stat } from '../foundation/exact-names.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { findProgram } from '../foundation/find-program.ts';

const BEGINNING = 'SQLite format 3\0';
const SMALLEST_PAGE = 512;
/** What the database's text stands in besides its file. */
export const JOURNALS = ['-wal', '-journal'];
/** Programs that use a database share this one, and make it anew when it is missing. */
const SHARED = '-shm';
/** All files of a database, by their endings. */
export const PARTS = ['', ...JOURNALS, SHARED];
const ENDING = /-(?:wal|journal|shm)$/;
const LONGEST_MS = 30_000;

const SCRIPT = `
import hashlib, os, shutil, sqlite3, sys, time
from urllib.parse import quote

def connect(path, more = 'mode=rw'):
  return sqlite3.connect('file:' + quote(path) + '?' + more, uri=True, timeout=10, isolation_level=None)

def saved(path, scratch):
  journals = [end for end in (b'-wal', b'-journal') if os.path.exists(path + end)]
  if not journals: return connect(path, 'immutable=1')
  for end in [b''] + journals: shutil.copyfile(path + end, scratch + end)
  return connect(scratch)

def content(database, copy):
  with sqlite3.connect(os.fsdecode(copy)) as to: database.backup(to)
  to.close()
  with open(copy, 'rb') as file:
    counters = bytearray(file.read(100))
    for start, end in ((18, 20), (24, 28), (40, 44), (92, 100)): counters[start:end] = bytes(end - start)
    digest = hashlib.sha256(counters)
    for pages in iter(lambda: file.read(1 << 20), b''): digest.update(pages)
    return digest.digest()

act, *paths = sys.argv[1:]
one, other, scratch = [bytes.fromhex(path) for path in paths + [''] * 2][:3]
if act == 'hold':
  database = connect(one)
  database.execute('PRAGMA busy_timeout = 0')
  for _ in range(8000): # the database's own way of waiting never gets a turn beside a busy program
    try: database.execute('BEGIN IMMEDIATE')
    except sqlite3.OperationalError: time.sleep(.001)
    else: break
  print('held' if database.in_transaction else 'busy', flush=True)
  sys.stdin.read()
  if database.in_transaction: database.execute('ROLLBACK')
if act == 'restore':
  saved(one, scratch).backup(connect(other))
if act == 'compare':
  present = connect(other) if sys.stdin.read() else saved(other, scratch + b'-2')
  print('same' if content(saved(one, scratch), scratch + b'-3') == content(present, scratch + b'-4') else 'changed')
`;

export async function isDatabase(path: string): Promise<boolean> {
  const size = await stat(path).then(
    (found) => found.size,
    () => 0,
  );
  if (!size || size % SMALLEST_PAGE) return false; // also a damaged one, which has to come back byte by byte
  const file = await open(path, 'r').catch(() => undefined);
  try {
    const bytes = Buffer.alloc(BEGINNING.length);
    await file?.read(bytes);
    return bytes.toString('latin1') === BEGINNING;
  } catch {
    return false;
  } finally {
    await file?.close();
  }
}

/** The path of the database that a file with such a name would belong to; empty for all others. */
export const besideJournal = (path: string) => (ENDING.test(path) ? path.replace(ENDING, '') : '');

export const isJournal = (path: string) => JOURNALS.some((ending) => path.endsWith(ending));

export async function differsInBytes(saved: string, present: string): Promise<boolean> {
  for (const ending of ['', ...JOURNALS]) {
    const [had, has] = [await sizeOf(saved + ending), await sizeOf(present + ending)];
    if (had !== has) return true;
    if (had && (await sha256File(saved + ending)) !== (await sha256File(present + ending))) return true;
  }
  return false;
}

/** Whether a program that reads them finds the same, however it is written. `scratch` is a free place for what that takes. */
export async function saySame(saved: string, present: string, isOpen: boolean, scratch: string) {
  const said = await ask('compare', [saved, present, scratch], isOpen ? 'open' : '').catch(() => '');
  return said === 'same';
}

/** Its programs go on, and read what was saved from now on. Fails when one of them doesn't let go of it in time. */
export async function restoreInUse(saved: string, present: string, scratch: string) {
  await ask('restore', [saved, present, scratch]);
}

/** The journals belong to the version that goes, and would damage the one that comes. */
export async function dropJournals(path: string) {
  for (const ending of [...JOURNALS, SHARED]) await rm(path + ending, { force: true });
}

/** Nobody writes into the database while `work` runs. Where it can't be held, `work` runs all the same, and hears so. */
export async function whileHeld<Result>(path: string, work: (isHeld: boolean) => Promise<Result>) {
  const child = start('hold', [path]);
  const said = child && createInterface(child.stdout)[Symbol.asyncIterator]().next();
  const answer = await said?.catch(() => undefined);
  try {
    return await work(answer?.value === 'held');
  } finally {
    if (child && child.exitCode === null) {
      child.stdin.end();
      await once(child, 'close');
    }
  }
}

export const canAskDatabases = () => Boolean(python());
/** The system's own, which no agent can write. */
const python = () => (process.platform === 'linux' ? findProgram('python3', '/usr/bin:/bin') : undefined);

function start(act: string, files: string[]) {
  const program = python();
  if (!program) return undefined;
  // a name may be no text, and no program can be given such a one as it is
  const names = files.map((path) => Buffer.from(onDisk(path)).toString('hex'));
  const child = spawn(program, ['-I', '-c', SCRIPT, act, ...names], {
    env: {},
    timeout: LONGEST_MS,
    killSignal: 'SIGKILL',
  });
  child.on('error', () => {});
  child.stdin.on('error', () => {});
  return child;
}

async function ask(act: string, files: [string, string, scratch: string], input = ''): Promise<string> {
  const [, , scratch] = files;
  await mkdir(dirname(scratch), { recursive: true });
  try {
    const child = start(act, files);
    if (!child) throw new Error('no program here can open the database');
    let [said, complaint] = ['', ''];
    child.stdout.on('data', (text) => (said += text));
    child.stderr.on('data', (text) => (complaint += text));
    child.stdin.end(input);
    const [code] = await once(child, 'close');
    if (code !== 0) throw new Error(complaint.trim().split('\n').at(-1) || 'the database is in use');
    return said.trim();
  } finally {
    for (const copy of ['', '-2', '-3', '-4'])
      for (const ending of PARTS) await rm(scratch + copy + ending, { force: true });
  }
}

/** Also an empty journal counts as none. */
const sizeOf = async (path: string) => (await unlessMissing(stat(path)))?.size ?? 0;
