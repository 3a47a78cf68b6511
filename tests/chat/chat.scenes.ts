import { answered, openAgent, write } from '../support/chat.ts';
import type { Scene } from '../support/scene.ts';
import { everyKindOfText, openWritten } from '../support/written-conversation.ts';

export const scenes: Scene[] = [
  { name: 'sign-in', signedOut: true, prepare: ({ page }) => page.locator('#auth-card').waitFor() },
  { name: 'main-view', prepare: ({ mainView }) => mainView() },
  {
    name: 'conversation-at-rest',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await write(app, 'Summarize the week for me. #plan');
      await answered(app);
    },
  },
  {
    name: 'reply-under-way',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await write(app, 'How did the last weeks go? #backlog 100');
      await app.page.locator('.msg.pending', { hasText: 'That’s the full report.' }).waitFor();
    },
  },
  {
    name: 'conversation-list',
    async prepare(app) {
      await openAgent(app, 'agent-omar');
      await app.page.locator('#btn-conversations').click();
    },
  },
  { name: 'transcript-text', prepare: (app) => openWritten(app, everyKindOfText) },
  { name: 'businesses', prepare: ({ page }) => page.locator('#business-switcher > button').click() },
];
