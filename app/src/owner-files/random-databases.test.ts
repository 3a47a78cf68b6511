/**
 * The owner's program and agents work with databases at random, then the owner restores their folder or undoes a
 * change. Each line in a database names who wrote it, so the test knows what has to be there afterwards. `failuresOf`
 * tells how to try more cases.
 */
import { execFile } from 'node:child_process';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, expect, test, vi } from 'vitest';
import { startDatabaseProgram, type DatabaseProgram } from '../../../tests/support/database-program.ts';
import { readFolder } from '../../../tests/support/folders.ts';
import { openRestores } from '../../../tests/support/owners-restores.ts';
import {
  changedNames,
  contains,
  linesOf,
  openTexts,
  summary,
  type Document,
  type Texts,
} from '../../../tests/support/owners-texts.ts';
import {
  failuresOf,
  passTime,
  wordsOf,
  type Event,
  type Pick,
  type Trial,
} from '../../../tests/support/random-cases.ts';
import { origin, talk } from '../../../tests/support/work-place.ts';
import { beforeStep } from './before-step.ts';
import { PARTS } from './databases.ts';
import { choose } from './work-places.ts';

/**
 * The process ids of the owner's programs. In this test the app sees no other programs, since looking at all of them
 * would take most of the time.
 */
const running = vi.hoisted(() => new Set<string>());
vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>();
  const readdirSync = (path: string, ...more: []) =>
    path === '/proc' ? [...running] : real.readdirSync(path, ...more);
  return { ...real, readdirSync };
});
vi.mock('../foundation/open-elsewhere.ts', () => ({ openForWriting: async () => new Set() }));
vi.mock('../foundation/other-accounts.ts', async (original) => ({
  ...(await original<object>()),
  openToOthers: async () => [],
  writtenByOthers: async () => new Set(),
}));
vi.mock('../foundation/file-attributes.ts', async (original) => ({
  ...(await original<object>()),
  attributesOf: async () => new Map(),
  giveAttributes: async () => {},
}));

/**
 * What the owner does. "open" keeps the database open in the owner's program. "kill" ends the program, and "die" ends
 * it in the middle of a change. "restore" and "undo" are followed by more work.
 */
const OWNERS = 'add add add change open open close kill die copy move delete revert restore undo'.split(' ');
/**
 * What agents do. "rebuild" and "copy" put a new file in place of the old one, "overwrite" writes into the old one.
 * "revert" brings back a copy from before all work, with its date. "sed" puts exact copies in place of all files of a
 * database or table, as `sed -i` does. "tidy" deletes journals, and "rename" renames the folder "sub". "swap" puts
 * another database in place, made from the old one, and "reset" an old backup; both leave the journals of the replaced
 * one there. "look" only reads.
 */
const AGENTS =
  'add change empty migrate vacuum mode rebuild copy overwrite move delete revert sed tidy rename swap reset look'.split(
    ' ',
  );
/** What can be done with a table. */
const WITH_TABLES = 'add change empty open close kill copy move delete sed'.split(' ');
const WITHOUT_WRITING = ['move', 'delete', 'rebuild', 'sed', 'tidy', 'swap', 'reset', 'look'];
const WITH_TWO = ['copy', 'move', 'overwrite'];
const MODES = ['wal', 'delete', 'persist', 'truncate'];
/** A name that ends with "t" is that of a table, which consists of two files with the same lines. */
const NAMES = ['a', 'b', 'sub/c', 'sub/t', 't'];
const OF_TABLE = ['.dat', '.idx'];
const isTable = (name: string) => name.endsWith('t');
const partsOf = (name: string) => (isTable(name) ? OF_TABLE : PARTS);
const nameOf = (rel: string) => rel.replace(/\.(dat|idx)$/, '');

type Happens = Event<'owner' | 'agent'>;

function make(pick: Pick) {
  const events = Array.from({ length: pick([3, 4, 5, 6, 7, 8, 9, 10]) }, (): Happens => {
    const who = pick(['owner', 'agent'] as const);
    const file = pick(['a', 'a', 'a', 'b', 'sub/c', 'sub/c', 'sub/t', 'sub/t']);
    const to = pick(NAMES.filter((name) => name !== file && isTable(name) === isTable(file)));
    const act = pick(who === 'owner' ? OWNERS : AGENTS);
    return { how: pick(['run', 'also', '', '']), who, act, file, to };
  });
  return { events };
}

