import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chooseFolder } from '../support/chooser.ts';
import { fillFolder } from '../support/folders.ts';
import { openHands } from '../support/hands.ts';
import { sharedApp } from '../support/journey.ts';
import { openSection } from '../support/settings.ts';
import { openWorkFolder } from '../support/work-folder.ts';
import { goToPanel } from '../support/local-panels.ts';

async function openPanel() {
  const app = await openHands();
  const { page } = app;
  const panel = page.locator('#workspace');
  const folder = fillFolder(join(app.computer.home, 'work'), {});
  const write = (name: string) => app.ask('write_file', { path: join(folder, name), content: 'x' }).outcome;
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  app.tellWindow('open-permissions', {});
  await panel.getByText('takes effect when you add').waitFor();
  return { app, page, panel, folder, write, focused };
}

test('adding a folder, making it writable and removing it apply to the very next request', async () => {
  const { app, page, panel, folder, write, focused } = await openPanel();
  await app.qv2.permissionsSetMode('accept_edits');
  const add = panel.locator('button:not([aria-busy])', { hasText: 'Add read-only folder' });
  await add.click();
  await chooseFolder(app, fillFolder(join(app.computer.home, '.ssh'), {}));
  await app.text('#workspace .write-why').toContain('protected');
  await add.click();
  await chooseFolder(app, folder);
  await app.texts('.work-folders .literal').toEqual([folder]);
  await expect.poll(() => panel.getByText('takes effect when you add').isVisible()).toBe(false);
  expect(await write('a')).toMatchObject({ status: 'denied' });

  await panel.getByRole('button', { name: 'Read and write' }).press('Enter');
  await app.text('.work-folders [aria-pressed=true]').toBe('Read and write');
  expect(await write('b')).toMatchObject({ status: 'completed' });

  await page.locator('.work-folders').getByRole('button', { name: 'Remove' }).press('Enter');
  await expect.poll(focused).toContain('Add read-only folder');

  void write('e');
  await app.card(join(folder, 'e'));
});

test('modes are chosen by keyboard, “Don’t ask” only with a duration, and a removed rule no longer applies', async () => {
  const { app, page, panel, write, focused } = await openPanel();
  await panel.getByRole('radio', { checked: true }).press('ArrowDown');
  expect((await app.qv2.permissionsGet()).mode).toBe('ask');
  await page.keyboard.press('Enter');
  await app.text('#mode-label').toBe('This computer: Accept edits');
  await expect.poll(() => focused()).toContain('Accept edits');

  await panel.locator('[data-mode=bypass]').press('Enter');
  expect((await app.qv2.permissionsGet()).mode).toBe('accept_edits');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await app.text('.mode-how-long').toContain('1:00');

  await app.qv2.permissionsAddRule({ effect: 'deny', kind: 'write_file', agent_id: 'agent-maya' });
  await app.text('.rules').toMatch(/Denied save a file\s+Maya/);
  await expect.poll(() => focused()).toBe('1 hour');
  expect(await write('c')).toMatchObject({ status: 'denied' });
  await page.locator('.rules').getByRole('button', { name: 'Remove' }).press('Enter');
  await panel.getByText('No rules yet').waitFor();
  expect(await write('d')).toMatchObject({ status: 'completed' });
});

test('if the policy can’t be written, the clicked control goes back and says why', async () => {
  const app = await sharedApp();
  const { folder, ask } = await openWorkFolder(app);
  await goToPanel(app, 'btn-permissions');
  const file = join(app.computer.profile, 'permissions.json');
  rmSync(file);
  mkdirSync(file);
  const sentence = 'Couldn’t read or write a file on this computer.';
  const panel = app.page.locator('#workspace');

  // reading the permissions again fails too, so the panel keeps what it showed
  await panel.getByRole('button', { name: 'Read', exact: true }).click();
  await app.texts('#workspace .write-why').toEqual([sentence]);
  await panel.locator('[data-mode=read_only]').click();
  await app.texts('#workspace .write-why').toEqual([sentence, sentence]);
  await panel.locator('#perm-confine').click();
  await app.texts('#workspace .write-why').toEqual([sentence, sentence, sentence]);
  await expect.poll(() => panel.locator('#perm-confine').isChecked()).toBe(true);
  await app.text('#workspace [role=radio][aria-checked=true]').toContain('Don’t ask');

  // unreadable rules may forbid anything, so every action is denied
  expect(await ask('read_file', { path: join(folder, 'a') })).toMatchObject({ status: 'denied' });
  await goToPanel(app, 'btn-permissions');
  await app.text('#workspace .fail-note').toContain(sentence);
});

