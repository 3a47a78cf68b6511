import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { chooseTab, deepenTeam, mailRow, nodeOf } from './team-panels.ts';
import { openPanel, press } from '../support/work-panels.ts';

async function openTab(app: PracticeApp, tab: string) {
  await openPanel(app, 'btn-tasks');
  await chooseTab(app, tab);
  await app.page.locator('#workspace .panel-row').first().waitFor();
}

async function openMail(app: PracticeApp, id: string) {
  await openPanel(app, 'btn-mailbox');
  await mailRow(app, id).click();
}

export const scenes: Scene[] = [
  {
    name: 'tasks-running',
    async prepare(app) {
      const run = { id: 'run', status: 'awaiting_approval', created_at: new Date().toISOString() };
      app.platform.answer('GET /api/agents/agent-ben/runs', { body: { runs: [run] } });
      app.platform.answer('GET /api/agents/agent-iris/runs', { status: 500 });
      await app.qv2.taskAction('agent-maya', 'task-summary', 'run-now');
      await openTab(app, 'Running now');
    },
  },
  { name: 'tasks-of-agent', prepare: (app) => openTab(app, 'Current agent') },
  { name: 'agent-screens', prepare: (app) => openPanel(app, 'btn-screens') },
  { name: 'mail-inbox', prepare: (app) => openPanel(app, 'btn-mailbox') },
  { name: 'mail-reading', prepare: (app) => openMail(app, 'mail-invoice') },
  {
    name: 'mail-writing',
    async prepare(app) {
      await openMail(app, 'mail-newsletter');
      await press(app.page.locator('.mail-toolbar'), 'Forward');
    },
  },
  {
    name: 'mail-one-pane',
    async prepare(app) {
      await openMail(app, 'mail-question');
      await app.page.addStyleTag({ content: '.mail-layout { max-inline-size: 520px }' });
    },
  },
  {
    name: 'org-tree',
    async prepare(app) {
      await deepenTeam(app);
      await openPanel(app, 'btn-hierarchy');
    },
  },
  {
    name: 'org-tree-wizard',
    async prepare(app) {
      await openPanel(app, 'btn-hierarchy');
      await press(nodeOf(app, 'ben'), 'Add a direct report');
      await app.page.locator('#new-agent-role').fill('Chases unpaid invoices.');
      await app.page.locator('#btn-wizard').click();
      await app.page.locator('#wizard-questions').waitFor();
    },
  },
];
