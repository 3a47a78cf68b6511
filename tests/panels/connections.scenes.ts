import type { Scene } from '../support/scene.ts';
import { openService, openSixtyApps } from './connections.ts';
import { cardOf, openPanel, press } from '../support/work-panels.ts';

export const scenes: Scene[] = [
  { name: 'connections-catalogue', prepare: (app) => openPanel(app, 'btn-connections') },
  {
    name: 'connections-account',
    async prepare(app) {
      await openPanel(app, 'btn-connections');
      const dialog = await openService(app, 'Calendar');
      await press(dialog, 'Share');
      await press(dialog, 'Connect');
      await dialog.getByText('Check now').waitFor();
    },
  },
  {
    name: 'connections-token',
    async prepare(app) {
      app.platform.answer('GET /api/connections/apps', { status: 503 });
      await openPanel(app, 'btn-connections');
      const dialog = await openService(app, 'Invoices');
      await press(dialog, 'Paste token');
      await app.page.keyboard.type('wrong\n');
      await dialog.getByRole('alert').waitFor();
    },
  },
  {
    name: 'connections-mcp',
    async prepare(app) {
      await openPanel(app, 'btn-connections');
      await openService(app, 'MCP server');
    },
  },
  {
    name: 'connections-logins',
    async prepare(app) {
      await openPanel(app, 'btn-vault');
      await press(cardOf(app, 'boxes-direct'), 'Share');
      await press(cardOf(app, 'northside'), 'Remove');
    },
  },
  {
    name: 'connections-apps-grid',
    prepare: async (app) => (await openSixtyApps(app)).locator('img').first().waitFor(),
  },
  {
    name: 'connections-apps-list',
    prepare: async (app) => press(await openPanel(app, 'btn-apps'), 'List view'),
  },
];
