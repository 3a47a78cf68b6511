import { press } from '../support/cards.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { openFullList, openList } from '../support/waiting.ts';

/**
 * One access request for each state: at rest, waiting for the browser, connected, shared and failed. Also shows the old
 * requests, which the list hides at first.
 */
async function accessCards(app: PracticeApp) {
  const { page, platform } = app;
  platform.addReadyWaiting();
  const services = { drive: 'Drive', shop: 'Online shop', 'composio:boards': 'Boards', slack: 'Slack' };
  for (const [target, text] of Object.entries(services))
    platform.addWaiting({ type: 'access', agentId: 'agent-ben', text, more: { target } });
  const { requests } = await app.qv2.attention();
  platform.answer('GET /api/agents/attention', { body: { requests, questions: [] } });
  await openList(app);

  const card = (name: string) => page.getByRole('group', { name });
  platform.answer('GET /api/connections/oauth/slack/start', { status: 503 });
  for (const name of ['Drive', 'Online shop', 'Boards', 'Slack']) await press(card(name), /^Connect/);
  for (const [target, name] of [
    ['shop', 'Online shop'],
    ['composio:boards', 'Boards'],
  ] as const) {
    await card(name).getByRole('button', { name: 'Cancel' }).waitFor();
    platform.addAccount(target, `Bakery ${name.toLowerCase()}`);
    await card(name)
      .getByRole('button', { name: /^Share/ })
      .waitFor();
  }
  await press(card('Boards'), /^Share/);
  await page.locator('.access-card.resolved').waitFor();
  await page.locator('.waiting-stale button').click();
}

export const scenes: Scene[] = [
  {
    name: 'waiting-full',
    async prepare(app) {
      await openFullList(app);
      app.platform.queueAction({ kind: 'clipboard_read', agent_name: 'Clara' });
      await app.page.locator('.waiting-local').waitFor();
    },
  },
  { name: 'waiting-empty', prepare: openList },
  {
    name: 'waiting-failed',
    async prepare(app) {
      app.platform.answer('GET /api/agents/attention', { status: 500 });
      await openList(app);
      await app.page.locator('.waiting-list .fail-note').waitFor();
    },
  },
  { name: 'waiting-access-cards', prepare: accessCards },
];
