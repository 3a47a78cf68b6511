import type { Scene } from '../support/scene.ts';
import { openLargeBusiness } from '../support/sidebar.ts';
import {
  benDelegates,
  businessLine,
  mapCard,
  openAllBusinesses,
  openOverview,
  withOtherBusinesses,
} from './overviews.ts';
import { press } from '../support/work-panels.ts';

export const scenes: Scene[] = [
  {
    name: 'all-businesses',
    async prepare(app) {
      app.platform.addWaiting({ type: 'access', agentId: 'agent-noa', text: 'Calendar' });
      await withOtherBusinesses(app);
      await openAllBusinesses(app);
    },
  },
  {
    name: 'all-businesses-details',
    async prepare(app) {
      await openAllBusinesses(app);
      for (const name of ['Bakery', 'Garden']) await businessLine(app, name).locator('.biz-head').click();
      await businessLine(app, 'Bakery').getByRole('switch').click();
      await press(businessLine(app, 'Garden'), 'Turn on daily review');
    },
    atEachSize: ({ page }) => page.locator('.biz-list').evaluate((list) => list.scrollIntoView()),
  },
  {
    name: 'business-manager',
    async prepare(app) {
      await press(await openAllBusinesses(app), 'Manage businesses…');
      await app.page.locator('.business-manager').waitFor();
    },
  },
  {
    name: 'overview-map',
    async prepare(app) {
      await benDelegates(app);
      await openOverview(app);
      await mapCard(app, 'agent-ben').click();
    },
  },
  {
    name: 'overview-work-offline',
    async prepare(app) {
      await benDelegates(app);
      const panel = await openOverview(app);
      await panel.getByRole('tab', { name: 'Work' }).click();
      for (const route of ['GET /api/agents', 'GET /api/agents/operations'])
        app.platform.answer(route, { status: 503 });
      await press(panel, 'Refresh');
      await panel.getByText('Offline').waitFor();
    },
  },
  { name: 'overview-large', prepare: (app) => openLargeBusiness(app).then(() => openOverview(app)) },
];
