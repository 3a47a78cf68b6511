import { chmodSync, rmSync, statSync, truncateSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import * as log from './activity-log.ts';
import { changes, difference, undo } from './conversation-changes.ts';
import { before } from './restore-points.ts';
import { writeUndoably } from './undoable-write.ts';
import { NOTES } from './work-brief.ts';

const row = { type: 'action', status: 'completed', owner_id: 'dana', ...origin } as const;
const OVER_BACKUP = 50 * 1024 * 1024 + 1;

async function agentWrites(path: string, data: string, more = {}) {
  await log.record({
    ...row,
    kind: 'write_file',
    ...(await writeUndoably(path, data, { overwrite: true })),
    ...more,
  });
}

async function agentRunsCommand(folder: string) {
  await before({ folder, reason: 'run_command', conversationId: talk.conversation });
  await log.record({ ...row, kind: 'run_command' });
}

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
  await agentWrites(computer.at('outside'), 'new');
  await agentWrites(at('of another owner'), 'x', { owner_id: 'noa' });
  await agentWrites(at('of no conversation'), 'x', { conversation_id: '' });

  expect(await changes(talk)).toMatchObject({
    folder,
    added: 3,
    removed: 1,
    files: [
      { name: computer.at('outside'), status: 'added', added: 1 },
      { name: 'huge', unknown: true, added: 0 },
      { name: 'picture', binary: true },
      { name: 'twice', path: at('twice'), status: 'changed', added: 2, removed: 1 },
    ],
  });
  expect((await changes({ ...talk, conversation: '' })).files).toEqual([]);
  expect(await difference(talk, at('of another owner'))).toBeNull();
});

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
  const { folder, at } = await makePlace({ plan: 'first' });
  await agentWrites(at('plan'), 'second');
  await agentWrites(at('plan'), 'third');
  await agentWrites(at('Plan'), 'another file');
  fillFolder(folder, { plan: "the owner's" });

  expect(await undo(talk, at('plan'))).toMatchObject({ ok: false, reason: 'changed_since' });
  expect(readFolder(folder).plan).toBe("the owner's");
  expect(await undo(talk, at('plan'), { force: true })).toMatchObject({ ok: true, restored: 'previous' });
  expect(await undo(talk, at('plan'))).toEqual({ ok: false, reason: 'not_found' });
  expect(readFolder(folder)).toEqual({ plan: 'first', Plan: 'another file' });
});

test('what a command changed is known from the restore point, and undoing it loses nothing', async () => {
  const saved = { edited: 'old', grown: 'small', 'tools/run.sh': 'run' };
  const { folder, at, shell } = await makePlace(saved);
  chmodSync(at('tools/run.sh'), 0o755);
  await agentRunsCommand(folder);
  fillFolder(folder, { edited: 'newer', made: 'made' });
  truncateSync(at('grown'), OVER_BACKUP);
  rmSync(at('tools'), { recursive: true });

  const { files } = await changes(talk);
  const statuses = files.map(({ name, status }) => `${status} ${name}`);
  expect(statuses).toEqual(['changed edited', 'changed grown', 'added made', 'deleted tools/run.sh']);
  for (const { path } of files) expect(await undo(talk, path)).toMatchObject({ ok: true, saved_path: path });
  expect(readFolder(folder)).toEqual(saved);
  expect(statSync(at('tools/run.sh')).mode & 0o777).toBe(0o755);
  expect(shell.desktop.trashed).toEqual([at('grown'), at('made')]);
  expect((await changes(talk)).files).toEqual([]);

  const undone = (await log.list()).find(({ saved_path }) => saved_path === at('edited'));
  expect(undone).toMatchObject({ answer: 'undo', decided_by: 'owner' });
  await log.undo(undone?.id ?? '');
  expect(readFolder(folder).edited).toBe('newer');
});

test('undo writes nothing through a link that a command left', async () => {
  const { computer, folder, at } = await makePlace({ 'sub/file': 'saved' });
  await agentRunsCommand(folder);
  rmSync(at('sub'), { recursive: true });
  computer.link('my work/sub', computer.folder('outside'));
  expect(await undo(talk, at('sub/file'))).toEqual({ ok: false, reason: 'changed_since' });
  expect(readFolder(computer.at('outside'))).toEqual({});
});
