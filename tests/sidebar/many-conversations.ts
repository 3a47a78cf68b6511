import { readyGroups } from '../../practice-platform/index.ts';
import { openAgent } from '../support/chat.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { switchTo } from '../support/sidebar.ts';

/** Opens the newest conversation of an agent that has forty, in five groups. */
export async function openManyConversations(app: Pick<PracticeApp, 'page'>) {
  await switchTo(app, 'Levi Garden Design');
  await app.page.locator('#chat-title', { hasText: 'Ruth' }).waitFor();
  await openAgent(app, readyGroups.agentId);
}

/** The row of a conversation by its number; 1 is the newest. */
export const gardenRow = (number: number) =>
  `.conv-item[data-conversation-id="conversation-garden-${number}"]`;
