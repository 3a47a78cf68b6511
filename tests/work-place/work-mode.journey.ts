import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { practiceFiles } from '../../practice-platform/index.ts';
import { goToPanel } from '../support/local-panels.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { chooseFiles } from '../support/chooser.ts';
import { fillFolder, makeFolder, readFolder } from '../support/folders.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { openWorkFolder } from '../support/work-folder.ts';
import { fileRow, giveBenAFolder, pickFromPlaceMenu, remarkOn } from './work-mode.ts';

const starts = 'POST /api/agents/{agent}/chat/start';

test('changes show line by line, remarks leave as one message, a file is undone, and a lost folder is missed', async () => {
  const app = await sharedApp();
  const { page } = app;
  const folder = await giveBenAFolder(app);
  await write(app, '#work 0.25');
  await answered(app);
  await app.text('#work-changes').toMatch(/\+9\s+−4/);
  await write(app, '/changes');
  await app
    .texts('.wd-name')
    .toEqual(['practice-check.mjs', 'practice-notes.md', 'practice-old-offer.txt', 'practice-prices.csv']);
  await app.texts('.wd-status').toEqual(['new', 'deleted']);

  const prices = fileRow(app, 'prices');
  await prices.locator('.wd-name').click();
  await app.texts('.wd-line.add .wd-text').toEqual(['Rye bread,3.40', 'Rye roll,1.10']);
  await remarkOn(app, 'Rye bread,3.40', 'Make it 3.50');
  await remarkOn(app, 'Sourdough', 'Never mind');
  await page.getByText('Never mind').click();
  await page.locator('.wd-remark textarea').fill('');
  await page.keyboard.press('Enter');
  await page.locator('.wd-line', { hasText: 'Rye bread,3.20' }).locator('.wd-num').click();
  await page.keyboard.type('This was');
  // makes the window read the changes again while the owner is writing a remark
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await page.keyboard.type(' too cheap', { delay: 60 });
  await page.keyboard.press('Enter');

  await page.locator('#input').fill('Half a thought');
  app.platform.answer(starts, { status: 500, times: 1 });
  await page.getByRole('button', { name: 'Send 2 remarks' }).click();
  await page.locator('.msg.unsent').waitFor();
  await page.getByRole('button', { name: 'Send 2 remarks' }).click();
  await app.texts('.wd-kept').toEqual([]);
  expect(app.platform.requests(starts).at(-1)?.body).toMatchObject({
    message:
      'practice-prices.csv:8\n> Rye bread,3.40\nMake it 3.50\n\n' +
      'practice-prices.csv:8 (deleted)\n> Rye bread,3.20\nThis was too cheap',
  });
  await answered(app);
  await expect.poll(() => page.locator('#input').inputValue()).toBe('Half a thought');

  const undoOffer = fileRow(app, 'old-offer').locator('.wd-undo');
  await undoOffer.click();
  await app.text('.wd-head').toContain('3 files changed');
  const notice = page.locator('#notice-bar', { hasText: 'Undone' });
  await notice.getByRole('button', { name: 'Undo', exact: true }).click();
  await notice.getByRole('button', { name: 'Undo anyway' }).click(); // since this deletes the file
  await app.text('.wd-head').toContain('4 files changed');
  expect(readFolder(folder)).not.toHaveProperty(['practice-old-offer.txt']);
  await undoOffer.click();
  await app.text('.wd-head').toContain('3 files changed');
  fillFolder(folder, { 'practice-prices.csv': 'Dana’s own' });
  await prices.locator('.wd-undo').dblclick();
  await app.text('#activity-text').toMatch(/^This file has changed since/);
  expect(readFolder(folder)['practice-prices.csv']).toBe('Dana’s own');
  // the question stays while the app reads the changes again
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await prices.getByText('changed since').waitFor();
  await prices.getByRole('button', { name: 'Undo anyway' }).click();
  await app.text('.wd-head').toContain('2 files changed');
  expect(readFolder(folder)).toMatchObject({
    'practice-prices.csv': practiceFiles['practice-prices.csv'],
    'practice-old-offer.txt': practiceFiles['practice-old-offer.txt'],
  });

  const { conversation_id = '' } = app.platform.requests(starts).at(-1)?.body as { conversation_id?: string };
  const command = 'echo 4 > price; echo USD > currency';
  const asked = { kind: 'run_command', payload: { cwd: folder, command }, agent_id: 'agent-ben' };
  await app.platform.queueAction({ ...asked, conversation_id }).outcome;
  // the pointer is in the list, so no other file's "Undo" moves under it
  await app.texts('.wd-name').toEqual(['practice-check.mjs', 'practice-notes.md', 'currency', 'price']);
  fillFolder(folder, { currency: 'EUR' });
  await fileRow(app, 'price').locator('.wd-undo').click();
  await app.text('#notice-bar').toMatch(/also changed these files: .*currency.*Check that they still fit/);

  await openAgent(app, 'agent-iris');
  await app.text('#work-bar').toBe('The whole computer');
  await app.text('.side-body[data-tab=changes]').toBe('Nothing has changed in this conversation yet');
  await openAgent(app, 'agent-ben');
  await app.text('#work-folder').toBe('Bakery');
  rmSync(folder, { recursive: true });
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await page.locator('#work-folder.missing[data-tip="This folder is no longer here"]').waitFor();
  await pickFromPlaceMenu(app, 'The whole computer');
  await app.text('#work-folder').toBe('The whole computer');
});

