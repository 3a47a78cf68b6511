import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, truncateSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { RestoreResult } from '../../app/src/shared/records/restore.ts';
import { fillFolder, readFolder, type FolderMap } from '../support/folders.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { openWorkFolder } from '../support/work-folder.ts';

async function openWork(files: FolderMap) {
  const app = await sharedApp();
  const { folder, ask } = await openWorkFolder(app);
  fillFolder(folder, files);
  const rows = async () => (await app.qv2.activityList()).entries;
  return { app, folder, ask, rows };
}

test("undo brings the earlier text back, and asks again before it replaces the owner's", async () => {
  const { app, folder, ask, rows } = await openWork({ 'report.md': 'earlier' });
  const path = join(folder, 'report.md');
  async function overwrite(content: string) {
    await ask('read_file', { path }); // else the write fails, since the undo has changed the file
    const known = (await rows()).length;
    expect(await ask('write_file', { path, content, overwrite: true })).toMatchObject({
      status: 'completed',
    });
    await expect.poll(rows).toHaveLength(known + 1);
    return (await rows())[0]!;
  }

  const first = await overwrite('by Maya');
  expect(first).toMatchObject({ agent_name: 'Maya', subject: path, answer: 'automatic', can_undo: true });
  const undone = { ok: true, restored: 'previous', saved_path: path, undo_row: expect.any(String) };
  expect(await app.qv2.activityUndo(first.id)).toEqual(undone);
  expect(readFolder(folder)).toEqual({ 'report.md': 'earlier' });

  const second = await overwrite('by Maya again');
  fillFolder(folder, { 'report.md': 'by the owner' });
  expect(await app.qv2.activityUndo(second.id)).toEqual({
    ok: false,
    reason: 'changed_since',
    detail: 'the file was changed after the agent wrote it',
  });
  expect(readFolder(folder)).toEqual({ 'report.md': 'by the owner' });
  expect(await app.qv2.activityUndo(second.id, { force: true })).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ 'report.md': 'earlier' });
  const ofAgent = (await rows()).filter(({ kind, answer }) => kind === 'write_file' && answer !== 'undo');
  expect(ofAgent).toMatchObject([{ can_undo: false }, { can_undo: false }]);
  expect(JSON.stringify(app.platform.requests('POST /api/desktop/actions/{id}/complete'))).not.toContain(
    app.computer.profile,
  );
});

test('undo asks before it removes a task that an agent has moved out of a list with which the owner has gone on', async () => {
  const { app, folder, rows } = await openWork({ 'tasks.txt': 'Call the mill\n', 'done.txt': '' });
  const origin = { agent_id: 'agent-maya', agent_name: 'Maya', run_id: 'run', conversation_id: 'talk' };
  const write = (name: string, content: string) => {
    const payload = { path: join(folder, name), content, overwrite: true };
    return app.platform.queueAction({ kind: 'write_file', payload, ...origin }).outcome;
  };
  await write('done.txt', 'x 2027-01-02 Call the mill\n');
  await write('tasks.txt', '');
  fillFolder(folder, { 'tasks.txt': 'Order rolls\n' });
  await expect.poll(rows).toHaveLength(2);
  const { id } = (await rows())[1]!;
  expect(await app.qv2.activityUndo(id)).toEqual({ ok: false, reason: 'needed' });
  expect(await app.qv2.activityUndo(id, { force: true })).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ 'tasks.txt': 'Order rolls\n', 'done.txt': '' });
});

test('a restore takes back all a run did by files and by a command, and two restores are undone one by one', async () => {
  const saved = { 'notes.md': 'notes', 'old/list.csv': 'a,b', 'plan.md': 'plan' };
  const { app, folder, ask, rows } = await openWork(saved);
  const restore = async (id = '') => (await app.qv2.checkpointRestore(id)) as RestoreResult;
  const at = (name: string) => join(folder, name);

  await ask('edit_file', { path: at('notes.md'), edits: [{ old_text: 'notes', new_text: 'edited' }] });
  await ask('write_file', { path: at('summary.md'), content: 'summary' });
  await ask('run_command', {
    cwd: folder,
    command: 'rm old/list.csv; printf more >> plan.md; printf log > log',
  });
  const worked = { 'notes.md': 'edited', 'summary.md': 'summary', 'plan.md': 'planmore', log: 'log' };
  expect(readFolder(folder)).toEqual(worked);

  const { points } = await app.qv2.checkpointList();
  expect(points).toMatchObject([
    { folder, agent_name: 'Maya', reason: 'edit_file', covered: true, files: 3 },
  ]);
  const { id } = points[0]!;
  expect(await app.qv2.checkpointPreview(id)).toMatchObject({ restore: 2, bring_back: 1, remove: 2 });
  const once = await restore(id);
  expect(readFolder(folder)).toEqual(saved);
  const bin = join(app.computer.home, '.local/share/Trash/files');
  expect(readFolder(bin)).toEqual({ 'summary.md': 'summary', log: 'log' });
  expect((await rows()).find(({ type }) => type === 'restore')).toMatchObject({
    subject: folder,
    detail: '3 put back, 2 to the recycle bin',
  });

  fillFolder(folder, { 'plan.md': 'written between' });
  const twice = await restore(id);
  expect(readFileSync(at('plan.md'), 'utf8')).toBe('plan');
  await restore(twice.undo_point);
  expect(readFolder(folder)).toEqual({ ...saved, 'plan.md': 'written between' });
  await restore(once.undo_point);
  expect(readFolder(folder)).toEqual(worked);

  await app.qv2.checkpointClear();
  expect(await app.qv2.checkpointList()).toEqual({ points: [], enabled: true });
  expect(existsSync(join(app.computer.profile, 'checkpoints', id))).toBe(false);
});

