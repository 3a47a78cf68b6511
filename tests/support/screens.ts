// What an owner does around any business screen, for journeys, pictures and the bench.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ScreenName } from '../../app/src/renderer/screens/names.ts';
import { practiceAccounts } from '../../practice-platform/index.ts';
import type { PracticeApp } from './practice-app.ts';

/** Resolves once it is mounted, with its box. */
export async function openScreen({ page }: Pick<PracticeApp, 'page'>, name: ScreenName, argument?: unknown) {
  await page.evaluate(`openEmbed('${name}', ${JSON.stringify(argument)})`);
  return page.locator(`#embed-host[data-screen=${name}]`);
}

export const leaveScreen = ({ page }: Pick<PracticeApp, 'page'>) => page.evaluate('closeEmbed()');

/** The first owner signs out and the second, who has nothing yet, signs in. */
export async function becomeSecondOwner({ page, signOut }: Pick<PracticeApp, 'page' | 'signOut'>) {
  const { email, password } = practiceAccounts[1]!;
  await signOut();
  await page.locator('#login-email').fill(email);
  await page.locator('#login-password').fill(password);
  await page.locator('#login-password').press('Enter');
  await page.locator('#business-switcher > button').waitFor({ state: 'attached' });
  await page.locator('#view-main').waitFor();
}

/** The files of the profile folder that hold `text`. Quit the app first: its browser writes late. */
export function profileFilesWith({ computer }: Pick<PracticeApp, 'computer'>, text: string): string[] {
  return readdirSync(computer.profile, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => {
      const bytes = readFileSync(file);
      return bytes.includes(text) || bytes.includes(text, 0, 'utf16le');
    });
}