test('a file that is undone in "On this computer" leaves the changes at once', async () => {
  const app = await sharedApp();
  const { page } = app;
  await giveBenAFolder(app);
  await write(app, '#work 0.25');
  await answered(app);
  await write(app, '/changes');
  await app.text('.wd-head').toContain('4 files changed');
  // waits until the app has read the changes again, as it does after each run: then only the undo can update the view
  await page.waitForTimeout(600);
  await goToPanel(app, 'btn-activity');
  await page.locator('.panel-row', { hasText: 'practice-prices.csv' }).locator('.activity-undo').click();
  await expect.poll(() => page.locator('#work-changes').getAttribute('aria-label')).toBe('3 files changed');
  await expect.poll(() => fileRow(app, 'prices').count()).toBe(0);
});

test('without a work folder of its own, a conversation shows how much of the computer its agent can reach', async () => {
  const app = await sharedApp();
  await openWorkFolder(app);
  await openAgent(app, 'agent-ben');
  await app.text('#work-folder').toBe('Work folders only');
  await app.qv2.permissionsSetConfine(false);
  await app.text('#work-folder').toBe('The whole computer');
});

test('who archives or rewinds a conversation learns what stays of the agent’s work on files', async () => {
  const app = await openApp({ env: { QV_DESKTOP_COPIES: makeFolder() } });
  const { page } = app;
  await giveBenAFolder(app);
  await pickFromPlaceMenu(app, 'Work in a separate copy');
  await app.text('.work-copy-mark').toBe('copy');
  await write(app, '#work 0.25');
  await answered(app);
  await page.locator('#btn-conversations').click();
  await page.locator('#conv-panel .conv-item.active').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Archive' }).click();
  const notice = page.locator('#notice-bar');
  await expect
    .poll(() => notice.innerText())
    .toMatch(/^Conversation archived\. 4 files are ready to be brought to the folder/);
  await notice.getByRole('button', { name: 'Undo' }).click();

  await page.locator('#conv-panel .conv-item').first().click();
  const message = page.locator('.msg.user', { hasText: '#work' });
  await message.hover();
  await message.locator('.msg-rewind').click();
  await expect.poll(() => notice.innerText()).toMatch(/hidden\. Files stay as the agent left them\./);
});

test('a private copy is worked in and brought back; what changed in both places only when it is ticked', async () => {
  const app = await openApp({ env: { QV_DESKTOP_COPIES: makeFolder() } });
  const { page } = app;
  const folder = await giveBenAFolder(app);
  await pickFromPlaceMenu(app, 'Work in a separate copy');
  await app.text('.work-copy-mark').toBe('copy');
  const printed = await app.listen('onCommandOutput');
  await write(app, '#work 0.25');
  await answered(app);
  expect(readFolder(folder)).toEqual(practiceFiles);

  fillFolder(folder, { 'practice-prices.csv': 'Dana', 'practice-notes.md': 'Dana' });
  await pickFromPlaceMenu(app, 'Bring the changes to the folder');
  await app.text('.wd-copy-facts').toContain('2 files are ready');
  await page.getByRole('checkbox', { name: 'practice-prices.csv' }).check();
  await page.locator('.wd-copy .primary').click();
  await app
    .text('.wd-result')
    .toMatch(/3 files were brought to the folder\s+Deleted from the folder: .?practice-old-offer\.txt/);
  expect(readFolder(folder)).toEqual({
    'practice-check.mjs': expect.any(String),
    'practice-notes.md': 'Dana',
    'practice-prices.csv': expect.stringContaining('Rye bread,3.40'),
  });

  await app.texts('.wd-copy label').toEqual(['practice-notes.md']);
  await fileRow(app, 'prices').locator('.wd-undo').click();
  await app.text('#notice-bar').toMatch(/^Undone[^]*The folder still has the agent’s version/);
  const downloads = fillFolder(join(app.computer.home, 'Downloads'), { 'bank.csv': 'orders' });
  const payload = { command: `rm "${downloads}/bank.csv"` };
  const { conversation_id } = (await printed())[0]!;
  const asked = { kind: 'run_command', payload, agent_id: 'agent-ben', conversation_id };
  expect((await app.platform.queueAction(asked).outcome).status).toBe('completed');
  await page.getByRole('button', { name: 'Close the copy' }).click();
  await app.text('#activity-text').toMatch(/in other or linked folders: .?Downloads.bank\.csv/);
  await page.getByRole('button', { name: 'Close and throw away' }).click();
  await app.text('#work-folder').toBe('Bakery');
  await expect.poll(() => page.locator('.wd-copy').count()).toBe(0);
});

