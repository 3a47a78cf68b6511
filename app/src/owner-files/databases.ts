/**
 * SQLite databases. The data is in the file and its journals together, so these are saved, compared and restored as
 * one. While a program has the database open, this happens under SQLite's own locks, or the program's next write would
 * damage it. Node 20 has no SQLite, so the system's Python does the work.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { createFreely, mayWrite } from '../foundation/atomic-write.ts';
import { lookAt, mkdir, onDisk, open, readBeginning, rm, stat } from '../foundation/exact-names.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { attributesOf } from '../foundation/file-attributes.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { linuxProgram } from '../foundation/find-program.ts';
import { ChangedSince, versionOf } from '../foundation/known-replace.ts';
import { isShared } from '../foundation/other-accounts.ts';
import { isOpenAnywhere } from '../foundation/programs-using-files.ts';
import { giveTo } from './other-owners.ts';

const BEGINNING = 'SQLite format 3\0';
const SMALLEST_PAGE = 512;
/** The position of the byte where the list of tables begins, and its value if the whole list is on the first page. */
const TABLES = 100;
const SHORT_LIST = 13;
/**
 * The position of the byte that tells how the database is changed, and its value if changes go to a "-wal" file first.
 */
const WAY_OF_WRITING = 18;
const WAL = 2;
/** The ending of the journal to which programs may write new rows first. */
export const NEW_ROWS = '-wal';
/** The endings of files beside the database that hold part of its data. */
export const JOURNALS = [NEW_ROWS, '-journal'];
/**
 * The ending of a file beside the database: an index of the "-wal" journal, which the programs using the database
 * share. If this file is missing, they make it again.
 */
export const SHARED = '-shm';
/** The endings of all files of a database, including the database itself. */
export const PARTS = ['', ...JOURNALS, SHARED];
const ENDING = /-(?:wal|journal|shm)$/;
const LONGEST_MS = 30_000;
/** How often `clearLeftovers` is tried again while a program uses the database. */
const CLEARED_MS = 10_000;

