// Makes cards appear in a conversation, such as an approval, and presses their buttons. For journeys and screenshots.
import type { Locator } from 'playwright-core';
import type { SignInCard } from '../../app/src/shared/records/approval.ts';
import { openAgent, write } from './chat.ts';
import type { PracticeApp } from './practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

/** Sends a message that leads to a card. Resolves once a card shows and the run has ended or waits. */
export async function order(app: App, agentId: string, message: string) {
  await openAgent(app, agentId);
  await write(app, message);
  await app.page.locator('.approval-card').first().waitFor();
  await app.page.locator('#btn-send:not(.stop)').waitFor();
}

export const press = (card: Locator, name: string | RegExp) =>
  card.getByRole('button', { name, exact: true }).click();

export const programSignIn = (state: SignInCard['state'], id = 'sign-in'): SignInCard => ({
  id,
  state,
  agent: 'helper',
  name: 'Helper',
  agent_id: 'agent-ben',
  agent_name: 'Ben',
  conversation_id: '',
  action_id: 'action',
});
