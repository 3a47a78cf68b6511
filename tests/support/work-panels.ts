// Opens panels and presses their buttons, for journeys and pictures.
import type { Locator } from 'playwright-core';
import type { DestinationId } from '../../app/src/renderer/commands.ts';
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import type { PracticeApp } from './practice-app.ts';

type App = Pick<PracticeApp, 'page' | 'tellWindow'>;

export const panels: DestinationId[] = [
  'btn-waiting',
  'btn-tasks',
  'btn-triggers',
  'btn-flows',
  'btn-skills',
  'btn-goals',
  'btn-all-businesses',
  'btn-business-overview',
  'btn-truth',
  'btn-activity',
  'btn-credits',
  'btn-budgets',
  'btn-screens',
  'btn-mailbox',
  'btn-switching',
  'btn-apps',
  'btn-hierarchy',
  'btn-agent-archive',
  'btn-connections',
  'btn-vault',
  'btn-permissions',
  'btn-open-updates',
  'btn-settings',
];

/** Resolves with the panel's body once its data has arrived or failed to. */
export async function openPanel({ page }: App, id: DestinationId) {
  await page.locator('#chat-title', { hasText: /\S/ }).waitFor({ state: 'attached' });
  await page.evaluate(`destinations.go('${id}')`);
  return page.locator('#workspace-body');
}

export const cardOf = ({ page }: App, title: string) =>
  page.locator('#workspace-body').getByRole('listitem', { name: title, exact: true });

export const press = (within: Locator, name: string) =>
  within.getByRole('button', { name, exact: true }).click();

export async function openBlockedRun(app: App) {
  const { agentId, conversationId } = readyConversations.superseded;
  await app.page.locator('#chat-title', { hasText: /\S/ }).waitFor({ state: 'attached' });
  app.tellWindow('open-conversation', { agentId, conversationId });
  await app.page.locator(`[data-message-id="${conversationId}-151"]`).waitFor();
  return openPanel(app, 'btn-truth');
}
