import { readyGroups } from '../../practice-platform/index.ts';
import { openAgent } from '../support/chat.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { switchTo } from '../support/sidebar.ts';

/** The agent with forty conversations in five groups, on its newest. */
export async function openManyConversations(app: Pick<PracticeApp, 'page'>) {
  await switchTo(app, 'Levi Garden Design');
  await app.page.locator('#chat-title', { hasText: 'Ruth' }).waitFor();
  await openAgent(app, readyGroups.agentId);
}

/** By its number, 1 for the newest. */
export const gardenRow = (number: number) =>
  `.conv-item[data-conversation-id="conversation-garden-${number}"]`;
