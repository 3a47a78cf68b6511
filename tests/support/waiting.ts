// The list of "Waiting for you", for journeys, pictures and the bench.
import { reloadPage } from './sidebar.ts';
import type { PracticeApp } from './practice-app.ts';
import { until } from './until.ts';

export const quickBeats = { QV_DESKTOP_WATCH_MS: '200' };

export async function openList({ page }: Pick<PracticeApp, 'page'>) {
  await page.locator('#btn-waiting').click();
  await page.locator('.waiting-list > :not(.load-note)').first().waitFor();
}

/** Adds ready-made items that wait for the owner, reloads the page, which reads them at once, and opens the list. */
export async function openFullList(app: PracticeApp) {
  const ready = app.platform.addReadyWaiting();
  await reloadPage(app);
  await app.page.locator('#messages .msg').first().waitFor();
  await openList(app);
  await app.page.locator('.waiting-approval').first().waitFor();
  await app.page.locator('.access-card').waitFor();
  return ready;
}

/** Resolves once the app has read the items that wait for the owner `count` more times, and has begun another read. */
export async function beats({ platform }: Pick<PracticeApp, 'platform'>, count = 2) {
  const asked = () =>
    platform.requests('GET /api/agents/approvals').filter(({ query }) => query.limit === '100').length;
  const enough = asked() + count + 1;
  await until(`${count} beats of the watcher`, () => asked() >= enough);
}
