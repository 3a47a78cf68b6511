import { order, programSignIn } from '../support/cards.ts';
import { openAgent } from '../support/chat.ts';
import { sampleCards } from '../support/sample-cards.ts';
import type { Scene } from '../support/scene.ts';

const ben = 'agent-ben';

export const scenes: Scene[] = [
  { name: 'card-question', prepare: (app) => order(app, ben, 'Order flour. #question') },
  { name: 'card-question-folded', prepare: (app) => order(app, ben, 'Make a sign. #ask') },
  {
    name: 'card-question-stale',
    async prepare(app) {
      await order(app, ben, 'Order flour. #question');
      app.platform.answer('POST /api/agents/{agent}/chat/start', { status: 409 });
      await app.page.locator('.input-choice').first().click();
      await app.page.locator('.input-card.resolved').waitFor();
    },
  },
  { name: 'card-approval', prepare: (app) => order(app, ben, 'Answer the hotel. #approval') },
  { name: 'card-access', prepare: (app) => order(app, ben, 'Plan the week. #access') },
  {
    name: 'card-access-under-way',
    async prepare(app) {
      await order(app, ben, 'Plan the week. #access');
      app.platform.answer('POST /api/agents/{agent}/action-requests/{id}/grant', { status: 500 });
      for (const at of [1, 2]) await app.page.locator('.request-card .primary').nth(at).click();
      await app.page.locator('.request-card .card-status:not(:empty)').nth(1).waitFor();
      await app.page.locator('.request-card .card-status.bad').waitFor();
    },
  },
  ...Object.entries(sampleCards).map(([name, card]): Scene => ({
    name: `card-local-${name}`,
    async prepare(app) {
      await openAgent(app, ben);
      app.showCard({ ...card, agent_id: ben });
      await app.page.locator('.local-card .ask-allow:enabled').waitFor();
    },
  })),
  {
    name: 'card-program-sign-in',
    async prepare(app) {
      await openAgent(app, ben);
      for (const state of ['waiting', 'opened', 'done_late'] as const)
        app.tellWindow('local-signin:update', programSignIn(state, state));
      await app.page.locator('.signin-card').nth(2).waitFor();
    },
  },
];
