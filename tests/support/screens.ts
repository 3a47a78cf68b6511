// What an owner does around any business screen, for journeys, pictures and the bench.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { SCREENS, screenNames, type ScreenName } from '../../app/src/renderer/screens/registry.ts';
import { practiceAccounts, type PlayedAnswer } from '../../practice-platform/index.ts';
import type { PracticeApp } from './practice-app.ts';

/** All business screens that owners can open; with `QV_SCREENS=api_keys,ideas` only these. */
export function builtScreens(): ScreenName[] {
  const wanted = process.env.QV_SCREENS?.split(',') ?? screenNames;
  return screenNames.filter((name) => SCREENS[name].load && wanted.includes(name));
}

/** Resolves with the screen's element once it is mounted. */
export async function openScreen({ page }: Pick<PracticeApp, 'page'>, name: ScreenName, argument?: unknown) {
  await page.evaluate(`openEmbed('${name}', ${JSON.stringify(argument)})`);
  return page.locator(`#embed-host[data-screen=${name}]`);
}

export const leaveScreen = ({ page }: Pick<PracticeApp, 'page'>) => page.evaluate('closeEmbed()');

/**
 * Gives the same answer to all requests of screens, but not to those of the sign-in. The returned function undoes it.
 */
export function answerAllCalls({ platform }: Pick<PracticeApp, 'platform'>, answer: PlayedAnswer) {
  const played = [
    platform.answer('* /api/{rest*}', answer),
    ...['* /api/desktop/{rest*}', 'GET /api/auth/session-token'].map((route) => platform.answer(route, {})),
  ];
  return () => played.forEach((takeBack) => takeBack());
}

/** The button `act` of the row that holds `text`. */
export const rowButton = ({ page }: Pick<PracticeApp, 'page'>, text: string, act: string) =>
  page.locator('#embed-host .panel-row', { hasText: text }).locator(`[data-act=${act}]`);

/** Scrolls to the last row and then counts the rows: a long list draws more as its end comes near. */
export async function countScrolled(rows: Locator) {
  await rows.last().scrollIntoViewIfNeeded();
  return rows.count();
}

/** Signs the first owner out and the second one in, who has no data yet. */
export const becomeSecondOwner = (app: Parameters<typeof becomeOwner>[0]) =>
  becomeOwner(app, practiceAccounts[1]!);

export async function becomeOwner(
  { page, signOut, mainView }: Pick<PracticeApp, 'page' | 'signOut' | 'mainView'>,
  { email, password }: { email: string; password: string },
) {
  await signOut();
  await page.locator('#login-email').fill(email);
  await page.locator('#login-password').fill(password);
  await page.locator('#login-password').press('Enter');
  await mainView();
}

/** The files in the profile folder that contain `text`. Quit the app first, since its browser writes with a delay. */
export function profileFilesWith({ computer }: Pick<PracticeApp, 'computer'>, text: string): string[] {
  return readdirSync(computer.profile, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => {
      const bytes = readFileSync(file);
      return bytes.includes(text) || bytes.includes(text, 0, 'utf16le');
    });
}

export const press = ({ page }: Pick<PracticeApp, 'page'>, name: string, within = '#embed-host') =>
  page.locator(within).getByRole('button', { name, exact: true }).first().click();

/**
 * Acts as if the owner came back to the window after a minute. The driven window always has the focus, so the events
 * are sent by script.
 */
export const returnToWindow = ({ page }: Pick<PracticeApp, 'page'>) =>
  page.evaluate(() => {
    window.dispatchEvent(new Event('blur'));
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
    window.dispatchEvent(new Event('focus'));
    performance.now = now;
  });

export const openTab = ({ page }: Pick<PracticeApp, 'page'>, id: string) =>
  page.locator(`#embed-host [data-tab=${id}]`).click();