test('what a command changes where nothing was saved is told to the agent and the owner', async () => {
  // nothing is saved in the other folder, since the script's text doesn't name it
  const script = 'echo > film.mp4; cd "$(cat to)"; unlink old.csv; echo > paid.csv; echo > site/page.html';
  const { app, folder, rows } = await openWork({ 'tidy.sh': script, to: '../Accounts', 'film.mp4': '' });
  truncateSync(join(folder, 'film.mp4'), 3 * 1024 ** 3); // the command overwrites it before it can be saved
  const accounts = join(app.computer.home, 'Accounts');
  const website = fillFolder(join(dirname(app.computer.home), 'www'), { 'page.html': 'Bread' });
  const site = { link: website };
  fillFolder(accounts, { 'orders.csv': 'rye,3', 'paid.csv': 'rye,3', 'old.csv': 'rye,1', site });
  const origin = { agent_id: 'agent-maya', agent_name: 'Maya', run_id: 'run', conversation_id: 'talk' };
  const { outcome } = app.platform.queueAction({
    kind: 'run_command',
    payload: { command: 'sh tidy.sh', cwd: folder },
    ...origin,
  });
  const files = [
    ...['old.csv', 'paid.csv'].map((name) => join(accounts, name)),
    join(folder, 'film.mp4'),
    join(website, 'page.html'),
  ];
  expect((await outcome).result).toMatchObject({ exit_code: 0, not_undoable: { files, count: 4 } });
  await expect
    .poll(async () => (await rows())[0])
    .toMatchObject({ not_undoable: { names: files, count: 4 } });
  // a restore asks about the files that lie outside the work folder: the owner may have changed them during the command
  const others = 'beside';
  expect(await app.qv2.workChanges('agent-maya', 'talk')).toMatchObject({
    files: [
      { path: files[0], status: 'deleted', unknown: true, others },
      { path: files[1], status: 'changed', unknown: true, others },
      { path: files[2], status: 'changed', unknown: true },
      { path: files[3], status: 'changed', unknown: true, others },
    ],
  });
});

test.runIf(process.platform === 'linux')(
  'an agent and the owner are told that a program goes on writing to a file that a command has deleted',
  async () => {
    const { folder, ask, rows } = await openWork({ orders: 'rye,3' });
    const shop = spawn('sh', ['-c', 'exec 9>> orders; echo open; exec sleep 60'], { cwd: folder });
    onTestFinished(() => void shop.kill());
    await once(shop.stdout, 'data');
    const { result } = await ask('run_command', { command: 'rm orders', cwd: folder });
    expect(result).toMatchObject({ cut_off: { files: [join(folder, 'orders')], programs: ['sleep'] } });
    expect(result).not.toHaveProperty('not_undoable');
    const still_open = { programs: ['sleep'], names: ['orders'], count: 1 };
    await expect.poll(async () => (await rows())[0]).toMatchObject({ kind: 'run_command', still_open });
  },
);

test('the app is killed during a command, and still tells the next time what the command did', async () => {
  const first = await openApp();
  await first.mainView();
  const { platform, computer } = first;
  const { folder } = await openWorkFolder(first);
  fillFolder(folder, { 'page.html': 'old', 'mine.txt': 'old' });
  const command = 'printf new > page.html; printf made > made.txt; sleep 60';
  const origin = { agent_id: 'agent-maya', agent_name: 'Maya', run_id: 'run', conversation_id: 'talk' };
  platform.queueAction({ kind: 'run_command', payload: { command, cwd: folder }, ...origin });
  await expect.poll(() => readFolder(folder)['made.txt']).toBe('made');
  await first.kill();

  const { qv2, mainView } = await openApp({ platform, computer });
  await mainView();
  const others = 'beside';
  expect(await qv2.workChanges('agent-maya', 'talk')).toMatchObject({
    files: [
      { path: join(folder, 'made.txt'), status: 'added', others },
      { path: join(folder, 'page.html'), status: 'changed', others, added: 1, removed: 1 },
    ],
  });
  const [point] = (await qv2.checkpointList()).points;
  const yours = 'maybe';
  expect(await qv2.checkpointPreview(point!.id)).toMatchObject({ files: [{ yours }, { yours }] });
  expect(await qv2.workUndo('agent-maya', 'talk', join(folder, 'page.html'), { force: true })).toMatchObject({
    ok: true,
  });
  expect(readFolder(folder)).toEqual({ 'page.html': 'old', 'mine.txt': 'old', 'made.txt': 'made' });
});