const SCRIPT = `
import contextlib, fcntl, hashlib, os, re, shutil, sqlite3, struct, sys, time
from urllib.parse import quote

def connect(path, more = 'mode=rw'):
  return sqlite3.connect('file:' + quote(path) + '?' + more, uri=True, timeout=10, isolation_level=None)

def uses_wal(path):
  with open(path, 'rb') as file: return file.read(19)[18:] == b'\\2'

# The locks by which SQLite's readers keep others from changing what they read. Each is a range of bytes in a file.
PENDING, READERS = (0x40000000, 1), (0x40000002, 510)
NOTHING_MOVES, NOTHING_RESTARTS, INDEX_IN_USE = (123, 1), (127, 1), (128, 1) # in the "-shm" file

def set_lock(file, kind, place, call = 37): # 37: the lock belongs to the open file, not to the process
  return struct.unpack('hhqqi', fcntl.fcntl(file, call, struct.pack('hhqqi', kind, 0, *place, 0)))[0]

def is_locked(file, *places):
  for _ in range(1000):
    try:
      for place in places: set_lock(file, fcntl.F_RDLCK, place)
      return True
    except (BlockingIOError, PermissionError): time.sleep(.001)
  return False

# Locks a database like a reader until the returned file is closed. SQLite itself isn't used: it would make files beside
# the database that belong to this account, and the account of a web server might write nothing any more.
def lock(path):
  file = open(path, 'rb')
  try:
    held = is_locked(file, PENDING, READERS)
    set_lock(file, fcntl.F_UNLCK, PENDING)
    return file, held
  except OSError: return file, False # this disk has no such locks

# Keeps programs from moving rows from the "-wal" journal into the database, which they may do beside a reader.
def lock_journal(path):
  try: index = open(path + b'-shm', 'rb')
  except OSError: return None, False
  try:
    # if no program uses the index, it may be outdated, and the next program has to make it anew
    is_used = set_lock(index, fcntl.F_WRLCK, INDEX_IN_USE, call=36) != fcntl.F_UNLCK
    return index, is_used and is_locked(index, INDEX_IN_USE, NOTHING_MOVES, NOTHING_RESTARTS)
  except OSError: return index, False

class Still: # see whileHeld
  def __init__(self, path):
    self.file, self.held = lock(path)
    self.index = None
    if self.held and uses_wal(path): self.index, self.held = lock_journal(path)
  def __enter__(self): return self.held
  def __exit__(self, *_):
    for file in (self.file, self.index):
      if file: file.close()

# What stays open: closing a file would end SQLite's own locks on it.
open_files = []

# Opens a database in its own folder to change it. SQLite makes no file there that other accounts might need: either
# the shared files exist, and the lock keeps them, or nobody else can use the database until it is closed, which takes
# patience.
def opened(path, patience = 10000):
  if not os.access(path, os.W_OK): sys.exit('this account may not change the database')
  file, held = lock(path)
  open_files.append(file)
  shares = held and all(os.path.exists(path + end) for end in (b'-wal', b'-shm'))
  is_alone = not shares and (uses_wal(path) or os.path.exists(path + b'-wal'))
  def unlock():
    if held: set_lock(file, fcntl.F_UNLCK, READERS)
  if not shares: unlock()
  if is_alone and not patience: sys.exit('no program shares the journal')
  try:
    database = connect(path)
    database.execute('PRAGMA busy_timeout = ' + str(patience))
    if is_alone: database.execute('PRAGMA locking_mode = EXCLUSIVE')
    database.execute('SELECT count(*) FROM sqlite_master').fetchone()
    return database
  finally: unlock()

def settle(path): # as far as others let it
  if not os.path.exists(path + b'-shm'): return # no programs share a journal
  try: database = opened(path, 0)
  except (SystemExit, OSError, sqlite3.Error): return
  open_files.append(database)
  def move(way):
    try: database.execute('PRAGMA wal_checkpoint(' + way + ')').fetchall()
    except sqlite3.Error: pass
  if not os.path.exists(path + b'-shm'): return
  open_files.append(open(path + b'-shm', 'rb', 0))
  shared = open_files[-1].fileno()
  last_change = lambda: os.pread(shared, 96, 0)
  # whether a program has the lock for writing to the journal, or for moving rows out of it
  is_changing = lambda: set_lock(shared, fcntl.F_WRLCK, (120, 2), fcntl.F_GETLK) != fcntl.F_UNLCK
  for _ in range(4):
    seen = last_change()
    move('PASSIVE') # locks out nobody
    # the time of the journal doesn't tell whether a shop is busy: on a slow disk, one order may take long
    for _ in range(10):
      time.sleep(.005)
      if is_changing() or last_change() != seen: break
    else: return move('TRUNCATE') # locks the database, but finds nothing left to move
    time.sleep(.05)

def clear(path): # see clearLeftovers
  can_write = os.access(path, os.W_OK)
  with open(path, 'r+b' if can_write else 'rb') as file:
    try: kind = set_lock(file, fcntl.F_WRLCK, READERS, call=37 if can_write else 36)
    except OSError: return
    if not can_write and kind != fcntl.F_UNLCK: return
    for end in (b'-wal', b'-shm'):
      beside = os.path.exists(path + end) and os.stat(path + end)
      if beside and beside.st_uid == os.getuid() and (end == b'-shm' or not beside.st_size): os.remove(path + end)

def saved(path, scratch):
  journals = [end for end in (b'-wal', b'-journal') if os.path.exists(path + end)]
  if not journals: return connect(path, 'immutable=1')
  for end in [b''] + journals: shutil.copyfile(path + end, scratch + end)
  return connect(scratch)

def copied(path, scratch): # of a database that programs may be changing
  ends = (b'', b'-wal', b'-journal')
  grows = uses_wal(path)
  def look(): # see copyWhole
    found = [os.stat(path + end) if os.path.exists(path + end) else None for end in ends]
    facts = [file and (file.st_mtime_ns, file.st_size) for file in found]
    if not grows: return facts, b''
    if not found[1]: return facts[:1], b''
    with open(path + b'-wal', 'rb') as journal: return facts[:1], journal.read(32)
  for tries in range(8):
    # without a "-wal" journal, a lock would make the next order of a simple shop fail
    with Still(path) if grows or tries > 4 else contextlib.nullcontext() as held:
      try:
        began, seen = time.time_ns(), look()
        for end in ends:
          if os.path.exists(path + end): shutil.copyfile(path + end, scratch + end)
          elif os.path.exists(scratch + end): os.remove(scratch + end)
        # a second change right after the first may have got the same time
        is_still = look() == seen and max(file[0] for file in seen[0] if file) < began - 20000000
        if held or is_still: return connect(scratch)
      except FileNotFoundError: pass # a journal that was just removed
    time.sleep(.05)
  sys.exit('the database is in use')

def content(database, copy):
  with sqlite3.connect(os.fsdecode(copy)) as to: database.backup(to)
  to.close()
  with open(copy, 'rb') as file:
    counters = bytearray(file.read(100))
    for start, end in ((18, 20), (24, 28), (40, 44), (92, 100)): counters[start:end] = bytes(end - start)
    digest = hashlib.sha256(counters)
    for pages in iter(lambda: file.read(1 << 20), b''): digest.update(pages)
    return digest.digest()

def rows(database): # each as a line, without the many bytes of pictures and the like
  database.text_factory = bytes
  lines = set()
  for name, in database.execute("SELECT name FROM sqlite_master WHERE type = 'table'").fetchall():
    try:
      for row in database.execute('SELECT * FROM "' + name.decode().replace('"', '""') + '"'):
        fields = [field if isinstance(field, bytes) else str(field).encode() for field in row if field is not None]
        lines.add(b'\\t'.join(re.sub(rb'[\\0-\\x1f]+', b' ', field[:1000]) for field in fields))
    except sqlite3.Error: pass # a kind of table that only its own program can read
  return lines

def columns(before, now): # see differingColumns
  names = set()
  for database in (before, now): database.text_factory = lambda text: text.decode(errors='surrogateescape')
  named = lambda name: '"' + name.replace('"', '""') + '"'
  tables = "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'"
  for table, in before.execute(tables).fetchall():
    try:
      was, present = [each.execute('PRAGMA table_info(' + named(table) + ')').fetchall() for each in (before, now)]
      had, has = [[row[1] for row in each] for each in (was, present)]
      names.update(set(had) - set(has) if has else [table])
      names.update(row[1] for row in present if row[1] not in had and row[3] and row[4] is None)
      both = [row[1] for row in was if row[1] in has and not row[5]] # without the key
      if not both: continue
      first = 'SELECT rowid, ' + ', '.join(map(named, both)) + ' FROM ' + named(table) + ' ORDER BY rowid LIMIT 1000'
      old = {row[0]: row for row in before.execute(first)}
      pairs = [(old[row[0]], row) for row in now.execute(first) if row[0] in old]
      counts = [sum(earlier[at] != row[at] for earlier, row in pairs) for at in range(1, len(both) + 1)]
      changed = [name for name, count in zip(both, counts) if count > 1 and count * 2 > len(pairs)]
      if len(changed) < len(both): names.update(changed) # else these are other rows, as in a cache
    except sqlite3.Error: pass # as in rows
  return names

act, *paths = sys.argv[1:]
one, other, scratch = [bytes.fromhex(path) for path in paths + [''] * 2][:3]
if act == 'hold':
  with Still(one) as held:
    print('held' if held else 'busy', flush=True)
    sys.stdin.read()
if act == 'fold':
  database = opened(one)
  if database.execute('PRAGMA journal_mode').fetchone()[0] == 'wal':
    if database.execute('PRAGMA wal_checkpoint(TRUNCATE)').fetchone()[0]: sys.exit('the database is in use')
  else:
    database.execute('BEGIN IMMEDIATE')
    database.execute('ROLLBACK')
  database.close()
if act == 'restore':
  database = opened(other)
  asked = []
  def ask(status, *_):
    if status or asked: return # waits for other programs, or has asked already
    asked.append(True)
    print('locked', flush=True)
    if not sys.stdin.read(): sys.exit('the database has changed')
  saved(one, scratch).backup(database, pages=1, progress=ask) # shows others no page before the last one is copied
  database.close()
  settle(other)
if act == 'settle':
  for path in paths: settle(bytes.fromhex(path))
  os._exit(0) # SQLite locks a database when the last program closes it, and a shop could lose its next order
if act == 'clear':
  for path in paths: clear(bytes.fromhex(path))
if act in ('compare', 'rows', 'columns'):
  is_open = sys.stdin.read()
  present = (copied if is_open else saved)(other, scratch + b'-2')
if act == 'rows':
  before, now = rows(saved(one, scratch)), rows(present)
  for mark, lines in ((b'-', before - now), (b'+', now - before)):
    for line in lines: sys.stdout.buffer.write(mark + line + b'\\n')
if act == 'columns':
  for name in columns(saved(one, scratch), present): sys.stdout.buffer.write(name.encode(errors='surrogateescape') + b'\\n')
if act == 'compare':
  print('same' if content(saved(one, scratch), scratch + b'-3') == content(present, scratch + b'-4') else 'changed')
`;

