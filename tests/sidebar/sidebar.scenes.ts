import { answered, openAgent, write } from '../support/chat.ts';
import type { Scene } from '../support/scene.ts';
import { agentRow, openLargeBusiness } from '../support/sidebar.ts';

export const scenes: Scene[] = [
  {
    name: 'sidebar-arranged',
    async prepare(app) {
      await openLargeBusiness(app);
      await agentRow(app, 'agent-hotel-70').hover();
      await agentRow(app, 'agent-hotel-70').locator('.pick').click();
      await app.page.locator('#btn-new-section').click();
      await app.page.keyboard.press('Escape');
    },
  },
  {
    name: 'sidebar-delegated',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await write(app, 'Prepare the autumn offer. #delegate 600');
      await answered(app);
      await app.page.locator('.deleg-item[data-state=waiting]').click();
    },
  },
  {
    name: 'sidebar-agent-menu',
    prepare: openLargeBusiness,
    atEachSize: (app) => agentRow(app, 'agent-hotel-73').click({ button: 'right' }),
  },
  {
    name: 'sidebar-view-menu',
    prepare: ({ mainView }) => mainView(),
    atEachSize: ({ page }) => page.locator('#btn-side-view').click(),
  },
  {
    name: 'sidebar-strip',
    async prepare(app) {
      await openLargeBusiness(app);
      await app.page.locator('#btn-side-fold').click();
    },
    async atEachSize(app) {
      await app.page.mouse.move(400, 400);
      await agentRow(app, 'agent-hotel-71').hover();
    },
  },
];
