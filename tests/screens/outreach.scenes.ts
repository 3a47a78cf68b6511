// Views and dialogs of the audience screen. A change of language reloads the screen, so each is opened again.
import type { Locator } from 'playwright-core';
import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

/** In a small window the tabs are replaced by a list to choose from. */
async function openTab(box: Locator, tab: string) {
  const chooser = box.locator('.web-places', { has: box.page().locator(`option[value=${tab}]`) });
  const button = box.locator(`[data-tab=${tab}]`);
  await chooser.or(button).waitFor();
  if (await chooser.count()) await chooser.selectOption(tab);
  else await button.click();
}

const at = (name: string, path: string, ...clicks: string[]): Scene => ({
  name: `audience-${name}`,
  prepare: (app) => openScreen(app, 'outreach'),
  async atEachSize(app) {
    const box = await openScreen(app, 'outreach', `/audiences/${path.split('#')[0]}`);
    await box.locator('.web-placeholder:visible').waitFor({ state: 'detached' });
    const [, tab] = /#(\w+)$/.exec(path) ?? [];
    if (tab) await openTab(box, tab);
    for (const selector of clicks) await app.page.locator(selector).filter({ visible: true }).first().click();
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
  at('reports', 'settings#reports'),
  at('inbox', 'conversations'),
  at('thread', 'conversations?conversation=conversation-2'),
  at('consent', 'permissions'),
  at('numbers', 'settings'),
  at('rules', 'settings#replies'),
  at('activity', 'settings#activity'),
];
