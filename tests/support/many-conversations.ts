import { readyGroups } from '../../practice-platform/index.ts';
import { openAgent } from './chat.ts';
import type { PracticeApp } from './practice-app.ts';

/** The agent with forty conversations in five groups, on its newest. */
export async function openManyConversations(app: Pick<PracticeApp, 'page'>) {
  const { page } = app;
  await page.locator('#business-switcher > button').click();
  await page.getByRole('menuitemradio', { name: 'Levi Garden Design' }).click();
  await page.locator('#chat-title', { hasText: 'Ruth' }).waitFor();
  await openAgent(app, readyGroups.agentId);
}

/** By its number, 1 for the newest. */
export const gardenRow = (number: number) =>
  `.conv-item[data-conversation-id="conversation-garden-${number}"]`;