test('a command prints into the strip of its own conversation until it is stopped; one in the background has a pane', async () => {
  const app = await sharedApp();
  const { page } = app;
  const folder = await giveBenAFolder(app);
  await write(app, '#work 200');
  await app.text('.ws-cmd').toBe('> node practice-check.mjs 200');
  await app.text('#work-strip .ws-out').toMatch(/^(ok {2}order \d+ has the new prices\n?){9}$/);
  expect(existsSync(join(folder, 'practice-old-offer.txt'))).toBe(false);

  const printed = await app.listen('onCommandOutput');
  await openAgent(app, 'agent-iris');
  const before = (await printed()).length;
  await expect.poll(async () => (await printed()).length).toBeGreaterThan(before + 1);
  await expect.poll(() => page.locator('#work-strip').isVisible()).toBe(false);
  await openAgent(app, 'agent-ben');
  await page.locator('#work-strip .work-stop').click();
  await page.locator('#work-strip').waitFor({ state: 'hidden' });
  await page.locator('.msg.agent', { hasText: 'the owner stopped this command' }).waitFor();

  // the owner can also stop a command that prints nothing
  const { conversation_id } = (await printed())[0]!;
  const silent = app.platform.queueAction({
    kind: 'run_command',
    payload: { command: 'sleep 200', timeout_seconds: 290 },
    agent_id: 'agent-ben',
    conversation_id,
  });
  await app.text('.ws-cmd').toBe('> sleep 200');
  await page.locator('#work-strip .work-stop').click();
  expect((await silent.outcome).status).toBe('cancelled');

  const command = 'node practice-check.mjs 100';
  const payload = { command, cwd: folder, background: true };
  app.platform.queueAction({
    kind: 'run_command',
    payload,
    agent_id: 'agent-iris',
    conversation_id: 'other',
  });
  await app.text('#work-commands').toBe(command);
  await page.locator('#work-commands').click();
  await app.text('.wc-box .ws-out').toContain('ok  order 1003');
  await expect.poll(() => page.locator('#work-strip').isVisible()).toBe(false);
  await page.locator('.wc-box .work-stop').click({ delay: 400 }); // a long press, during which the command prints more
  await app.text('.wc-ended').toMatch(/^ended/);
  await expect.poll(() => page.locator('#work-commands').isVisible()).toBe(false);

  await page.locator('#btn-work').click();
  await app
    .texts('.work-row-label')
    .toEqual(['Bakery', 'Don’t ask', expect.stringMatching(/^\d+ connected$/), '4 files changed', command]);
});

test('picked files are named and dropped, a checked page shows until its run ends, and remarks steer a live run', async () => {
  const app = await sharedApp();
  const { page } = app;
  const folder = await giveBenAFolder(app);
  await pickFromPlaceMenu(app, 'Choose files');
  await chooseFiles(app, [join(fillFolder(app.computer.home, { 'rates.txt': '' }), 'rates.txt')]);
  await app.text('#work-folder').toBe('Bakery · rates.txt');
  await page.locator('#btn-work').click();
  await page.getByRole('button', { name: 'Remove this file' }).click();
  await app.text('#work-folder').toBe('Bakery');

  await write(app, '#slow 5000');
  await page.locator('.msg.pending').waitFor();
  const [run] = await app.qv2.activeRuns();
  const from = { agent_id: 'agent-ben', conversation_id: run?.conversation_id };
  const path = join(folder, 'index.html');
  const content = `<title>Our bread</title>\n${'<p>Rye</p>\n'.repeat(5000)}`;
  await app.platform.queueAction({ kind: 'write_file', payload: { path, content }, ...from }).outcome;
  app.platform.queueAction({ kind: 'view_page', payload: { path }, ...from });
  await page.locator('.ws-page', { hasText: 'Our bread' }).click({ timeout: 30_000 });
  await page.getByRole('img', { name: 'Our bread' }).waitFor();

  await page.locator('#work-changes').click();
  await page.locator('.wd-name').click();
  await app.text('.wd-note').toBe('The rest of the change is not shown here');
  await page.locator('#input').fill('Half a thought');
  await page.locator('.wd-num').first().click();
  await page.keyboard.type('Name the bakery');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Send 1 remark' }).click();
  await app.texts('.wd-kept').toEqual([]);
  const [note] = app.platform.requests('POST /api/agents/{agent}/runs/{run}/steer');
  expect(JSON.stringify(note?.body)).toContain('index.html:1');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('Half a thought');

  await page.locator('#btn-cancel-run').click();
  await page.locator('#work-strip').waitFor({ state: 'hidden' });
});
