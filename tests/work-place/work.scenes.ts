import { answered, openAgent, write } from '../support/chat.ts';
import { fillFolder } from '../support/folders.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { fileRow, giveBenAFolder, pickFromPlaceMenu, remarkOn } from './work-mode.ts';

async function browse(app: PracticeApp, trouble: string, shown: string) {
  await openAgent(app, 'agent-ben');
  await write(app, `What does flour cost? #browse 600 ${trouble}`);
  await app.page.locator(shown).waitFor();
}

async function work(app: PracticeApp) {
  await write(app, 'Raise the prices of everything with rye. #work 0.25');
  await answered(app);
  await app.page.locator('#work-changes').waitFor();
}

async function leaveRunning(app: PracticeApp, cwd: string, ...commands: string[]) {
  for (const command of commands) {
    const payload = { command, cwd, background: true };
    await app.platform.queueAction({ kind: 'run_command', payload, agent_id: 'agent-ben' }).outcome;
  }
}

export const scenes: Scene[] = [
  {
    name: 'live-view-wheel',
    async prepare(app) {
      await browse(app, '', '#live-frame');
      await app.page.locator('#btn-takeover').click();
      await app.page.locator('#live-keys').fill('rye flour');
      await app.page.keyboard.press('Enter');
      await app.page.locator('#live-frame').click();
    },
  },
  { name: 'live-view-stale', prepare: (app) => browse(app, 'frozen', '#live-age') },
  { name: 'live-view-refused', prepare: (app) => browse(app, 'forbidden', '#live-browse.failed') },
  {
    name: 'work-menu',
    async prepare(app) {
      const folder = await giveBenAFolder(app);
      await work(app);
      await leaveRunning(app, folder, 'node practice-check.mjs 600');
      await app.page.locator('#btn-work').click();
      await app.page.locator('#work-folder').click();
    },
  },
  {
    name: 'work-changes',
    async prepare(app) {
      await giveBenAFolder(app);
      await work(app);
      await app.page.locator('#work-changes').click();
      for (const name of ['notes', 'prices']) await fileRow(app, name).locator('.wd-name').click();
      await remarkOn(app, 'went up by', 'Say from which day on.');
      await remarkOn(app, 'Rye bread,3.40', 'Make it 3.50.');
      await app.page.locator('.wd-line', { hasText: 'Rye roll,1.10' }).locator('.wd-num').click();
    },
  },
  {
    name: 'work-copy',
    async prepare(app) {
      const folder = await giveBenAFolder(app);
      await pickFromPlaceMenu(app, 'Work in a separate copy');
      await app.page.locator('.work-copy-mark').waitFor();
      await work(app);
      fillFolder(folder, { 'practice-notes.md': 'Dana’s own notes' });
      await app.page.locator('#work-changes').click();
      await app.page.locator('.wd-copy label').waitFor();
    },
  },
  {
    name: 'work-commands',
    async prepare(app) {
      const folder = await giveBenAFolder(app);
      await write(app, 'Check all orders. #work 200');
      await app.page.locator('#work-strip', { hasText: 'order 1009' }).waitFor();
      await leaveRunning(app, folder, 'node practice-report.mjs', 'node practice-check.mjs 600');
      await app.page.locator('#work-commands').click();
    },
  },
];
