import { spawn } from 'node:child_process';
import { mkdirSync, renameSync, rmSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { openAgent } from '../support/chat.ts';
import { fillFolder, readFolder, type FolderMap } from '../support/folders.ts';
import { sharedApp } from '../support/journey.ts';
import { openWorkFolder } from '../support/work-folder.ts';
import { goToPanel, logFile, writeLog } from '../support/local-panels.ts';

async function openWork(files: FolderMap) {
  const app = await sharedApp();
  const { folder, ask } = await openWorkFolder(app);
  fillFolder(folder, files);
  const write = (name: string, content: string) =>
    ask('write_file', { path: join(folder, name), content, overwrite: true });
  const rowsOf = (list: string) => app.page.locator(`[data-list=${list}] .panel-row`);
  return { app, folder, ask, write, log: rowsOf('activity'), points: rowsOf('restore_points') };
}

const words = (part: Locator) =>
  expect.poll(async () => (await part.innerText()).replace(/[\u2066-\u2069]/g, ''));
const hasFocus = (part: Locator) => part.evaluate((node) => node === document.activeElement);

/** Starts a program of the owner's with a file, which it doesn't keep open. */
function openDocument(folder: string, name: string) {
  const editor = spawn('sh', ['-c', 'while :; do sleep .1; done', 'editor', name], { cwd: folder });
  onTestFinished(() => void editor.kill());
}

test("undo brings the old text back, and warns first where the owner's newer text would be lost", async () => {
  const { app, folder, write, log } = await openWork({ 'a.md': 'old a', 'b.md': 'old b', 'c.md': 'old c' });
  const { keyboard } = app.page;
  await goToPanel(app, 'btn-activity');
  await app.text('[data-list=activity] .panel-none').toContain('No activity yet');
  for (const name of ['c.md', 'b.md', 'a.md']) await write(name, 'by Maya');
  await expect.poll(() => log.count()).toBe(3);
  const [a, b, c] = [log.nth(0), log.nth(1), log.nth(2)];
  openDocument(folder, 'a.md');
  await words(a).toContain('Done · Ran without approval: “Don’t ask” mode was on');

  await a.locator('.activity-undo').press('Enter');
  await words(a).toMatch(/Undone[^]*The old version may still be open in sh\. Close it there/);
  await expect.poll(() => hasFocus(a)).toBe(true);

  fillFolder(folder, { 'b.md': 'by the owner' });
  await b.locator('.activity-undo').press('Enter');
  await words(b).toContain('you’ll lose the newer changes');
  await write('d.md', 'meanwhile');
  // the undo of a.md has a row of its own, by which it can be undone in turn
  await app.text('.activity-news').toBe('Show 2 new');
  expect(readFolder(folder)).toMatchObject({ 'a.md': 'old a', 'b.md': 'by the owner' });
  await keyboard.press('Enter');
  await words(b).toContain('Undone');
  expect(readFolder(folder)['b.md']).toBe('old b');

  const { entries } = await app.qv2.activityList();
  fillFolder('/', { [entries.at(-1)!.backup_path!]: 'damaged' });
  await c.locator('.activity-undo').press('Enter');
  await words(c).toContain('no longer available');

  await app.text('.activity-news').toBe('Show 3 new');
  await app.page.locator('.activity-news').press('Enter');
  await words(log.first()).toMatch(/b\.md[^]*You undid a change/);
  await words(log.nth(1)).toContain('d.md');
  await expect.poll(() => app.page.evaluate(() => document.activeElement?.className)).toBe('panel-row');
});

test("a restore names each file first, leaves the owner's own work, and can be undone at once or by its own point", async () => {
  const saved = { 'a.md': 'a', 'b.md': 'b', 'c.md': 'c', 'same.md': 'same' };
  const { app, folder, write, log, points } = await openWork(saved);
  await write('a.md', 'by Maya');
  await write('new.md', 'by Maya');
  fillFolder(folder, { 'b.md': 'by the owner', 'c.md': 'by the owner' });
  await goToPanel(app, 'btn-activity');
  await expect.poll(() => log.count()).toBe(2);
  const point = points.filter({ hasText: 'Maya' });
  const question = app.page.getByRole('dialog', { name: 'Restore this folder?' });

  await point.locator('.restore-button').dblclick();
  await words(question).toMatch(
    /New files to remove: 1\s+Deselect any with something that’s nowhere else, such as photos from a camera\.\s+new\.md\s+Changed by you or another program: 2[^]*b\.md\s+c\.md[^]*Changed files to restore: 1\s+a\.md/,
  );
  await question.getByRole('checkbox', { name: 'c.md' }).check();
  openDocument(folder, 'a.md');
  const worked = readFolder(folder);
  await question.getByRole('button', { name: 'Restore now' }).click();
  await words(point).toMatch(
    /Files restored: 2 · Removed: 1 \(new\.md\)[^]*may still be open in sh[^]*: a\.md/,
  );
  expect(readFolder(folder)).toEqual({ ...saved, 'b.md': 'by the owner' });
  await app.page.locator('.activity-news').click();
  await words(log.first()).toMatch(
    /Folder restore[^]*Files restored: 2 · Removed: 1[^]*weren’t restored: b\.md[^]*may still be open in sh/,
  );

  await words(point).toContain('These weren’t restored: b.md. Check that they still fit');
  await point.getByRole('button', { name: 'Undo' }).click();
  await expect.poll(() => readFolder(folder)).toEqual(worked);
  await expect.poll(() => point.getByRole('button', { name: 'Undo' }).count()).toBe(0);

  await point.locator('.restore-button').click();
  await question.getByRole('checkbox', { name: 'new.md' }).uncheck();
  await question.getByRole('button', { name: 'Restore now' }).click();
  await words(point).toMatch(/Files restored: 1 · Removed: 0[^]*weren’t restored: [^]*new\.md/);
  // what an agent has made since the restore only goes with it if the owner says so
  await write('invoice.md', 'by Maya');
  await point.getByRole('button', { name: 'Undo' }).click();
  await words(question).toMatch(
    /Files you may still need: 1[^]*invoice\.md[^]*Changed files to restore: 1\s+a\.md/,
  );
  await question.getByRole('button', { name: 'Restore now' }).click();
  await words(point).toMatch(/Files restored: 1 · Removed: 0[^]*weren’t restored: invoice\.md/);
  expect(readFolder(folder)).toEqual({ ...worked, 'invoice.md': 'by Maya' });
  await app.page.locator('#btn-workspace-refresh').click(); // lists the newest at once, though the pointer is here
  const undoPoints = points.filter({ hasText: 'Before your restore' });
  await expect.poll(() => undoPoints.count()).toBe(4);
  await undoPoints.nth(1).locator('.restore-button').click();
  await words(question).toMatch(/Files you may still need: 1[^]*invoice\.md/);
  await question.getByRole('checkbox', { name: 'invoice.md' }).check();
  await question.getByRole('button', { name: 'Restore now' }).click();
  await expect.poll(() => readFolder(folder)).toEqual(worked);
});

test('a restore says before and after that an agent still works in the folder', async () => {
  const { app, folder, write, points, ask } = await openWork({ 'a.md': 'a' });
  await write('a.md', 'by Maya');
  const running = ask('run_command', { cwd: folder, command: 'touch begun; sleep 6' });
  await expect.poll(() => readFolder(folder)).toHaveProperty('begun');
  await goToPanel(app, 'btn-activity');
  await points.locator('.restore-button').first().click();
  await words(app.page.getByRole('dialog')).toContain('An agent is still working in this folder');
  await app.page.getByRole('button', { name: 'Restore now' }).click();
  await words(points.first()).toMatch(/Files restored: 1[^]*An agent is still working in this folder/);
  await running;
});

test('who wants a moved file to stay at its new place is asked before it is removed there', async () => {
  const { app, folder, points, ask } = await openWork({ 'letter.txt': 'Dear Mr Cohen', 'notes.md': 'notes' });
  const command = 'mkdir archive; mv letter.txt archive; echo wrong > notes.md';
  await ask('run_command', { cwd: folder, command });
  await goToPanel(app, 'btn-activity');
  await points.locator('.restore-button').click();
  const question = app.page.getByRole('dialog');
  await question.getByRole('checkbox', { name: /^letter/ }).uncheck();
  await question.getByRole('button', { name: 'Restore now' }).click();
  await words(question).toMatch(/Files you may still need: 1[^]*archive.letter\.txt/);
  await question.getByRole('button', { name: 'Restore now' }).click();
  await expect
    .poll(() => readFolder(folder))
    .toEqual({ 'archive/letter.txt': 'Dear Mr Cohen', 'notes.md': 'notes' });
});

test('a restore names what it could not put back, and one of a folder that is gone says so', async () => {
  const tools = { 'package.json': '{}', 'node_modules/oven.js': '' };
  const { app, folder, write, log, points, ask } = await openWork({
    'a.md': 'a',
    'list.csv': 'list',
    'shop.dbf': 'orders',
    ...tools,
  });
  fillFolder(join(folder, '../Downloads'), { 'bank.csv': 'orders' });
  const command = 'rm node_modules/oven.js; rmdir node_modules; rm ../Downloads/bank.csv';
  await ask('run_command', { cwd: folder, command });
  await goToPanel(app, 'btn-activity');
  const point = points.filter({ hasText: 'Maya' }).filter({ hasText: folder });
  await point.locator('.restore-button').click();
  await words(point).toContain('Not in this restore point: node_modules');

  for (const name of ['a.md', 'shop.dbf', 'shop.cdx']) await write(name, 'by Maya');
  rmSync(join(folder, 'list.csv'));
  fillFolder(folder, { 'list.csv/moved-in.md': 'old' });
  utimesSync(join(folder, 'list.csv/moved-in.md'), 1000, 1000);
  await point.locator('.restore-button').click();
  const elsewhere = 'in other or linked folders: Downloads/bank.csv';
  await words(app.page.getByRole('dialog')).toContain(elsewhere);
  // the owner has changed this file, so the app doesn't tick it by itself
  await app.page.getByRole('checkbox', { name: 'list.csv' }).check();
  // a database and its index only come back together
  await app.page.getByRole('checkbox', { name: 'shop.cdx' }).uncheck();
  await expect.poll(() => app.page.getByRole('checkbox', { name: 'shop.dbf' }).isChecked()).toBe(false);
  await app.page.getByRole('button', { name: 'Restore now' }).click();
  const told = /Files restored: 1 · Removed: 0[^]*Couldn’t restore \(1\): list\.csv/;
  await words(point).toMatch(told);
  await words(point).toContain(elsewhere);
  await app.page.locator('#btn-workspace-refresh').click();
  await words(log.first()).toMatch(told);

  renameSync(folder, `${folder}-moved`);
  await point.locator('.restore-button').click();
  await words(point).toContain('move it back first');
  await expect.poll(() => hasFocus(point)).toBe(true);
});

test("the log is one's own and keeps its filter through a failure, while restore points stay", async () => {
  const { app, write, log, points } = await openWork({});
  await write('a.md', 'by Maya');
  await expect.poll(async () => (await app.qv2.activityList()).entries).toHaveLength(1);
  const colleagues = Array.from({ length: 200 }, () => ({ kind: 'screenshot', owner_id: 'somebody-else' }));
  writeLog(app, [{ kind: 'screenshot', agent_id: 'agent-ben', agent_name: '' }, ...colleagues]);
  await openAgent(app, 'agent-ben');
  await goToPanel(app, 'btn-activity');
  await expect.poll(() => log.count()).toBe(2);
  await app.page.getByRole('button', { name: /Only .Ben/ }).click();
  await expect.poll(() => log.count()).toBe(1);

  renameSync(logFile(app), `${logFile(app)}.aside`);
  mkdirSync(logFile(app));
  await app.page.locator('#btn-workspace-refresh').click();
  await app.text('#workspace .fail-note').toContain('Couldn’t read or write');
  await expect.poll(() => points.count()).toBe(1);
  rmSync(logFile(app), { recursive: true });
  renameSync(`${logFile(app)}.aside`, logFile(app));
  await app.page.locator('#workspace .fail-note button').click();
  await words(log).toContain('Ben · take a screenshot');
});

// the last test here: for some seconds after a command was stopped, the owner's changes in its folder may still count as its own
test('what agents have left running is named at quitting, at “Read-only”, at a pause and before a restore, and can be stopped', async () => {
  const { app, folder, points, ask } = await openWork({ 'Inbox/scan.txt': 'scan', 'Filed/': '' });
  const command = 'while sleep 0.1; do mv Inbox/* Filed; done 2> /dev/null';
  await ask('run_command', { cwd: folder, command, background: true });
  // a server that is started like this goes on when the app quits
  const server = 'python3 -m http.server 0 --bind 127.0.0.1';
  await ask('run_command', { cwd: folder, command: `nohup ${server} > /dev/null 2>&1 &` });
  await expect.poll(() => readFolder(folder)).toHaveProperty('Filed/scan.txt');
  const question = app.page.getByRole('dialog');
  await app.page.evaluate('document.getElementById("btn-quit").click()');
  await words(question).toMatch(/will stop if you leave now: while [^,]*$/);
  await question.getByRole('button', { name: 'Cancel' }).click();

  await app.page.locator('#btn-mode').click();
  await app.page.locator('#mode-popover [data-mode=read_only]').click();
  await words(question).toMatch(/Read-only[^]*still running and can change files: while sleep[^]*python3 -m/);
  await question.getByRole('button', { name: 'Close' }).click();

  await openAgent(app, 'agent-maya');
  await app.page.locator('#btn-agent-card').click();
  await app.page.locator('.drawer-agent-actions').getByRole('button', { name: 'Pause' }).click();
  await words(question).toMatch(/Pause[^]*still running and can change files: while [^,]*$/);
  await question.getByRole('button', { name: 'Close' }).click();
  await app.page.locator('.drawer-agent-actions').getByRole('button', { name: 'Activate' }).click();

  await goToPanel(app, 'btn-activity');
  await points.locator('.restore-button').first().click();
  await words(question).toMatch(/still running and can change files: while sleep[^]*python3 -m/);
  await question.getByRole('button', { name: 'Stop' }).click();
  await words(question).not.toContain('still running');
  await question.getByRole('checkbox', { name: 'Inbox/scan.txt' }).check();
  await question.getByRole('button', { name: 'Restore now' }).click();
  await words(points.first()).toMatch(/Files restored: 1(?![^]*still running)/);
  expect(await app.qv2.workCommands()).toMatchObject([{ running: false }]);
  expect(readFolder(folder)).toHaveProperty('Inbox/scan.txt');
});