/** Whether a file of this size may be a database. */
export const hasWholePages = (size: number) => size > 0 && size % SMALLEST_PAGE === 0;

export async function isDatabase(path: string): Promise<boolean> {
  const size = await stat(path).then(
    (found) => found.size,
    () => 0,
  );
  if (!hasWholePages(size)) return false; // a damaged database is restored as a plain file
  const bytes = await readBeginning(path, BEGINNING.length).catch(() => Buffer.of());
  return bytes.toString('latin1') === BEGINNING;
}

/**
 * Whether a file is empty or a database without tables. A program that doesn't find its database makes such a file in
 * its place.
 */
export async function holdsNothing(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.size) return Boolean(found);
  if (!(await isDatabase(path)) || (await filledJournals(path)).length) return false;
  const file = await open(path, 'r');
  try {
    const list = Buffer.alloc(5);
    await file.read(list, 0, list.length, TABLES);
    return list[0] === SHORT_LIST && list.readUInt16BE(3) === 0;
  } finally {
    await file.close();
  }
}

/** Whether a database's changes go to a "-wal" file first. */
export async function usesWal(path: string): Promise<boolean> {
  const file = await open(path, 'r');
  try {
    const way = Buffer.alloc(1);
    await file.read(way, 0, way.length, WAY_OF_WRITING);
    return way[0] === WAL;
  } finally {
    await file.close();
  }
}

