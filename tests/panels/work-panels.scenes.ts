import type { Scene } from '../support/scene.ts';
import { switchTo } from '../support/sidebar.ts';
import { cardOf, openBlockedRun, openPanel, press } from '../support/work-panels.ts';

const plain = (['credits', 'budgets', 'goals', 'flows', 'triggers'] as const).map((name): Scene => ({
  name: `work-panel-${name}`,
  prepare: (app) => openPanel(app, `btn-${name}`),
}));

export const scenes: Scene[] = [
  ...plain,
  { name: 'work-panel-runs-log', prepare: openBlockedRun },
  {
    name: 'work-panel-skills',
    async prepare(app) {
      await openPanel(app, 'btn-skills');
      await press(cardOf(app, 'Thank a customer'), 'Share');
      await press(cardOf(app, 'Write a quote'), 'Run');
    },
  },
  {
    name: 'work-panel-watch',
    async prepare(app) {
      const panel = await openPanel(app, 'btn-triggers');
      await press(panel, 'Add watch');
      await press(panel, 'Calendar');
    },
  },
  {
    name: 'work-panel-empty-and-old',
    async prepare(app) {
      await switchTo(app, 'Levi Garden Design');
      await app.page.locator('#chat-title', { hasText: 'Ruth' }).waitFor();
      const panel = await openPanel(app, 'btn-goals');
      app.platform.answer('GET /api/agents/org-goals', { status: 500 });
      await app.page.locator('#btn-workspace-refresh').click();
      await panel.locator('.old-note').waitFor();
      await panel.getByRole('button', { name: 'Create' }).first().click();
    },
  },
];
