import { existsSync, readFileSync, truncateSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { WorkAnswer } from '../../app/src/shared/records/work.ts';
import { cancelChooser, chooseFiles, chooseFolder } from '../support/chooser.ts';
import { fillFolder, makeFolder, readFolder } from '../support/folders.ts';
import { fillGitFolder, git } from '../support/git-folder.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';

const ben = 'agent-ben';

function accepted<Answer extends object>(answer: WorkAnswer<Answer>): Answer {
  return 'error' in answer ? expect.unreachable(answer.error) : answer;
}

async function giveFolder(app: Journey, conversation: string, folder: string) {
  const chosen = app.qv2.workChoose(ben, conversation);
  await chooseFolder(app, folder);
  return accepted(await chosen);
}

/**
 * Makes Ben ask for an action in this conversation. `owner` is the answer to its card; without it, no card may appear.
 */
async function benAsks(
  app: Journey,
  conversation_id: string,
  kind: string,
  payload: Record<string, unknown>,
  owner?: 'deny',
) {
  const { outcome } = app.platform.queueAction({
    kind,
    payload,
    agent_id: ben,
    run_id: 'run',
    conversation_id,
  });
  if (owner) {
    await expect.poll(() => app.qv2.approvalFocus()).toBe(true);
    await app.page.locator('.local-card').getByRole('button', { name: 'Deny' }).click();
  }
  return outcome;
}

test('a conversation reads in its folder without cards, asks outside, and its messages carry a look at it', async () => {
  const app = await sharedApp();
  const home = fillFolder(app.computer.home, { 'diary.txt': 'private words', 'rates.txt': 'rates' });
  const diary = join(home, 'diary.txt');
  const folder = fillFolder(join(home, 'Bakery'), {
    'orders.csv': 'rye,3',
    '.zevovozo/notes.md': { link: diary },
  });
  const announced = await app.listen('onPermissionsChanged');

  const cancelled = app.qv2.workChoose(ben, '');
  await cancelChooser(app);
  expect(await cancelled).toMatchObject({ folder: '' });
  expect(await app.qv2.workChoose(ben, '', home)).toEqual({ error: 'unknown_folder' });
  expect(await announced()).toEqual([]);
  expect(await giveFolder(app, '', folder)).toMatchObject({ folder, name: 'Bakery' });
  const picked = app.qv2.workFiles(ben, '');
  await chooseFiles(app, [join(home, 'rates.txt')]);
  expect(await picked).toMatchObject({ files: [{ name: 'rates.txt' }] });
  expect(await announced()).toHaveLength(2);

  const begun = 'begun:1';
  await app.qv2.workRenamed(ben, begun, '');
  const started = await app.qv2.sendChat(ben, { message: 'Hello', begun });
  const talk = 'error' in started ? expect.unreachable() : (started.conversation?.id ?? '');
  const [message] = app.platform.requests('POST /api/agents/{agent}/chat/start');
  const work_folder = {
    path: folder,
    entries: ['orders.csv'],
    notes: '',
    texts: [{ path: 'orders.csv', text: 'rye,3' }],
  };
  expect(message?.body).toMatchObject({ metadata: { work_folder } });
  expect(JSON.stringify(message?.body)).not.toContain('private words');
  expect(await app.qv2.workView(ben, talk)).toMatchObject({ folder });
  expect(await app.qv2.workView(ben, '')).toMatchObject({ folder: '', recent: [{ folder }] });

  const orders = { path: join(folder, 'orders.csv') };
  for (const payload of [orders, { path: join(home, 'rates.txt') }]) {
    expect(await benAsks(app, talk, 'read_file', payload)).toMatchObject({ status: 'completed' });
  }
  expect(await benAsks(app, talk, 'read_file', { path: diary }, 'deny')).toMatchObject({ status: 'denied' });
  expect(await benAsks(app, 'another', 'read_file', orders, 'deny')).toMatchObject({ status: 'denied' });

  expect(await app.qv2.workLeave(ben, talk)).toMatchObject({ folder: '', files: [] });
  expect(await app.qv2.workChoose(ben, talk, folder)).toMatchObject({ folder });
});

test('a private copy holds uncommitted work, gives back only what the agent changed, and says what closing would lose', async () => {
  const copies = makeFolder();
  const app = await openApp({ env: { QV_DESKTOP_COPIES: copies } });
  await app.mainView();
  const folder = fillGitFolder(join(app.computer.home, 'site'), {
    committed: { 'index.html': 'old', 'menu.md': 'old', 'hours.md': 'old' },
    uncommitted: { 'hours.md': 'uncommitted' },
  });
  await app.qv2.permissionsSetMode('accept_edits');
  await giveFolder(app, 'talk', folder);
  const copy = accepted(await app.qv2.workCopyOpen(ben, 'talk')).copy?.path ?? '';
  expect(dirname(copy)).toBe(copies);
  expect(git(copy, 'status', '--short')).toEqual([' M hours.md']);
  expect(await app.qv2.workLeave(ben, 'talk')).toEqual({ error: 'copy_open' });

  const write = (path: string) =>
    benAsks(app, 'talk', 'write_file', { path, content: 'Ben', overwrite: true });
  expect(await write(join(folder, 'index.html'))).toMatchObject({
    status: 'denied',
    error: expect.stringContaining(`use ${copy} in place of ${folder}`),
  });
  for (const name of ['index.html', 'menu.md', 'hours.md']) await write(join(copy, name));
  await expect.poll(() => app.qv2.workChanges(ben, 'talk')).toMatchObject({ folder: copy, added: 3 });
  expect(await app.qv2.workDifference(ben, 'talk', join(copy, 'hours.md'))).toMatchObject({
    hunks: [{ lines: [{ text: 'uncommitted' }, { text: 'Ben' }] }],
  });
  expect(await app.qv2.workUndo(ben, 'talk', join(copy, 'hours.md'))).toMatchObject({ ok: true });
  fillFolder(folder, { 'menu.md': 'Dana', 'hours.md': 'Dana' });
  truncateSync(
    join(fillFolder(copy, { 'tour.mp4': '', link: { link: 'menu.md' } }), 'tour.mp4'),
    30 * 1024 * 1024,
  );

  expect(await app.qv2.workCopyState(ben, 'talk')).toMatchObject({
    bring: ['index.html', 'tour.mp4'],
    both: ['menu.md'],
  });
  expect(await app.qv2.workCopyBring(ben, 'talk', [])).toEqual({
    done: ['index.html', 'tour.mp4'],
    failed: [],
    both: ['menu.md'],
  });
  expect(readFolder(folder)).toMatchObject({ 'index.html': 'Ben', 'menu.md': 'Dana', 'hours.md': 'Dana' });

  const lost = { bring: [], remove: [], both: ['menu.md'], away: [], other: ['link'] };
  expect(await app.qv2.workCopyClose(ben, 'talk')).toEqual({ ok: false, reason: 'not_brought', ...lost });
  expect(await app.qv2.workCopyClose(ben, 'talk', { discard: true })).toEqual({
    ok: true,
    discarded: 'recycled',
  });
  expect(existsSync(copy)).toBe(false);
  const inBin = copy.replace(copies, join(app.computer.home, '.local/share/Trash/files'));
  expect(readFileSync(join(inBin, 'menu.md'), 'utf8')).toBe('Ben');
  expect(await write(join(folder, 'index.html'))).toMatchObject({ status: 'completed' });
});
