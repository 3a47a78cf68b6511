// What an owner does in work mode, for journeys, pictures and the bench.
import { join } from 'node:path';
import { practiceFiles } from '../../practice-platform/index.ts';
import { openAgent } from '../support/chat.ts';
import { chooseFolder } from '../support/chooser.ts';
import { fillFolder } from '../support/folders.ts';
import type { PracticeApp } from '../support/practice-app.ts';

export async function pickFromPlaceMenu({ page }: PracticeApp, label: string) {
  await page.locator('#work-folder').click();
  await page.locator('#composer-pop').getByText(label, { exact: true }).click();
}

/** Gives Ben's conversation a folder with the files that a `#work` message needs, and lets him act without asking. */
export async function giveBenAFolder(app: PracticeApp): Promise<string> {
  const folder = fillFolder(join(app.computer.home, 'Bakery'), practiceFiles);
  await app.qv2.permissionsSetMode('bypass');
  await openAgent(app, 'agent-ben');
  await pickFromPlaceMenu(app, 'Choose a folder');
  await chooseFolder(app, folder);
  await app.page.locator('#work-folder.on').waitFor();
  return folder;
}

export const fileRow = ({ page }: PracticeApp, name: string) =>
  page.locator('.wd-file', { has: page.locator('.wd-name', { hasText: name }) });

/** Writes a remark on this line of a changed file, whose row has to be open. */
export async function remarkOn({ page }: PracticeApp, lineText: string, words: string) {
  await page.locator('.wd-line', { hasText: lineText }).locator('.wd-num').click();
  await page.keyboard.type(words);
  await page.keyboard.press('Enter');
}
