import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { addFolder } from '../../app/src/permissions/policy-changes.ts';
import { fillFolder } from '../support/folders.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { openWorkFolder } from '../support/work-folder.ts';
import { goToPanel, logFile, writeLog } from '../support/local-panels.ts';

async function fillPolicy(app: PracticeApp) {
  await openWorkFolder(app);
  addFolder(fillFolder(join(app.computer.home, 'Documents', 'חשבוניות 2026'), {}), { agentId: 'agent-ben' });
  await app.qv2.permissionsAddRule({ effect: 'allow', kind: 'run_command', pattern: 'git status *' });
  await app.qv2.permissionsAddRule({ effect: 'deny', kind: 'screenshot', agent_id: 'agent-maya' });
  await app.qv2.permissionsSetMode('bypass', { hours: 8 });
  await goToPanel(app, 'btn-permissions');
}

async function fillActivity(app: PracticeApp) {
  const { folder, ask } = await openWorkFolder(app);
  fillFolder(folder, { 'prices.csv': 'bread,4', 'menu.md': 'Bread with seeds' });
  const ben = { agent_id: 'agent-ben', agent_name: 'Ben' };
  writeLog(app, [
    {
      kind: 'notify',
      subject: 'ההזמנה של המלון מוכנה',
      answer: 'automatic',
      decided_by: 'notifications never need approval',
    },
    { ...ben, kind: 'open_url', subject: 'https://mill.example/orders/', answer: 'allowed once' },
    { ...ben, kind: 'run_command', subject: 'rm -r ./old/', status: 'denied', answer: 'denied' },
    {
      kind: 'write_file',
      subject: join(folder, 'poster.pdf'),
      status: 'failed',
      answer: 'allowed once',
      error: 'ENOSPC: no space',
    },
  ]);
  await ask('write_file', { path: join(folder, 'prices.csv'), content: 'bread,5', overwrite: true });
  await goToPanel(app, 'btn-activity');
  await app.page.locator('.activity-undo').waitFor();
  return { folder, ask };
}

export const scenes: Scene[] = [
  { name: 'permissions-empty', prepare: (app) => goToPanel(app, 'btn-permissions') },
  { name: 'permissions-full', prepare: fillPolicy },
  {
    name: 'permissions-end',
    async prepare(app) {
      await fillPolicy(app);
      await app.page.getByRole('switch', { name: 'Restore points' }).click();
    },
    atEachSize: ({ page }) => page.locator('.activity-link').scrollIntoViewIfNeeded(),
  },
  { name: 'local-activity-empty', prepare: (app) => goToPanel(app, 'btn-activity') },
  { name: 'local-activity-full', prepare: fillActivity },
  {
    name: 'local-activity-restore',
    async prepare(app) {
      const { folder, ask } = await fillActivity(app);
      await ask('write_file', { path: join(folder, 'notes.md'), content: 'new' });
      // the agent has moved the owner's line about bread to a new file: if a restore removed that file, the line would
      // be lost
      fillFolder(folder, { 'menu.md': 'Rolls' });
      await ask('write_file', { path: join(folder, 'menu of May.md'), content: 'Bread with seeds' });
      await app.page.locator('.restore-button').click();
      await app.page.locator('.restore-lists').waitFor();
    },
  },
  {
    name: 'local-activity-failed',
    async prepare(app) {
      mkdirSync(logFile(app));
      await goToPanel(app, 'btn-activity');
    },
  },
];
