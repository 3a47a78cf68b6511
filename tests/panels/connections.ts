// What an owner does in the panels of connections, site logins and apps, for journeys, pictures and the bench.
import type { PracticeApp } from '../support/practice-app.ts';
import { switchTo } from '../support/sidebar.ts';
import { cardOf, openPanel, press } from '../support/work-panels.ts';

type App = Pick<PracticeApp, 'page' | 'tellWindow'>;

export async function openService(app: App, name: string) {
  await press(cardOf(app, name), 'Details');
  return app.page.getByRole('dialog', { name, exact: true });
}

export async function openSixtyApps(app: App) {
  await switchTo(app, 'Levi Garden Design');
  await app.page.locator('#chat-title', { hasText: 'Ruth' }).waitFor();
  return openPanel(app, 'btn-apps');
}
