import {
  appendFileSync,
  chmodSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, makeFolder, readFolder, type FolderMap } from '../../../tests/support/folders.ts';
import { DAY_MS } from '../shared/durations.ts';
import type { ActivityEntry } from '../shared/records/activity.ts';
import { list, openActivityLog, record, undo } from './activity-log.ts';
import { sweepBackups } from './backups.ts';
import { writeUndoably } from './undoable-write.ts';

const entry: ActivityEntry = { type: 'action', owner_id: 'dana', kind: 'write_file', status: 'completed' };

async function setUp(files: FolderMap = {}) {
  const [profile, folder] = [makeFolder(), makeFolder(files)];
  await openActivityLog(profile);
  const at = (name: string) => join(folder, name);
  const write = async (name: string, text = 'agent') =>
    record({ ...entry, ...(await writeUndoably(at(name), text, { overwrite: true })) });
  return { profile, folder, at, write, log: join(profile, 'activity-log.jsonl') };
}

test('writes are undone newest first and only once, down to the file not being there', async () => {
  const { folder, at, write } = await setUp();
  const [first, second] = [await write('new/a.md', 'one'), await write('new/a.md', 'two')];
  expect(await undo(first.id)).toMatchObject({ reason: 'changed_since' });
  expect(await Promise.all([undo(second.id), undo(second.id, { force: true })])).toEqual([
    { ok: true, restored: 'previous', saved_path: at('new/a.md'), undo_row: expect.any(String) },
    { ok: false, reason: 'already_undone' },
  ]);
  expect(await list()).toMatchObject([
    { answer: 'undo', can_undo: true, undone_at: '' },
    { id: second.id, can_undo: false, undone_at: expect.stringMatching(/^\d{4}-/) },
    { id: first.id, can_undo: true, undone_at: '' },
  ]);
  expect(await undo(first.id)).toMatchObject({ ok: true, restored: 'removed' });
  expect(readFolder(folder)).toEqual({});
});

test('a write through a link is undone at the real file, with its mode and time', async () => {
  const files = { 'real.sh': 'owner', 'run.sh': { link: 'real.sh' } };
  const { folder, at, write } = await setUp(files);
  chmodSync(at('real.sh'), 0o750);
  utimesSync(at('real.sh'), 1000, 1000);
  expect(await undo((await write('run.sh')).id)).toMatchObject({ ok: true, saved_path: at('run.sh') });
  expect(readFolder(folder)).toEqual(files);
  expect(statSync(at('real.sh'))).toMatchObject({ mode: 0o100750, mtimeMs: 1_000_000 });
});

test.each<[string, string, FolderMap]>([
  ['the file is a link now', 'd/a', { 'd/a': { link: '../other/a' } }],
  ['its folder is a link now', 'd', { d: { link: 'other' } }],
  ['it is a folder now', 'd/a', { 'd/a/inside': 'owner' }],
])('not even force touches anything when %s', async (_, replaced, instead) => {
  const { folder, at, write } = await setUp({ 'd/a': 'owner', 'other/a': 'agent' });
  const { id } = await write('d/a');
  rmSync(at(replaced), { recursive: true });
  fillFolder(folder, instead);
  expect(await undo(id, { force: true })).toEqual({ ok: false, reason: 'changed_since' });
  expect(readFolder(folder)).toEqual({ ...instead, 'other/a': 'agent' });
});

test('without a sound previous version nothing is undone', async () => {
  const { at, write } = await setUp({ large: '', swept: 'owner', damaged: 'owner' });
  truncateSync(at('large'), 50 * 1024 * 1024 + 1);
  const [large, swept, damaged] = [await write('large'), await write('swept'), await write('damaged')];
  const failed = await record({ ...entry, status: 'failed', saved_path: at('large'), created_new: true });
  rmSync(String(swept.backup_path));
  writeFileSync(String(damaged.backup_path), 'own');

  expect(large.backup_skipped).toBe('larger than 50MB');
  expect((await list()).filter((row) => row.can_undo)).toMatchObject([{ id: damaged.id }]);
  const answers = await Promise.all(
    [large.id, failed.id, swept.id, damaged.id, 'act_x'].map((id) => undo(id)),
  );
  expect(answers.map((answer) => !answer.ok && answer.reason)).toEqual([
    'nothing_to_undo',
    'nothing_to_undo',
    'backup_gone',
    'backup_gone',
    'not_found',
  ]);
  expect(readFileSync(at('damaged'), 'utf8')).toBe('agent');
});

test('a file whose previous version cannot be kept is not overwritten', async () => {
  const { profile, folder, write } = await setUp({ a: 'owner' });
  fillFolder(profile, { backups: 'no folder can be made here' });
  await expect(write('a')).rejects.toThrow('could not be kept (EEXIST), so nothing was written');
  expect(readFolder(folder)).toEqual({ a: 'owner' });
});

test('backups age from when they were taken, and the oldest make room', async () => {
  const longName = '文'.repeat(84);
  const { profile, at, write } = await setUp({ [longName]: 'owner' });
  utimesSync(at(longName), 1000, 1000);
  const { backup_path } = await write(longName);
  const aged = (days: number) => `backups/${(Date.now() - days * DAY_MS).toString(36)}-abcdef-a.md`;
  fillFolder(profile, { [aged(31)]: 'old', [aged(29)]: 'older', [aged(1)]: 'newer' });

  expect(await openActivityLog(profile)).toEqual({ removed: 1 });
  expect(await sweepBackups({ largestTotal: 10 })).toEqual({ removed: 1 });
  expect(Object.values(readFolder(join(profile, 'backups'))).sort()).toEqual(['newer', 'owner']);
  expect(readFileSync(String(backup_path), 'utf8')).toBe('owner');
});

test('backups are swept also while the app keeps running', async () => {
  const { profile, write } = await setUp({ a: 'first' });
  await write('a', 'second');
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31 * DAY_MS });
  onTestFinished(() => void vi.useRealTimers());
  await write('a', 'third');
  expect(Object.values(readFolder(join(profile, 'backups')))).toEqual(['second']);
});

test("another owner's rows never crowd out one's own, and a torn line costs no other", async () => {
  const { log } = await setUp();
  await record({ ...entry, owner_id: '', subject: 'nobody' });
  appendFileSync(log, 'null\n{"id":"act_cut","ty');
  void record({ ...entry, agent_id: 'maya', subject: 'mine' });
  for (const subject of ['a', 'b']) void record({ ...entry, owner_id: 'noa', subject });

  const subjects = async (query: Parameters<typeof list>[0]) => (await list(query)).map((row) => row.subject);
  expect(await subjects({ ownerId: 'dana', limit: 2 })).toEqual(['mine', 'nobody']);
  expect(await subjects({ agentId: 'maya' })).toEqual(['mine']);
  expect(await subjects({ limit: 3 })).toEqual(['b', 'a', 'mine']);
});

test('a full log keeps its newer half, for this user only', async () => {
  const { profile, log } = await setUp();
  await record(entry);
  const line = (_: unknown, index: number) =>
    JSON.stringify({ id: `act_${index}`, subject: 'x'.repeat(500) });
  writeFileSync(log, `${Array.from({ length: 10_001 }, line).join('\n')}\n`);
  const { id } = await record(entry);
  const rows = await list({ limit: 20_000 });
  expect([rows.length, rows[0]?.id, rows.at(-1)?.id]).toEqual([5002, id, 'act_5000']);
  expect(statSync(log).mode & 0o777).toBe(0o600);
  expect(readdirSync(profile)).toEqual(['activity-log.jsonl']);
});
