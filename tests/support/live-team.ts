// The team canvas as the owner opens it, in the app and on the platform's own site.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { teamOrigin } from '../../app/src/shared/own-origin.ts';
import { school } from '../../practice-platform/index.ts';
import type { PracticeApp } from './practice-app.ts';
import { agentRow, reloadPage, switchTo } from './sidebar.ts';

type App = Pick<PracticeApp, 'page' | 'platform' | 'mainView' | 'context' | 'qv2'>;

export const director = 'agent-school-1';

export async function openSchool(app: App) {
  app.platform.addSchool();
  await reloadPage(app);
  await switchTo(app, school.name);
  await agentRow(app, director).waitFor();
}

/** Opens the live team beside the chat; resolves once it has loaded. */
export async function openLiveTeam(app: App): Promise<Page> {
  await app.page.locator('#btn-team-live').click();
  return loaded(await pageFrom(app, teamOrigin));
}

/** Opens the live team on the platform's site, where it also shows conversations. */
export async function openTeamOnSite(app: App, query: Record<string, string> = {}): Promise<Page> {
  await app.qv2.openTeam();
  const page = await pageFrom(app, `${app.platform.address}/agents-live`);
  const wanted = new URLSearchParams({ lang: 'en', business: school.id, ...query });
  await page.evaluate((search) => void setTimeout(() => (location.search = search)), String(wanted));
  await page.waitForURL(`**/agents-live?${wanted}`);
  return page;
}

async function pageFrom({ context }: App, start: string): Promise<Page> {
  for (let attempt = 0; attempt < 750; attempt++) {
    const found = context.pages().find((page) => page.url().startsWith(start));
    if (found) return found;
    await pause(20);
  }
  throw new Error(`No page at ${start}`);
}

export async function loaded(canvas: Page) {
  await canvas.locator('#toolbar').waitFor();
  return canvas;
}

export const card = (canvas: Page, agentId: string) => canvas.locator(`.wc[data-id="${agentId}"]`);

export async function openPalette(canvas: Page) {
  await canvas.locator('#hdr h1').click(); // a page gets key presses only after it was clicked
  await canvas.keyboard.press('Control+k');
}

/** Gives an agent a command in the live team's command palette, which has to be open. Uses only the keyboard. */
export async function dispatch(canvas: Page, agent: string, command: string) {
  await canvas.locator('.pal[open] textarea').fill(agent);
  await canvas.keyboard.press('Enter');
  await canvas.locator('.pal-who b').waitFor();
  await canvas.keyboard.type(command);
  await canvas.keyboard.press('Enter');
  await canvas.locator('.pal-who').waitFor({ state: 'hidden' });
}

/** What the page's notices say now. */
export const toastsOf = (canvas: Page) => () => canvas.locator('#toasts').innerText();

export async function fromMenu(canvas: Page, agentId: string, entry: string) {
  await card(canvas, agentId).click({ button: 'right' });
  await canvas.getByRole('menuitem', { name: entry }).click();
}
