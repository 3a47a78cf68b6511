// What an owner does in the sidebar, for journeys, pictures and the bench.
import { largeBusiness } from '../../practice-platform/index.ts';
import type { PracticeApp } from './practice-app.ts';

type App = Pick<PracticeApp, 'page' | 'platform' | 'mainView'>;

export const agentRow = ({ page }: App, agentId: string) =>
  page.locator(`#agent-list [data-agent="${agentId}"]`);

export async function switchTo({ page }: Pick<App, 'page'>, name: string) {
  await page.locator('#business-switcher > button').click();
  await page.getByRole('menuitemradio', { name }).click();
}

export async function openLargeBusiness(app: App) {
  app.platform.addLargeBusiness();
  await reloadPage(app);
  await switchTo(app, largeBusiness.name);
  await agentRow(app, 'agent-hotel-79').waitFor();
}

/** Replaces the page's clock. The returned function moves it forward until the app reads the agents again. */
export async function takeClock(app: App) {
  await app.page.clock.install();
  await reloadPage(app);
  return () => app.page.clock.fastForward(30_000);
}

export async function reloadPage({ page, mainView }: App) {
  await mainView();
  await page.evaluate(() => {
    document.getElementById('agent-list')?.replaceChildren();
    setTimeout(() => location.reload());
  });
  await mainView();
}
