// The audience's places and dialogs. A change of language builds the screen anew.
import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

const at = (name: string, path: string, ...clicks: string[]): Scene => ({
  name: `audience-${name}`,
  prepare: (app) => openScreen(app, 'outreach'),
  async atEachSize(app) {
    const box = await openScreen(app, 'outreach', `/audiences/${path}`);
    await box.locator('.web-placeholder:visible').waitFor({ state: 'detached' });
    for (const selector of clicks) await app.page.locator(selector).first().click();
    await app.page.waitForTimeout(500);
  },
});

export const scenes: Scene[] = [
  at('new-list', 'lists', '#embed-host .web-actions .primary'),
  at('contacts', 'contacts'),
  at('contact', 'contacts', '#embed-host :is(tbody .web-link, .web-row)'),
  at('campaigns', 'campaigns'),
  at('campaign', 'campaigns?campaign=campaign-2'),
  at('scheduled', 'scheduled'),
  at('templates', 'templates'),
  at('template', 'templates', '#embed-host :is(tbody, .web-row) .web-link'),
  at('analytics', 'analytics'),
  at('event-log', 'analytics', '#embed-host [data-report=events]'),
  at('reports', 'settings', '#embed-host [data-tab=reports]'),
  at('inbox', 'conversations'),
  at('thread', 'conversations?conversation=conversation-2'),
  at('consent', 'permissions'),
  at('numbers', 'settings'),
  at('rules', 'settings', '#embed-host [data-tab=replies]'),
  at('activity', 'settings', '#embed-host [data-tab=activity]'),
];
