import { answered, openAgent, write } from '../support/chat.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';

async function talk(app: PracticeApp, ...messages: string[]) {
  await openAgent(app, 'agent-ben');
  for (const message of messages) {
    await write(app, message);
    await answered(app);
  }
}

export const scenes: Scene[] = [
  {
    name: 'turn-steps',
    async prepare(app) {
      await talk(app, 'How many orders were there? #steps', 'Raise the bread prices. #thinks');
      for (const head of await app.page.locator('.work-steps > summary').all()) await head.click();
      await app.page.locator('.ws-thought > summary').first().click();
      await app.page.locator('.change-card > summary').last().click();
    },
  },
  {
    name: 'turn-chapters',
    async prepare(app) {
      await talk(app, 'Easter #chapters', 'The summer menu #chapters');
      await app.page.locator('.chapter-toc-chip').click();
    },
  },
  {
    name: 'turn-run-again',
    async prepare(app) {
      await talk(app, 'How many orders were there? #steps');
      await app.page.locator('.newest-answer').hover();
      await app.page.locator('.newest-answer .msg-retry').click();
      await app.page.locator('#notice-bar').waitFor();
      await answered(app);
      await app.page.locator('.newest-answer .msg-retry').focus();
    },
  },
];