/** Sequences that once showed a fault. */
const KNOWN = `
  owner open a, agent tidy a, run agent revert a, owner add a: restore 0
  owner open a, agent overwrite sub/c a: restore 0
  agent copy sub/t t: undo 0
  owner open sub/c, agent empty sub/c, also agent rebuild sub/c: restore 0
  owner open a, agent rebuild a, also owner add a: restore 0
  run agent delete a, run owner undo sub/t, owner delete a: restore 0
  agent move b a, owner open a, run agent vacuum a, agent change a, agent delete sub/c: undo 1
  owner open a, agent move a sub/c: undo 1
  run owner open a, agent delete a, also owner add a, owner undo a: restore 0
  run owner open a, agent revert a, run agent change a, run owner add a: undo 2
  owner open a, agent move a sub/c, run agent change sub/c: undo 0
  owner open a, owner add a, agent swap a, owner add a, owner close a: restore and back 0
  owner open a, owner add a, agent swap a, also agent look a, owner add a: restore 0
  owner open a, agent add a, agent reset a, owner add a, agent move sub/t t: undo 0
  owner open a, agent overwrite sub/c a, also owner change a, agent copy a b, agent change a: undo 1`;

const programs: DatabaseProgram[] = [];
const idle: DatabaseProgram[] = [];
/** Reads databases for the test. */
let reading: Promise<DatabaseProgram> | undefined;
async function takeProgram(home: string): Promise<DatabaseProgram> {
  const program = idle.pop() ?? (await startDatabaseProgram(home));
  if (!programs.includes(program)) programs.push(program);
  running.add(program.pid);
  return program;
}
afterAll(async () => {
  if (reading) programs.push(await reading);
  for (const { pid } of programs) if (existsSync(`/proc/${pid}`)) process.kill(Number(pid));
});

const run = promisify(execFile);

