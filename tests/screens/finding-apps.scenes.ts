// Views one click deep in the App Hub, the gallery and the ideas. A change of language closes
// them, so each is opened again.
import type { ScreenName } from '../../app/src/renderer/screens/names.ts';
import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

const after = (name: string, screen: ScreenName, ...clicks: string[]): Scene => ({
  name,
  prepare: (app) => openScreen(app, screen),
  async atEachSize(app) {
    const box = await openScreen(app, screen);
    for (const selector of clicks) await box.locator(selector).first().click();
  },
});

export const scenes: Scene[] = [
  after('tender-new', 'app_hub', '[data-tab=create]'),
  after('tender-list', 'app_hub', '[data-tab=mine]', '.app-hub-rows .app-hub-title'),
  after('tender-of-mine', 'app_hub', '.app-hub-card:nth-child(2)', '.app-hub-proposal'),
  after('tender-proposing', 'app_hub', '.app-hub-card', '.app-hub-tender .primary'),
  after('gallery-app', 'gallery', '.gallery-cover'),
  after('idea-sheet', 'ideas', '.idea-card', 'summary'),
];