test('a refresh leaves the panel where it was scrolled to, also if reading fails', async () => {
  const app = await sharedApp();
  const { page } = app;
  await goToPanel(app, 'btn-permissions');
  const body = page.locator('#workspace-body');
  await body.locator('[data-capability=multi_step] input:enabled').waitFor();
  const place = () => body.evaluate(({ scrollTop }) => scrollTop);
  await body.evaluate((box) => box.scrollTo(0, 60));
  const rule = { effect: 'deny', kind: 'write_file' } as const;
  const link = await body.locator('.activity-link').elementHandle();
  await page.locator('#btn-workspace-refresh').click();
  await app.qv2.permissionsAddRule(rule);
  await app.text('.rules').toContain('Denied');
  expect(await place()).toBe(60);

  const file = join(app.computer.profile, 'permissions.json');
  rmSync(file);
  mkdirSync(file);
  await page.locator('#btn-workspace-refresh').click();
  await body.locator('.old-note').waitFor();
  expect(await link?.evaluate((one) => one.isConnected)).toBe(true);
});

test('a broken policy file refuses actions, and the panel says why and starts over', async () => {
  const app = await sharedApp();
  const { folder, ask } = await openWorkFolder(app);
  writeFileSync(join(app.computer.profile, 'permissions.json'), '{"mode": "bypass",}');
  expect(await ask('list_dir', { path: folder })).toMatchObject({ status: 'denied' });
  await goToPanel(app, 'btn-permissions');
  await app.text('#workspace [role=alert]').toContain('permissions file is damaged');
  await app.page.getByRole('button', { name: 'Start over' }).click();
  await app.text('#workspace [role=radio][aria-checked=true]').toContain('Ask first');
  expect((await app.qv2.permissionsGet()).folders).toEqual([]);
});

test('restore points are deleted only by a second click, after a warning, and the settings show the same', async () => {
  const app = await sharedApp();
  const { folder, ask } = await openWorkFolder(app);
  await ask('write_file', { path: join(folder, 'a'), content: 'x' });
  await app.page.locator('#btn-mode').click();
  await app.page.locator('.mode-more').click();
  const toggle = app.page.locator('#workspace').getByRole('switch', { name: 'Restore points' });
  await toggle.click();
  await app.text('#workspace .write-why').toContain('deletes all restore points');

  // another setting changes while the question about the restore points is open, and the question stays
  await app.qv2.setFeature('multi_step', false);
  await expect
    .poll(() => app.page.locator('#workspace [data-capability=multi_step] input').isChecked())
    .toBe(false);
  expect((await app.qv2.checkpointList()).points).toHaveLength(1);
  await app.page.keyboard.press('Space');
  await expect.poll(() => app.qv2.checkpointList()).toEqual({ points: [], enabled: false });

  await app.page.locator('#perm-confine').click();
  await openSection(app, 'agents');
  const inSettings = app.page.locator('#settings-confine');
  await expect.poll(() => inSettings.isChecked()).toBe(false);
  await inSettings.click();
  await expect.poll(() => app.page.locator('#perm-confine').isChecked()).toBe(true);
  await expect
    .poll(() => app.page.locator('#modal-settings [data-capability=checkpoints] input').isChecked())
    .toBe(false);
  await app.page.keyboard.press('Escape');

  await app.page.locator('.activity-link').click();
  await app.page.locator('[data-list=activity] .panel-row').waitFor();
  await expect.poll(() => app.page.locator('[data-list=restore_points]').isVisible()).toBe(false);
});