/** Plays a case and notes the faults that it shows. */
async function tryOut(trial: Trial<Happens>) {
  const { events, number, folder, story, faults } = trial;
  const whose = { ...talk, conversation: `talk ${number}` };
  const at = (name: string) => join(folder, name);
  let countLines = 0;
  const newLine = (who: string) => `${who}${++countLines}`;
  mkdirSync(at('sub'));
  reading ??= startDatabaseProgram(dirname(folder));
  const reader = await reading;
  let program = await takeProgram(dirname(folder));

  /**
   * Maps the inode number of each file that agents have put in a database's place to that of the journal already there.
   */
  const swapped = new Map<number, number | undefined>();
  const numberOf = (name: string) => statSync(at(name), { throwIfNoEntry: false })?.ino;
  /** Whether the journal beside a database belongs to the database that was there before. */
  function hasOldJournal(name: string): boolean {
    const journal = numberOf(`${name}-wal`);
    return journal !== undefined && swapped.get(numberOf(name) ?? 0) === journal;
  }

  async function contentOf(name: string): Promise<string> {
    if (!isTable(name))
      return (await reader.ask(hasOldJournal(name) ? 'look at file' : 'look', at(name))).content ?? '';
    const parts = OF_TABLE.map((part) => at(name + part)).map((path) =>
      existsSync(path) ? readFileSync(path, 'utf8') : 'nothing',
    );
    return parts[0] === parts[1] ? parts[0]! : `damaged: ${parts.join(' ')}`;
  }
  async function read(): Promise<Texts> {
    const rels = Object.keys(readFolder(folder)).filter((rel) => !/-(wal|shm|journal)$/.test(rel));
    const names = [...new Set(rels.map(nameOf))].sort();
    return Object.fromEntries(await Promise.all(names.map(async (name) => [name, await contentOf(name)])));
  }
  const sqlite = (name: string, sql: string) =>
    run('/usr/bin/sqlite3', ['-cmd', '.timeout 3000', at(name), sql]).then(
      () => '',
      ({ stderr }) => `failed: ${stderr.trim()}`,
    );

  const backupOf = (name: string) => `${folder} ${name.replace('/', ' ')}`;
  const { documents, places, lastChangedBy, leftByAgents, begin, judge, judgeDeleted } = openTexts(trial);
  /** Documents of which the owner has brought back the present content, and has written nothing since. */
  const restored = new Set<Document>();
  /** Maps the names of the files that the owner's program keeps open to their documents. */
  const open = new Map<string, Document | undefined>();
  /**
   * Maps the names of the files that the program has opened to their inode numbers, as long as nobody has damaged them.
   */
  const opened = new Map<string, number>();
  /** What the program had in its databases as the present command began. */
  const seen = new Map<string, string>();
  /** The modes that each file may have after a restore. */
  const modes = new Map<string, Set<number>>();
  const modeOf = (name: string) => (isTable(name) ? 0 : statSync(at(name)).mode);
  function noteModes(names: string[]) {
    for (const name of names) modes.set(name, new Set([...(modes.get(name) ?? []), modeOf(name)]));
  }
  const create = (line: string) => `CREATE TABLE shop (line); INSERT INTO shop (line) VALUES ('${line}')`;
  await sqlite('a', `PRAGMA journal_mode = wal; ${create(newLine('O'))}`);
  await sqlite('sub/c', create(newLine('O')));
  for (const [index, name] of ['a', 'sub/c'].entries()) {
    utimesSync(at(name), 1e9, 1e9 + index);
    chmodSync(at(name), 0o640);
    copyFileSync(at(name), backupOf(name));
    utimesSync(backupOf(name), 1e9, 1e9 + index);
  }
  const row = newLine('O');
  for (const part of OF_TABLE) writeFileSync(at(`sub/t${part}`), `${row}\n`);
  await choose(whose, folder);
  const original = await read();
  for (const [name, content] of Object.entries(original)) begin(name, content);
  noteModes(Object.keys(original));

  const isOpen = (name: string) => open.has(name);
  async function closeAll(): Promise<boolean> {
    await program.ask('close');
    const hadOpen = open.size > 0;
    open.clear();
    return hadOpen;
  }
  function wrote(document: Document, content: string) {
    document.newest = content;
    document.texts.add(content);
    delete document.deletedAt;
    restored.delete(document);
  }

  /** Writes into a database with the owner's program. */
  async function writeAsOwner(name: string, sql: string): Promise<string> {
    const { content = '', isReopened, failed } = await program.ask('write', at(name), sql);
    if (failed) return `failed: ${failed}`;
    if (isReopened) open.set(name, places.get(name));
    if (isReopened) seen.delete(name);
    if (isReopened) opened.set(name, statSync(at(name)).ino);
    const document = (isOpen(name) ? open.get(name) : places.get(name)) ?? begin(name, content);
    if (isOpen(name)) open.set(name, document);
    wrote(document, content);
    return isReopened ? 'opened again' : '';
  }

  /** Copies, moves or deletes all files of a database or table. */
  function arrange(act: string, file: string, to: string) {
    for (const part of partsOf(file)) {
      if (act !== 'delete') rmSync(at(to + part), { force: true });
      if (!existsSync(at(file + part))) continue;
      if (act === 'delete') rmSync(at(file + part));
      else if (act === 'move') renameSync(at(file + part), at(to + part));
      else copyFileSync(at(file + part), at(to + part));
    }
    const document = places.get(file);
    if (act !== 'copy') places.delete(file);
    if (act === 'move') places.delete(to);
    if (act === 'move' && document) places.set(to, document);
    return document;
  }

  function renameFolder() {
    const [from, to] = existsSync(at('old')) ? ['old', 'sub'] : ['sub', 'old'];
    if (existsSync(at(to))) return;
    renameSync(at(from), at(to));
    for (const [name, document] of [...places].filter(([name]) => name.startsWith(`${from}/`))) {
      places.delete(name);
      places.set(name.replace(from, to), document);
    }
  }

  /** Puts a new file in place of a database, as a copy of another or of itself. */
  async function replace(name: string, source: string, how: string): Promise<string> {
    const failed = await sqlite(source, `${how} '${at('.new')}'`);
    if (failed) return failed;
    for (const part of PARTS) rmSync(at(name + part), { force: true });
    renameSync(at('.new'), at(name));
    return '';
  }

  /** Puts a new file in place of a database, but leaves the journals there. */
  function putOver(name: string) {
    const isSame = readFileSync(at('.new')).equals(readFileSync(at(name)));
    if (!isSame) swapped.set(numberOf('.new')!, numberOf(`${name}-wal`));
    renameSync(at('.new'), at(name));
    return '';
  }

  /** Carries out an event, if that is possible. Returns what went wrong for the owner or the agent. */
  async function act({ who, act, file, to }: Happens, before: Texts): Promise<string> {
    const [isOwner, isThere] = [who === 'owner', file in before];
    if (act === 'rename') renameFolder();
    if (act === 'rename' || (!isThere && act !== 'add' && !isOpen(file))) return '';
    if (isTable(file) && !WITH_TABLES.includes(act)) return '';
    if (WITH_TWO.includes(act) && (!isThere || (isOwner && to in before))) return '';
    for (const name of [file, to]) mkdirSync(dirname(at(name)), { recursive: true });
    const line = newLine(isOwner ? 'O' : 'A');
    if (act === 'revert') {
      if (!existsSync(backupOf(file))) return '';
      if (isOwner && open.delete(file)) await program.ask('close', at(file));
      for (const part of PARTS) rmSync(at(file + part), { force: true });
      copyFileSync(backupOf(file), at(file));
      const { mtime } = statSync(backupOf(file));
      utimesSync(at(file), mtime, mtime);
      const content = await contentOf(file);
      if (isOwner) wrote(places.get(file) ?? begin(file, content), content);
      return '';
    }
    if (isTable(file) && ['add', 'change', 'empty'].includes(act)) {
      // the owner's program has the lines in its memory
      const inMemory = isOwner ? open.get(file) : undefined;
      const lines = linesOf(inMemory?.newest ?? before[file] ?? '');
      const content = [...lines.slice({ add: 0, change: 1 }[act] ?? Infinity), line, ''].join('\n');
      if (inMemory) await program.ask('write table', at(file), content);
      else for (const part of OF_TABLE) writeFileSync(at(file + part), content);
      if (isOwner) wrote(inMemory ?? places.get(file) ?? begin(file, content), content);
      return '';
    }
    const insert = `INSERT INTO shop (line) VALUES ('${line}')`;
    const update = `UPDATE shop SET line = '${line}' WHERE rowid = (SELECT min(rowid) FROM shop)`;
    if (isOwner) {
      if (act === 'add' || act === 'change') return writeAsOwner(file, act === 'add' ? insert : update);
      if (act === 'open') {
        const how = isTable(file) ? 'open table' : 'open';
        if (isOpen(file) || !isThere || (await program.ask(how, at(file))).failed) return '';
        open.set(file, places.get(file));
        if (!isTable(file)) opened.set(file, statSync(at(file)).ino);
      } else if (act === 'kill' || act === 'die') {
        if (!isOpen(file)) return '';
        if (act === 'kill') process.kill(Number(program.pid), 'SIGKILL');
        else void program.ask('die', at(file));
        await expect.poll(() => existsSync(`/proc/${program.pid}`), { timeout: 9000 }).toBe(false);
        running.delete(program.pid);
        open.clear();
        program = await takeProgram(dirname(folder));
      } else {
        for (const name of [file, to]) if (open.delete(name)) await program.ask('close', at(name));
        if (act === 'close' || !isThere) return '';
        const document = arrange(act, file, to);
        if (act === 'copy') begin(to, before[file]!);
        if (act === 'delete' && document) document.deletedAt = story.length;
      }
      return '';
    }
    if (act === 'sed') {
      const parts = partsOf(file).map((part) => at(file + part));
      for (const path of parts.filter(existsSync)) await run('sed', ['-i', 's/colour/color/', path]);
      return '';
    }
    if (act === 'move' || act === 'delete' || isTable(file)) {
      arrange(act, file, to);
      return '';
    }
    if (!isThere) return '';
    if (act === 'swap')
      return (
        (await sqlite(file, `VACUUM INTO '${at('.new')}'`)) ||
        (await sqlite('.new', `CREATE TABLE IF NOT EXISTS shop (line); ${insert}`)) ||
        putOver(file)
      );
    if (act === 'look') return sqlite(file, 'SELECT * FROM shop');
    if (act === 'reset') {
      if (!existsSync(backupOf(file))) return '';
      copyFileSync(backupOf(file), at('.new'));
      return putOver(file);
    }
    if (act === 'copy') return replace(to, file, '.backup');
    if (act === 'rebuild') return replace(file, file, 'VACUUM INTO');
    if (act === 'tidy' || act === 'overwrite') {
      if (act === 'overwrite') opened.delete(to);
      if (act === 'overwrite') copyFileSync(at(file), at(to));
      else for (const part of PARTS.slice(1)) rmSync(at(file + part), { force: true });
      return '';
    }
    const sql: Record<string, string> = {
      add: `CREATE TABLE IF NOT EXISTS shop (line); ${insert}`,
      change: update,
      empty: `DELETE FROM shop; ${insert}`,
      migrate: `ALTER TABLE shop ADD COLUMN ${line}`,
      vacuum: 'VACUUM',
      mode: `PRAGMA journal_mode = ${MODES[countLines % MODES.length]}`,
    };
    return sqlite(file, sql[act]!);
  }

  async function work(event: Happens) {
    const before = await read();
    const said = await act(event, before);
    const after = await read();
    for (const name of changedNames(before, after)) {
      lastChangedBy.set(name, event.who);
      if (after[name] === undefined) continue;
      if (event.who === 'owner') noteModes([name]);
      else {
        leftByAgents.add(name + after[name]);
        places.get(name)?.texts.add(after[name]);
      }
    }
    story.push(`${wordsOf(event, WITH_TWO)}: ${summary(after)} ${said}`);
  }

  const tell = async (what: string) => story.push(`${what}: ${summary(await read())}`);
  const owner = openRestores<Texts>(trial, {
    tell,
    nameOf,
    close: closeAll,
    // the numbers in `KNOWN`, as in "restore 0", don't count the restore points that the owner's restores have taken
    counts: ({ reason }) => !reason.startsWith('undo'),
  });
  const { saved, isAsked } = owner;

  /** The owner restores or undoes something and then works on. */
  async function restoreMeanwhile({ act, file }: Happens) {
    const before = await read();
    const which = NAMES.indexOf(file);
    const row = act === 'undo' && (await owner.changeAt(whose, which));
    const point = act === 'restore' && (await owner.pointAt(which));
    if (row) await owner.undoChange(whose, row);
    else if (point) await owner.restoreTo(point.id);
    else return;
    const after = await read();
    for (const name of Object.keys({ ...before, ...after })) {
      const content = after[name];
      if (content === before[name] && lastChangedBy.get(name) !== 'agent') continue;
      lastChangedBy.set(name, 'app');
      if (content !== undefined && places.get(name)?.texts.has(content)) continue;
      const known = documents.find(({ texts }) => content !== undefined && texts.has(content));
      places.delete(name);
      if (known) places.set(name, known);
      else if (content !== undefined && !leftByAgents.has(name + content)) begin(name, content);
    }
    for (const [name, document] of places) if (after[name] !== before[name]) restored.add(document);
    // what is missing now is missing by the owner's decision
    const isPresent = ({ newest }: Document) => Object.values(after).some((text) => contains(text, newest));
    documents.splice(0, documents.length, ...documents.filter(isPresent));
  }

  async function lookAsOwner() {
    seen.clear();
    for (const name of open.keys())
      if (!isTable(name)) seen.set(name, (await program.ask('read', at(name))).content ?? '');
  }
  async function checkAsOwner() {
    for (const [name, content] of isIntact ? seen : []) {
      const { content: now = '', failed } = open.has(name)
        ? await program.ask('read', at(name))
        : { content };
      if (!failed && !contains(now, content)) faults.push("the owner's program has lost rows");
    }
  }

  let countRuns = 0;
  /** What the owner's program has changed during the present command. */
  const written = new Set<string>();
  /** Whether the agent has written into no database during the present command. */
  let isIntact = true;
  let stop: (() => Promise<unknown>) | undefined;
  /** Ends the agent's command. If it had cut off the owner's program from a database, they are connected again. */
  async function endCommand() {
    const before = open.size && stop ? await read() : undefined;
    await stop?.();
    if (stop) await checkAsOwner();
    stop = undefined;
    const after = before ? await read() : {};
    for (const name in before) if (after[name] !== before[name]) lastChangedBy.set(name, 'owner');
    if (NAMES.some(hasOldJournal)) faults.push('a new database has the old one’s journal');
  }
  for (const event of events) {
    const { who, act, file, how } = event;
    const isDuring = stop !== undefined && how === 'also';
    // the README says what may be lost of the owner's work during a command
    if (isDuring && who === 'owner' && !(isOpen(file) && ['add', 'change'].includes(act))) continue;
    // nothing could tell apart what the owner and an agent write into a database at the same time
    if (isDuring && who === 'agent' && written.has(file) && !WITHOUT_WRITING.includes(act)) continue;
    if (isDuring && who === 'owner') written.add(file);
    if (!isDuring) {
      await endCommand();
      written.clear();
    }
    if (who === 'agent' && !isDuring) {
      if (how === 'run') countRuns++;
      const ids = { conversation_id: whose.conversation, run_id: `${number} ${countRuns}` };
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder] } as const;
      stop = await beforeStep(folder, { ...origin, ...ids }, request);
      const files = await read();
      if ((await owner.noteNew(files)).length) noteModes(Object.keys(files));
      await lookAsOwner();
      isIntact = true;
    }
    if (who === 'agent' ? !WITHOUT_WRITING.includes(act) : act !== 'add') isIntact = false;
    await (act === 'restore' || act === 'undo' ? restoreMeanwhile(event) : work(event));
    await passTime();
  }
  await endCommand();

  async function judgeEnd() {
    const before = await read();
    const ended = await owner.finish({ whose, read });
    if (ended?.isBack) {
      const back = await read();
      await closeAll();
      if (changedNames(back, await read()).length) faults.push('a database changed as its program ended');
    }
    if (!ended || ended.isBack) return;
    const { undone, point } = ended;
    const after = await read();
    const present = point && saved.get(point.id);
    for (const [name, content] of Object.entries(after)) {
      const isAgents = lastChangedBy.get(name) === 'agent' && !isAsked(name);
      if (isAgents && present && name in present && !modes.get(name)?.has(modeOf(name)))
        faults.push('a mode did not come back');
      if (content.startsWith('damaged') && !before[name]?.startsWith('damaged')) faults.push('damaged');
    }
    // lines that the owner's program wrote into a replaced file may come back too
    const isSame = (now = '', was: string) => contains(now, was);
    judge({ before, after, undone, saved: present ?? {}, isAsked, isSame });
    judgeDeleted({ before, after, undone });

    const inPoints = [...saved.values()].flatMap((files) => Object.values(files));
    const isSaved = ({ newest }: Document) => inPoints.some((content) => contains(content, newest));
    let missing = documents
      .filter((each) => each.deletedAt === undefined && !(restored.has(each) && isSaved(each)))
      .map(({ newest }) => newest);
    for (const name of open.keys()) {
      if (isTable(name) || !existsSync(at(name)) || opened.get(name) !== statSync(at(name)).ino) continue;
      const said = await writeAsOwner(name, `INSERT INTO shop (line) VALUES ('${newLine('O')}')`);
      if (said || (await contentOf(name)) !== open.get(name)?.newest) faults.push("the program can't go on");
    }
    await closeAll();
    async function isFound() {
      const present = Object.values(await read());
      missing = missing.filter((content) => !present.some((each) => contains(each, content)));
      return !missing.length;
    }
    const restores = owner.restoresOfAsked(point?.id);
    if (!(await isFound()) && !(await owner.canBeFound({ talks: [whose], isFound, restores })))
      faults.push("the owner's newest lines are lost");
  }
  await judgeEnd();
  await closeAll();
  running.delete(program.pid);
  idle.push(program);
}

test('a restore or an undo after random work with databases loses nothing', { timeout: 1e7 }, async () => {
  const ends = ['restore', 'restore and back', 'undo'] as const;
  const work = { known: KNOWN, make, ends, withTwo: WITH_TWO, tryOut, atOnce: 13, few: 3 };
  expect(await failuresOf(work)).toBe('');
});
