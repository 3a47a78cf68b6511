import { openAgent } from '../support/chat.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { gardenRow, openManyConversations } from './many-conversations.ts';

async function openPanel(app: PracticeApp) {
  await openManyConversations(app);
  await app.page.locator('#btn-conversations').click();
  await app.page.locator(gardenRow(1)).waitFor();
}

export const scenes: Scene[] = [
  { name: 'conversation-panel', prepare: openPanel },
  {
    name: 'conversation-search',
    async prepare(app) {
      await app.page.locator('#messages .start').waitFor();
      await app.page.keyboard.press('Control+Shift+F');
      await app.page.keyboard.type('orders');
      await app.page.locator('.conv-hit').first().waitFor();
    },
  },
  {
    name: 'archived-conversations',
    async prepare(app) {
      await openManyConversations(app);
      for (const number of [4, 7, 9])
        await app.qv2.updateConversation('agent-sofia', `conversation-garden-${number}`, { archived: true });
      await app.page.keyboard.press('Control+k');
      await app.page.keyboard.type('archived conv\n');
      await app.page.locator('.archive-row').first().waitFor();
    },
  },
  {
    name: 'agent-card',
    async prepare(app) {
      await app.qv2.setAgentManager('agent-noa', 'agent-ben');
      await openAgent(app, 'agent-ben');
      await app.page.locator('#btn-agent-card').click();
      await app.page.locator('.cap-row').first().waitFor();
    },
  },
  { name: 'new-agent', prepare: ({ page }) => page.locator('#btn-new-agent').click() },
  {
    name: 'phone-check',
    async prepare({ page }) {
      await page.locator('#btn-continue-wa').click();
      await page.locator('#verify-phone').fill('+1 555 0123');
      await page.keyboard.press('Enter');
      await page.locator('#verify-code').waitFor();
    },
  },
];