/** The path of the database to which a journal belongs; empty if `path` doesn't end like a journal's. */
export const besideJournal = (path: string) => (ENDING.test(path) ? path.replace(ENDING, '') : '');

export async function differsInBytes(saved: string, present: string): Promise<boolean> {
  for (const ending of ['', ...JOURNALS])
    if (!(await haveSameBytes(saved + ending, present + ending))) return true;
  return false;
}

/** A missing file counts as an empty one. */
export async function haveSameBytes(a: string, b: string): Promise<boolean> {
  const [size, other] = [await sizeOf(a), await sizeOf(b)];
  return size === other && (!size || (await sha256File(a)) === (await sha256File(b)));
}

/** Whether two databases have the same content, even in different bytes. `scratch` is a path for temporary copies. */
export async function haveSameContent(saved: string, present: string, scratch: string) {
  const isOpen = await isOpenAnywhere(present);
  const said = await ask('compare', [saved, present, scratch], isOpen ? 'open' : '').catch(() => '');
  return said === 'same';
}

/**
 * The rows that only one of two databases has, as lines in Latin-1 with a character for each byte. None if the
 * databases can't be read. `scratch` is a path for temporary copies.
 */
export async function differingRows(
  { present, saved }: Record<'present' | 'saved', string>,
  scratch: string,
) {
  const isOpen = await isOpenAnywhere(present);
  const said = await ask('rows', [saved, present, scratch], isOpen ? 'open' : '').catch(() => '');
  const lines = said.split('\n');
  const markedBy = (mark: string) => lines.flatMap((line) => (line.startsWith(mark) ? line.slice(1) : []));
  return { gone: markedBy('-'), come: markedBy('+') };
}

