// A shop's program for tests. Like the owner's programs, it keeps SQLite databases open or opens them for a moment.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';

/**
 * Each database has a table "shop". The program returns its content as one text: the names of added columns, then all
 * lines.
 */
const SCRIPT = `
import json, os, shutil, socket, sqlite3, sys, tempfile

def connect(path):
  base = sqlite3.connect(path, isolation_level=None, timeout=3)
  base.execute('PRAGMA synchronous = OFF')
  return base

def content(base):
  columns = [column[1] for column in base.execute('PRAGMA table_info(shop)')]
  lines = [row[0] for row in base.execute('SELECT line FROM shop ORDER BY rowid')] if columns else []
  return ''.join(line + '\\n' for line in columns[1:] + lines)

def look(path, ends):
  with tempfile.TemporaryDirectory() as scratch:
    copy = scratch + '/copy'
    for end in ends:
      if os.path.exists(path + end): shutil.copyfile(path + end, copy + end)
    base = sqlite3.connect(copy)
    try:
      said = base.execute('PRAGMA integrity_check').fetchone()[0]
      return content(base) if said == 'ok' else 'damaged: ' + said
    except sqlite3.Error as failure: return 'damaged: ' + str(failure)
    finally: base.close()

def write(path, sql):
  base = kept.get(path) or connect(path)
  try:
    base.execute('CREATE TABLE IF NOT EXISTS shop (line)')
    base.execute(sql)
    return content(base)
  finally:
    if path not in kept: base.close()

class Table:
  def __init__(self, path):
    self.parts = [open(path + ending, 'r+') for ending in ('.dat', '.idx')]
  def write(self, text):
    for part in self.parts:
      part.seek(0)
      part.truncate()
      part.write(text)
      part.flush()
  def close(self):
    for part in self.parts: part.close()

def die(path):
  base = kept[path]
  try:
    base.executescript('PRAGMA cache_size = 1; BEGIN; UPDATE shop SET line = 0; CREATE TABLE big (x)')
    for _ in range(9): base.execute('INSERT INTO big VALUES (randomblob(9000))')
  finally: os.kill(os.getpid(), 9)

kept = {}
link = socket.socket(socket.AF_UNIX)
link.connect(sys.argv[1])
link = link.makefile('rw')
for request in link:
  act, path, sql = json.loads(request)
  answer = {}
  try:
    if act == 'look': answer['content'] = look(path, ('', '-wal', '-journal'))
    if act == 'look at file': answer['content'] = look(path, ('',))
    if act == 'read':
      kept[path].execute('PRAGMA shrink_memory') # or it would remember what is no longer in its files
      answer['content'] = content(kept[path])
    if act == 'open':
      kept[path] = connect(path)
      content(kept[path])
    if act == 'open table': kept[path] = Table(path)
    if act == 'write table': kept[path].write(sql)
    if act == 'die': die(path)
    if act == 'write':
      try: answer['content'] = write(path, sql)
      except sqlite3.Error:
        if path not in kept: raise
        # like a shop that is started again when it complains
        kept.pop(path).close()
        kept[path] = connect(path)
        answer = {'content': write(path, sql), 'isReopened': True}
    if act == 'close':
      for each in [path] if path else list(kept):
        if each in kept: kept.pop(each).close()
  except sqlite3.Error as failure: answer = {'failed': str(failure)}
  print(json.dumps(answer), file=link, flush=True)
`;

export interface DatabaseProgram {
  pid: string;
  /**
   * "look" reads a copy of a database, "look at file" a copy without the journals that SQLite keeps beside it. "read"
   * returns what the program sees; "write" runs `sql` before that. "open table" and "write table" are for a database of
   * another kind than SQLite, which consists of a `.dat` and an `.idx` file. "die" ends the program in the middle of a
   * change. "close" without a path closes all.
   */
  ask(act: Act, path?: string, sql?: string): Promise<Answer>;
}

type Act =
  'look' | 'look at file' | 'read' | 'open' | 'open table' | 'write' | 'write table' | 'die' | 'close';

interface Answer {
  content?: string;
  /** The program couldn't write into the database that it had open, so it has opened the file that is now at `path`. */
  isReopened?: true;
  failed?: string;
}

let countStarted = 0;

/** Starts the program, not as a child of this process, since those count as the app's. Its socket lies in `home`. */
export async function startDatabaseProgram(home: string): Promise<DatabaseProgram> {
  const path = join(home, `program-${++countStarted}`);
  const server = createServer().listen(path);
  const connected = once(server, 'connection');
  await once(server, 'listening');
  const run = `/usr/bin/python3 -c "$1" "$2" >&- 2>&- & echo $!`;
  const child = spawn('/bin/sh', ['-c', run, 'sh', SCRIPT, path]);
  const [pid] = await once(child.stdout, 'data');
  const [socket] = await connected;
  socket.on('error', () => {}); // the program was killed
  server.close();
  const answers = createInterface(socket)[Symbol.asyncIterator]();
  let last: Promise<unknown> = Promise.resolve();
  return {
    pid: String(pid).trim(),
    ask(act, path = '', sql = '') {
      const answer = last.then(async (): Promise<Answer> => {
        socket.write(`${JSON.stringify([act, path, sql])}\n`);
        const { value } = await answers.next();
        return value ? JSON.parse(value) : { failed: 'the program has ended' };
      });
      last = answer;
      return answer;
    },
  };
}
