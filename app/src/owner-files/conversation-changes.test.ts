import { execFileSync, spawn } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { fillGitFolder, git } from '../../../tests/support/git-folder.ts';
import { startAside, withWindow } from '../../../tests/support/processes.ts';
import { agentWrites, makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import {
  ACCESS_LIST,
  attributesOf,
  giveAttributes,
  INHERITED_LIST,
  listWith,
} from '../foundation/file-attributes.ts';
import { findProgram } from '../foundation/find-program.ts';
import { openLeftovers } from '../foundation/leftovers.ts';
import { changedAt, countsWrittenBytes, disksBelow, mountedAt, sharesBlocks } from '../foundation/mounts.ts';
import { startCommandLine } from '../foundation/process-tree.ts';
import type { CheckpointSummary } from '../shared/records/restore.ts';
import * as log from './activity-log.ts';
import { formerPlaces } from './agents-changes.ts';
import { beforeStep } from './before-step.ts';
import { changes, difference } from './conversation-changes.ts';
import { takeBackUndo, undo, undoRow } from './undo-change.ts';
import { closeCopy, openCopy } from './private-copy.ts';
import { refusalWhileAway } from './restorable.ts';
import { clearAll, list, preview, restore } from './restore-points.ts';
import { changesSince, noteChanges } from './step-changes.ts';
import { unfinishedSteps, watchStep } from './step-watch.ts';
import { MOMENT_MS } from './watched-folder.ts';
import { NOTES } from './work-brief.ts';

vi.mock('../foundation/mounts.ts', { spy: true });

const OVER_BACKUP = 50 * 1024 * 1024 + 1;

/** `work` is what the agent's command does in the folder. */
async function agentRuns(
  folder: string,
  work: () => unknown,
  { run_id = 'run', conversation_id = 'talk', command = '' } = {},
) {
  const end = await beforeStep(
    folder,
    { ...origin, run_id, conversation_id },
    { kind: 'run_command', agent_id: 'maya', place: [folder], ...(command && { command }) },
  );
  await work();
  await end?.();
  const row = { type: 'action', status: 'completed', owner_id: talk.owner } as const;
  await log.record({ ...row, ...origin, kind: 'run_command' });
}

/** Like `agentRuns`, but really runs the command. */
async function agentCalls(folder: string, command: string, run_id = 'run') {
  const asked = { kind: 'run_command', agent_id: 'maya', place: [folder], cwd: folder, command };
  const end = await beforeStep(folder, { ...origin, run_id }, asked);
  await startCommandLine(command, { cwd: folder, onOutput() {} }).ended;
  await end?.();
}

const listed = async () =>
  (await changes(talk)).files.map(({ name, status, others }) =>
    [status, name, ...(others ? [`changed ${others}`] : [])].join(' '),
  );

test('each file is listed once, against what it was before the first change', async () => {
  const { computer, folder, at } = await makePlace({
    twice: 'a\n',
    back: 'same',
    picture: '\0a',
    huge: '',
    link: { link: 'twice' },
  });
  truncateSync(at('huge'), OVER_BACKUP);
  const writes = {
    twice: 'b\n',
    link: 'c\nd\n',
    back: 'same',
    picture: '\0b',
    huge: 'x',
    brief: 'x',
    [NOTES]: 'x',
  };
  for (const [name, text] of Object.entries(writes)) await agentWrites(at(name), text);
  rmSync(at('brief'));
  const killed = { status: 'failed', outcome_unknown: true };
  await agentWrites(at('killed'), 'x', killed);
  await agentWrites(at('killed'), 'never written', killed);
  fillFolder(folder, { killed: 'x' });
  await agentWrites(computer.at('outside'), 'new');
  await agentWrites(at('of another owner'), 'x', { owner_id: 'noa' });
  await agentWrites(at('of no conversation'), 'x', { conversation_id: '' });

  expect(await changes(talk)).toMatchObject({
    folder,
    added: 4,
    removed: 1,
    files: [
      { name: computer.at('outside'), status: 'added', added: 1 },
      { name: 'huge', unknown: true, added: 0 },
      { name: 'killed', status: 'added', added: 1, others: '' },
      { name: 'picture', binary: true },
      { name: 'twice', path: at('twice'), status: 'changed', added: 2, removed: 1 },
    ],
  });
  expect((await changes({ ...talk, conversation: '' })).files).toEqual([]);
  expect(await difference(talk, at('of another owner'))).toBeNull();
});

test('an old text that is now UTF-8 has changed, also where it reads the same', async () => {
  const [old, edited] = [Buffer.of(0xf0, 0xe5, 0xf2, 0xe4), Buffer.of(0xf0, 0xe5, 0xf2, 0xe4, 0xe4)];
  const { folder, at } = await makePlace({ converted: old, edited: old });
  await agentWrites(at('converted'), 'נועה');
  await agentRuns(folder, () => fillFolder(folder, { edited }));
  expect(await listed()).toEqual(['changed converted', 'changed edited']);
  expect((await difference(talk, at('edited')))?.hunks[0]?.lines).toMatchObject([
    { t: '-', text: 'נועה' },
    { t: '+', text: 'נועהה' },
  ]);
});

test('undoing one conversation’s change keeps another’s on its list, and what the owner wrote between them', async () => {
  const { folder, at } = await makePlace({ list: 'rye' });
  const other = { run_id: 'other run', conversation_id: 'another' };
  await agentRuns(folder, () => fillFolder(folder, { list: 'rye, by Maya' }));
  fillFolder(folder, { list: 'rye, by Maya, by the owner' });
  await agentRuns(folder, () => fillFolder(folder, { list: 'all anew' }), other);
  expect(await undo({ ...talk, conversation: 'another' }, at('list'))).toMatchObject({ ok: true });
  expect(await listed()).toEqual(['changed list changed since']);
  expect(await undo(talk, at('list'))).toMatchObject({ ok: false, reason: 'changed_since' });
  expect(readFolder(folder)).toEqual({ list: 'rye, by Maya, by the owner' });
});

test('what the owner has undone stays so when a restore takes another conversation’s changes back', async () => {
  const saved = { notes: 'neck reset, 12 hours', list: 'rye', prices: 'rye 10' };
  const { folder, at } = await makePlace(saved);
  await agentWrites(at('notes'), 'repaired');
  await agentWrites(at('made'), 'new');
  await agentRuns(folder, () => fillFolder(folder, { list: 'oat' }));
  const other = { run_id: 'other run', conversation_id: 'another' };
  await agentRuns(folder, () => fillFolder(folder, { prices: 'rye 12' }), other);
  const [point] = await list();
  const [, , , write] = await log.list();
  expect(await undoRow(write!.id)).toMatchObject({ ok: true, restored: 'previous' });
  for (const name of ['made', 'list']) expect(await undo(talk, at(name))).toMatchObject({ ok: true });
  const plan = await preview(point!.id);
  expect(plan.ok && plan.files.map(({ rel, yours = '' }) => `${rel} ${yours}`)).toEqual([
    'list yes',
    'made yes',
    'notes yes',
    'prices ',
  ]);
});

test.each(['undo', 'restore'])(
  'a list that one agent cut comes back whole after what another did to it was taken back (%s)',
  async (how) => {
    const { folder, at } = await makePlace({ list: 'Adler\nBaum\nCohen\nDvorak\n' });
    const other = { run_id: 'other run', conversation_id: 'another' };
    await agentRuns(folder, () => fillFolder(folder, { list: 'Adler\n' }), other);
    if (how === 'restore') fillFolder(folder, { list: 'Adler\nGold\n' });
    await agentRuns(folder, () => fillFolder(folder, { list: 'nonsense' }));
    if (how === 'undo') expect(await undo(talk, at('list'))).toMatchObject({ ok: true });
    else await restore((await list())[0]!.id);
    expect(readFolder(folder)).toEqual({ list: how === 'undo' ? 'Adler\n' : 'Adler\nGold\n' });
    await agentRuns(folder, () => rmSync(at('list')), { run_id: 'third run', conversation_id: 'third' });
    await restore((await list()).at(-1)!.id);
    expect(readFolder(folder)).toMatchObject({ list: 'Adler\nBaum\nCohen\nDvorak\n' });
  },
);

test.each([
  ['in a conversation', 'talk'],
  ['in the run of a trigger', ''],
])(
  'undoing one change names the files in which the agent’s others remain, %s',
  async (_, conversation_id) => {
    const saved = { open: 'INV-1\nINV-2\n', paid: 'INV-0\n', back: 'old', other: 'old' };
    const { folder, at } = await makePlace(saved);
    const inRun = { run_id: 'booking', conversation_id };
    await agentWrites(at('other'), 'new', { run_id: 'another', conversation_id: 'another' });
    await agentWrites(at('paid'), 'INV-0\nINV-1\n', inRun);
    const [row] = await log.list();
    await agentRuns(folder, () => fillFolder(folder, { open: 'INV-2\n', back: 'new', made: 'new' }), inRun);
    fillFolder(folder, { back: 'old', made: 'newer' });
    const undone = conversation_id ? await undo(talk, at('paid')) : await undoRow(row!.id);
    const changed_together = { names: ['made', 'open'], count: 2 };
    expect(undone).toMatchObject({ ok: true, changed_together });
  },
);

test('undoing a file that took the place of a link puts the link back', async () => {
  const saved = { page: 'old', start: { link: 'page' } };
  const { folder, at } = await makePlace(saved);
  await agentRuns(folder, () => {
    rmSync(at('start'));
    fillFolder(folder, { start: 'new' }); // as `sed -i` does
  });
  expect(await undo(talk, at('start'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual(saved);
});

test('a file comes back in the place of a folder that an agent has made, once that is empty', async () => {
  const { folder, at } = await makePlace({ notes: 'old' });
  await agentRuns(folder, () => {
    rmSync(at('notes'));
    fillFolder(folder, { 'notes/new': 'new' });
  });
  expect(await undo(talk, at('notes'))).toMatchObject({ ok: false, reason: 'changed_since' });
  expect(await undo(talk, at('notes/new'))).toMatchObject({ ok: true });
  expect(await undo(talk, at('notes'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ notes: 'old' });
});

test('a file that only got other line ends is listed, and goes back', async () => {
  const { folder, at } = await makePlace({ 'import.csv': 'rye;3\r\n' });
  await agentRuns(folder, () => fillFolder(folder, { 'import.csv': 'rye;3\n' }));
  expect(await listed()).toEqual(['changed import.csv']);
  expect(await undo(talk, at('import.csv'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ 'import.csv': 'rye;3\r\n' });
  expect(await listed()).toEqual([]);
});

test('a photo that a command changed with its old size and time is listed, and goes back', async () => {
  const { folder, at } = await makePlace({ 'a.jpg': '\0old', 'b.jpg': '\0same' });
  for (const name of ['a.jpg', 'b.jpg']) utimesSync(at(name), 1000, 1000);
  await agentRuns(folder, () => {
    fillFolder(folder, { 'a.jpg': '\0new' });
    utimesSync(at('a.jpg'), 1000, 1000);
    chmodSync(at('b.jpg'), 0o600);
  });
  expect(await listed()).toEqual(['changed a.jpg']);
  const point = (await list())[0]!;
  expect(await preview(point.id)).toMatchObject({ files: [{ rel: 'a.jpg' }, { rel: 'b.jpg' }] });
  expect(await undo(talk, at('a.jpg'))).toMatchObject({ ok: true });
  expect([readFolder(folder)['a.jpg'], await listed()]).toEqual(['\0old', []]);
});

test.runIf(process.getuid?.() === 0)(
  "a colleague's plan is theirs again when a command's change is undone",
  async () => {
    const { folder, at } = await makePlace({ plan: 'old', list: 'old', wages: 'old' });
    const places = ['plan', 'list', 'wages'].map(at);
    async function rights() {
      const lists = await attributesOf(places);
      return places.map((place) => {
        const { mode, uid, gid } = statSync(place);
        return [mode & 0o777, uid, gid, lists.get(place)];
      });
    }
    for (const name of ['plan', 'list']) chownSync(at(name), 1005, 1006);
    chmodSync(at('plan'), 0o660);
    await giveAttributes(at('wages'), { [ACCESS_LIST]: listWith({ accounts: [1005], groups: [] }, 0o600) });
    const before = await rights();
    await agentRuns(folder, () => {
      for (const name of ['plan', 'wages']) {
        fillFolder(folder, { new: 'by Maya' });
        renameSync(at('new'), at(name));
      }
      rmSync(at('list'));
    });
    for (const place of places) expect(await undo(talk, place)).toMatchObject({ ok: true });
    expect(await rights()).toEqual(before);
  },
);

test('a script can still be run after a command has put a new one in its place', async () => {
  const { folder, at } = await makePlace({ 'backup.sh': 'old', notes: 'old' });
  chmodSync(at('backup.sh'), 0o755);
  await agentCalls(folder, 'for name in *; do echo new > new; mv new $name; done');
  expect(['backup.sh', 'notes'].map((name) => statSync(at(name)).mode & 0o111)).toEqual([0o111, 0]);
  // giving the rights back doesn't count as a later change. Programs of other tests may have written meanwhile ("beside")
  const { files } = await changes(talk);
  expect(files.map(({ name, others }) => [name, others === 'since'])).toEqual([
    ['backup.sh', false],
    ['notes', false],
  ]);
});

test.runIf(process.getuid?.() === 0)(
  'a web server can still write to its files and folders after a command has put new ones in their places',
  async () => {
    const files = {
      orders: 'bread\n',
      visits: '1\n',
      log: 'a\n',
      prices: 'old',
      'cache/page': 'old',
      'own/a': 'a',
    };
    const { computer, folder, at } = await makePlace(files);
    chmodSync(computer.at(''), 0o755);
    chownSync(at('orders'), 33, 33);
    for (const [name, mode] of [
      ['log', 0o664],
      ['cache', 0o2775],
    ] as const) {
      chownSync(at(name), 0, 33);
      chmodSync(at(name), mode);
    }
    await giveAttributes(at('visits'), { [ACCESS_LIST]: listWith({ accounts: [33], groups: [] }, 0o644) });
    const command = `for name in orders visits log prices; do echo cake | cat $name - > new; mv new $name; done
      rm -r cache own; mkdir cache own`;
    await agentCalls(folder, command);
    expect(await listed()).toEqual([
      'deleted cache/page',
      'changed log',
      'changed orders',
      'deleted own/a',
      'changed prices',
      'changed visits',
    ]);
    const work = 'for name in orders visits log cache/page; do echo rolls >> $name; done';
    execFileSync('sh', ['-c', work], { cwd: folder, uid: 33, gid: 33 });
    expect(readFolder(folder)).toMatchObject({
      orders: 'bread\ncake\nrolls\n',
      visits: '1\ncake\nrolls\n',
      log: 'a\ncake\nrolls\n',
      'cache/page': 'rolls\n',
    });
    for (const name of ['prices', 'own']) expect(statSync(at(name)).mode & 0o022).toBe(0);
  },
);

test.each([
  ['that is undone', false],
  ['that is undone although the colleague has worked on it since', true],
])('a colleague whose file an agent has edited can still write it when %s', async (_, force) => {
  const { folder, at } = await makePlace({ plan: 'old' });
  const own = async () => (await attributesOf([at('plan')])).get(at('plan'));
  await agentWrites(at('plan'), 'by Maya');
  // as after an edit without root's rights: the file belongs to the owner, and the colleague is on its access list
  const shared = { [ACCESS_LIST]: listWith({ accounts: [1005], groups: [] }, 0o644) };
  await giveAttributes(at('plan'), shared);
  if (force) fillFolder(folder, { plan: 'by a colleague' });
  const has = await own(); // nothing on disks that don't support access lists
  expect(await undo(talk, at('plan'), { force })).toMatchObject({ ok: true });
  expect([readFolder(folder), await own()]).toEqual([{ plan: 'old' }, has]);
});

test.runIf(process.getuid?.() === 0)(
  "what a web server's account writes meanwhile isn't taken for the agent's",
  async () => {
    const { computer, folder, at } = await makePlace({ orders: 'one', page: 'old' });
    chmodSync(computer.at(''), 0o755);
    chmodSync(folder, 0o777);
    chmodSync(at('orders'), 0o664);
    chownSync(at('orders'), 0, 33);
    await agentRuns(folder, async () => {
      fillFolder(folder, { page: 'new', made: 'by the agent' });
      const work = 'echo two >> orders; echo > upload; exec sleep 60';
      const server = spawn('sh', ['-c', work], { cwd: folder, uid: 33, gid: 33 });
      onTestFinished(() => void server.kill());
      await expect.poll(() => existsSync(at('upload'))).toBe(true);
    });
    expect(await listed()).toEqual([
      'added made',
      'changed orders changed beside',
      'changed page',
      'added upload changed beside',
    ]);
  },
);

test('a difference shows at most 4,000 lines of 2,000 characters, and counts them all', async () => {
  const { at } = await makePlace();
  await agentWrites(at('long'), 'x'.repeat(2001) + '\ny'.repeat(4999));
  const shown = await difference(talk, at('long'));
  const lines = shown?.hunks.flatMap((hunk) => hunk.lines);
  expect([shown?.added, shown?.cut, lines?.length, lines?.[0]?.text.length]).toEqual([
    5000,
    true,
    4000,
    2000,
  ]);
});

test("undo goes back through every write of that one file, and over the owner's later text only by force", async () => {
  const { folder, at, shell } = await makePlace({ plan: 'first' });
  await agentWrites(at('plan'), 'second');
  await agentWrites(at('plan'), 'third');
  await agentWrites(at('Plan'), 'another file');
  fillFolder(folder, { plan: "the owner's" });

  expect(await undo(talk, at('plan'))).toMatchObject({ ok: false, reason: 'changed_since' });
  expect(readFolder(folder).plan).toBe("the owner's");
  expect(await undo(talk, at('plan'), { force: true })).toMatchObject({ ok: true, restored: 'previous' });
  expect(shell.desktop.trashed).toEqual([at('plan')]);
  expect(await undo(talk, at('plan'))).toEqual({ ok: false, reason: 'not_found' });
  expect(readFolder(folder)).toEqual({ plan: 'first', Plan: 'another file' });
});

test('a payment that an agent corrected before it was sent and moved goes back to the outbox only by force', async () => {
  const { at } = await makePlace({ 'outbox/1.xml': 'IL00' });
  await agentWrites(at('outbox/1.xml'), 'IL01');
  const [row] = await log.list();
  renameSync(at('outbox/1.xml'), at('sent.xml'));
  const refused = { ok: false, reason: 'changed_since' };
  expect([await undo(talk, at('outbox/1.xml')), await undoRow(row!.id)]).toMatchObject([refused, refused]);
  expect(await undoRow(row!.id, { force: true })).toMatchObject({ ok: true });
});

test('what a command changed is told from what the owner did, and undoing it loses nothing', async () => {
  const saved = { edited: 'old', grown: 'small', 'tools/run.sh': 'run' };
  const { folder, at, shell } = await makePlace({ ...saved, mine: 'a' });
  chmodSync(at('tools/run.sh'), 0o755);
  chmodSync(at('tools'), 0o700);
  utimesSync(at('edited'), 1000, 1000);
  await agentRuns(folder, () => fillFolder(folder, { first: 'by Maya' }));
  fillFolder(folder, { mine: 'by the owner', photo: 'by the owner' });
  await agentRuns(folder, () => {
    fillFolder(folder, { edited: 'newer', made: 'made' });
    truncateSync(at('grown'), OVER_BACKUP);
    for (const name of ['tools', 'first', 'photo']) rmSync(at(name), { recursive: true });
  });

  const changed = ['changed edited', 'changed grown', 'added made', 'deleted photo', 'deleted tools/run.sh'];
  expect(await listed()).toEqual(changed);
  for (const { path } of (await changes(talk)).files)
    expect(await undo(talk, path)).toMatchObject({ ok: true, saved_path: path });
  expect(readFolder(folder)).toEqual({ ...saved, mine: 'by the owner', photo: 'by the owner' });
  expect(['tools', 'tools/run.sh'].map((name) => statSync(at(name)).mode & 0o777)).toEqual([0o700, 0o755]);
  expect(statSync(at('edited')).mtimeMs).toBe(1_000_000);
  expect(shell.desktop.trashed).toEqual([at('grown'), at('made')]);
  fillFolder(folder, { edited: 'by the owner' });
  expect(await listed()).toEqual([]);

  const undone = (await log.list()).find(({ saved_path }) => saved_path === at('edited'));
  expect(undone).toMatchObject({ answer: 'undo', decided_by: 'owner' });
  await log.undo(undone?.id ?? '', { force: true });
  expect(readFolder(folder).edited).toBe('newer');
});

test("the owner's later work on a changed file is marked, and replaced only by force, or not at all if an agent had deleted the file", async () => {
  const { folder, at } = await makePlace({ edited: 'old', gone: 'old', written: 'old' });
  await agentWrites(at('written'), 'by Maya');
  await agentRuns(folder, () => {
    fillFolder(folder, { edited: 'by Maya', made: 'by Maya', written: 'again' });
    rmSync(at('gone'));
  });
  const owners = { edited: 'my text', gone: 'my text', made: 'my text', written: 'my text' };
  fillFolder(folder, owners);

  const marked = ['changed edited', 'changed gone', 'added made', 'changed written'];
  expect(await listed()).toEqual(marked.map((file) => `${file} changed since`));
  expect(await undo(talk, at('gone'))).toMatchObject({ ok: true });
  const back = { gone: 'my text', 'gone (2)': 'old' };
  const changed = Object.keys(owners).filter((name) => name !== 'gone');
  for (const name of changed)
    expect(await undo(talk, at(name))).toEqual({ ok: false, reason: 'changed_since' });
  expect(readFolder(folder)).toEqual({ ...owners, ...back });
  for (const name of changed) expect(await undo(talk, at(name), { force: true })).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ ...back, edited: 'old', written: 'old' });
});

test('what the owner wrote between two changes of an agent is asked about', async () => {
  const { folder, at } = await makePlace({ page: 'old', notes: 'old', agents: 'old' });
  await agentRuns(folder, () => fillFolder(folder, { page: 'by Maya', notes: 'by Maya', agents: 'by Maya' }));
  fillFolder(folder, { page: 'a day of my work', notes: 'a day of my notes' });
  await agentRuns(folder, () => fillFolder(folder, { page: 'a day of my work, by Maya', agents: 'again' }));
  await agentWrites(at('notes'), 'a day of my notes, by Maya');
  await agentWrites(at('agents'), 'by Maya again');
  const present = readFolder(folder);

  const marked = ['changed agents', 'changed notes changed beside', 'changed page changed beside'];
  expect(await listed()).toEqual(marked);
  expect(await undo(talk, at('page'))).toEqual({ ok: false, reason: 'changed_beside' });
  const id = (await list()).at(-1)?.id ?? '';
  const planned = async () => {
    const plan = await preview(id);
    return plan.ok && plan.files.map(({ seen: _, does: __, ...file }) => file);
  };
  const overwritten = { yours: 'yes', isOverwritten: true };
  const yours = [{ rel: 'agents' }, { rel: 'notes', ...overwritten }, { rel: 'page', ...overwritten }];
  expect(await planned()).toEqual(yours);
  const restored = await restore(id);
  await restore(('undo_point' in restored && restored.undo_point) || '');
  expect(readFolder(folder)).toEqual(present);
  expect(await planned()).toEqual(yours);
});

test('what the owner corrected is in the list when an agent puts the files back as they were or unpacks them again', async () => {
  const { folder, at } = await makePlace({ page: 'old', letter: 'old' });
  const asDelivered = (path: string, data: string) => {
    fillFolder(folder, { [path]: data });
    utimesSync(at(path), 1e9, 1e9);
  };
  await agentRuns(folder, () => fillFolder(folder, { page: 'by Maya' }));
  await agentRuns(folder, () => asDelivered('contract', 'in Hebrew'));
  await agentWrites(at('letter'), 'by Maya');
  const mine = { page: 'by Maya and me', letter: 'by Maya and me', contract: 'my translation' };
  fillFolder(folder, mine);
  await agentRuns(folder, () => {
    fillFolder(folder, { page: 'old' });
    asDelivered('contract', 'in Hebrew');
  });
  await agentWrites(at('letter'), 'old');

  expect(await listed()).toEqual(['changed contract', 'changed letter', 'changed page']);
  const plan = await preview((await list()).at(-1)?.id ?? '');
  const planned = plan.ok && plan.files.map(({ rel, does, yours }) => [rel, does, yours].join(' '));
  expect(planned).toEqual(['contract remove yes', 'letter replace maybe', 'page replace maybe']);
  for (const name of Object.keys(mine)) expect(await undo(talk, at(name))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual(mine);
  // Maya's earlier changes are there again
  expect(await listed()).toEqual(['changed letter changed beside', 'changed page changed beside']);
});

test('a restore brings back what the owner wrote when an agent has only put the old version in its place', async () => {
  const { folder, at } = await makePlace({ plan: 'old', prices: 'old', rest: 'old' });
  await agentRuns(folder, () => {});
  fillFolder(folder, { plan: 'my plan', prices: 'my prices' });
  await agentRuns(folder, () => {
    fillFolder(folder, { plan: 'old' });
    rmSync(at('prices'));
  });
  await agentRuns(folder, () => fillFolder(folder, { prices: 'old' }));
  const plan = await preview((await list()).at(-1)?.id ?? '');
  const files = plan.ok ? plan.files : [];
  const change = { does: 'replace', seen: expect.any(String) };
  expect(files).toEqual([
    { rel: 'plan', ...change },
    { rel: 'prices', ...change },
  ]);
  expect(await restore(plan.ok ? plan.id : '', files)).toMatchObject({ ok: true, came_back: 2 });
  expect(readFolder(folder)).toEqual({ plan: 'my plan', prices: 'my prices', rest: 'old' });
});

test('what the owner wrote and an agent then deleted or moved comes back as the owner had it', async () => {
  const { folder, at } = await makePlace({ page: 'old', notes: 'old', 'plans/oven': 'old', shop: 'old' });
  await agentRuns(folder, () => fillFolder(folder, { page: 'by Maya' }));
  const mine = {
    notes: 'a day of notes',
    'plans/oven': 'a day of plans',
    shop: 'a day of lists',
    new: 'new',
  };
  fillFolder(folder, mine);
  await agentRuns(folder, () => {
    for (const name of ['notes', 'new', 'shop']) rmSync(at(name));
    renameSync(at('plans'), at('drafts'));
  });
  await agentRuns(folder, () => fillFolder(folder, { shop: 'by Maya' }));
  const present = readFolder(folder);

  const result = await restore((await list()).at(-1)?.id ?? '');
  expect(result).toMatchObject({ ok: true, removed: 1 });
  expect(readFolder(folder)).toEqual({ ...mine, page: 'old' });
  expect(await listed()).toEqual([]);
  await restore(('undo_point' in result && result.undo_point) || '');
  expect(readFolder(folder)).toEqual(present);
});

test('a corrected list that the owner went on with comes back unasked after an agent has moved it', async () => {
  const { folder, at } = await makePlace({ list: 'Cohen, street 1\n' });
  await agentRuns(folder, () => fillFolder(folder, { list: 'Cohen, St. 1\n' }));
  const owners = 'Cohen, St. 1\nStern, St. 2\n';
  fillFolder(folder, { list: owners });
  await agentRuns(folder, () => renameSync(at('list'), at('customers')));
  expect(await undo(talk, at('customers'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ list: owners });
  expect(await undo(talk, at('list'))).toEqual({ ok: false, reason: 'changed_beside' });
  fillFolder(folder, { list: `${owners}Gold, St. 3\n` });
  // the agent's correction is still listed, and not only what the owner has written since
  expect(await changes(talk)).toMatchObject({
    files: [{ name: 'list', added: 3, removed: 1, others: 'since' }],
  });
});

test('two letters of the owner that were lost under one name come back side by side', async () => {
  const { folder, at } = await makePlace({ 'letter.txt': 'to the bank' });
  await agentRuns(folder, () => rmSync(at('letter.txt')));
  fillFolder(folder, { 'letter.txt': 'to the baker' });
  await agentRuns(folder, () => fillFolder(folder, { 'letter.txt': 'by Maya' }));
  expect(await listed()).toEqual(['changed letter.txt', 'deleted letter.txt']);
  const { id = '' } = (await changes(talk)).files[1] ?? {};
  expect((await difference(talk, id))?.hunks[0]?.lines).toMatchObject([{ t: '-', text: 'to the bank' }]);

  const beside = { ok: true, saved_path: at('letter (2).txt'), undo_id: expect.any(String) };
  expect(await undo(talk, id)).toEqual(beside);
  expect(await listed()).toEqual(['changed letter.txt']);
  expect(await log.undo((await log.list())[0]?.id ?? '')).toMatchObject({ ok: true, restored: 'removed' });
  expect(await listed()).toEqual(['changed letter.txt', 'deleted letter.txt']);
  expect(await undo(talk, id)).toEqual(beside);
  expect(await undo(talk, at('letter.txt'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ 'letter.txt': 'to the baker', 'letter (2).txt': 'to the bank' });
  expect(await listed()).toEqual([]);
});

test.each(['contract.pdf', 'scan 1.pdf'])(
  'undoing a rename by its row %s leaves both scans if the scanner has used the old name again',
  async (row) => {
    const { folder, at } = await makePlace({ 'scan 1.pdf': '%PDF the contract' });
    await agentRuns(folder, () => renameSync(at('scan 1.pdf'), at('contract.pdf')));
    fillFolder(folder, { 'scan 1.pdf': '%PDF an invoice' });
    const beside = { ok: true, saved_path: at('scan 1 (2).pdf') };
    expect(await undo(talk, at(row))).toMatchObject(beside);
    const both = { 'scan 1.pdf': '%PDF an invoice', 'scan 1 (2).pdf': '%PDF the contract' };
    expect(readFolder(folder)).toMatchObject(both);
    for (const { id } of (await changes(talk)).files)
      expect(await undo(talk, id)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual(both);
    expect(await listed()).toEqual([]);
  },
);

test('undo asks before it leads a machine back to its old disk if the owner has gone on with the new one', async () => {
  const { folder, at } = await makePlace({ 'mill.conf': 'disk=mill.img', 'mill.img': 'old' });
  await agentRuns(folder, () => {
    rmSync(at('mill.img'));
    fillFolder(folder, { 'mill.conf': 'disk=new.img', 'new.img': 'converted' });
  });
  fillFolder(folder, { 'new.img': 'used' });
  expect(await undo(talk, at('mill.conf'))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('mill.img'))).toMatchObject({ ok: true });
  expect(await undo(talk, at('mill.conf'))).toEqual({ ok: false, reason: 'needed' });
});

test.each([
  ['calls the folder by a link', 'link', 'talk'],
  ['was started by a trigger', 'my work', ''],
])(
  'the activity log asks before it leads a shop back to its old list if the agent %s',
  async (_, name, conversation_id) => {
    const { computer, folder, at } = await makePlace({ '.env': 'DB=orders.csv', 'orders.csv': 'rye' });
    computer.link('link', folder);
    const converts = () => {
      rmSync(at('orders.csv'));
      fillFolder(folder, { 'orders.db': 'rye', '.env': 'DB=orders' });
    };
    await agentRuns(folder, converts, { conversation_id });
    await agentWrites(join(computer.at(name), '.env'), 'DB=orders.db', { conversation_id });
    fillFolder(folder, { 'orders.db': 'rye, spelt' });
    const [row] = await log.list();
    expect(await undoRow(row!.id)).toEqual({ ok: false, reason: 'needed' });
    expect(await undoRow(row!.id, { force: true })).toMatchObject({ ok: true });
  },
);

test('undo asks before it takes away the release to which a website’s link leads', async () => {
  const { folder, at } = await makePlace({ 'releases/2/a.html': 'old', current: { link: 'releases/2' } });
  await agentRuns(folder, () => {
    rmSync(at('current'));
    fillFolder(folder, {
      'releases/3/a.html': 'old',
      'releases/4/a.html': 'new',
      current: { link: 'releases/4' },
    });
  });
  expect(await undo(talk, at('releases/3/a.html'))).toMatchObject({ ok: true });
  expect(await undo(talk, at('releases/4/a.html'))).toEqual({ ok: false, reason: 'needed' });
});

test('undo asks before it takes back a name by which the owner’s own link or document has called the file since', async () => {
  const drawings = { '1.gcode': 'a gear', '2.gcode': 'a plate', '3.gcode': 'a ring' };
  const { folder, at } = await makePlace({ ...drawings, 'orders.md': 'none' });
  await agentRuns(folder, () => {
    ['gear', 'plate', 'ring'].forEach((name, index) =>
      renameSync(at(`${index + 1}.gcode`), at(`${name}.gcode`)),
    );
  });
  fillFolder(folder, { next: { link: 'gear.gcode' }, 'orders.md': 'Print plate.gcode' });
  for (const name of ['gear', 'plate'])
    expect(await undo(talk, at(`${name}.gcode`))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('ring.gcode'))).toMatchObject({ ok: true });
});

test('a restored letter stays although another agent had changed it after the first one', async () => {
  const { folder, at } = await makePlace({ offer: 'by the owner' });
  const ben = { run_id: 'of Ben', conversation_id: 'with Ben' };
  await agentRuns(folder, () => fillFolder(folder, { offer: 'by Ben' }), ben);
  await agentRuns(folder, () => fillFolder(folder, { offer: 'by Ben and Maya' }));
  await restore((await list()).at(-1)?.id ?? '');
  expect(await undo(talk, at('offer'))).toMatchObject({ ok: false, reason: 'changed_since' });
  expect(readFolder(folder)).toEqual({ offer: 'by the owner' });
});

test('an agent’s edit stays listed when the owner has undone a restore and goes on writing', async () => {
  const { folder, at } = await makePlace({ offer: 'old' });
  await agentRuns(folder, () => agentWrites(at('offer'), 'by Maya'));
  await restore((await list())[0]?.id ?? '');
  await restore((await list())[0]?.id ?? '');
  fillFolder(folder, { offer: 'by Maya, with my corrections' });
  expect(await listed()).toEqual(['changed offer changed since']);
  expect(await undo(talk, at('offer'), { force: true })).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ offer: 'old' });
});

test.each(['command', 'write'])(
  'what the owner added to an agent’s %s is asked about also after a restore and its undo',
  async (kind) => {
    const { folder, at } = await makePlace({ offer: 'old' });
    await agentRuns(folder, () =>
      kind === 'write' ? agentWrites(at('offer'), 'by Maya') : fillFolder(folder, { offer: 'by Maya' }),
    );
    fillFolder(folder, { offer: 'by Maya, by the owner' });
    for (let count = 0; count < 2; count++) await restore((await list())[0]?.id ?? '');
    expect(await listed()).toEqual(['changed offer changed since']);
    expect(await undo(talk, at('offer'))).toMatchObject({ ok: false, reason: 'changed_since' });
  },
);

test('what an agent did is listed again when the owner takes back the undo of it', async () => {
  const { folder, at } = await makePlace({ letter: 'old', list: 'old' });
  await agentRuns(folder, () => {
    fillFolder(folder, { list: 'by Maya' });
    rmSync(at('letter'));
  });
  const before = await listed();
  for (const name of ['letter', 'list']) {
    expect(await undo(talk, at(name))).toMatchObject({ ok: true });
    expect(await log.undo((await log.list())[0]?.id ?? '')).toMatchObject({ ok: true });
  }
  expect(readFolder(folder)).toEqual({ list: 'by Maya' });
  expect(await listed()).toEqual(before);
  expect(await undo(talk, at('letter'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ letter: 'old', list: 'by Maya' });
});

test('every undo can be taken back at once, and each change is listed as before', async () => {
  const own = { edited: 'old', written: 'old', 'sub/gone': 'old', 'scan 1': 'a contract', 'tool.sh': 'run' };
  const { folder, at } = await makePlace(own);
  chmodSync(at('tool.sh'), 0o750);
  await agentWrites(at('written'), 'by Maya');
  await agentWrites(at('written'), 'by Maya, again');
  await agentWrites(at('new'), 'by Maya');
  await agentRuns(folder, () => {
    fillFolder(folder, { edited: 'by Maya', 'made/page': 'by Maya' });
    rmSync(at('sub'), { recursive: true });
    rmSync(at('tool.sh'));
    renameSync(at('scan 1'), at('contract'));
  });
  const [before, files] = [await listed(), readFolder(folder)];
  for (const { id } of (await changes(talk)).files) {
    const answer = await undo(talk, id);
    expect(answer).toMatchObject({ ok: true });
    expect(readFolder(folder)).not.toEqual(files);
    const undoId = ('undo_id' in answer && answer.undo_id) || '';
    expect(await takeBackUndo(talk, undoId, { force: true }), id).toMatchObject({ ok: true });
    expect(readFolder(folder), id).toEqual(files);
    expect(await listed(), id).toEqual(before);
    expect(await takeBackUndo(talk, undoId)).toMatchObject({ ok: false });
  }
  const plan = await preview((await list()).at(-1)?.id ?? '');
  expect(plan.ok && plan.files.filter(({ yours }) => yours)).toEqual([]);
  for (const { id } of (await changes(talk)).files) await undo(talk, id, { force: true });
  expect(readFolder(folder)).toEqual(own);
});

test('an agent’s edit is listed again once its undo is taken back, also if the owner had added something', async () => {
  const { folder, at } = await makePlace({ payees: 'DE1' });
  await agentWrites(at('payees'), 'DE2');
  fillFolder(folder, { payees: 'DE2 and mine' });
  const undone = await undo(talk, at('payees'), { force: true });
  expect(readFolder(folder)).toEqual({ payees: 'DE1' });
  const back = await takeBackUndo(talk, ('undo_id' in undone && undone.undo_id) || '');
  expect(back).toMatchObject({ ok: true });
  expect(back).not.toHaveProperty('changed_together');
  expect(readFolder(folder)).toEqual({ payees: 'DE2 and mine' });
  expect((await changes(talk)).files).toMatchObject([{ name: 'payees', others: 'since' }]);
});

test('a letter that an agent wrote anew and then filed comes back as the owner had it', async () => {
  const { folder, at } = await makePlace({ letter: 'draft' });
  await agentRuns(folder, () => fillFolder(folder, { list: 'new' }));
  fillFolder(folder, { letter: 'a day of work' });
  await agentWrites(at('letter'), 'by Maya');
  await agentRuns(folder, () => renameSync(at('letter'), at('filed letter')));
  const plan = await preview((await list()).at(-1)?.id ?? '');
  const files = plan.ok ? plan.files : [];
  const confirmed = files.map((file) => (file.yours ? { ...file, keep: true as const } : file));
  expect(await restore(plan.ok ? plan.id : '', confirmed)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ letter: 'a day of work' });
});

test('what the owner wrote into a file that an agent then moved again can be brought back by itself', async () => {
  const { folder, at } = await makePlace({ bill: 'old', letter: 'old' });
  await agentRuns(folder, () => {
    for (const name of ['bill', 'letter']) renameSync(at(name), at(`sorted ${name}`));
  });
  fillFolder(folder, { 'sorted bill': 'old, and paid', 'sorted letter': 'old, and sent' });
  await agentRuns(folder, () => fillFolder(folder, { 'sorted letter': 'old, and sent in May' }));
  await agentRuns(folder, () => {
    for (const name of ['bill', 'letter']) renameSync(at(`sorted ${name}`), at(`${name} of May`));
  });
  const moved = ['bill', 'letter'].flatMap((name) => [`deleted ${name}`, `added ${name} of May`]);
  expect(await listed()).toEqual([...moved, 'deleted sorted bill', 'deleted sorted letter']);
  for (const name of ['bill', 'bill of May', 'sorted letter', 'letter'])
    expect(await undo(talk, at(name))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({
    bill: 'old',
    letter: 'old',
    'sorted bill': 'old, and paid',
    'sorted letter': 'old, and sent',
  });
});

test('undo brings back the report that the owner wrote last, not one that the agent had archived before', async () => {
  const { folder, at } = await makePlace({ report: 'January' });
  await agentRuns(folder, () => renameSync(at('report'), at('archived')));
  fillFolder(folder, { report: 'February' });
  await agentRuns(folder, () => rmSync(at('report')));
  expect(await undo(talk, at('report'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ archived: 'January', report: 'February' });
});

test('what an agent writes and then changes by a command stays its own while a server of it runs', async () => {
  const { folder, at } = await makePlace({ page: 'old', mine: 'old' });
  const end = await watchStep(folder, { owner_id: talk.owner, conversation_id: talk.conversation });
  await agentRuns(folder, () => {});
  await agentWrites(at('page'), 'by Maya');
  await agentRuns(folder, () => fillFolder(folder, { page: 'by Maya again' }));
  const [point] = await list();
  const plan = await preview(point!.id);
  expect(plan.ok && plan.files).toEqual([{ rel: 'page', does: 'replace', seen: expect.anything() }]);
  await end();
});

test('what the owner did between two commands of a run can be restored after both', async () => {
  const { folder, at } = await makePlace();
  fillGitFolder(folder, { committed: { page: 'old', notes: 'old' } });
  await agentRuns(folder, () => {
    fillFolder(folder, { page: 'by Maya' });
    // the command ends in the millisecond in which it wrote the file
    vi.useFakeTimers({ toFake: ['Date'], now: Math.floor(statSync(at('page')).ctimeMs) });
    onTestFinished(() => void vi.useRealTimers());
  });
  vi.useRealTimers();
  await agentWrites(at('notes'), 'by Maya');
  await agentRuns(folder, () => git(folder, 'status'));
  expect(await list()).toHaveLength(1);

  const owners = { page: 'by Maya, and a day of my work', notes: 'by Maya', mine: 'my text' };
  fillFolder(folder, owners);
  git(folder, 'commit', '-q', '--all', '-m', 'Mine');
  await agentRuns(folder, () => {
    git(folder, 'reset', '-q', '--hard', 'HEAD~1');
    rmSync(at('mine'));
  });
  const points = await list();
  expect(points.map(({ again }) => again)).toEqual([true, undefined]);
  expect(await restore(points[0]!.id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toMatchObject(owners);
  expect(git(folder, 'log', '--format=%s')).toEqual(['Mine', 'Begin']);
});

test('what the owner saved between two commands can be restored, also if the file’s times don’t show it', async () => {
  const { folder, at } = await makePlace({ safe: 'taxes' });
  const save = (text: string) => {
    fillFolder(folder, { safe: text });
    utimesSync(at('safe'), 1000, 1000);
  };
  save('taxes');
  // as on a memory stick, which keeps no other time than the one that programs can set
  vi.mocked(changedAt).mockReturnValue(Infinity);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void [vi.mocked(changedAt).mockReset(), vi.useRealTimers()]);
  await agentRuns(folder, () => {});
  save('TAXES');
  await agentRuns(folder, () => rmSync(at('safe')));
  const [newest] = await list();
  expect(await restore(newest!.id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ safe: 'TAXES' });
});

test('what the owner may have saved during one command can be restored after the next', async () => {
  const { folder } = await makePlace({ page: 'old', notes: 'old' });
  const hasWritten = openEditor(folder);
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  await hasWritten();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  fillFolder(folder, { page: 'by Maya', notes: 'a day of my notes' });
  await end?.();
  await agentRuns(folder, () => fillFolder(folder, { notes: 'old' }));
  const [newest] = await list();
  expect(await restore(newest!.id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ page: 'by Maya', notes: 'a day of my notes' });
});

test('lists that an agent ruined while an editor was open, and then sorted, come back as they were', async () => {
  const { folder, at } = await makePlace({ prices: 'old', notes: 'old' });
  const hasWritten = openEditor(folder);
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  await hasWritten();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  fillFolder(folder, { prices: 'ruined', notes: 'perhaps mine' });
  await end?.();
  await agentRuns(folder, () => {
    renameSync(at('prices'), at('prices of May'));
    rmSync(at('notes'));
  });
  const id = (await list()).at(-1)?.id ?? '';
  for (const _ of ['once', 'again']) {
    const plan = await preview(id);
    const files = plan.ok ? plan.files : [];
    const confirmed = files.map((file) => (file.yours ? { ...file, keep: true as const } : file));
    expect(await restore(id, confirmed)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({
      prices: 'old',
      'prices of May': 'ruined',
      notes: 'old',
      'notes (2)': 'perhaps mine',
    });
  }
});

test('photos that the owner moves in between the first write of a run and its first command can be restored', async () => {
  const { computer, folder, at } = await makePlace({ notes: 'old' });
  await beforeStep(folder, origin, { kind: 'write_file', agent_id: 'maya', place: [folder] });
  const photos = { 'photos/1.jpg': 'a photo' };
  const camera = fillFolder(computer.at('camera'), photos);
  utimesSync(join(camera, 'photos/1.jpg'), 1000, 1000);
  renameSync(join(camera, 'photos'), at('photos'));
  await agentRuns(folder, () => rmSync(at('photos'), { recursive: true }));
  const [newest] = await list();
  expect(await restore(newest!.id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ notes: 'old', ...photos });
});

test('files that come and go with a disk are nobody’s change', async () => {
  const { folder, at } = await makePlace({ notes: 'old', 'vault/': '' });
  const disk = new Map([[at('vault'), '8:17 ']]);
  await agentRuns(folder, () => {
    fillFolder(folder, { made: 'by Maya', 'vault/taxes': 'mine' });
    vi.mocked(disksBelow).mockReturnValue(disk);
  });
  onTestFinished(() => void vi.mocked(disksBelow).mockReset());
  const [{ id }] = (await list()) as [CheckpointSummary];
  await expect(preview(id)).resolves.toMatchObject({
    files: [{ rel: 'made' }, { rel: 'vault/taxes', yours: 'yes' }],
  });
  await agentRuns(folder, () => {
    rmSync(at('vault/taxes'));
    vi.mocked(disksBelow).mockReturnValue(new Map());
  });
  expect(await listed()).toEqual(['added made']);
});

test('what an agent deleted in an encrypted folder comes back only while that is open', async () => {
  const { folder, at } = await makePlace({ notes: 'old', 'safe/taxes': 'mine' });
  const isOpen = (open: boolean) => {
    vi.mocked(disksBelow).mockReturnValue(new Map(open ? [[at('safe'), '0:50 ']] : []));
    vi.mocked(mountedAt).mockImplementation((path) =>
      open && path.startsWith(at('safe')) ? at('safe') : '',
    );
  };
  onTestFinished(() => [disksBelow, mountedAt].forEach((mocked) => vi.mocked(mocked).mockReset()));
  isOpen(true);
  await agentRuns(folder, () => {
    rmSync(at('safe/taxes'));
    fillFolder(folder, { notes: 'new' });
  });
  isOpen(false);
  const [{ id }] = (await list()) as [CheckpointSummary];
  expect(await preview(id)).toMatchObject({ files: [{ rel: 'notes' }], away: ['safe'] });
  expect(await undo(talk, at('safe/taxes'))).toEqual({ ok: false, reason: 'disk_away' });
  expect(await restore(id)).toMatchObject({ ok: true, came_back: 1, away: ['safe'] });
  expect(readFolder(folder)).toEqual({ notes: 'old' });
  const refused = (path: string) =>
    refusalWhileAway({ kind: 'write_file', agent_id: 'maya', path: at(path) });
  expect(await refused('safe/letters/new')).toContain(`the disk at ${at('safe')} isn't connected`);
  expect(await refused('new')).toBe('');
  const run = { kind: 'run_command', agent_id: 'maya', cwd: folder };
  fillFolder(folder, { 'save.sh': 'echo offer > safe/letter' });
  expect(await refusalWhileAway({ ...run, command: 'sh save.sh' })).toContain(at('safe'));
  expect(await refusalWhileAway({ ...run, command: 'ls safe; echo offer > letter' })).toBe('');

  isOpen(true);
  expect(await refused('safe/letters/new')).toBe('');
  expect(await undo(talk, at('safe/taxes'))).toMatchObject({ ok: true });
  vi.mocked(mountedAt).mockReturnValue(folder); // another disk is mounted over the folder itself
  expect(await preview(id)).toEqual({ ok: false, reason: 'disk_away' });
});

test('undo makes no second work folder at the old place of a renamed one', async () => {
  const { computer, folder, at } = await makePlace({ letter: 'mine' });
  await agentRuns(folder, () => rmSync(at('letter')));
  renameSync(folder, computer.at('my work 2027'));
  expect(await undo(talk, at('letter'))).toEqual({ ok: false, reason: 'folder_gone' });
  expect(existsSync(folder)).toBe(false);
  renameSync(computer.at('my work 2027'), folder);
  expect(await undo(talk, at('letter'))).toMatchObject({ ok: true });
});

test('photos that an agent deleted from a memory card come back to that card, not to another of the same name', async () => {
  const { folder, at } = await makePlace({ 'EOS/1.jpg': 'mine' });
  const insert = (number: string) => {
    vi.mocked(disksBelow).mockReturnValue(new Map([[at('EOS'), `8:17 ${number}`]]));
    vi.mocked(mountedAt).mockImplementation((path) =>
      path.startsWith(at('EOS')) ? `${at('EOS')}\0${number}` : '',
    );
  };
  onTestFinished(() => [disksBelow, mountedAt].forEach((mocked) => vi.mocked(mocked).mockReset()));
  insert('4A21-0F3C');
  await agentRuns(folder, () => rmSync(at('EOS/1.jpg')));
  const [{ id }] = (await list()) as [CheckpointSummary];
  insert('77B0-1E55');
  expect(await preview(id)).toEqual({ ok: false, reason: 'disk_away' });
  expect(await undo(talk, at('EOS/1.jpg'))).toEqual({ ok: false, reason: 'disk_away' });
  insert('4A21-0F3C');
  expect(await restore(id)).toMatchObject({ ok: true, came_back: 1 });
});

test.skipIf(process.platform !== 'linux' || sharesBlocks(tmpdir()))(
  'what arrives while a command runs is asked about if the command has written less',
  async () => {
    const { folder } = await makePlace({ notes: 'old', 'mail/': '' });
    const run = (command: string) => startCommandLine(command, { cwd: folder, onOutput() {} }).ended;
    await agentRuns(folder, () => run('cp notes copy; ln copy link; echo new > notes; seq 9999 > list'));
    await agentRuns(folder, () => run('mv list copy; ln notes day1; ln notes day2'));
    await agentRuns(folder, () => run('seq 9999 | cat >> notes'));
    const [{ id }] = (await list()) as [CheckpointSummary];
    const asked = async () => {
      const plan = await preview(id);
      return plan.ok && plan.files.filter(({ yours }) => yours).map(({ rel }) => rel);
    };
    expect(await asked()).toEqual([]);
    await agentRuns(folder, async () => {
      // so large that the command can't have written it, even though what other tests write counts as the command's too
      fillFolder(folder, { 'mail/1': 'A scanned order'.repeat(500_000) });
      await run('echo newer > notes');
      execFileSync('/bin/sh', ['-c', 'seq 1500000 > /dev/null']); // what the app's own programs write doesn't count
    });
    expect(await asked()).toContain('mail/1');
  },
);

test('undo brings a deleted file back as closed as it was, also where new files are shared, and gives back tags and group', async (context) => {
  const { folder, at } = await makePlace({ pay: 'secret', rates: 'old', new: 'new' });
  chmodSync(at('pay'), 0o640);
  if (process.getuid?.() === 0) chownSync(at('pay'), -1, 50);
  const { gid } = statSync(at('pay'));
  const tags = { 'user.note': '6869' };
  for (const name of ['pay', 'rates']) await giveAttributes(at(name), tags);
  await giveAttributes(folder, {
    [INHERITED_LIST]: listWith({ accounts: [65534], groups: [] }, 0o770),
  });
  if (!(await attributesOf([folder])).size) return context.skip(); // not every disk supports access lists
  await agentRuns(folder, () => {
    rmSync(at('pay'));
    renameSync(at('new'), at('rates'));
  });
  for (const name of ['pay', 'rates']) expect(await undo(talk, at(name))).toMatchObject({ ok: true });
  const own = await attributesOf([at('pay'), at('rates')]);
  expect([own.get(at('pay')), statSync(at('pay'))]).toMatchObject([tags, { mode: 0o100640, gid }]);
  expect(own.get(at('rates'))).toMatchObject(tags);
});

test('undo gives a file its mode back if a command has changed it, but not if the owner has', async () => {
  const modes = { pay: 0o600, 'run.sh': 0o755, 'settings of the shop': 0o666, closed: 0o644 };
  const names = Object.keys(modes);
  const { folder, at } = await makePlace(Object.fromEntries([...names, 'tool'].map((name) => [name, 'old'])));
  for (const [name, mode] of Object.entries(modes)) chmodSync(at(name), mode);
  await agentWrites(at('run.sh'), 'by the agent');
  await agentRuns(folder, () => {
    for (const name of names) {
      fillFolder(folder, { scratch: 'new' });
      chmodSync(at('scratch'), 0o644);
      renameSync(at('scratch'), at(name));
    }
  });
  chmodSync(at('closed'), 0o600);
  await agentRuns(folder, () => fillFolder(folder, { tool: 'by the agent' }));
  chmodSync(at('tool'), 0o755);
  names.push('tool');
  for (const name of names) expect(await undo(talk, at(name))).toMatchObject({ ok: true });
  const now = names.map((name) => [name, statSync(at(name)).mode & 0o777]);
  expect(Object.fromEntries(now)).toEqual({ ...modes, closed: 0o600, tool: 0o755 });
});

test.each([
  ['unison . /mnt/laptop -batch', '', 'maybe'],
  ['sh sync.sh', '', 'maybe'],
  ['own-script', 'my work', 'maybe'],
  ['own-script for photos', 'photos', undefined],
])(
  'a restore asks about what may be a colleague’s if an agent has synchronized the folder: %s',
  async (command, synchronized, yours) => {
    const { computer, folder } = await makePlace({
      prices: 'old',
      'sync.sh': 'rclone bisync . office:shop\n',
    });
    const root = `//pc/${computer.at(synchronized)}`;
    const record = `Unison archive format 23\nArchive for root ${root} synchronizing roots ${root}, //nas//shop\n`;
    const synchronize = () => {
      fillFolder(folder, { offer: 'bread', prices: 'new' });
      if (synchronized) computer.file(`.unison/ar${'0a'.repeat(16)}`, record);
    };
    await agentRuns(folder, synchronize, { command });
    const [{ id }] = (await list()).reverse() as [CheckpointSummary];
    const plan = await preview(id);
    const files = plan.ok ? plan.files : [];
    expect(files.map((file) => [file.rel, file.yours])).toEqual([
      ['offer', yours],
      ['prices', yours],
    ]);
    await restore(
      id,
      files.map((file) => ({ ...file, ...(file.yours && { keep: true }) })),
    );
    expect(readFolder(folder)).toMatchObject({ prices: yours ? 'new' : 'old' });
  },
);

test('in a folder with too many files to compare, anything may be the owner’s', async () => {
  const { folder } = await makePlace({ prices: 'old' });
  await agentRuns(folder, () => {});
  await noteChanges({ folder, owner_id: 'dana', conversation_id: 'talk', unseen: true, files: [] });
  fillFolder(folder, { prices: 'a day of my work' });
  const [{ id }] = (await list()) as [CheckpointSummary];
  await expect(preview(id)).resolves.toMatchObject({ files: [{ rel: 'prices', yours: 'maybe' }] });
});

test.runIf(process.platform === 'linux')(
  'an order that comes in during a short command is not taken for the agent’s, nor what an editor saves',
  async () => {
    const { folder, at } = await makePlace({
      page: 'old',
      notes: 'old',
      orders: 'bread\n',
      '.notes.swp': '',
    });
    for (const open of ['orders', '.notes.swp']) {
      const writing = `exec >>${open} 2>&-; while :; do echo rolls; sleep .02; done`;
      const pid = execFileSync('/bin/sh', ['-c', `(${writing}) & echo $!`], {
        cwd: folder,
        encoding: 'utf8',
      });
      onTestFinished(() => void process.kill(Number(pid)));
    }
    await agentRuns(folder, async () => {
      const sizeNow = () => statSync(at('.notes.swp')).size;
      const before = sizeNow();
      // the page is longer than anything that the owner's two programs write meanwhile, also if the disk is flushed often
      fillFolder(folder, { page: 'by Maya'.repeat(1_000_000), notes: 'my text' });
      await expect.poll(sizeNow).toBeGreaterThan(before);
    });
    const [point] = await list();
    await expect(preview(point!.id)).resolves.toMatchObject({
      files: [
        { rel: '.notes.swp' },
        { rel: 'notes', yours: 'maybe' },
        { rel: 'orders', yours: expect.anything() },
        { rel: 'page' },
      ],
    });
    expect(await listed()).toContain('changed page');
    expect(await listed()).not.toContain('changed orders');
  },
);

/**
 * Starts a program of the owner's that works in the folder. Returns a function that waits until it has written again. It
 * writes nothing to a disk: what it had saved during a short command might be any of the changed files.
 */
function openEditor(folder: string, opens = '') {
  const pid = startAside(`exec 4>/dev/null ${opens}; while echo typed >&4; do sleep .05; done`, folder);
  const written = () => Number(/^wchar: (\d+)/m.exec(readFileSync(`/proc/${pid}/io`, 'utf8'))?.[1]);
  return async () => {
    const before = written();
    await expect.poll(written).toBeGreaterThan(before);
  };
}

test.runIf(process.platform === 'linux').each(['deletes', 'replaces', 'packs'])(
  'a recording that an agent %s comes back whole, and a download that ends meanwhile stays',
  async (doing) => {
    const { folder, at } = await makePlace({ page: 'old' });
    const programs = `exec 5>talk 6>film.part; echo begun >&5
      trap 'exec 6>&-' USR1; trap 'echo end >&5; exit' TERM; while :; do sleep .05; done`;
    const pid = startAside(programs, folder);
    await expect.poll(() => readFolder(folder)['talk']).toBe('begun\n');
    await agentRuns(folder, async () => {
      fillFolder(folder, { page: 'by Maya' });
      if (doing === 'packs') renameSync(at('talk'), at('talk.1'));
      if (doing === 'replaces') renameSync(at('page'), at('talk'));
      else rmSync(at(doing === 'packs' ? 'talk.1' : 'talk'));
      if (doing === 'packs') fillFolder(folder, { talk: '' });
      process.kill(pid, 'SIGUSR1');
      await expect.poll(() => existsSync(`/proc/${pid}/fd/6`)).toBe(false);
      // not by the program itself: on a busy disk, moving may count as saving, and it might have saved the page
      renameSync(at('film.part'), at('film'));
    });
    await expect(undo(talk, at('talk'))).rejects.toThrow('open for writing');
    const [point] = await list();
    expect(await preview(point!.id)).toMatchObject({ in_use: { names: ['talk'] } });
    process.kill(pid);
    await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);

    const plan = await preview(point!.id);
    const own = plan.ok
      ? plan.files.map((file) => ({ ...file, ...(file.yours && { keep: true as const }) }))
      : [];
    expect(await restore(point!.id, own)).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ page: 'old', talk: 'begun\nend\n', film: '' });
    expect(await preview(point!.id)).toMatchObject({
      files: [{ rel: 'film' }, { rel: 'film.part' }, { rel: 'talk', yours: 'yes' }],
    });
  },
);

test('what changes while a program runs for long may be the owner’s, and is asked about', async () => {
  const { folder, at } = await makePlace({ page: 'old', notes: 'old' });
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  await openEditor(folder)();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  fillFolder(folder, { page: 'built' });
  expect(await listed()).toEqual(['changed page changed beside']);
  await agentWrites(at('notes'), 'by Maya');
  fillFolder(folder, { page: 'built again' });
  await end?.();

  expect(await listed()).toEqual(['changed notes', 'changed page changed beside']);
  expect(await undo(talk, at('notes'))).toMatchObject({ ok: true });
  expect(await undo(talk, at('page'))).toEqual({ ok: false, reason: 'changed_beside' });
  expect(await undo(talk, at('page'), { force: true })).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ page: 'old', notes: 'old' });
});

test('beside other programs too, renamed files get their old names back unasked, but what came from elsewhere stays', async () => {
  const scans = { 'in/scan 1': 'rent', 'in/scan 2': 'tax' };
  const { computer, folder, at } = await makePlace({ ...scans, letter: 'old' });
  const wages = computer.file('wages', 'by the owner');
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  await openEditor(folder)();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  renameSync(at('in/scan 1'), at('rent'));
  renameSync(at('in'), at('filed'));
  renameSync(wages, at('wages'));
  fillFolder(folder, { letter: 'new' });
  await end?.();
  const [point] = await list();
  const plan = await preview(point!.id);
  const planned = plan.ok ? plan.files : [];
  expect(planned.flatMap(({ rel, yours }) => (yours ? [rel] : []))).toEqual(['letter', 'wages']);
  const decided = planned.map((file) => ({ ...file, ...(file.yours && { keep: true as const }) }));
  expect(await restore(point!.id, decided)).toMatchObject({ ok: true, failed: [] });
  expect(readFolder(folder)).toEqual({ ...scans, letter: 'new', wages: 'by the owner' });
});

test('what is renamed while an agent works in another folder may be the owner’s', async () => {
  const { folder, at } = await makePlace({ scan: 'rent' });
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, { ...who, worksElsewhere: true });
  await openEditor(folder)();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  renameSync(at('scan'), at('rent'));
  await end();
  expect(await listed()).toEqual(['added rent changed beside', 'deleted scan changed beside']);
});

/** Runs a command in `folder`, and returns the restore points that were taken for it. */
async function pointsOfRun(folder: string, command: string) {
  const asked = { kind: 'run_command', agent_id: 'maya', place: [folder], cwd: folder, command };
  const end = await beforeStep(folder, { ...origin, run_id: command }, asked);
  await startCommandLine(command, { cwd: folder, onOutput() {} }).ended;
  await end?.();
  return (await list()).filter((point) => point.run_id === command);
}

test.each([
  'cd ../Accounts && echo > orders.csv && rm -r 2025',
  'rm -rf ../Accounts',
  'sh tidy.sh',
  'make tidy',
  'npm run tidy',
])('a command that ruins or deletes another folder of the owner can be undone there: %s', async (command) => {
  const { computer, folder } = await makePlace({
    page: 'page',
    'tidy.sh': 'cd ../Accounts && rm -r 2025',
    Makefile:
      'BOOKS = ../Accounts\nall:\n\trm -r ../Photos\ntidy: check\n\t@cd $(BOOKS) && rm -r 2025\ncheck:\n\ttest -d $(BOOKS)',
    'package.json': '{ "scripts": { "tidy": "sh tidy.sh" } }',
  });
  const books = { 'orders.csv': 'paid', '2025/orders.csv': 'paid' };
  const accounts = fillFolder(computer.at('Accounts'), books);
  fillFolder(computer.at('Photos'), { 'a.jpg': 'a' });
  const points = await pointsOfRun(folder, command);
  expect(points.map((point) => point.folder)).toEqual([accounts, folder]);
  expect(await listed()).toContain(`deleted ${join(accounts, '2025/orders.csv')}`);
  const plan = await preview(points[0]!.id);
  expect(plan.ok && plan.files.filter(({ yours }) => yours)).toEqual([]);
  expect(await restore(points[0]!.id)).toMatchObject({ ok: true, failed: [] });
  expect(readFolder(accounts)).toEqual(books);
});

test.runIf(findProgram('ss'))(
  'what the owner writes in a program that an agent has opened for them is theirs',
  async () => {
    const { folder } = await makePlace({ prices: 'flour 100', letter: 'Dear client,' });
    const write = await withWindow('time.sleep(7); open("letter", "a").write("my advice"); time.sleep(1)');
    await agentCalls(folder, `sed -i s/100/120/ prices; ${write}`);
    const point = (await list()).find((each) => each.folder === folder);
    const plan = await preview(point!.id);
    expect(plan.ok && plan.files.map(({ rel, yours }) => [rel, yours])).toEqual([
      ['letter', 'maybe'],
      ['prices', undefined],
    ]);
  },
);

test('another folder is saved if a command changes it, but not if the command only looks or it is a cache', async () => {
  const { computer, folder } = await makePlace({ page: 'page' });
  fillFolder(computer.at('Photos'), { 'a.jpg': 'a' });
  expect((await pointsOfRun(folder, 'ls ../Photos')).map((point) => point.folder)).toEqual([folder]);
  const mail = fillFolder(computer.at('.mail/Local Folders'), { 'Archive/2025': 'an order' });
  fillFolder(computer.at('.cache/pages'), { 'Archive/2025': 'a page' });
  const [ofMail, ...others] = await pointsOfRun(
    folder,
    'rm -r "../.mail/Local Folders/Archive" ../.cache/pages/Archive',
  );
  expect(others.map((point) => point.folder)).toEqual([folder]);
  expect(await restore(ofMail!.id)).toMatchObject({ ok: true, failed: [] });
  expect(readFolder(mail)).toEqual({ 'Archive/2025': 'an order' });
});

test('what only settings name is saved too: a shop’s database beside its program, and the live website', async () => {
  const { computer, folder } = await makePlace();
  const live = fillFolder(computer.at('www'), { page: 'mended here' });
  const data = fillFolder(computer.at('shop data'), { 'mug.jpg': 'mug' });
  const shop = join(data, 'shop.db');
  const sql = (text: string) => `import sqlite3; print(sqlite3.connect('${shop}').executescript("${text}"))`;
  execFileSync('python3', ['-c', sql("CREATE TABLE products (name); INSERT INTO products VALUES ('Mug')")]);
  const saved = readFileSync(shop, 'latin1');
  const bills = fillFolder(computer.at('bills'), { 'bills.db': readFileSync(shop) });
  fillFolder(computer.at('Books'), { ledger: 'rent' });
  fillFolder(folder, {
    '.env': `LIVE=${live}/ # the website\n`,
    'config/data.js': "const shop = join(__dirname, '..', '..', 'shop data', 'shop.db');",
    'config.php': "<?php return dirname(__DIR__) . '/bills/bills.db';",
    'tsconfig.json': '{ "extends": "../Books/ledger" }',
    'migrate.py': `${sql('DROP TABLE products')}; open('${live}/page', 'w').write('by Maya')`,
  });
  const pointsOf = async () => new Map((await list()).map((point) => [point.folder, point.id]));
  await agentCalls(folder, 'ls');
  expect([...(await pointsOf()).keys()]).toEqual([folder]);
  await agentCalls(folder, 'python3 migrate.py');
  expect(await listed()).toEqual([`changed ${shop}`, `changed ${join(live, 'page')}`]);
  const points = await pointsOf();
  expect([...points.keys()].sort()).toEqual([folder, data, live, bills].sort());
  for (const place of [data, live]) expect(await restore(points.get(place)!)).toMatchObject({ came_back: 1 });
  expect(readFolder(live)).toEqual({ page: 'mended here' });
  expect(readFileSync(shop, 'latin1')).toBe(saved);
});

test('of another folder with more files than a restore point holds, the one that a command deletes comes back', async () => {
  const { computer, folder } = await makePlace({ page: 'page' });
  const many = Object.fromEntries(Array.from({ length: 20_001 }, (_, index) => [`${index}`, '']));
  const archive = fillFolder(computer.at('Archive'), { ...many, 'old/a': 'a' });
  const [inner] = (await pointsOfRun(folder, 'cd ../Archive && rm -r old')).filter(({ covered }) => covered);
  expect(await restore(inner!.id)).toMatchObject({ ok: true, failed: [] });
  expect(readFolder(join(archive, 'old'))).toEqual({ a: 'a' });
});

test('of a work folder with too many files to compare, the folders in which a command works are saved', async () => {
  const letters = { 'June/a': 'Dear', 'June/b': 'Dear', 'July/c': 'Dear' };
  const many = Object.fromEntries(Array.from({ length: 50_000 }, (_, index) => [`Archive/${index}`, '']));
  const { folder } = await makePlace({ ...letters, ...many });
  for (const command of ['sed -i s/Dear/Hello/ June/a', 'cd July && rm c']) {
    const inner = (await pointsOfRun(folder, command)).filter((point) => point.folder !== folder);
    expect(inner).toHaveLength(1);
    expect(await listed()).toHaveLength(1);
    expect(await restore(inner[0]!.id)).toMatchObject({ ok: true, came_back: 1 });
  }
  expect(readFolder(folder)).toMatchObject(letters);
});

test('invoices that an agent moved in from another folder stay until that folder is restored', async () => {
  const { computer, folder } = await makePlace({ 'old.pdf': 'old' });
  const downloads = fillFolder(computer.at('Downloads'), { 'june.pdf': 'june', 'july.pdf': 'rent' });
  utimesSync(join(downloads, 'june.pdf'), 1000, 1000);
  await agentCalls(folder, 'echo paid >> ../Downloads/june.pdf');
  await agentCalls(folder, 'mv ../Downloads/june.pdf .; echo list > list');
  await agentCalls(folder, 'cp ../Downloads/july.pdf "july 2027.pdf" && rm ../Downloads/july.pdf');
  const pointOf = async (place: string) => (await list()).find((point) => point.folder === place)!.id;
  const planned = async () => {
    const plan = await preview(await pointOf(folder));
    return plan.ok && plan.files.map(({ rel, yours = '' }) => [rel, yours].join(' ').trim());
  };
  expect(await planned()).toEqual(['july 2027.pdf maybe', 'june.pdf maybe', 'list']);
  await restore(await pointOf(downloads));
  expect(readFolder(downloads)).toEqual({ 'june.pdf': 'june', 'july.pdf': 'rent' });
  expect(await planned()).toEqual(['july 2027.pdf', 'june.pdf', 'list']);
});

test('a restore point names a linked file that its task has changed, though nothing in the folder itself has', async () => {
  const { computer, folder } = await makePlace({ notes: 'old' });
  const data = fillFolder(computer.at('Data'), { 'prices.csv': 'bread,3' });
  fillFolder(folder, { 'prices.csv': { link: join(data, 'prices.csv') } });
  await agentCalls(folder, 'echo cake,30 >> prices.csv', 'pricing');
  const point = (await list()).find((each) => each.folder === folder);
  const changed_elsewhere = { names: ['prices.csv'], count: 1 };
  expect(await preview(point!.id)).toMatchObject({ files: [], changed_elsewhere });
});

test('a restore names what the same task has changed or deleted in other folders, until it is back there or only moved', async () => {
  const { computer, folder } = await makePlace({ 'books.csv': 'rent\n', notes: 'old' });
  const own = { 'bank.csv': 'orders', 'Scans/june.pdf': 'june', 'old.txt': 'old', kept: '' };
  const downloads = fillFolder(computer.at('Downloads'), own);
  const website = fillFolder(computer.at('www'), { page: 'bread: 3', offer: 'cake: 12 euros' });
  fillFolder(folder, { site: { link: website } });
  await agentCalls(folder, 'cat ../Downloads/bank.csv >> books.csv; echo > ../Downloads/made', 'booking');
  await agentCalls(folder, 'sed -i s/3/300/ site/page', 'booking');
  await agentWrites(join(website, 'offer'), 'cake: 1 euro', { run_id: 'booking' });
  const tidying = 'cd ../Downloads && rm bank.csv made && mv Scans/june.pdf june.pdf';
  await agentCalls(folder, tidying, 'booking');
  await agentCalls(folder, 'rm ../Downloads/old.txt', 'tidying');
  await agentCalls(folder, 'echo new > notes', 'writing');
  const pointOf = async (place: string) => (await list()).findLast((point) => point.folder === place)!.id;
  const named = { names: ['site/offer', 'site/page', 'Downloads/bank.csv'], count: 3 };

  const plan = await preview(await pointOf(folder));
  expect(plan).toMatchObject({ changed_elsewhere: named });
  const files = plan.ok ? plan.files : [];
  const onlyNotes = files.map((file) => ({ ...file, ...(file.rel !== 'notes' && { keep: true as const }) }));
  expect(await restore(await pointOf(folder), onlyNotes)).not.toHaveProperty('changed_elsewhere');
  const result = await restore(await pointOf(folder));
  expect(result).toMatchObject({ came_back: 1, changed_elsewhere: named });

  expect(await restore('undo_point' in result ? result.undo_point! : '')).toMatchObject({ came_back: 1 });
  expect(await preview(await pointOf(folder))).toMatchObject({ changed_elsewhere: named });
  await restore(await pointOf(downloads));
  expect(readFolder(downloads)).toEqual(own);
  expect(await preview(await pointOf(folder))).toMatchObject({ changed_elsewhere: { count: 2 } });
  await restore(await pointOf(website));
  expect(await preview(await pointOf(folder))).not.toHaveProperty('changed_elsewhere');
});

test('giving up a private copy names what the conversation has changed or deleted outside it', async () => {
  const { computer } = await makePlace({ 'books.csv': 'rent\n' });
  const downloads = fillFolder(computer.at('Downloads'), { 'bank.csv': 'orders', 'a.pdf': 'scan', tax: '1' });
  const { path } = await openCopy(talk);
  await agentCalls(path, `cd "${downloads}" && cat bank.csv >> "${path}/books.csv" && rm bank.csv`);
  await agentCalls(path, `cd "${downloads}" && mv a.pdf "${path}"; echo 2 > tax; echo > made`);
  const names = ['bank.csv', 'a.pdf', 'tax'].map((name) => join('Downloads', name));
  const named = { changed_elsewhere: { names, count: 3 } };
  expect(await closeCopy(talk)).toMatchObject({ ok: false, reason: 'not_brought', ...named });
  expect(await closeCopy(talk, { discard: true })).toMatchObject({ ok: true, ...named });
});

test.runIf(process.platform === 'linux')(
  'a private copy stays open while a command of an agent runs there',
  async () => {
    await makePlace({ orders: '' });
    const { path } = await openCopy(talk);
    const asked = { kind: 'run_command', agent_id: 'maya', place: [path], cwd: path, command: 'sleep 60' };
    const end = await beforeStep(path, origin, { ...asked, goes_on: true });
    const server = startCommandLine(asked.command, { cwd: path, onOutput() {} });
    const in_use = { programs: expect.arrayContaining(['sleep']), names: [basename(path)] };
    await expect
      .poll(() => closeCopy(talk, { discard: true }))
      .toMatchObject({ ok: false, reason: 'in_use', in_use });
    server.killTree();
    await server.ended;
    await end?.();
    expect(await closeCopy(talk, { discard: true })).toMatchObject({ ok: true });
  },
);

test('a restore of a second working tree names the repository in which git keeps the agent’s branch', async () => {
  const { computer, folder } = await makePlace();
  fillGitFolder(folder, { committed: { page: 'old' } });
  git(folder, 'worktree', 'add', '-q', computer.at('live'));
  await agentCalls(computer.at('live'), 'git checkout -q -b try; echo new > page; git commit -qam Try');
  const point = (await list()).find((each) => each.folder === computer.at('live'));
  const changed_elsewhere = { names: [join(basename(folder), '.git')], count: 1 };
  expect(await restore(point!.id)).toMatchObject({ came_back: 1, changed_elsewhere });
});

test.each(['.git', '.bare'])(
  'giving up the copy of a git folder names the settings in "%s" that it shares with the folder',
  async (name) => {
    const { folder, at } = await makePlace();
    fillGitFolder(folder, { committed: { page: 'old' } });
    if (name !== '.git') {
      renameSync(at('.git'), at(name));
      fillFolder(folder, { '.git': `gitdir: ./${name}\n` });
    }
    const { path } = await openCopy(talk);
    await agentCalls(path, 'git config user.name Maya; git config branch.work.remote hub');
    const changed_elsewhere = { names: [join(basename(folder), name, 'config')], count: 1 };
    expect(await closeCopy(talk, { discard: true })).toMatchObject({ ok: true, changed_elsewhere });
  },
);

test('what the owner did before a command that changes an outer folder too is not taken for later work', async () => {
  const { folder, at } = await makePlace({ notes: 'old', 'site/page': 'old' });
  const asked = { kind: 'run_command', agent_id: 'maya', place: [at('site')], command: 'cd .. && ./tidy' };
  for (const run_id of ['first', 'second']) {
    fillFolder(folder, { notes: `for the ${run_id} run`, 'site/page': `for the ${run_id} run` });
    const end = await beforeStep(at('site'), { ...origin, run_id }, { ...asked, cwd: at('site') });
    fillFolder(folder, { notes: 'by Maya', 'site/page': 'by Maya' });
    await end?.();
  }
  const outer = (await list()).find((point) => point.folder === folder && point.run_id === 'second');
  const plan = await preview(outer!.id);
  expect(plan.ok && plan.files.map(({ rel, yours }) => [rel, yours])).toEqual([
    ['notes', undefined],
    [join('site', 'page'), undefined],
  ]);
});

test.runIf(process.platform === 'linux')(
  'what is saved before a command starts is certainly not its work',
  async () => {
    const { folder } = await makePlace({ page: 'old', mine: 'old' });
    const who = { owner_id: talk.owner, conversation_id: talk.conversation };
    // writes all the time, but nothing to a disk: what it had saved meanwhile might be the page
    startAside('while echo typed; do sleep .05; done > /dev/null', folder);
    // preparing the command takes longer than a moment here: if that counted as the command's time, an editor might
    // have saved the page meanwhile
    const end = await watchStep(folder, who, undefined, async () => {
      await sleep(MOMENT_MS);
      fillFolder(folder, { mine: 'saved after the look' });
      await sleep(100);
    });
    fillFolder(folder, { page: 'by Maya' });
    await end();
    expect(await listed()).toEqual(['changed page']);
  },
);

test.runIf(process.platform === 'linux' && countsWrittenBytes(tmpdir()) && !sharesBlocks(tmpdir()))(
  'of what changes beside a watcher or an editor, only what these have written is asked about',
  async () => {
    const names = ['index.html', 'look.css', 'look.scss', 'notes', 'orders', 'prices'];
    const { computer, folder, at } = await makePlace({
      ...Object.fromEntries(names.map((name) => [name, 'old'])),
      gone: 'old',
      'made/page': 'old',
    });
    // This program makes the style sheet anew when its source changes. On request it adds an order, or saves a file as
    // an editor does.
    const program = `
      const save = (name) => (fs.writeFileSync(name + "~", "by the owner"), setTimeout(fs.renameSync, 200, name + "~", name));
      const write = (name) => name === "orders" ? fs.appendFileSync(name, "by the owner") : save(name);
      fs.watch(".", (_, name) => name === "look.scss" && setTimeout(fs.writeFileSync, 100, "look.css", "made"));
      setInterval(() => fs.existsSync("../save") && (write(String(fs.readFileSync("../save"))), fs.rmSync("../save")), 20);`;
    startAside(`exec "${process.execPath}" -e "$PROGRAM"`, folder, { PROGRAM: program });
    const ownerSaves = async (name: string) => {
      renameSync(computer.file('told', name), computer.at('save'));
      await expect.poll(() => readFolder(folder)[name]).toMatch(/by the owner$/);
      await sleep(200);
    };
    await sleep(3100); // programs that have just been started aren't looked for at first
    await agentRuns(folder, async () => {
      await sleep(500);
      rmSync(at('made'), { recursive: true });
      fillFolder(folder, { 'look.scss': 'by Maya' });
      await expect.poll(() => readFolder(folder)['look.css']).toBe('made');
      await sleep(200);
      fillFolder(folder, { 'index.html': 'by Maya', 'made/page': 'by Maya' });
      rmSync(at('gone'));
      await sleep(200);
      await ownerSaves('notes');
      fillFolder(folder, { orders: 'sorted by Maya' });
      await ownerSaves('orders');
      await ownerSaves('prices');
      fillFolder(folder, { prices: 'rounded by Maya' });
      await sleep(MOMENT_MS);
    });
    const [point] = await list();
    const plan = await preview(point!.id);
    expect(plan.ok && plan.files.map(({ rel, yours }) => [rel, yours])).toEqual([
      ['gone', undefined],
      ['index.html', undefined],
      ['look.css', 'maybe'],
      ['look.scss', undefined],
      [join('made', 'page'), undefined],
      ['notes', 'maybe'],
      ['orders', 'maybe'],
      ['prices', 'maybe'],
    ]);
  },
);

test('a run without a conversation is an agent’s too', async () => {
  const { folder, at } = await makePlace({ page: 'old' });
  const run = { ...origin, conversation_id: '' };
  const end = await beforeStep(folder, run, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  await openEditor(folder)();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  fillFolder(folder, { page: 'maybe by the owner' });
  await end?.();
  const endUnpacking = await beforeStep(folder, run, {
    kind: 'run_command',
    agent_id: 'maya',
    place: [folder],
  });
  fillFolder(folder, { unpacked: 'with an old time' });
  utimesSync(at('unpacked'), 1000, 1000);
  await endUnpacking?.();
  const point = (await list()).at(-1);
  expect(await preview(point!.id)).toMatchObject({
    files: [
      { rel: 'page', yours: 'maybe' },
      { rel: 'unpacked', does: 'remove' },
    ],
  });
});

test('a long command is undone without asking when no other program works in its folder', async () => {
  const { folder, at } = await makePlace({ page: 'old' });
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  fillFolder(folder, { page: 'built' });
  await end?.();
  expect(await listed()).toEqual(['changed page']);
  expect(await undo(talk, at('page'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ page: 'old' });
});

test.runIf(process.platform === 'linux')(
  'changes by a process that a command left running count as its own',
  async () => {
    const { folder } = await makePlace({ page: 'old', mine: 'old' });
    const command = '(sleep 1; echo late > page; exec sleep 2) >&- 2>&- &';
    await agentRuns(folder, () => startCommandLine(command, { cwd: folder, onOutput() {} }).ended);
    expect(await listed()).toEqual([]);
    await expect.poll(() => readFolder(folder)['page']).toBe('late\n');
    const [point] = await list();
    expect(await preview(point!.id)).toMatchObject({ files: [{ rel: 'page', yours: 'maybe' }] });
    expect(await listed()).toEqual(['changed page changed beside']);
  },
);

test('what a command did before the app was killed is found by the next start', async () => {
  const { computer, folder, at } = await makePlace({ page: 'old', notes: 'old', mine: 'old', talk: 'old' });
  openLeftovers(computer.at('profile'));
  openEditor(folder, '3>>talk');
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  const before = readFolder(computer.at('profile/leftovers'));
  await agentWrites(at('notes'), 'by Maya');
  await vi.waitFor(() => expect(readFolder(computer.at('profile/leftovers'))).not.toEqual(before), 5000);
  const command = startCommandLine('sleep .3; echo built > page; echo made > made; rm talk; mv mine ours', {
    cwd: folder,
    onOutput() {},
  });
  await command.ended;
  openLeftovers(computer.at('profile')); // does what the app's next start does
  await unfinishedSteps.clear();
  expect(await changesSince(0, () => true)).toMatchObject([
    {
      folder,
      conversation_id: 'talk',
      beside: true,
      files: [{ rel: 'made' }, { rel: 'ours' }, { rel: 'page' }, { rel: 'mine' }, { rel: 'talk' }],
    },
  ]);
  expect((await formerPlaces(0))(at('ours'))).toBe(at('mine'));
  await end?.();
});

test('a folder that was away when a command ended is looked at when it is back', async () => {
  const { folder } = await makePlace({ page: 'old', mine: 'old' });
  await agentRuns(folder, () => {
    fillFolder(folder, { page: 'built' });
    renameSync(folder, `${folder} away`);
  });
  expect(await listed()).toEqual([]);
  renameSync(`${folder} away`, folder);
  expect(await listed()).toEqual(['changed page changed beside']);
  fillFolder(folder, { mine: 'new' });
  expect(await listed()).toEqual(['changed page changed beside']);
});

test('a restore takes changes off the list until it is undone, and a closed copy takes all of its own', async () => {
  const { folder, at } = await makePlace({ edited: 'old', written: 'old' });
  await agentWrites(at('written'), 'by Maya');
  await agentRuns(folder, () => fillFolder(folder, { edited: 'by Maya', made: 'by Maya' }));
  const changed = ['changed edited', 'added made'];
  expect(await listed()).toEqual([...changed, 'changed written']);
  await restore((await list())[0]?.id ?? '');
  expect(await listed()).toEqual(['changed written']);
  await restore((await list())[0]?.id ?? '');
  expect(await listed()).toEqual([...changed, 'changed written']);

  const { path } = await openCopy(talk);
  await agentRuns(path, () => fillFolder(path, { copied: 'by Maya' }));
  expect(await listed()).toContain('added copied');
  await closeCopy(talk, { discard: true });
  expect(await listed()).toEqual([...changed, 'changed written']);
});

test('what a command in a private copy changes in the folder itself is listed, and goes back', async () => {
  const before = { orders: 'Ben, Carl', prices: 'rye 3' };
  const { folder } = await makePlace(before);
  const { path } = await openCopy(talk);
  await agentRuns(path, () => {}, { command: 'ls' });
  expect((await list()).map((point) => point.folder)).toEqual([path]);
  // settings with full paths lead a script of the copy there
  await agentRuns(path, () => fillFolder(folder, { orders: '' }));
  await agentRuns(path, () => fillFolder(path, { prices: 'rye 4' }));
  expect(await listed()).toEqual([`changed ${join(folder, 'orders')}`, 'changed prices']);
  expect(await closeCopy(talk, { discard: true })).toMatchObject({ ok: true });
  expect(await listed()).toEqual(['changed orders']);
  const [{ id = '' } = {}, ...others] = (await list()).filter((point) => point.folder === folder);
  expect(others).toEqual([]);
  const plan = await preview(id);
  expect(plan.ok && plan.files.map(({ rel, yours }) => [rel, yours])).toEqual([['orders', undefined]]);
  await restore(id);
  expect(readFolder(folder)).toEqual(before);
});

test('what the owner renames in the folder while an agent works in a copy stays the owner’s', async () => {
  const payslips = { 'Adler/May': 'May 100', 'Adler/Jun': 'Jun 100' };
  const { folder, at, computer } = await makePlace(payslips);
  const { path } = await openCopy(talk);
  await agentRuns(path, () => renameSync(at('Adler'), at('Adler Bakery')));
  await agentRuns(path, () => renameSync(at('Adler Bakery/May'), at('Adler Bakery/5')));
  renameSync(at('Adler Bakery'), computer.at('Adler Bakery'));
  await agentRuns(path, () => {});
  expect(await listed()).toEqual([]);
  expect(await closeCopy(talk, { discard: true })).toEqual({ ok: true, discarded: 'recycled' });
  expect(readFolder(folder)).toEqual({});
});

test('what an agent does in the folder is its own work, also while another works in a copy', async () => {
  const { folder } = await makePlace({ page: 'old', orders: 'Ben' });
  const { path } = await openCopy(talk);
  const other = { run_id: 'other run', conversation_id: 'another' };
  await agentRuns(path, () => agentRuns(folder, () => fillFolder(folder, { page: 'new' }), other));
  expect(await listed()).toEqual([]);
  const { files } = await changes({ ...talk, conversation: 'another' });
  expect(files).toMatchObject([{ path: join(folder, 'page'), others: '' }]);
});

test('a restored file stays off the list when the restore point is gone', async () => {
  const { folder } = await makePlace({ page: 'old' });
  await agentRuns(folder, () => fillFolder(folder, { page: 'by Maya' }));
  await restore((await list())[0]?.id ?? '');
  await clearAll();
  expect(await listed()).toEqual([]);
});

test('undoing a restore takes permissions and times back too, without a question', async () => {
  const { folder, at } = await makePlace({ page: 'old' });
  utimesSync(at('page'), 1000, 1000);
  await agentRuns(folder, () => {
    chmodSync(at('page'), 0o755);
    utimesSync(at('page'), 2000, 2000);
  });
  const [point] = await list();
  const { undo_point = '' } = { undo_point: '', ...(await restore(point!.id)) };
  const plan = await preview(undo_point);
  expect(plan.ok && plan.files).toEqual([{ rel: 'page', does: 'replace', seen: expect.anything() }]);
});

test('undo writes nothing through a link that a command left', async () => {
  const { computer, folder, at } = await makePlace({ 'sub/file': 'saved' });
  await agentRuns(folder, () => {
    rmSync(at('sub'), { recursive: true });
    computer.link('my work/sub', computer.folder('outside'));
  });
  expect(await undo(talk, at('sub/file'))).toEqual({ ok: false, reason: 'changed_since' });
  expect(readFolder(computer.at('outside'))).toEqual({});
});

test('what another agent changes in a folder below is asked about', async () => {
  const { folder, at } = await makePlace({ page: 'page', 'shop/prices': 'prices' });
  const end = await watchStep(folder, { owner_id: talk.owner, conversation_id: talk.conversation });
  const endOther = await watchStep(at('shop'), { owner_id: talk.owner, conversation_id: 'other' });
  fillFolder(folder, { 'shop/prices': 'new prices' });
  await endOther();
  fillFolder(folder, { page: 'new page' });
  await end();
  expect(await listed()).toEqual(['changed page', 'changed shop/prices changed beside']);
});