/**
 * The names of columns and tables that `present` lacks, and of columns that are new there and must be filled, or have
 * other values in most rows. In Latin-1 with a character for each byte, like `differingRows`.
 */
export async function differingColumns(
  { present, saved }: Record<'present' | 'saved', string>,
  scratch: string,
): Promise<string[]> {
  const isOpen = await isOpenAnywhere(present);
  const said = await ask('columns', [saved, present, scratch], isOpen ? 'open' : '').catch(() => '');
  return said.split('\n').filter(Boolean);
}

/** Calls `work` with a path for temporary copies of databases, in a folder that only this account can read. */
export async function withScratch<Result>(work: (scratch: string) => Promise<Result>): Promise<Result> {
  const folder = join(tmpdir(), `zevovozo-${randomUUID()}`);
  await mkdir(folder, { mode: 0o700 });
  try {
    return await work(join(folder, 'database'));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** A text that differs once a program has changed a database. Ignores the journal that only takes changes back. */
export const versionOfDatabase = (path: string) =>
  [path, path + NEW_ROWS].map((part) => (lookAt(part)?.size ? versionOf(part) : '')).join();

/**
 * Restores a database in use; its programs then read the saved content. Throws if a program keeps it locked. A program
 * may save something until the restore itself has the lock: throws `ChangedSince` if `versionOfDatabase` then doesn't
 * return `version`.
 */
export async function restoreInUse(saved: string, present: string, scratch: string, version: string) {
  await makeJournal(present).catch(({ message }: Error) =>
    console.error(`SQLite makes the journal: ${message}`),
  );
  let hasChanged = false;
  await ask('restore', [saved, present, scratch], () => {
    hasChanged = versionOfDatabase(present) !== version;
    return hasChanged ? '' : 'go on';
  }).catch((failure: unknown) => {
    throw hasChanged ? new ChangedSince(present) : failure;
  });
}

/**
 * Makes the journal for a change to a database that other accounts use, with the database's own rights. If SQLite made
 * it, and this change were cut off, the other accounts' programs couldn't take it back and would be locked out.
 */
async function makeJournal(path: string) {
  const [facts, [first = '', second = '']] = [await stat(path), JOURNALS];
  const journal = path + ((await usesWal(path)) ? first : second);
  const isNeeded = isShared(facts) && (await mayWrite(path)) && (await mayWrite(dirname(path)));
  if (!isNeeded || (await isThere(journal))) return;
  await createFreely(dirname(path), [basename(journal)], async (temporary) => {
    await (await open(temporary, 'wx', 0o600)).close();
    await giveTo(temporary, facts, (await attributesOf([path])).get(path));
  });
}

/** The paths of the database's journals that aren't empty. */
export async function filledJournals(path: string): Promise<string[]> {
  const filled: string[] = [];
  const hasAny = (journal: string) => sizeOf(journal).catch(() => 0); // the journal's name may be too long to exist
  for (const ending of JOURNALS) if (await hasAny(path + ending)) filled.push(path + ending);
  return filled;
}

/** Whether the file is a database that a program may be changing, so that a plain copy of the file could be useless. */
export const isDatabaseAtWork = async (path: string) =>
  (await isDatabase(path)) && ((await filledJournals(path)).length > 0 || (await isOpenAnywhere(path)));

/** Moves the journals' data into the database's own file. Throws if a program prevents that. */
export async function foldJournals(path: string) {
  if ((await filledJournals(path)).length && (await isDatabase(path))) await run('fold', [path]);
}

/**
 * Moves the rows in the journals of these databases into their own files, as far as programs let it. Call this only if
 * a program has both a database and its journal open: otherwise the journal may belong to another database.
 */
export async function settleJournals(paths: string[]) {
  if (paths.length) await run('settle', paths);
}

/** Databases that were in use at the last `clearLeftovers`, which is tried again until it has succeeded. */
const closedToOthers = new Set<string>();
let clearing: NodeJS.Timeout | undefined;

/**
 * If this account may only read another account's database, SQLite leaves files of this account beside it. A web server,
 * whose database it is, then can't write to it any more. Deletes such files as soon as no program uses the database,
 * unless they hold rows. Never rejects.
 */
export async function clearLeftovers(paths: string[]) {
  const found = canAskDatabases() ? paths.filter(isClosedToOthers) : [];
  if (found.length)
    await run('clear', found).catch(({ message }: Error) =>
      console.error(`a database stays closed to its own account: ${message}`),
    );
  for (const path of paths) closedToOthers.delete(path);
  for (const path of found.filter(isClosedToOthers)) closedToOthers.add(path);
  clearTimeout(clearing);
  if (closedToOthers.size)
    clearing = setTimeout(() => void clearLeftovers([...closedToOthers]), CLEARED_MS).unref();
}

/** Whether files beside another account's database belong to this one, and the other can't write to them. */
function isClosedToOthers(path: string): boolean {
  const [own, database] = [process.getuid?.(), lookAt(path)];
  if (!database || database.uid === own) return false;
  return [NEW_ROWS, SHARED].some((ending) => {
    const beside = lookAt(path + ending);
    const isOpen = beside && beside.mode & (beside.gid === database.gid ? 0o022 : 0o002);
    return beside?.uid === own && !isOpen;
  });
}

/** Deletes a database's journals. Call before it is replaced: old journals would damage the new version. */
export async function dropJournals(path: string) {
  for (const ending of [...JOURNALS, SHARED]) await rm(path + ending, { force: true });
}

/**
 * Locks the database while `work` copies first its file and then its journals. Programs can go on writing only if they
 * use a "-wal" journal. `isHeld` is false if the database couldn't be locked, or no longer is because copying has taken
 * too long.
 */
export async function whileHeld<Result>(path: string, work: (isHeld: () => boolean) => Promise<Result>) {
  const child = start('hold', [path]);
  const said = child && createInterface(child.stdout)[Symbol.asyncIterator]().next();
  const answer = await said?.catch(() => undefined);
  const isRunning = () => child !== undefined && child.exitCode === null && child.signalCode === null;
  try {
    return await work(() => answer?.value === 'held' && isRunning());
  } finally {
    if (isRunning()) {
      child!.stdin.end();
      await once(child!, 'close');
    }
  }
}

export const canAskDatabases = () => Boolean(python());
const python = () => linuxProgram('python3');

function start(act: string, files: string[]) {
  const program = python();
  if (!program) return undefined;
  // paths are passed in hexadecimal, because a name that isn't valid text can't be an argument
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

async function ask(act: string, files: [string, string, scratch: string], input?: Input): Promise<string> {
  const [, , scratch] = files;
  await mkdir(dirname(scratch), { recursive: true });
  try {
    return await run(act, files, input);
  } finally {
    for (const copy of ['', '-2', '-3', '-4'])
      for (const ending of PARTS) await rm(scratch + copy + ending, { force: true });
  }
}

/** What the program reads. A function is called once the program has said something. */
type Input = string | (() => string);

async function run(act: string, files: string[], input: Input = ''): Promise<string> {
  const child = start(act, files);
  if (!child) throw new Error('no program here can open the database');
  let [said, complaint] = ['', ''];
  child.stdout.setEncoding('latin1');
  child.stdout.on('data', (text) => (said += text));
  child.stderr.on('data', (text) => (complaint += text));
  if (typeof input === 'string') child.stdin.end(input);
  else child.stdout.once('data', () => child.stdin.end(input()));
  const [code] = await once(child, 'close');
  // without the exception's name: the window would show it as a part of the file's name
  const reason = complaint.trim().split(/\n|: /).at(-1);
  if (code !== 0) throw new Error(reason || 'the database is in use');
  return said.trim();
}

/** A file's size. A missing file counts as an empty one. */
const sizeOf = async (path: string) => (await unlessMissing(stat(path)))?.size ?? 0;
